import { describeFailure } from "@zanvo/zoda/zodaSessions/describeFailure";
import { useState } from "react";

export interface TaskAction<Name> {
  readonly pending: Name | null;
  /** Why the last action failed. */
  readonly error: string | null;
  run(name: Name, request: () => Promise<unknown>): Promise<void>;
}

/** Tracks the one request that a task's row, or the panel, has under way. */
export function useTaskAction<Name extends string>(): TaskAction<Name> {
  const [pending, setPending] = useState<Name | null>(null);
  const [error, setError] = useState<string | null>(null);
  return {
    pending,
    error,
    async run(name, request) {
      setPending(name);
      setError(null);
      try {
        await request();
        // A deleted row stays disabled until it leaves the list.
        if (name !== "delete") setPending(null);
      } catch (failure) {
        setError(describeFailure(failure));
        setPending(null);
      }
    },
  };
}
