import { useCountedMoves } from "@zanvo/zoda/agentTools/permission/approvalPause";
import { useMachine } from "@zanvo/zoda/hooks/storeHooks";
import { listExecutionEnvironments } from "@zanvo/zoda/providers/catalog/control/executionEnvironments";
import type { ExecutionEnvironment } from "@zanvo/zoda/records/executionEnvironment";
import type { Machine } from "@zanvo/zoda/records/machine";
import { isMachineOnline } from "@zanvo/zoda/records/machineRuntimeReaders";
import type { Session } from "@zanvo/zoda/records/session";
import { getSessionTargetReadiness } from "@zanvo/zoda/records/targetReadiness";
import { sessionMachineId } from "@zanvo/zoda/sessions/sessionRecord";
import { Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { type ReactElement, useEffect, useState } from "react";

/** Shows while the session's computer is offline: a message would seem to be worked on. */
export function OfflineNotice({ session }: { readonly session: Session }): ReactElement | null {
  const machine = useMachine(sessionMachineId(session) ?? "");
  return machine && !isMachineOnline(machine) ? (
    <Reason session={session} machine={machine} />
  ) : null;
}

function Reason({
  session,
  machine,
}: {
  readonly session: Session;
  readonly machine: Machine;
}): ReactElement | null {
  const [environments, setEnvironments] = useState<readonly ExecutionEnvironment[] | null>(null);
  useEffect(() => {
    let current = true;
    listExecutionEnvironments()
      // Without the list, the reason says that the details could not be loaded.
      .catch(() => [])
      .then((list) => current && setEnvironments(list));
    return () => {
      current = false;
    };
  }, []);
  const readiness =
    environments && getSessionTargetReadiness(session, null, [machine], environments);
  const reason = readiness?.ready === false ? readiness.reason : null;
  useCountedMoves(reason !== null);
  return reason === null ? null : <Notice live tone="warning" icon="wifi-off" title={reason} />;
}
