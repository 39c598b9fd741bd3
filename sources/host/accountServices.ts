/** The services that the account runtime attaches to the host for one account. */
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";

/** Knows which of the account's machines is this computer. */
export interface StatusMachineBinding {
  /** This computer's machine id. */
  getSnapshot(): string | null;
  subscribe(listener: () => void): () => void;
  /** Never rejects: a failure publishes no machine. */
  refresh(): Promise<void>;
  /** Forgets the machine, unless the id names another one. */
  invalidate(machineId: string | null): void;
  dispose(): void;
}

/** The workflow designer's own account session. */
export interface WorkflowSession {
  readonly activationId: string;
  readonly accountId: string;
  readonly serverBaseUrl: string;
  authorizedFetch(input: RequestInfo | URL, init?: RequestInit): Promise<Response>;
}

export interface WorkflowSessionLease<Session = WorkflowSession> {
  readonly session: Session;
  /** The last release closes the session, and rejects if its activation could not be revoked. */
  release(): Promise<void>;
}

export interface WorkflowSessionService<Session = WorkflowSession> {
  acquire(request?: { readonly signal?: AbortSignal }): Promise<WorkflowSessionLease<Session>>;
}

export type AuthoredSubmissionSurface = "composer" | "task-editor";

export interface AuthoredSubmissionScope extends RequestIdentity {
  readonly projectId: string;
  readonly surface: AuthoredSubmissionSurface;
}

export interface AuthoredSubmissionHandle {
  readonly schemaVersion: 1 | 2;
  readonly identity: RequestIdentity;
  readonly projectId: string;
  readonly surface: AuthoredSubmissionSurface;
  readonly workItemId: string;
  readonly idempotencyKey: string;
}

export interface AuthoredSubmissionHandleStore {
  read(scope: AuthoredSubmissionScope): Promise<AuthoredSubmissionHandle | null>;
  /** Stores the handle; rejects while a different one is stored for the scope. */
  claim(scope: AuthoredSubmissionScope, handle: AuthoredSubmissionHandle): Promise<void>;
  /** Removes the stored handle, which must equal the given one. */
  clear(scope: AuthoredSubmissionScope, handle: AuthoredSubmissionHandle): Promise<void>;
}
