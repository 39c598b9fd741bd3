import { getOptionalDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";

/** Names the signed-in account and its server. State kept under another key must not be shown. */
export function currentLiveOwnerKey(): string {
  const session = getOptionalDefaultZanvoZodaHost()?.ui?.accountSession;
  return JSON.stringify([session?.accountId, session?.serverUrl]);
}
