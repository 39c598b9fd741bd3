/**
 * The downloaded mobile UI with the phone's libraries, talking to its computer through the tunnel. The
 * tests continue on one phone, since pairing and starting it take longer than most of what they do.
 */
import { readFileSync } from "node:fs";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { type LocalPlatform, startLocalPlatform } from "../../dev/platform/main";
import { LOCAL_PLATFORM_PORT } from "../../tools/localSettings.mjs";
import { createPhoneStorage, type PhoneStorage } from "./expoModules";
import { openOnOtherDevice } from "./otherDevice";
import { type Phone, startPhone } from "./phone";
import { eventually, phoneUser } from "./phoneUser";

let platform: LocalPlatform;
/**
 * Outlives the phones: each start gets this same storage, while `phone` is replaced.
 */
let storage: PhoneStorage;
let phone: Phone;
/** Called whenever the phone reads a transcript. */
let onTranscriptRead = (): void => undefined;
/**
 * Takes a function because `phone` is unset at this point and changes with each restart; the
 * helpers must reach the current one.
 */
const { shows, press, fill, pairByCode } = phoneUser(() => phone);

beforeAll(async () => {
  platform = await startLocalPlatform({
    port: LOCAL_PLATFORM_PORT,
    mobileUiScript: readFileSync("build/mobile-ui/android.js"),
    agentPaceMs: 0,
    computerServices: [
      {
        fetch({ url }) {
          // Looks up the callback on every request, so a test can put its own in place while the
          // platform runs.
          if (url.includes("after_seq=")) onTranscriptRead();
          return null;
        },
      },
    ],
  });
  // The storage needs the publisher key of the running platform, so it cannot be made earlier.
  storage = createPhoneStorage(platform);
  phone = await startPhone(storage);
  await pairByCode(platform);
  // Pairing ends in a restart of the app. The second start uses the same storage and so finds the
  // phone paired.
  await phone.restarted;
  phone = await startPhone(storage);
});

// `splice(0)` empties the list while checking it, so one test's failures do not count against the
// next. A test that expects a failure has to take it out itself.
afterEach(() => expect(phone.failures.splice(0)).toEqual([]));

afterAll(async () => {
  // Either one is still unset if `beforeAll` failed early, and an error here would hide the real
  // one.
  phone?.end();
  await platform?.close();
});

test("a paired phone sends a message and approves a command from the background", async () => {
  await press(/^New session in /);
  await press(/^Permission mode: Ask/);
  expect(phone.hasView("native-popover-layer")).toBe(true);
  await press(/^Accept edits/);
  await shows("Accept edits");
  expect(phone.hasView("native-popover-layer")).toBe(false);
  await fill("Message", "Make the greeting more cheerful");
  await press("Send message");

  const { shade } = phone;
  phone.setAppState("background");
  await eventually(() => {
    expect(shade.notifications()).toMatchObject([{ channelId: "zanvo-live-attention" }]);
    expect(shade.summary()?.approval).toMatchObject({
      summary: expect.stringContaining("git status"),
    });
    // The summary and the surfaces are checked alike, as both have to show the waiting session.
    for (const snapshot of [shade.summary(), shade.surfaces()]) {
      expect(snapshot?.tasks).toContainEqual(
        expect.objectContaining({ kind: "session", state: "needsYou" }),
      );
    }
  });

  // Collects the approval's fingerprint as it is seen between polls. A missing approval would add
  // undefined as a second member, so a size of 1 proves that it neither changed nor vanished.
  const shownTokens = new Set<string | null | undefined>();
  let polls = 0;
  onTranscriptRead = () => {
    // The count goes on after this test, as the callback stays in place. The check for exactly 10
    // keeps it from approving a second time.
    polls += 1;
    // The user may press at any time, so also while the phone looks for news.
    if (polls === 10) shade.approve();
  };
  await vi.waitFor(
    () => {
      // Samples only before the tenth poll, since the approval may disappear once it is given. The
      // short interval catches even brief changes.
      if (polls < 10) shownTokens.add(shade.summary()?.approval?.fingerprint);
      expect(polls).toBeGreaterThanOrEqual(10);
    },
    { timeout: 150_000, interval: 5 },
  );
  expect(shownTokens.size).toBe(1);
  await eventually(() => {
    expect(shade.notifications().map(({ channelId }) => channelId)).not.toContain(
      "zanvo-live-attention",
    );
    for (const snapshot of [shade.summary(), shade.surfaces()]) {
      // A missing summary and a summary without an approval both count as done.
      expect(snapshot?.approval ?? null).toBeNull();
      expect(snapshot?.tasks ?? []).not.toContainEqual(
        expect.objectContaining({ kind: "session" }),
      );
    }
  });

  phone.setAppState("active");
  await shows("nothing to commit, working tree clean");
  await shows("The greeting is now a little");
  await eventually(() => {
    expect(shade.summary()).toBeNull();
    expect(shade.notifications()).toEqual([]);
  });

  await fill("Message", "ask me");
  await press("Send message");
  await shows("I raised a question for you");
  phone.openLink("zanvocode://drawer");
  await shows("Publish the new greeting?");
  await press(/^Yes, approve/);
  await shows("Chose approve");
  await press("Close activity");
  // The next test starts from the list of sessions, so this one has to return there.
  await press("Back to sessions");
}, 300_000);

test("a message that waits for its computer outlives the app, and is sent once", async () => {
  await press(/^New session in /);
  await fill("Message", "echo Hello");
  await press("Send message");
  await shows("Hello");
  // Switched off before the text is typed, so the message cannot reach the computer while this
  // phone runs.
  await platform.computer.setOn(false);
  // The content of the file that was created last, as a map keeps its order of insertion and an
  // overwritten file keeps its place.
  const written = () => [...storage.files.values()].at(-1);
  await fill("Message", "echo Still here");
  await eventually(() => expect(written()).toBeDefined());
  const draft = written();
  await press("Send message");
  // `toBe` compares identity, and every write stores a new array. A different object therefore
  // shows a further write after the press, which must happen before the phone ends and loses its
  // memory.
  await eventually(() => expect(written()).not.toBe(draft));
  phone.end();

  await platform.computer.setOn(true);
  phone = await startPhone(storage);
  await press(/Hello/);
  // Nothing is filled in after the restart, so the text sent here has to come from the storage.
  await press("Send message");
  await shows("Still here");
  // Compares whole texts, so the command's output "Still here" does not count. A message sent
  // twice would give 2.
  expect(phone.texts().filter((text) => text === "echo Still here")).toHaveLength(1);
  await press("Back to sessions");
}, 120_000);

test("a phone follows two sessions, another device, and both beyond a cut connection", async () => {
  // Leaves both sessions waiting for a permission, so that two turns are open at the same time.
  for (const name of ["First greeting", "Second greeting"]) {
    await press(/^New session in /);
    await fill("Message", name);
    await press("Send message");
    await shows("Allow every command for this session");
    await press("Back to sessions");
  }
  // The other one still waits, with its turn open.
  await press(/Second greeting/);
  await press("Allow");
  await shows("The greeting is now a little");
  await press("Back to sessions");
  await press(/First greeting/);
  await press("Allow");
  await shows("The greeting is now a little");

  const browser = await openOnOtherDevice(platform.computerAccount);
  const sendFromBrowser = (text: string) =>
    browser.sessions.sendMessage(browser.sessionCalled("First greeting"), text);
  await sendFromBrowser("echo From the browser");
  await shows("From the browser");

  // Not awaited yet, so that the browser's message is sent during the cut. The phone can then get
  // it only by catching up after it has reconnected.
  const reconnected = platform.computer.cut();
  await sendFromBrowser("echo After the cut");
  await reconnected;
  await shows("After the cut");
  browser.close();
  // The cut must leave exactly this one warning. Taking it out here lets the check after each test
  // find an empty list.
  expect(phone.failures.splice(0)).toEqual([expect.stringMatching(/unreachable; re-dialing in/)]);

  await press("Back to sessions");
  await press("Account menu");
  // Leaves the phone without an open account. The other tests begin in the list of sessions, so
  // they have to run before this one.
  await press("Close this account");
  await shows("Choose an account");
}, 180_000);
