/** The services that an open account has only inside the desktop shell. */
import type { AccountAuthority } from "@zanvo/zoda/accountAgent/workerProtocol";
import {
  type DesktopAccountBinding,
  zanvoNativeBindDesktopAccount,
  zanvoNativeClearDesktopAccount,
  zanvoNativeConfiguredLocalCellIdentity,
} from "@zanvo/zoda/desktop/desktopShell";
import type { StatusMachineBinding } from "@zanvo/zoda/host/accountServices";
import { onAbort } from "@zanvo/zoda/lib/abort";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { subscribeControlInvalidations } from "@zanvo/zoda/realtime/controlInvalidation";
import { log } from "./accountData";
import {
  startProductInstallReceiptSync,
  submitPendingProductInstallReceipts,
  ZODA_APPLICATION_ID,
} from "./installReceipts";
import type { AuthV3RuntimeOptions } from "./runtimeTypes";
import { createStatusMachineBinding } from "./statusMachineBinding";

/** Follows which machine this computer is, until `lifetime` aborts. */
export function startStatusMachine(
  { agent, bootstrap, bootstrapAuthority }: AuthV3RuntimeOptions,
  authority: AccountAuthority,
  lifetime: AbortSignal,
): StatusMachineBinding {
  const { accountId, serverUrl } = authority;
  const binding = createStatusMachineBinding({
    authority,
    bootstrapAuthority,
    bootstrap,
    getAccountSnapshot: () => agent.getSnapshot(),
    subscribeAccount: (listener) => agent.subscribe(listener),
    readConfiguredCell: zanvoNativeConfiguredLocalCellIdentity,
    // Each refresh asks the server again and bypasses the HTTP cache, since a cached answer could
    // name a machine that has since been replaced.
    async readBootstrap(signal) {
      const response = await agent.authorizedFetchForIdentity(
        authority,
        { accountId, serverUrl },
        "/v3/bootstrap",
        {
          cache: "no-store",
          signal,
        },
      );
      // An error reply must not be parsed as a bootstrap, so it becomes a rejection. The binding
      // answers a failed read by publishing no machine.
      if (!response.ok) throw new Error("The current machine identity could not be refreshed.");
      return response.json();
    },
  });
  const unsubscribe = subscribeControlInvalidations(["entities"], (event) => {
    // An event without an account counts as this account's: with `accountId` "acct", a missing
    // `event.accountId` becomes "acct" and passes, while "other" is dropped.
    if (event.entityType !== "machine" || (event.accountId ?? accountId) !== accountId) return;
    // A machine that went away is invalidated at once without asking the server, whereas one that
    // became ready needs a new read. Other reasons change nothing.
    if (event.reason === "removed" || event.reason === "runtime-stopped")
      binding.invalidate(event.entityId ?? null);
    else if (event.reason === "runtime-ready") void binding.refresh();
  });
  // The subscription ends before the binding does, so no invalidation event reaches a disposed
  // binding.
  onAbort(lifetime, () => {
    unsubscribe();
    binding.dispose();
  });
  return binding;
}

/** The shell has one binding. A runtime that was overtaken must not clear its successor's. */
let boundAccount: DesktopAccountBinding | null = null;

/**
 * The account is recorded before the shell is called, so an older runtime that unbinds in the
 * meantime already sees that it was overtaken.
 */
export function bindShell(account: DesktopAccountBinding): Promise<void> {
  boundAccount = account;
  return zanvoNativeBindDesktopAccount(account);
}

/**
 * Compares object identity, not fields. If an account is opened with object a and reopened with
 * object b, `unbindShell(a)` does nothing even though both describe the same account.
 */
export async function unbindShell(account: DesktopAccountBinding): Promise<void> {
  if (boundAccount === account) await zanvoNativeClearDesktopAccount();
}

export function startReceiptSync(
  accountId: string,
  authorizedFetch: FetchFunction,
  signal: AbortSignal,
): void {
  // The returned `dispose` is not kept, so `signal` is what ends the sync.
  startProductInstallReceiptSync({
    signal,
    submit: () =>
      submitPendingProductInstallReceipts({
        applicationId: ZODA_APPLICATION_ID,
        accountId,
        // The runtime opens only for a bootstrap of this same account.
        authenticatedAccountId: accountId,
        authorizedFetch,
        signal,
      }),
    onError: () =>
      log.warn(
        "pending product install receipts were not consumed; they will be retried when the window returns to the foreground or after a later authenticated startup.",
      ),
  });
}
