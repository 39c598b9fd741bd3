/*
 * Runs the web client in Chromium against a local site and follows accounts through creation,
 * locking, recovery, pairing, second tabs, outages and the desktop shell. One browser and one site
 * serve all the tests; `openBrowser` opens a page with the account probes in place before the
 * client loads, and `openTab` adds another page to the same context. Tests change the site's
 * vault, server and services directly, so those changes must be undone: the vault by `afterEach`,
 * the others by the test itself.
 */
import type { Browser, BrowserContext, BrowserContextOptions, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, describe, expect, onTestFinished, test, vi } from "vitest";
import { createComputerAccount, offerDevicePairing } from "../../../dev/platform/devicePairings";
import type { Service } from "../../../dev/platform/serve";
import { launchChromium } from "../chromium";
import { button, openBrowser as openWindow } from "../webClient";
import { startWebSite, type WebSite, WORKER_FAULTS_CHANNEL } from "../webSite";
import { installAccountProbes } from "./accountProbes";
import {
  addAuthenticator,
  chooseFromMenu,
  createAccount,
  enterPin,
  fillCreateStep,
  fillRecoverStep,
  isSignedIn,
  keepRecoveryKey,
  pinField,
  press,
  sees,
} from "./gateScreens";

const PIN = { pin: "407193" };
const PATIENT = { timeout: 20_000 };
/** Under this user agent each tab runs a worker of its own. */
const DEDICATED_WORKERS = { userAgent: "Mozilla/5.0 (X11; Linux x86_64) Electron/30" };

let browser: Browser;
let site: WebSite;
/** Uncaught errors and React's warnings, one list for each browser. */
const failures: string[][] = [];

beforeAll(async () => {
  [browser, site] = await Promise.all([launchChromium(), startWebSite()]);
}, 180_000);

afterEach(async () => {
  // The contexts are closed before the vault is reset, so that no open page can write to it
  // afterwards.
  await Promise.all(browser.contexts().map((context) => context.close()));
  // The reset comes before the assertion, so a failure does not hand its vault to the next test.
  // The same object is changed in place, and its document is text, hence the string "null".
  Object.assign(site.deviceVault, { offered: false, document: "null" });
  expect(failures.splice(0).flat()).toEqual([]);
});

// Either may be unset if `beforeAll` failed.
afterAll(() => Promise.all([browser?.close(), site?.close()]));

/** `prepare` runs before the client loads. */
async function openBrowser(
  options: BrowserContextOptions = {},
  prepare?: (context: BrowserContext) => Promise<unknown>,
): Promise<Page> {
  // Starts on a blank page, because init scripts only affect later navigations. The probes and
  // `prepare` are thus in place when the client is loaded below.
  const opened = await openWindow(browser, "about:blank", {
    viewport: { width: 900, height: 800 },
    ...options,
  });
  const { page } = opened;
  // The list itself is stored, not a copy, so errors added to it later are still seen by
  // `afterEach`.
  failures.push(opened.failures);
  // Registered on the context, so pages from `openTab` get the probes too.
  await page.context().addInitScript(installAccountProbes);
  await prepare?.(page.context());
  await page.goto(site.pageUrl);
  return page;
}

/**
 * Meant for `prepare`: the clock has to be replaced before the client sets its first timer.
 */
const withFakeClock = (context: BrowserContext) => context.clock.install();

/**
 * Pages of one context share cookies and storage, which makes this a second tab and not a second
 * browser.
 */
async function openTab(context: BrowserContext): Promise<Page> {
  const page = await context.newPage();
  await page.goto(site.pageUrl);
  return page;
}

/**
 * Needs an open account, and returns only once the lock screen shows, so a caller can go on to
 * unlock or reload.
 */
async function lock(page: Page): Promise<void> {
  await chooseFromMenu(page, "Close this account");
  await sees(page, "Welcome back");
}

async function addAccount(page: Page, name: string): Promise<void> {
  await chooseFromMenu(page, "Add Zanvo account");
  await createAccount(page, name);
}

async function expectNoSecretStored(page: Page): Promise<void> {
  // Both places are searched together, so the check works whichever vault the account went to.
  const stored =
    (await page.evaluate(() => accountProbes.storedText())) + site.deviceVault.document;
  // Without this, an empty store would pass the check below.
  expect(stored).toContain("wrappedProfileKey");
  const secrets = await page.evaluate(() => accountProbes.secrets());
  // The two entries also require that the probes recorded exactly two secrets, the signing seed
  // and the content key of one account. A second account would make the list longer.
  expect(secrets.map((secret) => stored.includes(secret))).toEqual([false, false]);
}

describe.each([
  ["per-browser vault", false],
  ["shared device vault", true],
])("with the %s", (_vault, shared) => {
  function openBrowserWithVault(): Promise<Page> {
    // Set before the page loads, so that the client finds the right vault from the start.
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
    // The name on the screen could be a leftover; a status of 200 shows that the server accepts
    // the unlocked account.
    expect(await page.evaluate(() => accountProbes.requestStatus())).toBe(200);
    // The shared vault must hold the name, and the per-browser one must leave the site's document
    // without it.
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
    expect(await pinField(page).inputValue()).toBe("");
    await enterPin(page, PIN.pin);
    await lock(page);
    // The field is checked after a wrong PIN and again after the right one, since either could
    // stay behind in it.
    expect(await pinField(page).inputValue()).toBe("");
  });

  test("the recovery key gets past a forgotten PIN", async () => {
    const page = await openBrowserWithVault();
    const recoveryKey = await createAccount(page, "Ada", PIN);
    await lock(page);
    await press(page, "Recover account");
    await fillRecoverStep(page, "Ada", recoveryKey);
    await isSignedIn(page, "Ada");
    // The reload shows that the recovered account was also stored, and opens without asking for
    // the forgotten PIN.
    await page.reload();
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
    const offer = await offerDevicePairing(account, machine, site.serverUrl, { direct: true });
    await page.getByText("Connect from another device").click();
    // Typed in lower case, so the code has to be accepted regardless of its case.
    await page.getByLabel("Connection code").fill(offer.code.toLowerCase());
    await press(page, "Connect");
    // The offer has no verification code at first, so it is polled for. The page must then show
    // the same code before the offer is approved.
    await sees(page, await vi.waitUntil(() => offer.verificationCode(), PATIENT));
    await offer.approve();
    await isSignedIn(page, "Computer");
    await page.reload();
    await isSignedIn(page, "Computer");
  });

  test("two tabs that create accounts at the same time lose neither", async () => {
    site.deviceVault.offered = shared;
    const first = await openBrowser(DEDICATED_WORKERS);
    const second = await openTab(first.context());
    // Both tabs go through the steps side by side, so that the two accounts are written at about
    // the same time. Had one finished first, a lost update could not show.
    await Promise.all([fillCreateStep(first, "Ada", PIN), fillCreateStep(second, "Bob", PIN)]);
    await Promise.all([press(first, "Create account"), press(second, "Create account")]);
    await Promise.all([keepRecoveryKey(first), keepRecoveryKey(second)]);
    await Promise.all([isSignedIn(first, "Ada"), isSignedIn(second, "Bob")]);

    // A fresh tab lists what was really stored, not what the first two still hold in memory.
    const third = await openTab(first.context());
    await Promise.all([sees(third, "Ada"), sees(third, "Bob")]);
  });

  test("a passkey is offered only where the vault can hold it", async () => {
    const page = await openBrowserWithVault();
    await fillCreateStep(page, "Ada");
    await press(page, "Advanced");
    // `count()` does not wait, so the neighbouring option is awaited first. Otherwise a count of 0
    // could just mean that nothing had been rendered yet.
    await sees(page, "Set PIN");
    expect(await page.getByText("Passkey").count()).toBe(shared ? 0 : 1);
  });
});

describe("creating and unlocking", () => {
  test("three wrong PINs block the right one for a while", async () => {
    const page = await openBrowser();
    await createAccount(page, "Ada", PIN);
    await lock(page);
    // Fixing the time keeps the waiting period from running out while the PINs are typed.
    await page.clock.setFixedTime(Date.now());
    for (const pin of ["9876", "9875", "9874"]) {
      await enterPin(page, pin);
      await sees(page, "The profile could not be unlocked.");
    }
    await enterPin(page, PIN.pin);
    await sees(page, "Too many unlock attempts. Try again in 2 seconds.");
    // The test's own clock has moved on since the time was fixed, so adding 2000 puts the page at
    // least the full two seconds ahead.
    await page.clock.setFixedTime(Date.now() + 2000);
    await enterPin(page, PIN.pin);
    await isSignedIn(page, "Ada");
  });

  test("a passkey seals the profile and opens it after a reload", async () => {
    const page = await openBrowser();
    const setUserVerified = await addAuthenticator(page);
    await createAccount(page, "Ada", "passkey");
    await expectNoSecretStored(page);
    await lock(page);
    await page.reload();
    await press(page, "Use passkey");
    // Locking needs an open account, so this also shows that the passkey worked after the reload.
    await lock(page);

    await setUserVerified(false);
    await press(page, "Use passkey");
    await sees(page, "Passkey unlock was cancelled.");
  });

  test("a refused passkey can be swapped for another protection without losing the account", async () => {
    const page = await openBrowser();
    // The authenticator is added and at once told to fail user verification, so the first passkey
    // attempt is refused.
    await (await addAuthenticator(page))(false);
    await fillCreateStep(page, "Ada", "passkey");
    await press(page, "Create account");
    await sees(page, "Your account was created. Passkey creation was cancelled.");
    // The account already exists at this point, so only its protection is chosen again.
    await page.getByText("No PIN", { exact: true }).click();
    await keepRecoveryKey(page);
    await isSignedIn(page, "Ada");
  });

  test("the page with a new recovery key is not left without a warning", async () => {
    const page = await openBrowser();
    await fillCreateStep(page, "Ada");
    await press(page, "Create account");
    await press(page, "Continue");
    await page.getByTestId("authv3-save-recovery-first").click();

    // The wait starts before the page is told to close, so that the dialog event cannot be missed.
    const warning = page.waitForEvent("dialog");
    await page.close({ runBeforeUnload: true });
    expect((await warning).type()).toBe("beforeunload");
    // Dismissing the dialog keeps the page open, and the test goes on in it.
    await (await warning).dismiss();
    await press(page, "Continue");
    await page.getByTestId("authv3-continue-without-backup").click();
    await isSignedIn(page, "Ada");
  });

  test("an empty browser recovers the account", async () => {
    // The first browser only supplies the key; the second knows nothing of the account. Name and
    // key are then typed in lower case to show that case does not matter.
    const recoveryKey = await createAccount(await openBrowser(), "Ada Lovelace");
    const page = await openBrowser();
    await page.getByText("Recover an account").click();
    await fillRecoverStep(page, "ada lovelace", recoveryKey.toLowerCase());
    await isSignedIn(page, "Ada Lovelace");
  });

  test("a half-typed server address is not contacted", async () => {
    const page = await openBrowser();
    const contacted: string[] = [];
    // Attached after the page has loaded, so the list holds only hosts contacted from here on.
    page.on("request", (request) => contacted.push(new URL(request.url()).host));
    await fillCreateStep(page, "Ada");
    await press(page, "Edit server URL");
    // This address is replaced before anything is submitted, so a request to port 1 could only
    // come from reacting to the typing itself.
    await page.getByLabel("Server URL").fill("http://127.0.0.1:1");
    await page.getByLabel("Server URL").fill("http://127.0.0.1:2");
    await press(page, "Create account");
    await sees(page, "Could not connect to the Zanvo server at http://127.0.0.1:2.");
    expect(contacted).not.toContain("127.0.0.1:1");
    expect(await page.getByTestId("server-availability-overlay").count()).toBe(0);
  });
});

describe("two accounts and two tabs", () => {
  test("a switch in one tab closes the account in the other, which can choose again", async () => {
    const first = await openBrowser();
    await createAccount(first, "Ada");
    await addAccount(first, "Bob");
    const second = await openTab(first.context());
    await isSignedIn(second, "Bob");

    await chooseFromMenu(first, "Zanvo account: Ada");
    await Promise.all([isSignedIn(first, "Ada"), sees(second, "Choose an account")]);
    await press(second, /^Open account Bob/);
    await press(second, "Unlock");
    // The choice in the second tab must switch the first one as well, so both end on the same
    // account.
    await Promise.all([isSignedIn(first, "Bob"), isSignedIn(second, "Bob")]);
  });

  test.each([
    ["one shared worker", {}],
    ["a worker each", DEDICATED_WORKERS],
  ])("with %s, a lock in one tab reaches the other", async (_workers, options) => {
    const first = await openBrowser(options);
    await createAccount(first, "Ada");
    const second = await openTab(first.context());
    await isSignedIn(second, "Ada");
    await lock(first);
    await sees(second, "Choose an account");
    // The probe still holds the host that the client gave up, so "not ready" shows that the host
    // itself refuses requests after the lock.
    expect(await second.evaluate(() => accountProbes.requestStatus())).toContain("not ready");
  });
});

describe("outages", () => {
  test("the overlay covers an open account while the server is away", async () => {
    const page = await openBrowser({}, withFakeClock);
    await createAccount(page, "Ada");
    // The server is restarted in `finally`, because the later tests share it even if this one
    // fails.
    await site.stopServer();
    try {
      const overlay = page.getByText("Server isn’t available");
      // Each attempt moves the page two minutes ahead but costs only half a second of real time.
      await vi.waitUntil(
        async () => {
          // The heartbeat probes only once the page has noticed that its realtime connection is down.
          await page.clock.fastForward(120_000);
          return overlay.isVisible();
        },
        { ...PATIENT, interval: 500 },
      );
    } finally {
      await site.restartServer();
    }
    await page.getByTestId("server-availability-overlay").waitFor({ state: "detached" });
    // The overlay's disappearance alone would not show that requests get through again.
    expect(await page.evaluate(() => accountProbes.requestStatus())).toBe(200);
  });

  test("a page that loads while the server is away finds the shared accounts afterwards", async () => {
    site.deviceVault.offered = true;
    const page = await openBrowser();
    await createAccount(page, "Ada");
    await site.stopServer();
    try {
      await page.reload();
      await button(page, "Try again").waitFor({ state: "attached" });
    } finally {
      await site.restartServer();
    }
    await press(page, "Try again");
    await isSignedIn(page, "Ada");
  });

  test.each([
    ["shared", "dies", {}],
    ["shared", "hangs", {}],
    ["dedicated", "hangs", DEDICATED_WORKERS],
  ])(
    "a %s worker that %s is replaced, and the waiting calls succeed",
    async (_form, fault, options) => {
      const page = await openBrowser(options);
      await createAccount(page, "Ada", PIN);
      // A `BroadcastChannel` does not receive its own messages, so the one awaited here comes from
      // the other side. The calls are sent only after that reply, and five at once show that none
      // is lost while the worker is replaced.
      const statuses = await page.evaluate(
        async ({ channelName, fault }) => {
          const channel = new BroadcastChannel(channelName);
          channel.postMessage(fault);
          await new Promise((resolve) => channel.addEventListener("message", resolve));
          return Promise.all(Array.from({ length: 5 }, accountProbes.requestStatus));
        },
        { channelName: WORKER_FAULTS_CHANNEL, fault },
      );
      expect(statuses).toEqual([200, 200, 200, 200, 200]);
      await lock(page);
    },
  );
});

test("after a lock nothing of the account stays reachable", async () => {
  const page = await openBrowser({}, withFakeClock);
  const remains = () => page.evaluate(() => accountProbes.remains());
  await createAccount(page, "Ada", PIN);
  // The connection must be up before the first measurement, or its closing after the lock would
  // prove nothing.
  await expect.poll(() => site.hub.connectionCount(), PATIENT).toBe(1);
  const open = await remains();
  expect(open).toMatchObject({ hasDefaultHost: true, holdsKeyBytes: true });
  // The smaller of the two numbers must be above zero, so both are. This baseline gives the zeros
  // after the lock their meaning.
  expect(Math.min(open.storedRecords, open.workerCalls)).toBeGreaterThan(0);

  await lock(page);
  await expect.poll(() => site.hub.connectionCount(), PATIENT).toBe(0);
  // Locking may itself call the worker, so the count is taken afterwards and must then stay the
  // same.
  const { workerCalls } = await remains();
  // Playwright fires a due timer at most once per jump, so ten steps of a minute give a repeating
  // timer up to ten chances to run, where a single jump would give it one.
  for (let minute = 0; minute < 10; minute += 1) await page.clock.fastForward(60_000);
  expect(await remains()).toEqual({
    hasDefaultHost: false,
    storedRecords: 0,
    holdsKeyBytes: false,
    workerCalls,
  });
  expect(await page.evaluate(() => accountProbes.requestStatus())).toContain("not ready");
});

test("the desktop shell waits for its server's vault, offers a restore, and binds the open account", async () => {
  const restoreOffer: Service = {
    fetch: ({ url }) =>
      url.endsWith("/restore/first-run") ? new Response(null, { status: 204 }) : null,
  };
  // Placed at the front of the list, ahead of the site's own services. The clean-up removes the
  // first entry, so nothing else may be put before it in the meantime.
  site.services.unshift(restoreOffer);
  onTestFinished(() => void site.services.shift());
  const commands: string[] = [];
  const page = await openBrowser({}, async (context) => {
    await context.exposeFunction("invokeShell", (command: string) => {
      commands.push(command);
      return command === "get_host_platform" ? "linux" : null;
    });
    await context.addInitScript(`
      __TAURI_INTERNALS__ = {
        invoke: (command) => invokeShell(command),
        transformCallback: () => 0,
        metadata: { currentWindow: { label: "main" } },
      };
      __TAURI_EVENT_PLUGIN_INTERNALS__ = { unregisterListener() {} };`);
  });
  // The vault is still switched off when this answer arrives, so the client has to stay on its
  // start screen and ask again.
  await page.waitForResponse((response) => response.url().endsWith("/browser-vault"));
  await sees(page, "Starting Zanvo Zoda…");
  site.deviceVault.offered = true;

  await page.getByTestId("first-run-restore-backup").click();
  await sees(page, "Open an encrypted Cell backup.");
  await page.getByText("Back", { exact: true }).click();
  await createAccount(page, "Ada");
  expect(page.workers()).toHaveLength(1);
  await lock(page);
  // The set drops repeats but keeps the order of first appearance, so the account must be bound
  // before it is cleared, however often either command is sent.
  expect([...new Set(commands)].filter((command) => command.endsWith("_desktop_account"))).toEqual([
    "bind_desktop_account",
    "clear_desktop_account",
  ]);
});
