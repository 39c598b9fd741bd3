/** Creates an account, shows its recovery key, and opens it when the person continues. */
import { createAuthV3Account } from "@zanvo/zoda/authV3/account/browserAccounts";
import type { UnlockedBrowserProfile } from "@zanvo/zoda/browserVault/profileTypes";
import { messageOf } from "../authGateFailure";
import type { GateSession } from "../gateSession";
import type { NewAccount } from "../gateStore";
import { pageServerUrl } from "./pageServer";
import {
  assertPageSecure,
  chosenProtection,
  findStoredProfile,
  openStoredAccount,
  setupErrorText,
  startSetup,
} from "./storedAccount";

export async function createAccount(session: GateSession): Promise<void> {
  const { store, vault, agent } = session;
  if (store.state.view !== "creating") return;
  // Offers a name again if the person has left the field empty.
  store.show("creating");
  const { form } = store.state;
  const { protection, pin } = chosenProtection(form);
  try {
    assertPageSecure();
    // Once the server has made the account, a refused PIN is much harder to take back.
    vault.assertProtection?.(protection, pin);
  } catch (error) {
    store.showWithError("creating", messageOf(error));
    return;
  }

  // A later lock must not find an interrupted account to close, or it would leave the recovery key page.
  session.runtimes.closeForLock();
  const lockAfterFailure = startSetup(session);
  store.editForm({ acknowledged: false, recoveryWarningOpen: false });
  try {
    // An account from an earlier attempt is reused, so that no second one is left on the server.
    const account = store.state.newAccount ?? {
      ...(await createAuthV3Account({
        serverUrl: await pageServerUrl(session, form.serverUrl),
        accountName: form.accountName,
        protection,
        pin,
        agent,
      })),
      stored: null,
    };
    store.holdNewAccount(account);
    const { header } = await storeNewAccount(session, account);
    const { profileId } = header;
    await agent.adoptCreatedAccount({ ...account.material, profileId, protection });
    await session.refreshProfiles();
    store.show("recovery-confirmation");
  } catch (error) {
    await lockAfterFailure("account-creation-failed");
    const view = store.state.newAccount ? "recovery-confirmation" : "creating";
    store.showWithError(view, setupErrorText(error, form.serverUrl));
  }
}

/** "Continue" on the recovery key step. Picks up wherever `createAccount` failed. */
export async function finishAccountSetup(session: GateSession): Promise<void> {
  const { store, vault } = session;
  const { view, form, newAccount } = store.state;
  if (view !== "recovery-confirmation" || !newAccount) return;
  store.editForm({ recoveryWarningOpen: false });
  startSetup(session);
  try {
    // Another tab may have removed the profile since, or the browser's data were cleared.
    let header = newAccount.stored && (await findStoredProfile(session, newAccount.profile));
    let unlocked: UnlockedBrowserProfile | undefined;
    if (!header) {
      unlocked = await storeNewAccount(session, newAccount);
      header = unlocked.header;
    }
    const { profileId } = header;
    if (form.acknowledged) await vault.confirmRecovery(profileId, newAccount.recoveryKey);
    await openStoredAccount(
      session,
      header,
      async () => unlocked ?? vault.unlock(profileId, chosenProtection(form).pin),
    );
    store.holdNewAccount(null);
    store.editForm({ acknowledged: false });
  } catch (error) {
    store.showWithError("recovery-confirmation", setupErrorText(error, form.serverUrl));
  }
}

/** Uses the protection that is chosen now, which the person may have changed after a refusal. */
async function storeNewAccount(
  session: GateSession,
  account: NewAccount,
): Promise<UnlockedBrowserProfile> {
  const { store, vault } = session;
  const { protection, pin } = chosenProtection(store.state.form);
  // An earlier write may have gone through although its response was lost.
  const existing = await findStoredProfile(session, account.profile);
  if (existing && existing.protection !== protection) {
    throw new Error(
      "The saved account protection changed. Use its existing profile or recovery key.",
    );
  }
  const unlocked = existing
    ? await vault.unlock(existing.profileId, pin)
    : await vault.createProfile({ ...account.profile, protection, pin });
  store.holdNewAccount({ ...account, stored: unlocked.header });
  store.select(unlocked.header);
  return unlocked;
}
