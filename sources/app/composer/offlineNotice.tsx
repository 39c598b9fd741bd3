import { useMachine } from "@zanvo/zoda/hooks/storeHooks";
import type { Machine } from "@zanvo/zoda/records/machine";
import { isMachineOnline } from "@zanvo/zoda/records/machineRuntimeReaders";
import type { Session } from "@zanvo/zoda/records/session";
import { getSessionTargetReadiness } from "@zanvo/zoda/records/targetReadiness";
import { sessionMachineId } from "@zanvo/zoda/sessions/sessionRecord";
import { Notice } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { useExecutionEnvironments } from "../sessions/useExecutionEnvironments";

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
  // Without the list, the reason says that the details could not be loaded.
  const environments = useExecutionEnvironments(true);
  const readiness =
    environments && getSessionTargetReadiness(session, null, [machine], environments);
  const reason = readiness?.ready === false ? readiness.reason : null;
  return reason === null ? null : <Notice live tone="warning" icon="wifi-off" title={reason} />;
}
