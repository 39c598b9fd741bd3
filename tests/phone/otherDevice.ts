/*
 * Signs a second client in to an existing account and returns its sessions, a lookup by name and a
 * way to close it. The bootstrap data is hydrated first and the sessions refreshed after it, so
 * both have finished before the caller gets anything.
 */
import { Encryption } from "@zanvo/sync";
import { sessionName } from "@zanvo/zoda/app/sessions/sessionName";
import { bootstrapStandaloneZanvoZodaHost } from "@zanvo/zoda/codeHost/hostBootstrap";
import type { ComputerAccount } from "../../dev/platform/devicePairings";

/** Opens the account on another device, such as a browser, which works without the phone's tunnel. */
export async function openOnOtherDevice(account: ComputerAccount) {
  const { accountId, serverUrl } = account;
  const { host, dispose } = bootstrapStandaloneZanvoZodaHost({
    serverPersistence: true,
    serverUrl,
    accountContentKey: async () => account.accountContentKey,
    syncCrypto: Encryption,
    fetchImpl: (url, init) => account.authorizedFetch(String(url), init),
    ui: { accountSession: { accountId, serverUrl } },
  });
  await host.hydrateAccountBootstrap(await host.api.fetchJson("/v3/bootstrap"), accountId);
  await host.sessions.refreshSessions();
  return {
    sessions: host.sessions,
    // Reads a new snapshot on every call, so a caller can repeat it until the session appears.
    // With duplicate names the first match wins.
    sessionCalled(name: string): string {
      const found = [...host.store.getSnapshot().sessions.values()].find(
        (session) => sessionName(session) === name,
      );
      if (!found) throw new Error(`There is no session "${name}".`);
      return found.id;
    },
    close(): void {
      host.clearAccountData();
      dispose();
    },
  };
}
