import type { ZanvoZodaStore, ZanvoZodaStoreState } from "@zanvo/zoda/records/storeSnapshot";
import { createStandaloneZanvoZodaStore } from "@zanvo/zoda/store/zodaStore";
import { setDefaultZanvoZodaHost } from "../defaultHost";
import type { ZanvoZodaHost } from "../hostTypes";

/** Any other member, such as `sessions: { sendMessage }`, goes onto the host unchanged. */
export interface TestHostOptions extends Partial<Omit<ZanvoZodaHost, "store">> {
  readonly accountId?: string;
  readonly serverUrl?: string;
  readonly token?: string | null;
  readonly accountEpoch?: number;
  /** The initial contents of the host's store. */
  readonly state?: Partial<ZanvoZodaStoreState>;
  /** Responds to every request, including the identity-bound ones. */
  readonly answer?: (path: string, init: RequestInit) => Response | Promise<Response>;
}

export type TestHost = ZanvoZodaHost & { readonly store: ZanvoZodaStore };

/** Builds a signed-in code host with a real store and makes it the default host. */
export function setTestHost({
  accountId = "account-1",
  serverUrl = "https://code.example",
  token = "token-1",
  accountEpoch = 0,
  state,
  answer = () => Response.json({}),
  ui,
  ...members
}: TestHostOptions = {}): TestHost {
  const host: TestHost = {
    api: {
      getServerUrl: () => serverUrl,
      fetch: async (path, init = {}) => answer(path, init),
      fetchForIdentity: async (_identity, path, init = {}) => answer(path, init),
    },
    auth: { getAccessToken: async () => token },
    ui: { accountSession: { accountId, serverUrl }, ...ui },
    store: createStandaloneZanvoZodaStore({ accountEpoch, ...state }),
    ...members,
  };
  setDefaultZanvoZodaHost(host);
  return host;
}
