/** The messages of a transcript as the store holds them, and the state that is read along with them. */
import type { UnknownRecord } from "@zanvo/zoda/lib/records";

/** One of the known values, or any other text that an agent reported. */
type OpenText<Known extends string> = Known | (string & Record<never, never>);

/** One event of the agent side. Only `id`, `role` and `ev` are checked; the rest is as it came. */
export interface SessionEnvelope extends UnknownRecord {
  readonly id: string;
  readonly role: string;
  readonly ev: UnknownRecord;
}

export type StoreMessageKind = OpenText<
  "user-text" | "agent-text" | "agent-event" | "agent-error" | "system" | "tool-call"
>;

export type ServicePresentation = "milestone" | "warning" | "error" | "detail";

export interface ServiceActor {
  readonly kind: string;
  readonly id: string | null;
  readonly name: string | null;
}

/** One transcript message. A record of an unknown form also keeps its own fields at run time. */
export interface StoreMessage {
  readonly id: string;
  /** Null only on an optimistic message whose server row is not known. */
  readonly seq: number | null;
  readonly createdAt: number;
  readonly kind?: StoreMessageKind;
  readonly role?: OpenText<"user" | "agent" | "system">;
  /** Null for a row that did not decrypt. */
  readonly text?: string | null;
  readonly content?: unknown;
  readonly localId?: string;
  readonly displayText?: string | null;
  readonly meta?: UnknownRecord;
  readonly agent?: string | null;
  readonly turn?: string | null;
  readonly model?: string | null;
  readonly providerId?: string;
  readonly sessionEnvelope?: SessionEnvelope;
  readonly isThinking?: boolean;
  readonly tool?: StoreToolCall;
  readonly providerStatus?: ProviderStatusPatch;

  // Service notices.
  readonly serviceText?: string;
  readonly servicePresentation?: ServicePresentation;
  readonly serviceZoda?: string;
  readonly serviceReason?: string;
  readonly serviceSummary?: string;
  readonly serviceLimit?: SessionLimit;
  readonly integrationAccountId?: string;
  readonly actor?: ServiceActor;

  // Facts about the turn, which only the whole transcript shows.
  /** The turn ended after this gate, so it can no longer be answered. */
  readonly turnTerminal?: boolean;
  readonly userStopped?: boolean;
  readonly closesTurn?: boolean;
  /** The turn answers a question that the user asked on the side, with "/btw". */
  readonly isAside?: boolean;
  /** Completion tokens of the turn so far. */
  readonly turnTokens?: number;
  readonly turnModel?: string | null;
  readonly turnReasoningEffort?: string;
  readonly workflowRail?: boolean;
  readonly workflowRailEnd?: boolean;
  readonly workflowRound?: number;
  readonly workflowRoundCount?: number;
  readonly workflowStart?: WorkflowRailStart | null;
  readonly workflowCompletion?: WorkflowRailCompletion | null;

  // History that a fork copied from another session.
  readonly historicalFork?: boolean;
  readonly retrySourceMessageId?: string;

  // Messages that the client made itself.
  readonly updatedAt?: number;
  readonly pendingReconciliation?: boolean;
  readonly pendingSend?: boolean;
  readonly pendingSendReason?: string;
  readonly isStreaming?: boolean;
  readonly isActivityPlaceholder?: boolean;
  readonly serviceDetails?: readonly unknown[];
}

export type ToolCallState = OpenText<
  "running" | "completed" | "error" | "stopped" | "outcome-unrecorded"
>;

export interface StoreToolCall {
  readonly id: string;
  readonly name: string;
  readonly state: ToolCallState;
  readonly input?: unknown;
  /** The same value as `input`. */
  readonly arguments?: unknown;
  readonly result?: unknown;
  readonly createdAt?: number;
  readonly completedAt?: number | null;
  readonly description?: string | null;
  readonly permission?: ToolPermission;
  /** Why a non-zero exit was no failure: "no match" or "differences". */
  readonly exitNote?: string;
  readonly outcomeUnrecorded?: boolean;
}

/** A dismissed plan review is "canceled"; an open gate in copied history is "cancelled". */
export type ToolPermissionStatus = OpenText<
  "pending" | "approved" | "denied" | "expired" | "cancelled" | "canceled"
>;

export interface ToolPermission {
  /** The id of the gate, which is not the id of the call that it guards. */
  readonly id: string;
  readonly status: ToolPermissionStatus | null;
  readonly mode?: string | null;
  readonly allowedTools?: readonly string[];
  readonly decision?: string | null;
  readonly reason?: string | null;
  readonly expiresAt?: number;
  readonly expiredAt?: number;

  // Only once the permission is attached to the guarded call.
  readonly tool?: string;
  /** What the gate asks for. Show this: the guarded call's own input may differ. */
  readonly arguments?: unknown;
  readonly description?: string;
  readonly scope?: "once" | "session" | "run";
}

export interface SessionLimit {
  /** A "cost" is in US dollars. */
  readonly kind: "cost" | "tokens";
  readonly used: number;
  readonly limit: number;
  readonly source: "session_setting" | "parent_session" | "account_budget" | "runtime_default";
  readonly scope: "session" | "child";
}

export interface ProviderLimit {
  readonly name: string;
  readonly limit?: number;
  readonly remaining?: number;
  readonly resetAt?: string;
  readonly resetAfter?: unknown;
}

/** What one report says of the provider route. Its times are ISO texts. */
export type ProviderStatusPatch = {
  readonly providerId?: string;
  readonly modelId?: string;
  readonly integrationAccountId?: string;
  readonly severity?: string;
  readonly kind?: string;
  readonly message?: string;
  readonly retryAt?: string;
  readonly resetAt?: string;
  readonly remainingRequests?: number;
  readonly remainingTokens?: number;
  readonly limits?: readonly ProviderLimit[];
  readonly observedAt?: string;
  readonly source?: string;
};

/** The patches of a transcript laid over each other; `updatedAt` is in milliseconds. */
export type ProviderStatus = ProviderStatusPatch & { readonly updatedAt: number };

/** The state of the agent's slash-command workflows. */
export type CommandRuntimeState = {
  readonly loopActive?: boolean;
  readonly loopCount?: number;
  readonly loopRound?: number;
  readonly loopStatus?: string;
  readonly goalActive?: boolean;
  readonly goalText?: string;
  readonly goalStatus?: string;
  readonly scheduleActive?: boolean;
  readonly scheduleText?: string;
  readonly scheduleStatus?: string;
  readonly compactActive?: boolean;
  readonly subagentActive?: boolean;
  readonly subagentText?: string;
  readonly handoffActive?: boolean;
  readonly handoffText?: string;
  readonly btwActive?: boolean;
  readonly btwText?: string;
  readonly btwStatus?: string;
};

export type WorkflowCommand = "/loop" | "/goal" | "/schedule" | "/subagent" | "/handoff";

export interface WorkflowRailStart {
  readonly command: WorkflowCommand;
  readonly label: string;
  readonly detail: string | null;
}

export interface WorkflowRailCompletion extends WorkflowRailStart {
  readonly status: "completed" | "saved";
}

export interface ConversationMessagePosition {
  readonly id: string;
  readonly seq: number;
}

export type SessionAttention = "awaiting" | "error" | "warning";

/** User messages after the last turn boundary that no turn took up, oldest first. */
export interface UndeliveredMessages {
  readonly kind: "resume" | "resend";
  readonly messages: readonly {
    readonly id: string;
    readonly text: string;
    readonly meta: UnknownRecord | null;
  }[];
}
