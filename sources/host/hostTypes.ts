/** The account and server that a request must still belong to when its answer arrives. */
export interface RequestIdentity {
  readonly accountId: string;
  readonly serverUrl: string;
}

/** Stands on the host's `ui` group while an account is signed in. */
export interface ZanvoZodaAccountSession {
  readonly accountId: string;
  readonly serverUrl: string;
}

export interface ZanvoZodaHostApi {
  getServerUrl(): string | Promise<string>;
  /** Adds the account's authorization itself. */
  fetch?(path: string, init?: RequestInit): Promise<Response>;
  /** Refuses, aborts or drops the request once the account or the server is another one. */
  fetchForIdentity?(
    identity: RequestIdentity,
    relativePath: string,
    init?: RequestInit,
  ): Promise<Response>;
}

export interface ZanvoZodaHostAuth {
  getAccessToken(): Promise<string | null | undefined>;
  /** Both take the recipient's X25519 public key and give the sealed bytes, in standard base64. */
  sealAccountContentKey?(recipientPublicKey: string): Promise<string>;
  sealDevicePairingBundle?(recipientPublicKey: string, machineId?: string | null): Promise<string>;
}

export interface ZanvoZodaHostUi {
  readonly accountSession?: ZanvoZodaAccountSession;
}

export interface ZanvoZodaHostStore {
  /** `accountEpoch` rises each time the account's data is cleared. */
  getSnapshot(): { readonly accountEpoch: number };
}

/** The object through which everything reaches the code server of the signed-in account. */
export interface ZanvoZodaHost {
  readonly api: ZanvoZodaHostApi;
  readonly auth: ZanvoZodaHostAuth;
  /** The account runtime replaces the whole group when an account is signed in. */
  ui?: ZanvoZodaHostUi;
  readonly store?: ZanvoZodaHostStore;
}
