/*
 * Exercises the phone's account setup screen from the user's side: a test stores accounts, renders
 * the screen, presses visible text, and then checks what the vault holds and whether `onUnlocked`
 * was called. The vault and the pending intent and pairing link live at module level, so the hooks
 * around each test clear what would otherwise leak into the next one. Server traffic goes through
 * a stubbed `fetch`, and the companion app and the yes/no questions are answered by memory
 * versions. Pairing links come in through the listener captured at the top of the module.
 */
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { createNativeAuthV3Account } from "@zanvo/zoda/authV3/account/nativeAccount";
import { onPhoneAccountTargetConfig } from "@zanvo/zoda/authV3/nativeTargetStartup";
import { nativeAccountProfileVault as vault } from "@zanvo/zoda/authV3/vault/profileVault";
import {
  consumePendingRunHereIntent,
  hasPendingRunHereIntent,
  preparePendingRunHereIntent,
  rememberPendingRunHereIntent,
} from "@zanvo/zoda/mobileUi/launch/pendingRunHereIntent";
import { claimDevicePairing } from "@zanvo/zoda/pairing/devicePairingClaim";
import {
  consumePendingDevicePairing,
  rememberPendingDevicePairing,
} from "@zanvo/zoda/pairing/pendingDevicePairing";
import { answerMemoryQuestions } from "@zanvo/zoda/platform/alerts/index.memory";
import { initialLink, onLink } from "@zanvo/zoda/platform/links";
import { memorySecureItems } from "@zanvo/zoda/platform/secureStore/index.memory";
import { setMemoryTargetCompanion } from "@zanvo/zoda/platform/targetCompanion/index.memory";
import { aimAt } from "@zanvo/zoda/testing/aimAt";
import { requireAimedPresses } from "@zanvo/zoda/ui/controls/aimedPress";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { createAccountServer } from "../../../dev/platform/accountServer";
import { followPairingLinks } from "../pairing/pairingLink";
import { storeAccount } from "../testing/testAccounts";
import { NativeAuthV3SetupScreen } from "./nativeAuthV3SetupScreen";

requireAimedPresses();

// With `spy: true` the real functions still run and their calls are recorded. The links module
// below is mocked without it, so its functions do nothing until they are given a behaviour.
vi.mock("@zanvo/zoda/authV3/account/nativeAccount", { spy: true });
vi.mock("@zanvo/zoda/platform/links");
vi.mock("@zanvo/zoda/pairing/devicePairingClaim", { spy: true });

let announcePairingLink: (link: string) => void;
// Keeps the listener, so that a test can deliver a link at the exact moment it needs by calling
// `announcePairingLink`.
vi.mocked(onLink).mockImplementation((listener) => {
  announcePairingLink = listener;
  return () => undefined;
});
vi.mocked(initialLink).mockResolvedValue(null);
// Has to come after the two mocks above have their behaviour, because following links relies on
// them. It runs once for all tests.
followPairingLinks();

/**
 * A string, because the leading zero counts. The biometric test also types its first three digits
 * as a PIN that is too short.
 */
const PIN = { protection: "pin", pin: "0481" } as const;
/**
 * Accounts stored with this can be removed without a question about losing them, so the tests that
 * use it set no answer.
 */
const PAIRED = { pairedMachine: { machineId: "desk" } };

beforeEach(() => {
  memorySecureItems.clear();
  // The intent is module state and not part of the secure items, so it has to be used up
  // separately.
  consumePendingRunHereIntent();
});

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.useRealTimers();
  // The vault is shared by all tests. A profile left unlocked here would make the next test's
  // check of `getUnlockedProfile` meaningless.
  vault.lock();
});

/**
 * By default the screen opens as at app start, where a lone account may unlock by itself. Passing
 * true stands for a user who has just left an account.
 */
function openScreen(requireExplicitAccountSelection = false) {
  const onUnlocked = vi.fn();
  const { unmount } = render(
    <NativeAuthV3SetupScreen
      onUnlocked={onUnlocked}
      requireExplicitAccountSelection={requireExplicitAccountSelection}
    />,
  );
  return { onUnlocked, close: unmount };
}

/**
 * Waits for the text to appear, aims at the button around it, or at the text itself if there is
 * none, and then clicks. The click is sent to the text and bubbles up to the button.
 */
async function press(label: string): Promise<void> {
  const text = await screen.findByText(label);
  await aimAt(text.closest("button") ?? text);
  fireEvent.click(text);
}

const confirmRemoval = () => press("Confirm remove local profile");

/**
 * Each event is flushed before the next, so Enter submits the value that was just typed and not
 * the previous one.
 */
function submitPin(field: HTMLElement, pin: string): void {
  fireEvent.change(field, { target: { value: pin } });
  fireEvent.keyDown(field, { key: "Enter" });
}

describe("a phone with one account", () => {
  test("unlocks it automatically", async () => {
    await storeAccount("ada");
    const { onUnlocked } = openScreen();
    await waitFor(() => expect(onUnlocked).toHaveBeenCalledTimes(1));
    // The very same object is expected, not an equal copy, since `lockAgain` compares profiles by
    // identity.
    expect(onUnlocked.mock.lastCall?.[0]).toBe(vault.getUnlockedProfile());
  });

  test("tries that only once, and again when the user asks", async () => {
    await storeAccount("ada");
    // Rejects each call until it is restored, so a second automatic attempt would show up in the
    // call count below.
    const unlock = vi.spyOn(vault, "unlock").mockRejectedValue(new Error("Not now."));
    const { onUnlocked } = openScreen();
    await screen.findByText("Not now.");
    expect(unlock).toHaveBeenCalledTimes(1);
    // From here on the press reaches the real vault, which can open the account.
    unlock.mockRestore();
    await press("ada");
    await waitFor(() => expect(onUnlocked).toHaveBeenCalledTimes(1));
  });

  test("can remove it when it does not open", async () => {
    await storeAccount("ada", PAIRED);
    // The screen was opened without explicit selection, so the remove button can appear only
    // because the automatic unlock was tried and failed.
    vi.spyOn(vault, "unlock").mockRejectedValue(new Error("The key is gone."));
    openScreen();
    await press("Remove local profile");
    await confirmRemoval();
    await screen.findByText(/^Profile removed from this phone\./);
  });

  test("shows it again when the user returns from the connect screen", async () => {
    await storeAccount("ada");
    vi.spyOn(vault, "unlock").mockRejectedValue(new Error("Not now."));
    openScreen();
    // Leaving and coming back changes the mode while the profile stays selected. Since its
    // automatic unlock was already tried, the list has to appear and not the waiting view.
    await press("Connect another account");
    await press("Back to accounts");
    await screen.findByText("ada");
  });

  test("loses it only with the user's consent, unless it can be paired again", async () => {
    await storeAccount("ada");
    openScreen(true);
    // A refused question leaves the confirm button in place, which is why the second attempt below
    // starts at the confirmation and not at the first step.
    answerMemoryQuestions(() => false);
    await press("Remove local profile");
    await confirmRemoval();
    expect(await vault.listProfiles()).toHaveLength(1);
    answerMemoryQuestions(() => true);
    await confirmRemoval();
    await screen.findByText(/^Profile removed from this phone\./);
  });

  test("leaves it locked after the user went back, and can remove it in two steps", async () => {
    const { profileId } = await storeAccount("ada", PAIRED);
    // Marks the profile for reopening, to show that explicit selection wins: the screen then
    // starts with `reopenPending` false.
    await vault.rememberForRestart(profileId);
    const { onUnlocked } = openScreen(true);
    await press("Remove local profile");
    // The second tap of a double tap.
    fireEvent.click(await screen.findByText("Confirm remove local profile"));
    // The click above came without the aiming that `press` does, straight after the first step,
    // and must not have removed anything. The aimed press that follows does.
    expect(await vault.listProfiles()).toHaveLength(1);
    await confirmRemoval();
    await screen.findByText(/^Profile removed from this phone\./);
    expect(await vault.listProfiles()).toEqual([]);
    // With the last account gone there is no list to go back to, so the connect form has no back
    // button.
    expect(screen.queryByText("Back to accounts")).toBeNull();
    expect(onUnlocked).not.toHaveBeenCalled();
  });

  test("locks a profile that unlocks after the screen has closed", async () => {
    await storeAccount("ada");
    // Takes hold of the real method before the spy replaces it. Calling `vault.unlock` inside the
    // mock would call the mock again.
    const unlock = vault.unlock.bind(vault);
    const opened = vi.spyOn(vault, "unlock").mockImplementation(async (request) => {
      // The code after this wait runs only once the current synchronous code has finished, so
      // `close`, which is assigned further down, is set by the time it is called.
      await Promise.resolve();
      close();
      return unlock(request);
    });
    const { onUnlocked, close } = openScreen();
    // Nothing is unlocked at the start either, so the check for null proves something only after
    // the unlock has really succeeded.
    await waitFor(() => expect(opened.mock.settledResults[0]?.type).toBe("fulfilled"));
    await waitFor(() => expect(vault.getUnlockedProfile()).toBeNull());
    expect(onUnlocked).not.toHaveBeenCalled();
  });
});

test("a phone whose accounts cannot be read still offers pairing", async () => {
  vi.spyOn(vault, "listProfiles").mockRejectedValue(new Error("The store is broken."));
  openScreen();
  await screen.findByText("The store is broken.");
  expect(screen.getByText("Scan QR code")).toBeDefined();
});

test("an account that is listed only after a failed first read can be chosen", async () => {
  await storeAccount("ada");
  // Fails the first read alone. Later reads reach the real store and find Ada's account.
  vi.spyOn(vault, "listProfiles").mockRejectedValueOnce(new Error("The device is locked."));
  vi.stubGlobal("fetch", async () => new Response(null, { status: 503 }));
  const { onUnlocked } = openScreen();
  await screen.findByText("The device is locked.");
  // Run here reads the list again but selects no account.
  act(rememberPendingRunHereIntent);
  await press("Connect another account");
  await press("Back to accounts");
  await press("ada");
  await waitFor(() => expect(onUnlocked).toHaveBeenCalledTimes(1));
});

describe("a PIN", () => {
  test("opens the account, and wrong ones block it for a while", async () => {
    // Fakes the clock but leaves the timers real, because the `findBy` and `waitFor` helpers need
    // running timers to poll.
    vi.useFakeTimers({ toFake: ["Date"] });
    await storeAccount("ada", PIN);
    const { onUnlocked } = openScreen();
    const field = await screen.findByLabelText("PIN");
    // The rows run in order on one screen and build on each other. After two wrong PINs even the
    // right one, in the last row, is refused for a second.
    for (const [pin, message] of [
      ["", "PIN must contain at least four numeric digits."],
      ["1111", "Account profile unlock failed."],
      ["2222", "Account profile unlock failed."],
      [PIN.pin, "Too many unlock attempts. Try again in 1 seconds."],
    ] as const) {
      submitPin(field, pin);
      // The old message has to vanish as soon as a PIN is submitted. The second and third rows
      // expect the same text, so a leftover message would let the third pass without a new
      // attempt.
      expect(screen.getByRole("alert").textContent).toBe("");
      await screen.findByText(message);
    }
    // Moves the clock by 1000 ms, exactly the one second the last message asked for.
    vi.setSystemTime(Date.now() + 1000);
    // The trailing space is deliberate: "0481 " still has to open the account.
    submitPin(field, `${PIN.pin} `);
    await waitFor(() => expect(onUnlocked).toHaveBeenCalledTimes(1));
  });

  test("that is forgotten removes the profile only when the user agrees to lose it", async () => {
    await storeAccount("ada", PIN);
    openScreen();
    await press("Forgot your PIN?");
    answerMemoryQuestions(() => false);
    await press("Remove account from this phone");
    // Refusing keeps the profile and the button, so the same button can be pressed again once the
    // answer is yes.
    expect(await vault.listProfiles()).toHaveLength(1);
    answerMemoryQuestions(() => true);
    await press("Remove account from this phone");
    await screen.findByText("Pair this phone again from Zanvo Zoda on your desktop.");
    expect(await vault.listProfiles()).toEqual([]);
  });

  /** Stores Ada's account, which has a PIN. Returns its recovery key. */
  async function storeRecoverableAccount(): Promise<string> {
    // The account server runs inside the test. The stub turns each `fetch` call into a `Request`
    // and hands it over, so creation and recovery talk to the same server.
    const server = createAccountServer();
    vi.stubGlobal("fetch", async (address: string, init?: RequestInit) =>
      server.fetch?.(new Request(address, init)),
    );
    const { profile, recoveryKey } = await createNativeAuthV3Account({
      serverUrl: "https://zanvo.example",
      accountName: "Ada",
      ...PIN,
    });
    await vault.createProfile(profile);
    // Leaves nothing unlocked, so the screen has to open the account itself.
    vault.lock();
    return recoveryKey;
  }

  // Fills in the key alone. The account name and server have to be in the form already, taken from
  // the selected profile.
  async function recover(key: string): Promise<void> {
    fireEvent.change(screen.getByLabelText("Recovery key"), { target: { value: key } });
    await press("Recover account");
  }

  test("that is forgotten gives way to the recovery key, and to nothing else", async () => {
    const recoveryKey = await storeRecoverableAccount();
    const { onUnlocked } = openScreen();
    await press("Forgot your PIN?");
    await press("Use recovery key");
    await recover("0".repeat(64));
    await screen.findByTestId("authv3-error");
    // A failed recovery must leave the stored profile as it was, still protected by its PIN.
    expect(await vault.listProfiles()).toMatchObject([{ protection: "pin" }]);

    await recover(recoveryKey);
    await waitFor(() => expect(onUnlocked).toHaveBeenCalledTimes(1));
    // The array has to match in length too, so this also shows that the recovered profile replaced
    // the old one and was not added beside it.
    expect(await vault.listProfiles()).toMatchObject([{ protection: "device" }]);
    // The default keeps the destructuring valid for the type checker if the list were empty.
    const [{ profileId } = { profileId: "" }] = await vault.listProfiles();
    vault.lock();
    // No PIN is given. If the profile still needed one, this would reject and fail the test.
    await vault.unlock({ profileId });
  });

  test("that is forgotten gives way to the recovery key also beside another account", async () => {
    const recoveryKey = await storeRecoverableAccount();
    await storeAccount("grace", PIN);
    const { onUnlocked } = openScreen();
    await press("Ada");
    // Opens the form, leaves it and opens it again, to check that the chosen account is still
    // selected after Back.
    await press("Recover an account");
    await press("Back");
    await press("Recover an account");
    // The form begins with the name and the server of the chosen account.
    await recover(recoveryKey);
    await waitFor(() => expect(onUnlocked).toHaveBeenCalledTimes(1));
    // Ada's profile changes its protection and Grace's keeps her PIN, so the recovery touched one
    // profile.
    expect(await vault.listProfiles()).toMatchObject([
      { accountName: "Ada", protection: "device" },
      { accountName: "grace", protection: "pin" },
    ]);
  });

  test("sets up biometric unlock among several accounts", async () => {
    await storeAccount("grace");
    await storeAccount("ada", PIN);
    const { onUnlocked } = openScreen();
    const field = await screen.findByTestId("native-account-pin-input");
    // Three digits are one short of the minimum of four, so the first press cannot succeed. The
    // second press, with the full PIN, has to work all the same.
    fireEvent.change(field, { target: { value: "048" } });
    await press("Set up biometric unlock");
    fireEvent.change(field, { target: { value: PIN.pin } });
    await press("Set up biometric unlock");
    await waitFor(() => expect(onUnlocked).toHaveBeenCalledTimes(1));
    expect(vault.getUnlockedProfile()?.header.biometricQuickUnlock).toBe(true);
  });
});

describe("the account that was open before the restart", () => {
  test("reopens even if there are other accounts", async () => {
    const { profileId } = await storeAccount("ada");
    await storeAccount("grace");
    // With two accounts stored the screen has no lone one to open, so reopening Ada's rests on
    // this id.
    await vault.rememberForRestart(profileId);
    const { onUnlocked } = openScreen();
    await waitFor(() => expect(onUnlocked).toHaveBeenCalledTimes(1));
    expect(vault.getUnlockedProfile()?.header.accountId).toBe("ada");
  });

  test("stays locked while a Run here intent is pending", async () => {
    vi.stubGlobal("fetch", async () => new Response(null, { status: 503 }));
    const { profileId } = await storeAccount("ada");
    await storeAccount("grace");
    await vault.rememberForRestart(profileId);
    // Remembered before the screen opens, so the intent is already there when the profiles are
    // first read.
    rememberPendingRunHereIntent();
    const { onUnlocked } = openScreen();
    await screen.findByText(/^Zanvo Android Service is not running yet\./);
    expect(onUnlocked).not.toHaveBeenCalled();
    // Taking the id here still works, which shows that the waiting screen did not use it up. The
    // account can reopen later.
    expect((await vault.takeProfileToReopen())?.profileId).toBe(profileId);
  });
});

test("an account on the phone's own target opens only through the companion app", async () => {
  const open = vi.fn(async () => undefined);
  setMemoryTargetCompanion({ isInstalled: async () => true, open });
  await storeAccount("ada", { ...onPhoneAccountTargetConfig(), ...PIN });
  const { onUnlocked } = openScreen();
  // A lone account with a PIN normally gets the PIN page. This one needs Run here first, so it is
  // listed by name and pressing it opens the companion app.
  await press("ada");
  await waitFor(() => expect(open).toHaveBeenCalledTimes(1));
  expect(onUnlocked).not.toHaveBeenCalled();
});

describe("an unlock that waits for the companion app", () => {
  /** Ada's account is on the phone's own target, and her PIN is typed. */
  async function typePin() {
    setMemoryTargetCompanion({ isInstalled: async () => true, open: async () => undefined });
    // An empty response has status 200, so the check of the phone's own target succeeds once the
    // intent arrives.
    vi.stubGlobal("fetch", async () => new Response());
    await storeAccount("grace", PIN);
    await storeAccount("ada", { ...onPhoneAccountTargetConfig(), ...PIN });
    const { onUnlocked } = openScreen();
    const field = await screen.findByLabelText("PIN");
    // Types the PIN without submitting it. Each test decides how the unlock begins.
    fireEvent.change(field, { target: { value: PIN.pin } });
    return { field, onUnlocked };
  }

  test("goes on with what was typed and chosen before", async () => {
    const { onUnlocked } = await typePin();
    await press("Set up biometric unlock");
    // The arriving intent is what lets the held unlock go on. Nothing is typed or pressed after
    // it.
    act(rememberPendingRunHereIntent);
    await waitFor(() => expect(onUnlocked).toHaveBeenCalledTimes(1));
    // Shows that the choice of biometric unlock, and not just the PIN, survived the wait.
    expect(vault.getUnlockedProfile()?.header.biometricQuickUnlock).toBe(true);
  });

  test.each([
    [
      "changes the PIN",
      (field: HTMLElement) => fireEvent.change(field, { target: { value: "0" } }),
    ],
    ["chooses another account", () => press("grace")],
    ["goes to another page", () => press("Connect another account")],
  ])("is taken back when the user %s", async (_, takeBack) => {
    const { field } = await typePin();
    const unlock = vi.spyOn(vault, "unlock");
    // The async `act` lets pending promises settle, so the unlock is already waiting when the user
    // takes it back.
    await act(async () => fireEvent.keyDown(field, { key: "Enter" }));
    await takeBack(field);
    act(rememberPendingRunHereIntent);
    // The loading view has to replace the page first. Without this check the next line could find
    // the old field and not the fresh, empty one.
    expect(screen.queryByLabelText("PIN")).toBeNull();
    expect(await screen.findByLabelText("PIN")).toHaveProperty("value", "");
    expect(unlock).not.toHaveBeenCalled();
  });
});

test("a failure to open the companion app replaces an older error", async () => {
  setMemoryTargetCompanion({
    isInstalled: async () => true,
    open: () => Promise.reject(new Error("No activity.")),
  });
  openScreen();
  // Produces the older error that the failure of Run here then has to replace.
  await press("Pair using Wi‑Fi");
  await screen.findByText(/^Couldn't reach a Zanvo Zoda computer on this Wi-Fi\./);
  await press("Run here");
  await screen.findByText(/^Could not open Zanvo Android Service\./);
});

/**
 * Links differ only in their pairing id, which is how the tests tell them apart in the recorded
 * claims.
 */
const link = (pairingId: string): string =>
  `zanvocode:///pair/device?serverUrl=https%3A%2F%2Fzanvo.example&serverIdentity=server&protocolVersion=3&pairingId=${pairingId}&claimSecret=secret`;

describe("a new account on the phone's own target", () => {
  /**
   * Submits the create form. The server holds its response to `heldPath` until `respond` is called.
   */
  async function startCreating(heldPath: string) {
    const server = createAccountServer();
    const requested: string[] = [];
    // A placeholder that gives the variable a value. The promise executor runs at once and puts
    // the real resolver in its place.
    let respond = (): void => undefined;
    const released = new Promise<void>((resolve) => {
      respond = resolve;
    });
    vi.stubGlobal("fetch", async (address: string, init?: RequestInit) => {
      const { pathname } = new URL(address);
      // Recorded before the wait, so the test can see that the request was made while its response
      // is still held.
      requested.push(pathname);
      if (pathname === "/v1/system/health") return new Response();
      // Once released, the promise stays resolved, and later requests to the same path are not
      // held.
      if (pathname === heldPath) await released;
      return server.fetch?.(new Request(address, init));
    });
    preparePendingRunHereIntent("create-local-account");
    const { onUnlocked } = openScreen();
    await press("Create account");
    await waitFor(() => expect(requested).toContain(heldPath));
    // Wrapped in `act` so that the screen updates caused by the response are done when the call
    // returns.
    return { onUnlocked, requested, respond: () => act(async () => respond()) };
  }

  test("is not created if the user leaves in time", async () => {
    // Holds a request that comes before the one that creates the account, so leaving at this point
    // can still stop the creation.
    const { requested, respond } = await startCreating("/v3/capabilities");
    await press("Back");
    await screen.findByText("Connect this device");
    await respond();
    // The spied function returned a promise, and the last recorded result is that of the creation
    // just started.
    const creation = vi.mocked(createNativeAuthV3Account).mock.results.at(-1)?.value;
    await expect(creation).rejects.toMatchObject({ name: "AbortError" });
    // No request followed the held one, so the server was never asked to create the account.
    expect(requested.at(-1)).toBe("/v3/capabilities");
  });

  test("shows its recovery key despite Back and incoming links", async () => {
    // Here the creating request itself is held. The account may exist from now on, so Back must do
    // nothing or its recovery key would be lost.
    const { onUnlocked, respond } = await startCreating("/v3/auth/native/accounts");
    await press("Back");
    act(() => announcePairingLink(link("waiting")));
    await respond();
    await screen.findByTestId("authv3-recovery-key");
    act(rememberPendingRunHereIntent);
    await press("Continue");
    await waitFor(() => expect(onUnlocked).toHaveBeenCalledTimes(1));
    // The intent and the link both arrived while the key was pending, and both have to be left for
    // later and not dropped.
    expect(hasPendingRunHereIntent()).toBe(true);
    expect(consumePendingDevicePairing()).toBe(link("waiting"));
  });
});

describe("a pairing link", () => {
  // Lists the pairing ids in the order they were claimed, so one check covers count, order and
  // duplicates.
  const claimed = (): string[] =>
    vi.mocked(claimDevicePairing).mock.calls.map(([{ pairingId }]) => pairingId);

  beforeEach(() => {
    answerMemoryQuestions(() => true);
    // Drops the calls recorded by earlier tests, which would otherwise be counted by `claimed`.
    vi.mocked(claimDevicePairing).mockReset();
    // The claim never settles, so the form stays at "Connecting this device" until the test
    // cancels or replaces it.
    vi.mocked(claimDevicePairing).mockReturnValue(new Promise(() => undefined));
  });

  test("is claimed once, and a newer one takes its place", async () => {
    await storeAccount("ada", PIN);
    rememberPendingDevicePairing(link("first"));
    openScreen();
    await screen.findByText("Connecting this device");
    expect(claimed()).toEqual(["first"]);
    // Arrives while the first claim still runs. The form is remounted for the new link and claims
    // it.
    act(() => announcePairingLink(link("second")));
    await waitFor(() => expect(claimed()).toEqual(["first", "second"]));
    await press("Cancel pairing");
    await screen.findByText("Enter your PIN");
    // Cancelling returns to the PIN page and must not bring either link back.
    expect(claimed()).toEqual(["first", "second"]);
  });

  test("that the user declines is not claimed", async () => {
    await storeAccount("ada", PIN);
    answerMemoryQuestions(() => false);
    rememberPendingDevicePairing(link("stranger"));
    openScreen();
    await screen.findByText("Enter your PIN");
    expect(claimed()).toEqual([]);
  });

  test("that was cancelled is not claimed by the next form", async () => {
    await storeAccount("ada", PIN);
    await storeAccount("grace", PIN);
    rememberPendingDevicePairing(link("first"));
    openScreen();
    await press("Cancel pairing");
    // Opens a fresh connect form, which would claim any link still left in the state.
    await press("Connect another account");
    await screen.findByText("Connect this device");
    expect(claimed()).toEqual(["first"]);
  });

  test("is not claimed again after a visit to the phone's own target", async () => {
    vi.stubGlobal("fetch", async () => new Response(null, { status: 503 }));
    rememberPendingDevicePairing(link("first"));
    openScreen();
    await screen.findByText("Connecting this device");
    // The loading view replaces the form during the visit, so the form mounts a second time
    // afterwards and must find no link to claim.
    act(rememberPendingRunHereIntent);
    await screen.findByText(/^Zanvo Android Service is not running yet\./);
    expect(claimed()).toEqual(["first"]);
  });
});
