import { setDefaultZanvoZodaHost } from "../defaultHost";
import type { ZanvoZodaHost } from "../hostTypes";

export interface TestHostOptions {
  readonly accountId?: string;
  readonly serverUrl?: string;
  readonly token?: string | null;
  readonly accountEpoch?: number;
  /** Answers every request, the identity-bound ones too. */
  readonly answer?: (path: string, init: RequestInit) => Response | Promise<Response>;
}

/** A signed-in code host for tests, made the default one. */
export function setTestHost({
  accountId = "account-1",
  serverUrl = "https://code.example",
  token = "token-1",
  accountEpoch = 0,
  answer = () => Response.json({}),
}: TestHostOptions = {}): ZanvoZodaHost {
  const host: ZanvoZodaHost = {
    api: {
      getServerUrl: () => serverUrl,
      fetch: async (path, init = {}) => answer(path, init),
      fetchForIdentity: async (_identity, path, init = {}) => answer(path, init),
    },
    auth: { getAccessToken: async () => token },
    ui: { accountSession: { accountId, serverUrl } },
    store: { getSnapshot: () => ({ accountEpoch }) },
  };
  setDefaultZanvoZodaHost(host);
  return host;
}
