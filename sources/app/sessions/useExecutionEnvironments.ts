import { listExecutionEnvironments } from "@zanvo/zoda/providers/catalog/control/executionEnvironments";
import type { ExecutionEnvironment } from "@zanvo/zoda/records/executionEnvironment";
import { useEffect, useState } from "react";

/** The places where sessions run, read whenever they become needed. Null until then; empty after a failure. */
export function useExecutionEnvironments(
  isNeeded: boolean,
): readonly ExecutionEnvironment[] | null {
  const [environments, setEnvironments] = useState<readonly ExecutionEnvironment[] | null>(null);
  useEffect(() => {
    if (!isNeeded) return;
    let current = true;
    listExecutionEnvironments().then(
      (list) => current && setEnvironments(list),
      () => current && setEnvironments((known) => known ?? []),
    );
    return () => {
      current = false;
    };
  }, [isNeeded]);
  return environments;
}
