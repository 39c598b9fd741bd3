/*
 * Drives the phone's client in a browser through pairing, downloading a mobile UI, unlocking and
 * recovering an account. One platform and one browser serve all the tests, while each test opens
 * its own phones through start, which also collects their uncaught errors. Tests change the
 * platform with switches such as spoiled files or a stopped server, and the hook after each test
 * puts these back, closes the phones and then checks the errors. Downloads from the paired
 * computer can be held at a byte offset, which lets a test look at or disturb a half-finished one.
 */
import { existsSync } from "node:fs";
import { fileURLToPath } from "node:url";
import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { type LocalPlatform, startLocalPlatform } from "../../dev/platform/main";
import type { FeedObject } from "../../dev/platform/publishedFeed";
import type { Service } from "../../dev/platform/serve";
import { staticFiles } from "../../dev/platform/staticFiles";
import { LOCAL_PLATFORM_PORT } from "../../tools/localSettings.mjs";
import { launchChromium } from "./chromium";
import { type PhoneStart, pairByCode, press, startPhone } from "./phoneScreens";

const build = fileURLToPath(new URL("../../build/phone-in-browser", import.meta.url));
const MB = 1_048_576;

const RUN_HERE_LINK = "zanvocode:///run-here";
const DEMO_LINK = "zanvocode:///review-demo";

const ACCOUNT = "Account on this phone";
/**
 * The two headings differ by source, so a test can tell where the accepted UI came from.
 */
const UI_OF_COMPUTER = "Mobile UI from the paired computer";
const UI_OF_FEED = "Mobile UI from the published feed";
/** The progress shown after the computer has sent a single part. */
const HALTED_DOWNLOAD = "34% · 1.0 MB of 2.9 MB";
const UPDATE_FAILED =
  "The app could not be updated. Try again; if it keeps failing, update Zanvo on your computer.";

let browser: Browser;
let platform: LocalPlatform;
/**
 * One list per phone, kept by reference, so errors that come after the phone has started are
 * counted too.
 */
let uncaught: string[][] = [];

/** The computer pauses a large file at this offset until the test allows more. */
let bytesAllowed = Infinity;
/**
 * The resolvers of the requests that are held at the moment.
 */
const waiting = new Set<() => void>();
/**
 * Runs as a service that never answers: it only delays a request and then passes it on with null.
 * A request without an offset counts as offset 0, because Number(null) is 0.
 */
const pausingFiles: Service = {
  async fetch({ url }) {
    const offset = Number(new URL(url).searchParams.get("offset"));
    // The limit is checked again after each release. With 1 MB allowed, the part at offset 0
    // passes and the one at 1,048,576 waits; raising the limit to 2 MB lets that one go, while a
    // part at 2,097,152 is still held.
    while (offset >= bytesAllowed) await new Promise<void>((goOn) => waiting.add(goOn));
    return null;
  },
};

/**
 * The limit is set before anyone is woken. The woken requests look at it only after this function
 * has returned, so one that has to wait again joins the emptied set and is not lost.
 */
function allowBytes(count: number): void {
  bytesAllowed = count;
  for (const goOn of waiting) goOn();
  waiting.clear();
}

beforeAll(async () => {
  // Fails early with the command to run, rather than in each test with a page that does not load.
  if (!existsSync(build)) throw new Error('The client is not built yet: "npm run build" does it.');
  platform = await startLocalPlatform({
    port: LOCAL_PLATFORM_PORT,
    pages: () => [staticFiles(build)],
    computerServices: [pausingFiles],
  });
  await platform.setPhoneServerRuns(true);
  browser = await launchChromium();
});

afterEach(async () => {
  // Held requests are let go first, so that none outlives its test and the next one starts without
  // a limit.
  allowBytes(Infinity);
  platform.setComputerServesMobileUi(true);
  platform.computerMobileUi.spoil(false);
  platform.feed.spoil(null);
  await platform.setPhoneServerRuns(true);
  await Promise.all(browser.contexts().map((context) => context.close()));
  // Read after the contexts are closed, and emptied before the check, so that one test's errors do
  // not also fail the next.
  const failures = uncaught.flat();
  uncaught = [];
  expect(failures).toEqual([]);
});

afterAll(async () => {
  await browser?.close();
  await platform?.close();
});

test("a paired phone downloads its computer's mobile UI, and opens automatically at the next start", async () => {
  const phone = await start();
  // The limit has to be in place before pairing, because the download follows without another
  // press.
  allowBytes(MB);
  await pairByCode(phone, platform);
  await phone.getByText(HALTED_DOWNLOAD).waitFor();
  allowBytes(2 * MB);
  // The percentages follow from the sizes: 1.0 of 2.9 MB is 34%, and 2.0 of 2.9 MB is 69%.
  await phone.getByText("69% · 2.0 MB of 2.9 MB").waitFor();
  allowBytes(Infinity);
  await phone.getByRole("heading", { name: UI_OF_COMPUTER }).waitFor();
  await phone.getByText("This phone has accepted it.").waitFor();

  // Removing the update makes the phone fetch it again without a new pairing. The limit is lowered
  // first, so that the second download can be seen under way.
  allowBytes(MB);
  await press(phone, "Remove this update");
  await phone.getByText(HALTED_DOWNLOAD).waitFor();
  allowBytes(Infinity);
  await phone.getByRole("heading", { name: UI_OF_COMPUTER }).waitFor();
});

test("a PIN is required at the next start, and wrong ones cause a delay", async () => {
  const phone = await start({ hasCompanion: true });
  await createAccount(phone, "2468");
  await press(phone, "Download");
  await phone.getByRole("heading", { name: UI_OF_FEED }).waitFor();
  await press(phone, "Remove this update");
  await phone.getByText("· This phone").tap();

  await phone.getByRole("heading", { name: "Enter your PIN" }).waitFor();
  const now = Date.now();
  // Time stands still from here, so the delay cannot run out on its own while the test is typing.
  await phone.clock.setFixedTime(now);
  const enter = async (pin: string): Promise<void> => {
    await phone.getByLabel("PIN", { exact: true }).fill(pin);
    await press(phone, "Unlock");
  };
  for (const wrong of ["1111", "2222", "3333"]) {
    await enter(wrong);
    await phone.getByText("Account profile unlock failed.").waitFor();
  }
  // Even the right PIN is refused now, because the three wrong ones have started the delay.
  await enter("2468");
  await phone.getByText("Too many unlock attempts. Try again in 1 seconds.").waitFor();
  // Moves on by exactly the one second that was announced. The PIN is still in the field, so
  // pressing Unlock is enough.
  await phone.clock.setFixedTime(now + 1000);
  await press(phone, "Unlock");
  await phone.getByText("Zanvo Zoda 1.0.0 is a 2.9 MB download.").waitFor();
});

test("a computer without a mobile UI falls back to the published feed, after the user confirms", async () => {
  platform.setComputerServesMobileUi(false);
  const phone = await start();
  await pairByCode(phone, platform);
  await phone.getByText("Zanvo Zoda 1.0.0 is a 2.9 MB download.").waitFor();
  // Declining must not lose the offer: the account then says that the download is needed, and it
  // can still be started.
  await press(phone, "Not now");
  await phone.getByText("Download it to open this account.").waitFor();
  await press(phone, "Download");
  await phone.getByRole("heading", { name: UI_OF_FEED }).waitFor();
  await phone.getByText("This phone has accepted it.").waitFor();
});

test.each<[FeedObject, string]>([
  ["pointer", "The public mobile UI feed is invalid."],
  ["descriptor", "The published mobile UI object failed its digest or size check."],
  ["manifest", "The published mobile UI object failed its digest or size check."],
  ["asset", "The verified mobile UI update could not be cached for this device. Try again."],
])("a published %s with one changed byte is refused", async (object, sentence) => {
  platform.feed.spoil(object);
  const phone = await start({ link: DEMO_LINK });
  // The first three objects are refused before a download is offered. A changed asset shows only
  // after the user has agreed to the download.
  if (object === "asset") await press(phone, "Download");
  await phone.getByText(UPDATE_FAILED).waitFor();
  await press(phone, "Technical details");
  await phone.getByText(sentence).waitFor();
  // A refused UI must leave nothing registered, whichever object was changed.
  expect(await registrations(phone)).toBe(0);

  // With the feed repaired, the same phone recovers without a restart, and ends up with exactly
  // one registered UI.
  platform.feed.spoil(null);
  await press(phone, "Try again");
  await press(phone, "Download");
  await phone.getByRole("heading", { name: UI_OF_FEED }).waitFor();
  expect(await registrations(phone)).toBe(1);
});

test("a file with one changed byte from the paired computer is refused", async () => {
  platform.computerMobileUi.spoil(true);
  const phone = await start();
  await pairByCode(phone, platform);
  await phone.getByText(UPDATE_FAILED).waitFor();
  expect(await registrations(phone)).toBe(0);
  // The file is repaired before the retry, which then succeeds without pairing again.
  platform.computerMobileUi.spoil(false);
  await press(phone, "Try again");
  await phone.getByRole("heading", { name: UI_OF_COMPUTER }).waitFor();
});

test("an account is recovered on another phone with its name and recovery key", async () => {
  // The second phone gets nothing from the first but the account's name and this key.
  const recoveryKey = await createAccount(await start({ hasCompanion: true }));

  const phone = await start({ link: RUN_HERE_LINK });
  await press(phone, /^Recover an account/);
  await phone.getByLabel("Account name").fill(ACCOUNT);
  await phone.getByLabel("Recovery key").fill(recoveryKey);
  await press(phone, "Recover account");
  await press(phone, "Download");
  await phone.getByText(`Account: ${ACCOUNT}`).waitFor();
});

test("the demo needs no account", async () => {
  const phone = await start({ link: DEMO_LINK });
  await press(phone, "Download");
  await phone.getByRole("heading", { name: UI_OF_FEED }).waitFor();
  await phone.getByText("No account").waitFor();
});

test("the Run here link says what is missing", async () => {
  // The hook after each test switches the server on again.
  await platform.setPhoneServerRuns(false);
  const phone = await start({ link: RUN_HERE_LINK });
  await phone.getByText(/^Zanvo Android Service is not running yet\./).waitFor();
  await press(phone, "Run here");
  await press(phone, "Continue after installing");
  await phone.getByText(/^Install Zanvo Android Service from Google Play/).waitFor();
});

test("a connection that is cut during the download ends it, and the next try works", async () => {
  const phone = await start();
  // Installed before pairing, so that the timers the download sets can be moved forward by the
  // test.
  await phone.clock.install();
  allowBytes(MB);
  await pairByCode(phone, platform);
  await phone.getByText(HALTED_DOWNLOAD).waitFor();
  // Not awaited: the test goes straight on to release the held part, which then meets a cut
  // connection.
  void platform.computer.cut();
  allowBytes(Infinity);
  // The lost data is never resent, so the phone times out.
  await phone.clock.fastForward(60_000);
  await phone.getByText(UPDATE_FAILED).waitFor();

  // The fast-forward has put the phone's clock a minute ahead, so it is set back to the real time
  // before the retry.
  await phone.clock.setSystemTime(Date.now());
  await press(phone, "Try again");
  await phone.getByRole("heading", { name: UI_OF_COMPUTER }).waitFor();
});

test("a computer that is off is waited for, and tried again once it is on", async () => {
  const phone = await start();
  await phone.clock.install();
  allowBytes(MB);
  await pairByCode(phone, platform);
  await phone.getByText(HALTED_DOWNLOAD).waitFor();
  await press(phone, "Cancel");
  await platform.computer.setOn(false);
  await press(phone, "Download");
  const failure = phone.getByText("Could not reach your computer to check for the mobile app.");
  // Goes forward a second at a time until the message shows, so the test does not depend on how
  // long the phone keeps trying.
  while (!(await failure.isVisible())) await phone.clock.fastForward(1000);

  allowBytes(Infinity);
  // The computer is on and unrestricted before the retry, so only the phone's own recovery is
  // tested.
  await platform.computer.setOn(true);
  await phone.clock.setSystemTime(Date.now());
  await press(phone, "Try again");
  await phone.getByRole("heading", { name: UI_OF_COMPUTER }).waitFor();
});

test("a second account pressed while the first one opens has to wait until that is cancelled", async () => {
  const phone = await start({ hasCompanion: true });
  await createAccount(phone);
  await press(phone, "Not now");
  await press(phone, "Back to accounts");
  await press(phone, "Connect another account");
  // The limit keeps the paired account in its opening state, so there is time to leave it and to
  // press another.
  allowBytes(MB);
  await pairByCode(phone, platform);
  const leave = async (): Promise<void> => {
    await phone.getByText(HALTED_DOWNLOAD).waitFor();
    await press(phone, "Cancel");
    await press(phone, "Back to accounts");
  };
  await leave();

  await phone.getByText("Choose an account").waitFor();
  // Clicks all rows within one call into the page, with no round trip in between, so the second
  // press comes while the first account is still opening.
  await phone.getByText(/^Last used/).evaluateAll((rows: HTMLElement[]) => {
    for (const row of rows) row.click();
  });
  // The halted download shows that the paired account is the one that opens. Once it is cancelled,
  // the other account can be pressed and opens from the feed.
  await leave();
  await press(phone, ACCOUNT);
  await press(phone, "Download");
  await phone.getByRole("heading", { name: UI_OF_FEED }).waitFor();
  await phone.getByText(`Account: ${ACCOUNT}`).waitFor();
});

/**
 * Tests open phones through this function, since it hands the error list to the check after each
 * test.
 */
async function start(how?: PhoneStart): Promise<Page> {
  const { page, failures } = await startPhone(browser, platform, how);
  uncaught.push(failures);
  return page;
}

/**
 * Creates an account on the phone's own server, waits until it opens, and returns its recovery key.
 */
async function createAccount(phone: Page, pin?: string): Promise<string> {
  await press(phone, "Run here");
  await press(phone, "Get started");
  await phone.getByLabel("Account name").fill(ACCOUNT);
  if (pin) {
    await phone.getByRole("switch", { name: "Require a PIN on this device" }).tap();
    await phone.getByLabel("Create account PIN").fill(pin);
  }
  await press(phone, "Create account");
  // Read before Continue leaves the screen that shows the key.
  const recoveryKey = await phone.getByTestId("authv3-recovery-key").innerText();
  await phone.getByRole("checkbox").tap();
  await press(phone, "Continue");
  await phone.getByRole("heading", { name: "Opening Zanvo Zoda…" }).waitFor();
  return recoveryKey;
}

/** How many accepted mobile UIs the phone has registered. */
async function registrations(phone: Page): Promise<number> {
  return phone.evaluate(async () => {
    // Defined inside the callback, because evaluate runs that function in the page, where names
    // from this module do not exist.
    const settle = <Result>(request: IDBRequest<Result>) =>
      new Promise<Result>((resolve) => {
        request.onsuccess = () => resolve(request.result);
      });
    // Opened without a version, so an existing store keeps the one it has.
    const database = await settle(indexedDB.open("zanvo-device-store"));
    const keys = await settle(database.transaction("items").objectStore("items").getAllKeys());
    return keys.filter((key) => String(key).includes("verified-mobile-ui")).length;
  });
}
