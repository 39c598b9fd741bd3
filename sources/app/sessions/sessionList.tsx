/** The account's workspaces and sessions, with their loading, empty and failed states. */

import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import {
  useAllMachines,
  useAllSessions,
  useAllWorkspaces,
  useResourceLoadState,
} from "@zanvo/zoda/hooks/storeHooks";
import { quietly } from "@zanvo/zoda/lib/quietly";
import type { Session } from "@zanvo/zoda/records/session";
import type { ResourceLoadState } from "@zanvo/zoda/records/storeSnapshot";
import { rememberSessionBaselines } from "@zanvo/zoda/sessionMarks/readMarkers";
import { Button, EmptyLine, IconButton, LoadingState, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useCallback, useEffect, useMemo, useState } from "react";
import { FlatList, StyleSheet, View } from "react-native";
import { ActivityButton } from "../activity/activityButton";
import { PaneHeader, PaneSection } from "../paneHeader";
import { MachineRow } from "./machineRow";
import { SessionRow } from "./sessionRow";
import { WorkspaceRow } from "./workspaceRow";

export function SessionList({
  openSessionId,
}: {
  readonly openSessionId: string | null;
}): ReactElement {
  const account = useZanvoZodaHost().ui?.accountSession;
  const allSessions = useAllSessions();
  const { status } = useResourceLoadState("sessions");
  // The list brings the keys. Until then no session has a title, and each would show as its id.
  const awaitsKeys =
    status !== "ready" && allSessions.length > 0 && allSessions.every(({ metadata }) => !metadata);
  const sessions = useMemo(
    () => (awaitsKeys ? [] : allSessions.filter(({ archived }) => !archived)),
    [allSessions, awaitsKeys],
  );
  useEffect(() => rememberSessionBaselines(sessions), [sessions]);
  const now = useMinuteClock();
  const renderItem = useCallback(
    ({ item }: { readonly item: Session }) => (
      <SessionRow session={item} isOpen={item.id === openSessionId} now={now} />
    ),
    [openSessionId, now],
  );
  return (
    <>
      <PaneHeader title="Zanvo Zoda" subtitle={account?.accountName}>
        <ActivityButton />
        {account?.openMenu && (
          <IconButton
            icon="user"
            accessibilityLabel="Account menu"
            hasPopup="dialog"
            onPress={account.openMenu}
          />
        )}
      </PaneHeader>
      <FlatList
        data={sessions}
        keyExtractor={idOf}
        renderItem={renderItem}
        initialNumToRender={16}
        ListHeaderComponent={ListHead}
        ListEmptyComponent={<NoSessions awaitsKeys={awaitsKeys} />}
        contentContainerStyle={styles.list}
      />
    </>
  );
}

function idOf({ id }: Session): string {
  return id;
}

function ListHead(): ReactElement {
  const { sessions } = useZanvoZodaHost();
  const machines = useAllMachines({ includeOffline: true });
  const workspaces = useAllWorkspaces();
  const { status } = useResourceLoadState("sessions");
  const hasFailed = useFailureUntilReady(status);
  return (
    <View>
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
      <PaneSection title="Sessions" />
      {hasFailed && (
        <View style={styles.failure}>
          <Notice
            live
            tone="warning"
            title="The sessions could not be loaded."
            action={
              <Button
                label="Try again"
                size="sm"
                loading={status !== "error"}
                onPress={() => quietly(sessions.refreshSessions)}
              />
            }
          />
        </View>
      )}
    </View>
  );
}

function NoSessions({ awaitsKeys }: { readonly awaitsKeys: boolean }): ReactElement | null {
  const { status } = useResourceLoadState("sessions");
  if (status === "error") return null;
  if (!awaitsKeys && (status === "ready" || status === "refreshing"))
    return <EmptySection text="No sessions yet." />;
  return (
    <View style={styles.loading}>
      <LoadingState label="Loading sessions…" />
    </View>
  );
}

function EmptySection({ text }: { readonly text: string }): ReactElement {
  return (
    <View style={styles.inset}>
      <EmptyLine>{text}</EmptyLine>
    </View>
  );
}

/** A failed list is read again by itself, and its notice must not come and go with each attempt. */
function useFailureUntilReady(status: ResourceLoadState["status"]): boolean {
  const [hasFailed, setHasFailed] = useState(false);
  const failsNow = status === "error" || (hasFailed && status === "loading");
  if (failsNow !== hasFailed) setHasFailed(failsNow);
  return failsNow;
}

/** Keeps the rows' ages current. */
function useMinuteClock(): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 60_000);
    return () => clearInterval(timer);
  }, []);
  return now;
}

const styles = StyleSheet.create({
  list: { paddingHorizontal: SPACING.sm, paddingBottom: SPACING.sm },
  loading: { padding: SPACING.sm },
  failure: { marginVertical: SPACING.xs },
  inset: { paddingHorizontal: SPACING.sm },
});
