import { recoverAuthV3Account } from "@zanvo/zoda/authV3/account/browserAccounts";
import type { GateSession } from "../gateSession";
import { materialFromProfile } from "../profileUnlock";
import { pageServerUrl } from "./pageServer";
import {
  assertPageSecure,
  chosenProtection,
  openNewlyStored,
  setupErrorText,
  startSetup,
} from "./storedAccount";

/** Regains an account with its recovery key. The account's other devices stay signed in. */
export async function recoverAccount(session: GateSession): Promise<void> {
  const { store, vault, agent } = session;
  const { view, form } = store.state;
  if (view !== "recovering") return;
  const lockAfterFailure = startSetup(session);
  try {
    assertPageSecure();
    const { profile, recoveryKey } = await recoverAuthV3Account({
      serverUrl: await pageServerUrl(session, form.serverUrl),
      accountName: form.recoverName,
      recoveryKey: form.recoveryKey,
      ...chosenProtection(form),
      revokeExistingSessions: false,
      agent,
    });
    // The server has accepted the recovery key, so a profile with a forgotten PIN may go.
    const stored = await (vault.replaceProfile?.(profile) ?? vault.createProfile(profile));
    await vault.confirmRecovery(stored.header.profileId, recoveryKey);
    await agent.adoptCreatedAccount(materialFromProfile(stored));
    store.holdNewAccount(null);
    store.editForm({ recoverName: "", recoveryKey: "" });
    await openNewlyStored(session, stored);
  } catch (error) {
    await lockAfterFailure("account-recovery-failed");
    store.showWithError("recovering", setupErrorText(error, form.serverUrl));
  }
}
