import type { ZanvoZodaStoreState } from "@zanvo/zoda/records/storeSnapshot";
import { createStandaloneZanvoZodaStore } from "@zanvo/zoda/store/zodaStore";
import { setDefaultZanvoZodaHost } from "../defaultHost";
import type { StandaloneZanvoZodaHost, ZanvoZodaHost } from "../hostTypes";

/** Any other member, such as `machines: { listMachines }`, goes onto the host unchanged. */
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

/** Lacks most operations that its test does not give it: calling one of those throws. */
export type TestHost = StandaloneZanvoZodaHost;

/** Builds a signed-in code host with a real store and makes it the default host. */
export function setTestHost({
  accountId = "account-1",
  serverUrl = "https://code.example",
  token = "token-1",
  accountEpoch = 0,
  state,
  answer = () => Response.json({}),
  ui,
  sessions,
  ...members
}: TestHostOptions = {}): TestHost {
  const host: ZanvoZodaHost = {
    api: {
      getServerUrl: () => serverUrl,
      fetch: async (path, init = {}) => answer(path, init),
      fetchForIdentity: async (_identity, path, init = {}) => answer(path, init),
    },
    auth: { getAccessToken: async () => token },
    ui: { accountSession: { accountId, serverUrl }, ...ui },
    // Screens call these merely by being shown.
    sessions: {
      onSessionVisible: () => undefined,
      onSessionHidden: () => undefined,
      listQueuedMessages: async () => [],
      ...sessions,
    },
    store: createStandaloneZanvoZodaStore({ accountEpoch, ...state }),
    ...members,
  };
  setDefaultZanvoZodaHost(host);
  return host as TestHost;
}
