import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import type { ReasoningEffortLevel } from "@zanvo/zoda/modelCatalog/reasoningEffort";
import type { SessionAttention, UndeliveredMessages } from "./storeMessage";
import type { StoreRow } from "./storeRow";

/** Where a session's tools run. */
export type ExecutionTarget =
  | { readonly kind: "browser-sandbox" }
  | { readonly kind: "registered-machine"; readonly machineId: string };

/** The agent runtime of a session. Only the built-in runtime has no configuration id. */
export interface AgentRuntimeBinding {
  readonly runtimeId: string;
  readonly configurationId?: string | null;
}

export type SessionPurpose = "project-triage" | "project-planning";
export type ThoughtMode = ReasoningEffortLevel | "off";

/** The store fills in the required fields; the optional ones are absent until a writer sets them. */
export interface Session {
  readonly id: string;
  readonly seq: number;
  readonly createdAt: number;
  readonly updatedAt: number;
  /** The server's flag that the session's runner is online. */
  readonly active: boolean;
  readonly activeAt: number;
  /** Decrypted: title, summary, `zodaConfig`, command runtime, provider status and the like. */
  readonly metadata: UnknownRecord | null;
  readonly metadataVersion: number;
  readonly agentState: UnknownRecord | null;
  readonly agentStateVersion: number;
  readonly thinking: boolean;
  /** 0 when not thinking. */
  readonly thinkingAt: number;
  readonly presence: "online" | 0;

  /** The runner state as last reported by a server row or an activity event. */
  readonly runnerAttached?: boolean;
  readonly archived?: boolean;
  readonly attention?: SessionAttention | null;
  readonly lastMessageAt?: number | null;
  readonly lastMessagePreview?: string | null;
  /** `sessionKinds.ts` tells what the known ones stand for. */
  readonly kind?: string | null;
  readonly sessionPurpose?: SessionPurpose | null;
  readonly workItemId?: string | null;
  readonly workspaceId?: string | null;
  readonly projectId?: string | null;
  readonly executionEnvironmentId?: string | null;
  readonly executionTarget?: ExecutionTarget | null;
  readonly agentRuntime?: AgentRuntimeBinding | null;
  readonly parentSessionId?: string | null;
  readonly continuationSourceSessionId?: string | null;
  readonly workflowRunId?: string | null;
  readonly draft?: string | null;
  readonly permissionMode?: string | null;
  readonly modelMode?: string | null;
  readonly thoughtMode?: ThoughtMode | null;
  readonly latestUsage?: object | null;
  readonly todos?: readonly unknown[];

  /** The last seq of the history copied into a fork; rows at or below it are inert. */
  readonly copiedHistoryFence?: number;
  readonly forkSourceSessionId?: string | null;
  /** Message id in the source session to message id in this fork. Every key begins with "msg_". */
  readonly forkMessageIdMap?: Readonly<Record<string, string>>;

  // Only the client sets the remaining fields.
  /**
   * Set while a failed change leaves open which permission mode the agent is in: the strictest of those
   * that it may be in. Messages carry it.
   */
  readonly uncertainPermissionMode?: string | null;
  /** A user turn was accepted and has not ended. */
  readonly turnInFlight?: boolean;
  readonly turnInFlightAt?: number;
  readonly activeTurnModel?: string | null;
  readonly lastTurnStopped?: boolean;
  readonly undelivered?: UndeliveredMessages | null;
}

export type SessionRow = StoreRow<Session>;

export interface SessionSummary {
  readonly id: string;
  readonly title: string | null;
  readonly machineId: string | null;
  readonly workspaceId: string | null;
  readonly metadata: UnknownRecord | null;
}
