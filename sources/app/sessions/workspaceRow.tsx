import { useMachine } from "@zanvo/zoda/hooks/storeHooks";
import { trimmedOrNull } from "@zanvo/zoda/lib/records";
import { isMachineOnline } from "@zanvo/zoda/records/machineRuntimeReaders";
import type { Workspace } from "@zanvo/zoda/records/workspace";
import { Button, ListRow, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { useStartSession } from "./useStartSession";

/** A workspace with its machine, and the button that starts a session in it. */
export function WorkspaceRow({ workspace }: { readonly workspace: Workspace }): ReactElement {
  const machine = useMachine(workspace.machineId ?? "");
  const { isStarting, failure, start } = useStartSession(workspace);
  const machineName =
    trimmedOrNull(machine?.metadata?.displayName) ??
    trimmedOrNull(machine?.metadata?.host) ??
    "Machine";
  return (
    <>
      <ListRow
        icon="folder"
        title={workspace.title}
        subtitle={
          machine
            ? `${machineName} · ${isMachineOnline(machine) ? "Online" : "Offline"}`
            : workspace.cwd
        }
        subtitleLayout="stacked"
        action={
          <Button
            label="New"
            icon="plus"
            size="sm"
            accessibilityLabel={`New session in ${workspace.title}`}
            loading={isStarting}
            onPress={start}
          />
        }
      />
      {failure !== null && <Notice live tone="danger" title={failure} />}
    </>
  );
}
