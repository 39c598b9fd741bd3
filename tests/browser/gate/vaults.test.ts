/*
 * Runs the same account journeys twice, once with the profiles kept by the browser and once with
 * the vault offered by the site. The `shared` flag selects the vault before a page opens, and also
 * the expected result where the two differ: the text for a wrong PIN, the site's copy of the
 * profile, and the offer of a passkey. Reloads and further tabs show that an account was really
 * stored and is not just held in the page's memory.
 */
import type { Page } from "playwright-core";
import { describe, expect, test, vi } from "vitest";
import { createComputerAccount, offerDevicePairing } from "../../../dev/platform/devicePairings";
import { PATIENT } from "../webClient";
import {
  chooseFromMenu,
  createAccount,
  enterPin,
  fillCreateStep,
  fillRecoverStep,
  isSignedIn,
  keepRecoveryKey,
  lock,
  pinField,
  press,
  sees,
} from "./gateScreens";
import {
  DEDICATED_WORKERS,
  expectNoSecretStored,
  openBrowser,
  openTab,
  PIN,
  setUpGateSite,
  site,
} from "./gateSite";

setUpGateSite();

describe.each([
  ["per-browser vault", false],
  ["shared device vault", true],
])("with the %s", (_vault, shared) => {
  // The flag is set first, because the page looks for the vault while it loads.
  function openBrowserWithVault(): Promise<Page> {
    site.deviceVault.offered = shared;
    return openBrowser();
  }

  test("a new account survives a reload, a lock and an unlock, and can be removed", async () => {
    const page = await openBrowserWithVault();
    await createAccount(page, "Ada");
    await page.reload();
    await isSignedIn(page, "Ada");
    await lock(page);
    await press(page, "Unlock");
    await isSignedIn(page, "Ada");
    expect(await page.evaluate(() => accountProbes.requestStatus())).toBe(200);
    // With the shared vault the account name can be read in the site's document. Otherwise that
    // document must stay without it.
    expect(site.deviceVault.document.includes("Ada")).toBe(shared);

    await chooseFromMenu(page, "Remove from this device");
    await press(page, "Remove account");
    await sees(page, "Welcome to Zanvo");
  });

  test("a PIN keeps the secrets sealed, and is never left in its field", async () => {
    const page = await openBrowserWithVault();
    await createAccount(page, "Ada", PIN);
    await expectNoSecretStored(page);
    await lock(page);
    await page.reload();
    await enterPin(page, "9876");
    await sees(page, shared ? "Incorrect PIN." : "The profile could not be unlocked.");
    // Checked after a refused PIN here, and again below after an accepted one followed by a lock.
    expect(await pinField(page).inputValue()).toBe("");
    await enterPin(page, PIN.pin);
    await lock(page);
    expect(await pinField(page).inputValue()).toBe("");
  });

  test("the recovery key gets past a forgotten PIN", async () => {
    const page = await openBrowserWithVault();
    const recoveryKey = await createAccount(page, "Ada", PIN);
    await lock(page);
    await press(page, "Recover account");
    // The recovery form opened from the locked account already carries its name.
    expect(await page.getByLabel("Account name").inputValue()).toBe("Ada");
    await fillRecoverStep(page, "Ada", recoveryKey);
    await isSignedIn(page, "Ada");
    await page.reload();
    // No PIN is entered after this reload, so the forgotten one no longer stands in the way.
    await isSignedIn(page, "Ada");
  });

  test("a browser joins by pairing", async () => {
    const page = await openBrowserWithVault();
    const machine = {
      id: "desk",
      active: true,
      metadata: { signingPublicKey: "a", keyExchangePublicKey: "b" },
    };
    const account = await createComputerAccount(site.serverUrl);
    const offer = await offerDevicePairing(account, machine, site.serverUrl);
    await page.getByText("Connect from another device").click();
    await page.getByLabel("Connection code").fill(offer.code.toLowerCase());
    await press(page, "Connect");
    // `waitUntil` returns the first truthy value, here the code on the approving side. The browser
    // has to show the same code before the pairing is approved.
    await sees(page, await vi.waitUntil(() => offer.verificationCode(), PATIENT));
    await offer.approve();
    await isSignedIn(page, "Computer");
    await page.reload();
    await isSignedIn(page, "Computer");
  });

  test("two tabs that create accounts at the same time lose neither", async () => {
    site.deviceVault.offered = shared;
    // With a worker for each tab, the two creations are not put in order by one shared worker.
    const first = await openBrowser(DEDICATED_WORKERS);
    const second = await openTab(first.context());
    // Both forms are filled before either is sent, so the two creations overlap as closely as
    // possible.
    await Promise.all([fillCreateStep(first, "Ada", PIN), fillCreateStep(second, "Bob", PIN)]);
    await Promise.all([press(first, "Create account"), press(second, "Create account")]);
    await Promise.all([keepRecoveryKey(first), keepRecoveryKey(second)]);
    await Promise.all([isSignedIn(first, "Ada"), isSignedIn(second, "Bob")]);

    // A new tab has to read the accounts from the vault, so a lost write would show here even
    // though both creating tabs look right.
    const third = await openTab(first.context());
    await Promise.all([sees(third, "Ada"), sees(third, "Bob")]);
  });

  test("a passkey is offered only where the vault can hold it", async () => {
    const page = await openBrowserWithVault();
    await fillCreateStep(page, "Ada");
    await press(page, "Advanced");
    await sees(page, "Set PIN");
    // `count` does not wait, so the "Set PIN" choice is awaited first. Otherwise a zero could just
    // mean that the choices were not drawn yet.
    expect(await page.getByText("Passkey").count()).toBe(shared ? 0 : 1);
  });
});
