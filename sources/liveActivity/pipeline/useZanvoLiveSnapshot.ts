/** Keeps the published live snapshot in step with the store, the feed, the policy and the app's state. */
import { useOptionalZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useAllWorkspaces, useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import {
  currentReadOwnerScope,
  type ReadOwnerScope,
  sameReadOwnerScope,
} from "@zanvo/zoda/host/readOwnerScope";
import { useStore } from "@zanvo/zoda/lib/useStore";
import {
  loadNotificationPolicy,
  subscribeNotificationPolicy,
} from "@zanvo/zoda/notifications/delivery/notificationPolicy";
import {
  buildZanvoLiveSnapshot,
  isZanvoLiveCandidateSession,
} from "@zanvo/zoda/notifications/live/liveSnapshot";
import {
  getRecordedZanvoLiveActivity,
  getZanvoLiveDrawerFeed,
  subscribeZanvoLiveSources,
} from "@zanvo/zoda/notifications/live/liveSources";
import type {
  ZanvoLiveSnapshot,
  ZanvoLiveSnapshotInput,
} from "@zanvo/zoda/notifications/live/liveTypes";
import { onAppActiveChange } from "@zanvo/zoda/platform/appState";
import { useEffect, useMemo } from "react";
import { useReadOwnerScope } from "../tasks/useReadOwnerScope";
import { startZanvoLiveActionListener } from "./liveActions";
import { projectZanvoLiveApprovals } from "./liveApprovalCandidates";
import { zanvoLiveApprovalController } from "./liveApprovalController";
import { watchZanvoLiveConnection } from "./liveConnection";
import { eraseZanvoLive, publishZanvoLiveSnapshot, republishZanvoLive } from "./livePublisher";

/**
 * The deep-link builder is the one input a caller supplies. The rest of the snapshot's input is
 * read from the stores by useBuiltSnapshot.
 */
export type ZanvoLiveSnapshotOptions = Pick<ZanvoLiveSnapshotInput, "sessionDeepLink">;

/** Returns the snapshot as built, before its approval has a token. */
export function useZanvoLiveSnapshot({
  sessionDeepLink,
}: ZanvoLiveSnapshotOptions = {}): ZanvoLiveSnapshot {
  // The host may be null. A snapshot is still built and returned then, but isLive stays false and
  // publish stops before it prepares anything.
  const host = useOptionalZanvoZodaHost();
  const { ownerScope } = useReadOwnerScope();
  // This hook must stay above the publishing effect. React runs a component's effects in the order
  // they are declared, so the mounted flag is already true when publish first tests it.
  const isLive = useLiveness(host, ownerScope);
  const snapshot = useBuiltSnapshot(host, ownerScope, sessionDeepLink);

  // With no dependencies this runs once per mount, so a change of host or owner does not restart
  // the listener or the connection watch. On unmount both are stopped before the published
  // snapshot is erased.
  useEffect(() => {
    const stopListening = startZanvoLiveActionListener();
    const stopWatching = watchZanvoLiveConnection(republishZanvoLive);
    return () => {
      stopListening();
      stopWatching();
      eraseZanvoLive();
    };
  }, []);

  useEffect(() => {
    // The counter belongs to one run of the effect and marks the newest call. If attempt 1 still
    // awaits its approval when the app comes to the front, attempt 2 starts, and 1 is dropped on
    // return because 1 is not 2.
    let latestAttempt = 0;
    async function publish(): Promise<void> {
      if (!host || !isLive()) return;
      latestAttempt += 1;
      const attempt = latestAttempt;
      const prepared = await zanvoLiveApprovalController.prepare(snapshot, host, isLive);
      // Liveness is tested again because the owner can change or the component can unmount during
      // the await. Without this test the snapshot of a former owner could be published.
      if (attempt === latestAttempt && isLive()) publishZanvoLiveSnapshot(prepared);
    }
    void publish();
    // Whether the notification may show depends on whether the app is in front.
    const unsubscribe = onAppActiveChange(() => void publish());
    return () => {
      // Raising the counter makes an attempt that is still waiting stale, so it cannot publish an
      // older snapshot over the one from the next run.
      latestAttempt += 1;
      unsubscribe();
    };
  }, [snapshot, host, isLive]);

  return snapshot;
}

/** The returned test holds while the component is mounted for this host and this owner. */
function useLiveness(host: ZanvoZodaHost | null, owner: ReadOwnerScope): () => boolean {
  // A new host or owner gets a new state object whose flag is false until its effect runs. The
  // former object's flag is lowered by the cleanup, so a test still held by a pending attempt
  // turns false.
  const liveness = useMemo(() => {
    const state = {
      mounted: false,
      isLive: (): boolean =>
        state.mounted && host !== null && sameReadOwnerScope(owner, currentReadOwnerScope(host)),
    };
    return state;
  }, [host, owner]);

  useEffect(() => {
    liveness.mounted = true;
    return () => {
      liveness.mounted = false;
      // Approvals prepared for one host and owner are dropped before the next pair takes over, and
      // also on unmount.
      zanvoLiveApprovalController.clear();
    };
  }, [liveness]);

  return liveness.isLive;
}

function useBuiltSnapshot(
  host: ZanvoZodaHost | null,
  owner: ReadOwnerScope,
  sessionDeepLink: ZanvoLiveSnapshotOptions["sessionDeepLink"],
): ZanvoLiveSnapshot {
  // Sessions whose streamed text is blank are left out. Sorting makes the order of the set
  // independent of the order in which streams were added.
  const streamingSessionIds = useZanvoZodaStorage(
    ({ streamingText }) =>
      new Set([...streamingText].flatMap(([id, { text }]) => (text.trim() ? [id] : [])).sort()),
  );
  // The values are copied into an array first, so sorting by latest update does not touch the
  // store's own map.
  const sessions = useZanvoZodaStorage((state) =>
    [...state.sessions.values()]
      .filter((session) =>
        isZanvoLiveCandidateSession(session, streamingSessionIds.has(session.id)),
      )
      .sort((a, b) => b.updatedAt - a.updatedAt),
  );
  // The projection reads these from the store itself. They are selected only to notice changes.
  const approvalInputs = useZanvoZodaStorage((state) => [
    state.accountEpoch,
    state.isDataReady,
    state.resourceStates.sessions.ownerScope,
    ...sessions.map(
      ({ id, attention }) => attention === "awaiting" && state.sessionMessages.get(id),
    ),
  ]);
  const workspaces = useAllWorkspaces();
  // The feed and the recorded activity share one subscription but are selected apart, and their
  // activity lists are joined when the snapshot is built.
  const feed = useStore({
    subscribe: subscribeZanvoLiveSources,
    getSnapshot: getZanvoLiveDrawerFeed,
  });
  const recorded = useStore({
    subscribe: subscribeZanvoLiveSources,
    getSnapshot: getRecordedZanvoLiveActivity,
  });
  const policy = useStore({
    subscribe: subscribeNotificationPolicy,
    getSnapshot: loadNotificationPolicy,
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: `approvalInputs` stands for the store reads inside.
  return useMemo(() => {
    // One reading of the clock serves both the approvals and the snapshot. It is not a dependency,
    // so the passing of time alone does not rebuild the snapshot.
    const now = Date.now();
    const state = host?.store?.getSnapshot();
    return buildZanvoLiveSnapshot({
      now,
      privacy: policy.lockScreenPrivacy,
      sessions,
      approvalCandidates: state ? projectZanvoLiveApprovals(state, owner, now) : [],
      streamingSessionIds,
      projects: [...feed.projects, ...workspaces],
      runs: feed.runs,
      activity: [...feed.activity, ...recorded],
      privateProjectIds: feed.privateProjectIds,
      sessionDeepLink,
    });
  }, [
    host,
    owner,
    sessions,
    approvalInputs,
    streamingSessionIds,
    workspaces,
    feed,
    recorded,
    policy,
    sessionDeepLink,
  ]);
}
