import type { AuthoredSubmissionHandleStore } from "@zanvo/zoda/host/accountServices";
import type { ZanvoZodaHostAuth, ZanvoZodaHostUi } from "@zanvo/zoda/host/hostTypes";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import type { SyncUpdateTransportFactory } from "@zanvo/zoda/realtime/syncUpdateTransport";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import type { ZanvoZodaStore } from "@zanvo/zoda/records/storeSnapshot";
import type { TerminalTransport } from "@zanvo/zoda/records/terminal";
import type { LocalSettingsStorage } from "@zanvo/zoda/store/localSettings";
import type { InitialStoreState } from "@zanvo/zoda/store/zodaStore";
import type { BrokerTransport } from "./hostAdapters/brokerTransport";
import type { MachineRpc } from "./machineOperations/machineRpc";
import type { SyncCrypto, SyncNotificationSinks } from "./syncClient/syncClientTypes";

/** A value, or a function that is asked for it at every use. */
type Provided<Value> = Value | (() => Value | Promise<Value>);

export interface ZanvoZodaHostOptions
  extends SyncNotificationSinks,
    Pick<ZanvoZodaHostAuth, "sealAccountContentKey" | "sealDevicePairingBundle"> {
  readonly serverUrl?: string;
  readonly accessToken?: Provided<string | null | undefined>;
  /** Bytes, base64 or base64url. */
  readonly accountContentKey?: Provided<Uint8Array | string | null | undefined>;
  /** Without it the host is local-only: sessions and workspaces live only in its store. */
  readonly serverPersistence?: boolean;
  /** Decrypts machine records and enables the encrypted sync client. */
  readonly syncCrypto?: SyncCrypto;
  readonly syncUpdates?: SyncUpdateTransportFactory;

  /** A ready-made store. The host then neither seeds nor persists its local settings. */
  readonly store?: ZanvoZodaStore;
  readonly initialState?: InitialStoreState;
  readonly localSettingsStorage?: LocalSettingsStorage;

  readonly fetchImpl?: FetchFunction;
  /** Replaces `fetchImpl` and turns the terminals' input sockets off. */
  readonly p2pTunnel?: { readonly fetch: FetchFunction };
  /** Carries every request when given. */
  readonly brokerTransport?: Pick<BrokerTransport, "request">;
  /** Supplies a fresh token for the one retry of a JSON request that was not authorized. */
  onAuthRefresh?(): string | null | undefined | Promise<string | null | undefined>;
  authenticatedFetchForIdentity?(
    identity: RequestIdentity,
    relativePath: string,
    init?: RequestInit,
  ): Promise<Response>;

  readonly machineRpc?: MachineRpc;
  readonly terminalTransport?: TerminalTransport;
  readonly localExecutionTargetMachineId?: string | null;

  readonly onLockProfile?: ZanvoZodaHostAuth["lockProfile"];
  readonly authoredSubmissionHandles?: AuthoredSubmissionHandleStore;
  readonly ui?: ZanvoZodaHostUi;
}
