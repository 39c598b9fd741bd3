import { useAllMachines, useAllWorkspaces } from "@zanvo/zoda/hooks/storeHooks";
import type { Workspace } from "@zanvo/zoda/records/workspace";
import { type ReactElement, useMemo } from "react";
import { PaneSection } from "../paneHeader";
import { MachineRow } from "./machineRow";
import { EmptySection } from "./sessionListStates";
import { WorkspaceRow } from "./workspaceRow";

/** Where the account's sessions can run. */
export function Places(): ReactElement {
  const machines = useAllMachines({ includeOffline: true });
  const workspaces = useAllWorkspaces();
  // Their usual order, by the last change, would move the "New" buttons.
  const inOrder = useMemo(() => [...workspaces].sort(byTitleAndPath), [workspaces]);
  return (
    <>
      <PaneSection title="Machines" />
      {machines.map((machine) => (
        <MachineRow key={machine.id} machine={machine} />
      ))}
      {machines.length === 0 && <EmptySection text="No machine is connected to this account." />}
      <PaneSection title="Workspaces" />
      {inOrder.map((workspace) => (
        <WorkspaceRow
          key={workspace.id}
          workspace={workspace}
          hasNamesake={inOrder.some((each) => each !== workspace && each.title === workspace.title)}
        />
      ))}
      {workspaces.length === 0 && (
        <EmptySection text="No workspace yet. Add one on your computer." />
      )}
    </>
  );
}

function byTitleAndPath(left: Workspace, right: Workspace): number {
  return (
    left.title.localeCompare(right.title) ||
    left.cwd.localeCompare(right.cwd) ||
    left.id.localeCompare(right.id)
  );
}
