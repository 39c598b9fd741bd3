/** The code host: the one object through which screens and services reach the account. */
import type { SeedRecord } from "@zanvo/zoda/records/outgoingMessage";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import type { ZanvoZodaStore } from "@zanvo/zoda/records/storeSnapshot";
import type { ZodaTurnMetadata } from "@zanvo/zoda/records/turnMetadata";
import type {
  AuthoredSubmissionHandleStore,
  StatusMachineBinding,
  WorkflowSessionService,
} from "./accountServices";
import type {
  SessionOperations,
  ZanvoZodaHostMachines,
  ZanvoZodaHostWorkspaces,
} from "./hostGroups";
import type { ProviderAuthorizationHost } from "./providerAuthorization";
import type { ZanvoZodaTargetRuntime } from "./targetRuntime";

/** Present on the host's `ui` group while an account is signed in. */
export interface ZanvoZodaAccountSession extends RequestIdentity {
  readonly accountName?: string;
  /** Which of the account's machines this computer is. Only the desktop shell knows. */
  readonly statusMachine?: StatusMachineBinding;
  openMenu?(): void;
  lock?(): void;
  signOut?(): void;
}

export interface WorkflowRunHistoryOptions {
  readonly slug?: string;
  readonly status?: string;
  readonly limit?: number;
  readonly offset?: number;
}

export interface WorkflowRunHistory {
  readonly runs: readonly unknown[];
  readonly total: number;
}

export interface ZanvoZodaHostApi {
  getServerUrl(): string | Promise<string>;
  /** Adds the account's authorization and returns the response whatever its status. */
  fetch?(path: string, init?: RequestInit): Promise<Response>;
  /** Refuses, aborts or drops the request once the account or the server has changed. */
  fetchForIdentity?(
    identity: RequestIdentity,
    relativePath: string,
    init?: RequestInit,
  ): Promise<Response>;
  /** Null for an empty or non-JSON body. A failed response throws an error with `status` and `zoda`. */
  fetchJson?(path: string, init?: RequestInit): Promise<unknown>;
  fetchWorkflowRunHistory?(
    workspaceId: string,
    options?: WorkflowRunHistoryOptions,
  ): Promise<WorkflowRunHistory>;
}

export interface ZanvoZodaHostAuth {
  getAccessToken(): Promise<string | null | undefined>;
  getAccountContentKey?(): Promise<Uint8Array | null>;
  /** Both take the recipient's X25519 public key and return the sealed bytes, in standard base64. */
  sealAccountContentKey?(recipientPublicKey: string): Promise<string>;
  sealDevicePairingBundle?(recipientPublicKey: string, machineId?: string | null): Promise<string>;
  lockProfile?(): void | Promise<void>;
}

export interface ZanvoZodaHostUi {
  readonly accountSession?: ZanvoZodaAccountSession;
  readonly providerAuthorization?: ProviderAuthorizationHost;
  readonly workflowSession?: WorkflowSessionService;
  /** Scopes device-local state, such as read markers, while no account is active. */
  readonly localStateScopeId?: string | null;
  /** Receives background failures. */
  showError?(message: string, error?: unknown): void;
}

export interface SessionRecordOperations {
  /** Resolves with the number of records that the server stored. */
  appendSeedRecords(sessionId: string, seeds: readonly SeedRecord[]): Promise<number>;
  readZodaTurnMetadata(
    sessionId: string,
    acceptedMessageId: string,
    options?: { readonly signal?: AbortSignal },
  ): Promise<ZodaTurnMetadata>;
}

export type ZanvoZodaHostSessions = SessionOperations & SessionRecordOperations;

export interface WorkspaceFileReference {
  readonly path: string;
  readonly workspaceRoot: string;
}

/** Opening and revealing exist only in the desktop shell. */
export interface ZanvoZodaHostFileReferences {
  readonly localMachineId: string | null;
  openWorkspaceFile?(file: WorkspaceFileReference): Promise<void>;
  revealWorkspaceFile?(file: WorkspaceFileReference): Promise<void>;
}

export interface ZanvoZodaRuntimeSettings {
  /** By settings area; only true allows one. */
  readonly capabilities: Readonly<Record<string, boolean>>;
  readonly label?: string;
}

/**
 * A host may lack most operations, and callers handle that. Never replace or copy `api`, `auth`,
 * `sessions` or `store` on a host: that changes its scope id and drops all work in flight.
 */
export interface ZanvoZodaHost {
  /** Waits for the session's pending configuration write and rejects when that write fails. */
  waitForSessionMetadataWrites?(sessionId: string): Promise<void>;
  /** Publishes the bootstrap's machines, workspaces and sessions in one store change. */
  hydrateAccountBootstrap?(payload: unknown, accountId: string): Promise<void>;
  /** Stops syncing, empties the store and raises the account epoch. */
  clearAccountData?(): void;
  readonly auth: ZanvoZodaHostAuth;
  readonly authoredSubmissionHandles?: AuthoredSubmissionHandleStore;
  readonly api: ZanvoZodaHostApi;
  readonly machines?: Partial<ZanvoZodaHostMachines>;
  readonly workspaces?: ZanvoZodaHostWorkspaces;
  readonly sessions?: Partial<ZanvoZodaHostSessions>;
  readonly fileReferences?: ZanvoZodaHostFileReferences;
  readonly store?: ZanvoZodaStore;
  /** The account runtime replaces the whole group when an account is signed in. */
  ui?: ZanvoZodaHostUi;
  readonly targetRuntime?: ZanvoZodaTargetRuntime;
  readonly runtimeSettings?: ZanvoZodaRuntimeSettings;
}

/** The host that this client builds. It has every operation. */
export interface StandaloneZanvoZodaHost extends ZanvoZodaHost {
  waitForSessionMetadataWrites(sessionId: string): Promise<void>;
  hydrateAccountBootstrap(payload: unknown, accountId: string): Promise<void>;
  clearAccountData(): void;
  readonly auth: ZanvoZodaHostAuth & Required<Pick<ZanvoZodaHostAuth, "getAccountContentKey">>;
  readonly api: Required<Omit<ZanvoZodaHostApi, "getServerUrl">> & { getServerUrl(): string };
  readonly machines: ZanvoZodaHostMachines;
  readonly workspaces: Required<ZanvoZodaHostWorkspaces>;
  readonly sessions: ZanvoZodaHostSessions;
  readonly fileReferences: ZanvoZodaHostFileReferences;
  readonly store: ZanvoZodaStore;
}
