/** The locked and unlocked views of a live snapshot, and the JSON that the native side receives. */
import type {
  ZanvoLiveApproval,
  ZanvoLivePrivacy,
  ZanvoLivePublicApproval,
  ZanvoLiveSnapshot,
} from "./liveTypes";

export const DEFAULT_ZANVO_LIVE_PRIVACY: ZanvoLivePrivacy = "progress";

export function normalizeZanvoLivePrivacy(value: unknown): ZanvoLivePrivacy {
  return value === "full" || value === "hidden" ? value : DEFAULT_ZANVO_LIVE_PRIVACY;
}

/** The lock-screen view. */
export function applySnapshotPrivacy(
  snapshot: ZanvoLiveSnapshot,
  privacy: ZanvoLivePrivacy,
): ZanvoLiveSnapshot<ZanvoLivePublicApproval> {
  const view = {
    ...applyUnlockedPrivacy(snapshot),
    privacy,
    approval: publicApproval(snapshot.approval),
  };
  if (privacy === "hidden") {
    return {
      ...view,
      counts: { running: 0, needsYou: 0 },
      tasks: [],
      activity: [],
      approval: null,
    };
  }
  if (privacy !== "progress") return view;
  return {
    ...view,
    tasks: view.tasks.map((task) => ({ ...task, name: null, costText: null, deepLink: null })),
    activity: view.activity.map((entry) => ({ ...entry, kind: "other", text: null })),
  };
}

/** Private rows stay nameless even on an unlocked phone. */
export function applyUnlockedPrivacy(snapshot: ZanvoLiveSnapshot): ZanvoLiveSnapshot {
  return {
    ...snapshot,
    tasks: snapshot.tasks.map((task) =>
      task.private ? { ...task, name: null, costText: null } : task,
    ),
    activity: snapshot.activity.map((entry) => (entry.private ? { ...entry, text: null } : entry)),
  };
}

/** For the widgets and the tile. They get the unlocked content and must honour `privacy` themselves. */
export function serializeZanvoLiveSnapshot(snapshot: ZanvoLiveSnapshot): string {
  const approval = publicApproval(snapshot.approval);
  return JSON.stringify({ ...applyUnlockedPrivacy(snapshot), approval });
}

/** For the summary notification, which shows `publicVersion` on the lock screen. */
export function serializeZanvoLiveNotification(snapshot: ZanvoLiveSnapshot): string {
  const publicVersion = applySnapshotPrivacy(snapshot, snapshot.privacy);
  return JSON.stringify({ ...applyUnlockedPrivacy(snapshot), publicVersion });
}

/** Equal for two snapshots exactly when they show the same thing. */
export function zanvoLiveFingerprint(snapshot: ZanvoLiveSnapshot): string {
  return JSON.stringify({ ...snapshot, updatedAt: undefined });
}

function publicApproval(approval: ZanvoLiveApproval | null): ZanvoLivePublicApproval | null {
  if (!approval) return null;
  const { sessionId, requestId, deepLink, fingerprint } = approval;
  return { sessionId, requestId, deepLink, fingerprint };
}
