import type { WebAccountSessionAgent } from "@zanvo/zoda/accountAgent/webAccountSessionAgent";
import type {
  AccountAuthority,
  UnlockedAccountMaterial,
} from "@zanvo/zoda/accountAgent/workerProtocol";
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";

export type RuntimeAgent = Pick<
  WebAccountSessionAgent,
  "authorizedFetchForAuthority" | "authorizedFetchForIdentity" | "getSnapshot" | "subscribe"
>;

export interface AuthV3RuntimeOptions {
  readonly agent: RuntimeAgent;
  readonly material: UnlockedAccountMaterial;
  /** As the server sent it; the factory validates it. */
  readonly bootstrap: unknown;
  /** Of the agent snapshot that reached "ready" and carried the bootstrap. */
  readonly bootstrapAuthority: AccountAuthority;
  readonly onLock: () => void | Promise<void>;
  readonly onOpenAccountMenu: () => void;
  readonly onLockAccount: () => void;
  readonly onSignOutAccount: () => void;
}

/** Everything that lives for one opening of an account. */
export interface AuthV3Runtime {
  readonly host: StandaloneZanvoZodaHost;
  readonly serverUrl: string;
  readonly accountId: string;
  readonly authorizedFetch: FetchFunction;
  /** Never rejects and waits at most 2800 ms, so that a lock always proceeds. */
  revokeWorkflowCreatorActivations(): Promise<void>;
  dispose(): void;
}

export type AuthV3RuntimeFactory = (options: AuthV3RuntimeOptions) => Promise<AuthV3Runtime>;
