/** The summary of ongoing work that the phone shows outside the app. The native side reads it as JSON. */
import type { Session } from "@zanvo/zoda/records/session";

/** How much the lock screen shows. */
export type ZanvoLivePrivacy = "full" | "progress" | "hidden";

export const ZANVO_LIVE_ACTIVITY_KINDS = [
  "taskFinished",
  "taskFailed",
  "prAssigned",
  "workflowFailed",
  "mail",
  "other",
] as const;
export type ZanvoLiveActivityKind = (typeof ZANVO_LIVE_ACTIVITY_KINDS)[number];

export interface ZanvoLiveCounts {
  readonly running: number;
  readonly needsYou: number;
}

/** 0 of 0 means that no progress is known. */
export interface ZanvoLiveProgress {
  readonly done: number;
  readonly total: number;
}

export interface ZanvoLiveTask extends ZanvoLiveProgress {
  readonly id: string;
  readonly kind: "session" | "task" | "workflow";
  readonly state: "running" | "needsYou";
  readonly projectMark: string;
  readonly projectColor: string | null;
  readonly name: string | null;
  readonly private: boolean;
  readonly etaSeconds: number | null;
  readonly costText: string | null;
  readonly deepLink: string | null;
}

export interface ZanvoLiveActivity {
  readonly id: string;
  readonly kind: ZanvoLiveActivityKind;
  readonly text: string | null;
  readonly at: number;
  readonly private: boolean;
}

/**
 * The lock-screen form of an approval. It keeps the token although it hides what is being approved,
 * so the native side must offer Approve only on an unlocked phone.
 */
export interface ZanvoLivePublicApproval {
  readonly sessionId: string;
  readonly requestId: string;
  readonly deepLink: string | null;
  /** The request's fingerprint as built, a one-time token once prepared, null for review only. */
  readonly fingerprint: string | null;
}

export interface ZanvoLiveApproval extends ZanvoLivePublicApproval {
  readonly title: string;
  readonly summary: string | null;
}

export interface ZanvoLiveSnapshot<Approval = ZanvoLiveApproval> {
  readonly version: 1;
  readonly updatedAt: number;
  readonly privacy: ZanvoLivePrivacy;
  /** Counts every row, also those beyond the cap of `tasks`. */
  readonly counts: ZanvoLiveCounts;
  readonly tasks: readonly ZanvoLiveTask[];
  readonly activity: readonly ZanvoLiveActivity[];
  /** Present only when exactly one request waits and nothing else needs the user. */
  readonly approval: Approval | null;
}

export interface ZanvoLiveScope {
  readonly workspaceId?: string | null;
  readonly projectId?: string | null;
}

/** Work that is not a code session: a background job, a project task or a workflow run. */
export interface ZanvoLiveRun {
  readonly id: string;
  /** "flow" is a workflow run; runs of kind "session" are ignored. */
  readonly kind: string;
  readonly label: string;
  readonly plainLabel?: string;
  /** Only "needs-you" and "running" are shown. */
  readonly status: string;
  /** Null while the run is active. */
  readonly at: number | null;
  readonly scope?: ZanvoLiveScope | null;
  readonly progress?: ZanvoLiveProgress | null;
  readonly estimate?: { readonly etaMs?: number | null; readonly costUsd?: number | null } | null;
  readonly sessionId?: string;
  readonly workItemId?: string;
}

export interface ZanvoLiveActivityEntry extends ZanvoLiveScope {
  readonly id: string;
  readonly kind: string;
  readonly text: string;
  readonly at: number;
  readonly private?: boolean;
}

export interface ZanvoLiveProject {
  /** A workspace id. */
  readonly id: string;
  readonly projectId?: string | null;
  readonly title?: string | null;
  readonly color?: string | null;
}

export interface ZanvoLiveApprovalCandidate {
  readonly sessionId: string;
  readonly requestId: string;
  /** A record with `tool` and `arguments`. */
  readonly request: unknown;
  /** The request must not be approved from outside the app. */
  readonly reviewOnly?: boolean;
  /** When absent, the summary and the fingerprint are derived from the request. */
  readonly summary?: string | null;
  readonly fingerprint?: string | null;
}

export type ZanvoLiveSession = Pick<Session, "id"> & Partial<Session> & { readonly title?: string };

export interface ZanvoLiveSnapshotInput {
  readonly now: number;
  readonly privacy?: unknown;
  readonly sessions: readonly ZanvoLiveSession[];
  readonly streamingSessionIds?: ReadonlySet<string>;
  readonly runs?: readonly ZanvoLiveRun[];
  readonly activity?: readonly ZanvoLiveActivityEntry[];
  readonly projects?: readonly ZanvoLiveProject[];
  /** Workspace or project ids whose rows are shown without names. */
  readonly privateProjectIds?: ReadonlySet<string>;
  /** When absent, the candidates come from the sessions' agent state. */
  readonly approvalCandidates?: readonly ZanvoLiveApprovalCandidate[];
  readonly sessionDeepLink?: (sessionId: string) => string | null | undefined;
}
