/*
 * Checks the ways into an account and the ways they fail: PIN, passkey, recovery key, missing
 * client files and a mistyped server address. Each test opens its own page with the per-browser
 * vault, brings about one refusal or loss, and in most cases goes on until the account is open, so
 * a failure must also leave a way forward. Tests of timing, dialogs and requests set up their
 * clock or listeners before the step they observe.
 */
import { expect, test } from "vitest";
import { PATIENT } from "../webClient";
import {
  addAuthenticator,
  createAccount,
  enterPin,
  fillCreateStep,
  fillRecoverStep,
  isSignedIn,
  keepRecoveryKey,
  lock,
  press,
  sees,
} from "./gateScreens";
import { expectNoSecretStored, openBrowser, PIN, setUpGateSite } from "./gateSite";

setUpGateSite();

test("three wrong PINs block the right one for a while", async () => {
  const page = await openBrowser();
  await createAccount(page, "Ada", PIN);
  await lock(page);
  // Stops the page's clock, so the block cannot run out while the PINs are being typed.
  await page.clock.setFixedTime(Date.now());
  for (const pin of ["9876", "9875", "9874"]) {
    await enterPin(page, pin);
    await sees(page, "The profile could not be unlocked.");
  }
  await enterPin(page, PIN.pin);
  await sees(page, "Too many unlock attempts. Try again in 2 seconds.");
  // Counted from the present real time, which is no earlier than the frozen one, so at least the
  // full 2 seconds have passed for the page.
  await page.clock.setFixedTime(Date.now() + 2000);
  await enterPin(page, PIN.pin);
  await isSignedIn(page, "Ada");
});

test("a passkey seals the profile and opens it after a reload", async () => {
  const page = await openBrowser();
  // Has to be there before the account is created, because creating it also creates the passkey.
  const setUserVerified = await addAuthenticator(page);
  await createAccount(page, "Ada", "passkey");
  await expectNoSecretStored(page);
  await lock(page);
  await page.reload();
  await press(page, "Use passkey");
  // Locking needs the account menu, so this also proves that the passkey opened the account.
  await lock(page);

  await setUserVerified(false);
  await press(page, "Use passkey");
  await sees(page, "Passkey unlock was cancelled.");
});

test("a refused passkey can be swapped for another protection without losing the account", async () => {
  const page = await openBrowser();
  // Verification is switched off before the passkey is requested, so the account is made but its
  // passkey is refused.
  await (await addAuthenticator(page))(false);
  await fillCreateStep(page, "Ada", "passkey");
  await press(page, "Create account");
  await sees(page, "Your account was created. Passkey creation was cancelled.");
  await page.getByText("No PIN", { exact: true }).click();
  await keepRecoveryKey(page);
  await isSignedIn(page, "Ada");
});

test("the page with a new recovery key is not left without a warning", async () => {
  const page = await openBrowser();
  await fillCreateStep(page, "Ada");
  await press(page, "Create account");
  // Pressed without confirming that the key was kept, which brings up the choice between saving it
  // first and going on without a backup.
  await press(page, "Continue");
  await page.getByTestId("authv3-save-recovery-first").click();

  // Listening starts before the close, or the dialog could appear unheard.
  const warning = page.waitForEvent("dialog");
  await page.close({ runBeforeUnload: true });
  expect((await warning).type()).toBe("beforeunload");
  // Dismissing the dialog keeps the page open, so the same screen can be finished below.
  await (await warning).dismiss();
  await press(page, "Continue");
  await page.getByTestId("authv3-continue-without-backup").click();
  await isSignedIn(page, "Ada");
});

test("a page whose files were replaced by a deployment reloads once, and then says what is wrong", async () => {
  const page = await openBrowser();
  await createAccount(page, "Ada", PIN);
  await lock(page);

  let pagesLoaded = 0;
  let refused = 0;
  // Registered after the lock, so the count starts with the reload below: that is one, and the
  // page's own reload makes two.
  page.on("request", (request) => {
    if (request.isNavigationRequest()) pagesLoaded += 1;
  });
  const client = /signedInClient/;
  await page.route(client, async (route) => {
    await route.fulfill({ status: 404 });
    refused += 1;
  });
  // Waits just until the navigation is committed, as the page is expected to replace itself while
  // loading.
  await page.reload({ waitUntil: "commit" });
  // One refusal for each of the two page loads. The PIN is entered after the second, so it is not
  // typed into a page about to reload.
  await expect.poll(() => refused, PATIENT).toBe(2);
  await enterPin(page, PIN.pin);
  await sees(page, "Zanvo could not load all of its files.");
  // Still two after the message, so the page does not reload in a loop.
  expect(pagesLoaded).toBe(2);

  await page.unroute(client);
  await page.reload();
  await enterPin(page, PIN.pin);
  await isSignedIn(page, "Ada");
});

test("an empty browser recovers the account", async () => {
  const recoveryKey = await createAccount(await openBrowser(), "Ada Lovelace");
  const page = await openBrowser();
  await page.getByText("Recover an account").click();
  // Name and key are given in lower case, yet the account opens under its original spelling.
  await fillRecoverStep(page, "ada lovelace", recoveryKey.toLowerCase());
  await isSignedIn(page, "Ada Lovelace");
});

test("a half-typed server address is not contacted", async () => {
  const page = await openBrowser();
  const contacted: string[] = [];
  // Listens before anything is typed. `host` includes the port, which is what tells the two
  // addresses apart.
  page.on("request", (request) => contacted.push(new URL(request.url()).host));
  await fillCreateStep(page, "Ada");
  await press(page, "Edit server URL");
  await page.getByLabel("Server URL").fill("http://127.0.0.1:1");
  await page.getByLabel("Server URL").fill("http://127.0.0.1:2");
  await press(page, "Create account");
  await sees(page, "Could not connect to the Zanvo server at http://127.0.0.1:2.");
  expect(contacted).not.toContain("127.0.0.1:1");
  expect(await page.getByTestId("server-availability-overlay").count()).toBe(0);
});
