import type { ReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import type { UnknownRecord } from "@zanvo/zoda/lib/records";

export type LiveQueueBucket = "Running" | "Next" | "Needs you" | "Planned" | "Other";

export interface WorkflowRunIdentity {
  readonly runId: string;
  readonly definitionId: string;
  readonly instanceId: string;
  readonly scope: { readonly kind: "global" | "project"; readonly projectId?: string | null };
}

export type LiveQueueSourceIdentity =
  | {
      readonly kind: "session";
      readonly sessionId: string;
      /** Null in the session's own row. */
      readonly queuedMessageId: string | null;
    }
  | {
      readonly kind: "job";
      readonly jobId: string;
      readonly jobKind: string;
      readonly sourceId: string | null;
      readonly projectId: string | null;
      readonly workspaceId: string | null;
      readonly sessionId: string | null;
    }
  | { readonly kind: "task"; readonly projectId: string; readonly workItemId: string }
  | ({ readonly kind: "workflow-run" } & WorkflowRunIdentity);

/** Marks a row that may be counted twice. */
export interface LiveQueueSourceIntegrity {
  readonly complete: false;
  readonly reason: "ambiguous-workflow-mirror" | "source-identity-unavailable";
}

/** The queue hands these to the open callbacks without reading them. */
export type LiveQueueOpenOptions = UnknownRecord;

export interface LiveQueueRow {
  /** Unique within one build of the queue. */
  readonly id: string;
  readonly label: string;
  readonly source: "Zoda session" | "Zoda job" | "Workflow" | "PI task";
  /** For display. */
  readonly state: string;
  readonly bucket: LiveQueueBucket;
  /** Absent for a workflow run whose identity is incomplete. */
  readonly sourceIdentity?: LiveQueueSourceIdentity;
  readonly sourceKey: string;
  readonly sourceIntegrity?: LiveQueueSourceIntegrity;
  onPress(options?: LiveQueueOpenOptions): void;
}

export interface WorkflowQueueItem {
  /** The run's id. */
  readonly id: string;
  readonly label: string;
  readonly state?: string | null;
  readonly finishedAt?: number | null;
  readonly workspaceId?: string | null;
  readonly sourceIdentity?: WorkflowRunIdentity;
  readonly sourceKey?: string;
  onPress(options?: LiveQueueOpenOptions): void;
}

export type QueueSourceCoverage =
  | { readonly kind: "account" | "unknown" | "disabled" }
  | { readonly kind: "projects"; readonly projectIds: readonly string[] }
  | { readonly kind: "sessions"; readonly sessionIds: readonly string[] };

/** How far one source of the queue can be trusted. */
export interface QueueSourceObservation {
  readonly id: string;
  readonly kind: string;
  readonly label: string;
  readonly ownerScope: ReadOwnerScope;
  readonly enabled: boolean;
  readonly state: "loading" | "stale" | "ready" | "error" | "unavailable";
  /** When the last successful read ended, as ISO text. */
  readonly observedAt: string | null;
  readonly complete: boolean;
  readonly coverage: QueueSourceCoverage;
}
