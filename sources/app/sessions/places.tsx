import { useAllMachines, useAllWorkspaces } from "@zanvo/zoda/hooks/storeHooks";
import type { ReactElement } from "react";
import { PaneSection } from "../paneHeader";
import { MachineRow } from "./machineRow";
import { EmptySection } from "./sessionListStates";
import { WorkspaceRow } from "./workspaceRow";

/** Where the account's sessions can run. */
export function Places(): ReactElement {
  const machines = useAllMachines({ includeOffline: true });
  const workspaces = useAllWorkspaces();
  return (
    <>
      <PaneSection title="Machines" />
      {machines.map((machine) => (
        <MachineRow key={machine.id} machine={machine} />
      ))}
      {machines.length === 0 && <EmptySection text="No machine is connected to this account." />}
      <PaneSection title="Workspaces" />
      {workspaces.map((workspace) => (
        <WorkspaceRow key={workspace.id} workspace={workspace} />
      ))}
      {workspaces.length === 0 && (
        <EmptySection text="No workspace yet. Add one on your computer." />
      )}
    </>
  );
}
