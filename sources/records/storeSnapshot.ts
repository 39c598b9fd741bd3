/** The shape of the account's store. Published maps and records are never changed in place. */
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import type { Machine, MachineRow } from "./machine";
import type { ReadOwnerScope } from "./ownerScope";
import type { Session, SessionRow, ThoughtMode } from "./session";
import type { ConversationMessagePosition, StoreMessage } from "./storeMessage";
import type { TranscriptUsageState } from "./usage";
import type { Workspace, WorkspaceRow } from "./workspace";

export interface SessionMessagesLoadState {
  readonly status: "idle" | "loading" | "refreshing" | "ready" | "error" | "unreadable";
  /** While "refreshing", the failure of the load before. */
  readonly error: string | null;
}

/** What the projection derives from a whole transcript besides its messages. */
export interface SessionReducerState extends TranscriptUsageState {
  readonly zodaSessionTurnReceipts?: unknown;
}

export interface SessionMessagesExtra {
  readonly conversationMessagePositions?: readonly ConversationMessagePosition[];
  readonly reducerState?: SessionReducerState;
  /** Plan reviews that stay canceled whatever a reloaded transcript says; oldest first. */
  readonly dismissedZodaPlanReviewIds?: readonly string[];
}

export interface SessionMessagesEntry extends SessionMessagesExtra {
  /** Oldest first. */
  readonly messages: readonly StoreMessage[];
  /** Stays true through later refreshes and failures. */
  readonly isLoaded: boolean;
  readonly loadState: SessionMessagesLoadState;
}

/** The whole output so far of the turn that is running. */
export interface StreamingTextEntry {
  readonly text: string;
  /** The text is reasoning, not the answer. */
  readonly thinking: boolean;
  readonly model: string | null;
  readonly providerId: string | null;
  readonly turn: string | null;
  readonly seq: number;
  readonly updatedAt: number;
}

export const RESOURCE_NAMES = ["machines", "workspaces", "sessions"] as const;
export type ResourceName = (typeof RESOURCE_NAMES)[number];

export interface ResourceLoadState {
  readonly status: "idle" | "loading" | "refreshing" | "ready" | "error";
  readonly error: string | null;
  /** The account epoch of the latest load. */
  readonly epoch: number;
  readonly readyAt: number | null;
  readonly requestGeneration: number;
  /** The owner of the records now held, when the load that published them named one. */
  readonly ownerScope?: ReadOwnerScope;
}

/** The token of one load. Only the load that began last may publish. */
export interface ResourceLoadRequest {
  readonly accountEpoch: number;
  readonly requestGeneration: number;
  readonly ownerScope?: ReadOwnerScope;
}

export type ResourceSnapshot = (
  | { readonly resource: "machines"; readonly rows: readonly MachineRow[] }
  | { readonly resource: "workspaces"; readonly rows: readonly WorkspaceRow[] }
  | { readonly resource: "sessions"; readonly rows: readonly SessionRow[] }
) & {
  /** Sets `isDataReady`; read for sessions only. */
  readonly dataReady?: boolean;
};

export interface AccountSnapshot {
  readonly machines: readonly MachineRow[];
  readonly workspaces: readonly WorkspaceRow[];
  readonly sessions: readonly SessionRow[];
  readonly epoch?: number;
  readonly requests?: Readonly<Partial<Record<ResourceName, ResourceLoadRequest>>>;
}

export interface ZanvoZodaStoreState {
  readonly localSettings: UnknownRecord;
  readonly sessions: ReadonlyMap<string, Session>;
  readonly sessionMessages: ReadonlyMap<string, SessionMessagesEntry>;
  readonly streamingText: ReadonlyMap<string, StreamingTextEntry>;
  readonly machines: ReadonlyMap<string, Machine>;
  readonly workspaces: ReadonlyMap<string, Workspace>;
  readonly resourceStates: Readonly<Record<ResourceName, ResourceLoadState>>;
  /** Rises by one each time the account's data is cleared. */
  readonly accountEpoch: number;
  readonly isDataReady: boolean;
}

/** Every operation works on the store's current state, whichever snapshot it was taken from. */
export interface ZanvoZodaStoreOperations {
  /** Forgets the recorded owner, so the next list replaces the records and drops all transcripts. */
  applySessions(rows: readonly SessionRow[], replace?: boolean): void;
  /** False, with no change, when the scope does not own the store's sessions. */
  applyScopedSessions(rows: readonly SessionRow[], ownerScope: ReadOwnerScope): boolean;
  updateSessionPermissionMode(sessionId: string, mode: string | null): void;
  updateSessionModelMode(sessionId: string, mode: string | null): void;
  updateSessionThoughtMode(sessionId: string, mode: ThoughtMode | null): void;
  applyLocalSettings(patch: UnknownRecord): void;
  setSessionArchived(sessionId: string, archived: boolean): void;
  deleteSession(sessionId: string): void;
  applyMachines(rows: readonly MachineRow[], replace?: boolean): void;
  applyWorkspaces(rows: readonly WorkspaceRow[], replace?: boolean): void;
  /** Only stores of other programs have it. */
  removeWorkspace?(id: string): void;

  /** Replaces the transcript, keeping sent messages that the new list cannot contain yet. */
  applySessionMessages(
    sessionId: string,
    messages: readonly StoreMessage[],
    extra?: SessionMessagesExtra,
  ): void;
  unloadSessionMessages(sessionId: string): void;
  setSessionMessagesLoadState(sessionId: string, loadState: SessionMessagesLoadState): void;
  appendSessionMessage(sessionId: string, message: StoreMessage): void;
  upsertSessionMessageByLocalId(sessionId: string, message: StoreMessage): void;
  removeSessionMessageByLocalId(sessionId: string, localId: string): void;
  /** Null clears. While a stream continues, at most one entry per 80 ms is published. */
  applyStreamingText(sessionId: string, entry: StreamingTextEntry | null): void;
  /** The entry waiting to be published, else the published one. */
  newestStreamingText?(sessionId: string): StreamingTextEntry | null;

  setDataReady(isDataReady: boolean): void;
  beginResourceLoad(
    resource: ResourceName,
    ownerScope?: ReadOwnerScope | null,
  ): ResourceLoadRequest;
  isCurrentResourceLoad(resource: ResourceName, request: ResourceLoadRequest | undefined): boolean;
  completeResourceLoad(resource: ResourceName, request: ResourceLoadRequest): void;
  failResourceLoad(resource: ResourceName, error: unknown, request: ResourceLoadRequest): void;
  /** False, with no change, when the request is stale. */
  applyResourceSnapshot(snapshot: ResourceSnapshot, request: ResourceLoadRequest): boolean;
  /** Publishes all three resources in one change, or none of them. */
  applyAccountSnapshot(snapshot: AccountSnapshot): boolean;
  clearAccountData(): void;
}

export interface ZanvoZodaStoreSnapshot extends ZanvoZodaStoreState, ZanvoZodaStoreOperations {}

export interface ZanvoZodaStore {
  /** The same object until something changes. */
  getSnapshot(): ZanvoZodaStoreSnapshot;
  /** Listeners run synchronously. An error in one reaches the caller of the store operation. */
  subscribe(listener: () => void): () => void;
}
