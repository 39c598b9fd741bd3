import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useAllMachines, useAllWorkspaces } from "@zanvo/zoda/hooks/storeHooks";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { onAppActiveChange } from "@zanvo/zoda/platform/appState";
import { onWindowEvent } from "@zanvo/zoda/platform/browser/page";
import { subscribeControlRealtimeConnection } from "@zanvo/zoda/realtime/controlInvalidation";
import type { Workspace } from "@zanvo/zoda/records/workspace";
import { type ReactElement, useEffect, useMemo } from "react";
import { PaneSection } from "../paneHeader";
import { MachineRow } from "./machineRow";
import { EmptySection } from "./sessionListStates";
import { WorkspaceRow } from "./workspaceRow";

/** Where the account's sessions can run. */
export function Places(): ReactElement {
  const machines = useAllMachines({ includeOffline: true });
  const workspaces = useAllWorkspaces();
  usePlacesRefresh();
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

/**
 * No event tells of a machine that has joined the account, or of a workspace that was added on one, perhaps
 * long before this window opened.
 */
function usePlacesRefresh(): void {
  const { machines, workspaces } = useZanvoZodaHost();
  useEffect(() => {
    const refresh = (): void => {
      quietly(() => machines.refreshMachines());
      quietly(() => workspaces.refreshWorkspaces());
    };
    refresh();
    const stops = [
      onAppActiveChange((isActive) => {
        if (isActive) refresh();
      }),
      // A window that stays in sight beside the program in use is active all the time.
      onWindowEvent("focus", refresh),
      subscribeControlRealtimeConnection((isConnected) => {
        if (isConnected) refresh();
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [machines, workspaces]);
}

function byTitleAndPath(left: Workspace, right: Workspace): number {
  return (
    left.title.localeCompare(right.title) ||
    left.cwd.localeCompare(right.cwd) ||
    left.id.localeCompare(right.id)
  );
}
