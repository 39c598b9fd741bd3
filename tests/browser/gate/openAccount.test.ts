/*
 * Checks what happens to an account that is already open: switches and locks that reach other
 * tabs, server outages, broken workers, what a lock leaves behind, and the desktop shell. The
 * tests drive the page through the screen helpers and read its inner state through
 * `accountProbes`. They share one site, so a test that stops the server or puts a service in front
 * has to undo that itself, even when it fails. The shared setup closes the browser contexts and
 * resets the device vault after each test.
 */
import type { BrowserContext, Page } from "playwright-core";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import type { Service } from "../../../dev/platform/serve";
import { PATIENT } from "../webClient";
import { WORKER_FAULTS_CHANNEL } from "../webSite";
import { chooseFromMenu, createAccount, isSignedIn, lock, press, sees } from "./gateScreens";
import { DEDICATED_WORKERS, openBrowser, openTab, PIN, setUpGateSite, site } from "./gateSite";

setUpGateSite();

/**
 * Passed as `prepare`, so the clock is replaced before the client loads and sets its first timers.
 */
const withFakeClock = (context: BrowserContext) => context.clock.install();

/**
 * Needs an open account, since the entry is in its menu. The new account is the open one
 * afterwards.
 */
async function addAccount(page: Page, name: string): Promise<void> {
  await chooseFromMenu(page, "Add Zanvo account");
  await createAccount(page, name);
}

describe("two accounts and two tabs", () => {
  test("a switch in one tab closes the account in the other, which can choose again", async () => {
    const first = await openBrowser();
    await createAccount(first, "Ada");
    await addAccount(first, "Bob");
    const second = await openTab(first.context());
    await isSignedIn(second, "Bob");

    await chooseFromMenu(first, "Zanvo account: Ada");
    // Both tabs are awaited together: the first shows Ada while the second has dropped Bob and
    // asks for a choice.
    await Promise.all([isSignedIn(first, "Ada"), sees(second, "Choose an account")]);
    await press(second, /^Open account Bob/);
    await press(second, "Unlock");
    // The choice made in the second tab also moves the first one from Ada back to Bob.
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
    // The probe still holds the runtime from before the lock, so this shows that the old reference
    // is refused and not merely hidden by the screen.
    expect(await second.evaluate(() => accountProbes.requestStatus())).toContain("not ready");
  });
});

describe("outages", () => {
  test("the overlay covers an open account while the server is away", async () => {
    const page = await openBrowser({}, withFakeClock);
    await createAccount(page, "Ada");
    await site.stopServer();
    try {
      const overlay = page.getByText("Server isn’t available");
      // Each round moves the page's clock on by two minutes, then looks for the overlay, and waits
      // half a second of real time before the next. A single jump could come before the page has
      // noticed the lost connection.
      await vi.waitUntil(
        async () => {
          // The heartbeat probes only once the page has noticed that its realtime connection is down.
          await page.clock.fastForward(120_000);
          return overlay.isVisible();
        },
        { ...PATIENT, interval: 500 },
      );
    } finally {
      // Runs on failure too, or the later tests of this file would find no server.
      await site.restartServer();
    }
    await page.getByTestId("server-availability-overlay").waitFor({ state: "detached" });
    expect(await page.evaluate(() => accountProbes.requestStatus())).toBe(200);
  });

  // The promise never settles, so a request that reaches this service gets no answer at all, which
  // differs from a refused connection.
  const silence: Service = { fetch: () => new Promise(() => undefined) };
  const refusing = [() => site.stopServer(), () => site.restartServer()] as const;
  // Each pair holds the start and the end of an outage. `shift` removes the first service, so
  // nothing else may be put in front between the two calls.
  const silent = [() => site.services.unshift(silence), () => site.services.shift()] as const;
  test.each([
    ["refuses connections", "shared", refusing],
    ["never answers", "shared", silent],
    ["never answers", "per-browser", silent],
  ] as const)(
    "a page that loads while the server %s opens its %s account by itself afterwards",
    async (_outage, vault, [begin, end]) => {
      // Set before the browser opens, so the page finds the vault on its first load.
      site.deviceVault.offered = vault === "shared";
      const page = await openBrowser();
      await createAccount(page, "Ada");
      // The account is created first, as that step needs a server that answers.
      await begin();
      try {
        await page.reload();
        await sees(page, "Server isn’t available");
      } finally {
        await end();
      }
      // Nothing is pressed after the outage ends, so the page has to open the account without
      // help.
      await isSignedIn(page, "Ada");
    },
  );

  test.each([
    ["shared", "dies", {}],
    ["shared", "hangs", {}],
    ["dedicated", "hangs", DEDICATED_WORKERS],
  ])(
    "a %s worker that %s is replaced, and the waiting calls succeed",
    async (_form, fault, options) => {
      const page = await openBrowser(options);
      await createAccount(page, "Ada", PIN);
      const statuses = await page.evaluate(
        async ({ channelName, fault }) => {
          const channel = new BroadcastChannel(channelName);
          channel.postMessage(fault);
          // A channel does not deliver a message to the object that sent it, so this waits for an
          // answer from elsewhere. The requests start after the answer, and so meet the fault.
          await new Promise((resolve) => channel.addEventListener("message", resolve));
          // Five calls at once, so that several are waiting when the worker is replaced, and not
          // just the one that finds the fault.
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
  await expect.poll(() => site.hub.connectionCount(), PATIENT).toBe(1);
  const open = await remains();
  expect(open).toMatchObject({ hasDefaultHost: true, holdsKeyBytes: true });
  // The smaller of the two is above zero only if both are: 3 and 0 give 0 and fail. Without this,
  // the zeros expected after the lock would prove little.
  expect(Math.min(open.storedRecords, open.workerCalls)).toBeGreaterThan(0);

  await lock(page);
  await expect.poll(() => site.hub.connectionCount(), PATIENT).toBe(0);
  // Read after the connection has closed, so calls made by the lock itself are included. The count
  // must then stay the same through ten minutes of page time, which shows that no timer goes on
  // using the account.
  const { workerCalls } = await remains();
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
  // Goes to the front of the list, which is why the cleanup can remove it with `shift`.
  site.services.unshift(restoreOffer);
  onTestFinished(() => void site.services.shift());
  const commands: string[] = [];
  const page = await openBrowser({}, async (context) => {
    await context.exposeFunction("invokeShell", (command: string) => {
      commands.push(command);
      return command === "get_host_platform" ? "linux" : null;
    });
    // Runs before the page's own scripts, so the client finds the shell's globals when it starts.
    // Each command goes to `invokeShell`, which records it and answers null, except for the
    // platform query.
    await context.addInitScript(`
      __TAURI_INTERNALS__ = {
        invoke: (command) => invokeShell(command),
        transformCallback: () => 0,
        metadata: { currentWindow: { label: "main" } },
      };
      __TAURI_EVENT_PLUGIN_INTERNALS__ = { unregisterListener() {} };`);
  });
  // The vault is offered only after the page has had one answer without it and shows that it is
  // waiting. Offering it earlier would skip the wait under test.
  await page.waitForResponse((response) => response.url().endsWith("/browser-vault"));
  await sees(page, "Starting Zanvo Zoda…");
  site.deviceVault.offered = true;

  await page.getByTestId("first-run-restore-backup").click();
  await sees(page, "Open an encrypted Cell backup.");
  await page.getByText("Back", { exact: true }).click();
  await createAccount(page, "Ada");
  expect(page.workers()).toHaveLength(1);
  await lock(page);
  // Repeated commands are dropped but the order of first use stays, so binding must come before
  // clearing.
  expect([...new Set(commands)].filter((command) => command.endsWith("_desktop_account"))).toEqual([
    "bind_desktop_account",
    "clear_desktop_account",
  ]);
});
