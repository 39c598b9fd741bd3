/*
 * Runs the whole start-up app against the in-memory vault and platform, and replaces the two
 * update functions at its edge. Each account attempt becomes a record whose promise the test
 * settles by hand, which lets it check the page before, during and after an attempt. The vault,
 * the stored items and the list of attempts are shared by the tests, so the hooks reset them
 * around each one.
 */
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { nativeAccountProfileVault as vault } from "@zanvo/zoda/authV3/vault/profileVault";
import {
  applyMobileUiUpdateForProfile,
  type MobileUiForProfileOptions,
} from "@zanvo/zoda/mobileUi/mobileUiForProfile";
import { applyPublishedMobileUiUpdate } from "@zanvo/zoda/mobileUi/published/publishedUpdate";
import type { MobileUiUpdateResult } from "@zanvo/zoda/mobileUi/updateAttempt";
import { launchLink } from "@zanvo/zoda/platform/links";
import { memorySecureItems } from "@zanvo/zoda/platform/secureStore/index.memory";
import { sendAcceptanceCommand } from "@zanvo/zoda/platform/updates/mobileUpdatesBridge.memory";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { storeAccount } from "../testing/testAccounts";
import { PairedMobileBootstrapApp } from "./pairedMobileBootstrapApp";

// With the spy option the modules keep their real behaviour until a test overrides a function, so
// other exports, such as message texts, stay real.
vi.mock("@zanvo/zoda/platform/links", { spy: true });
vi.mock("@zanvo/zoda/mobileUi/mobileUiForProfile", { spy: true });
vi.mock("@zanvo/zoda/mobileUi/published/publishedUpdate", { spy: true });

/** An attempt that the test settles. */
interface Attempt extends MobileUiForProfileOptions {
  /**
   * Settles within act, so that the resulting state changes are rendered before the test goes on.
   */
  readonly end: (result: MobileUiUpdateResult) => Promise<void>;
  readonly fail: (failure: unknown) => Promise<void>;
}

const attempts: Attempt[] = [];

beforeEach(() => {
  // Emptied in place, because the mock and the helpers hold the same array.
  attempts.length = 0;
  memorySecureItems.clear();
  vi.mocked(applyMobileUiUpdateForProfile).mockImplementation(
    (options) =>
      new Promise((resolve, reject) => {
        attempts.push({
          ...options,
          end: (result) => act(async () => resolve(result)),
          fail: (failure) => act(async () => reject(failure)),
        });
      }),
  );
});

afterEach(() => {
  // Removes the demo link that one test sets, which would otherwise open the demo in the next.
  vi.mocked(launchLink).mockReset();
  // The vault outlives the rendered app, so an unlocked account would leak into the next test.
  vault.lock();
});

/** Waits for the nth attempt to start and returns it. */
async function attempt(number: number): Promise<Attempt> {
  // Expects the exact count, so an attempt too many fails the test as well as a missing one.
  await waitFor(() => expect(attempts).toHaveLength(number));
  return attempts[number - 1] as Attempt;
}

/**
 * The account is stored locked, so a first attempt proves that the app unlocked it without a tap.
 */
async function openAccount(): Promise<Attempt> {
  await storeAccount("ada");
  render(<PairedMobileBootstrapApp />);
  return attempt(1);
}

const press = async (label: string): Promise<void> => {
  fireEvent.click(await screen.findByText(label));
};

test("an open account leads to its mobile UI, whose download shows and can be cancelled", async () => {
  const { profile, confirmDownload, onStatus, download, end } = await openAccount();
  expect(profile).toBe(vault.getUnlockedProfile());
  // The first attempt has to ask before it downloads.
  expect(confirmDownload).toBe(true);
  act(() => onStatus?.("Checking…"));
  expect(screen.getByText("Checking…")).toBeDefined();
  act(() => download?.onProgress({ receivedBytes: 1, totalBytes: 2 }));
  fireEvent.click(screen.getByTestId("mobile-ui-download-cancel"));
  // The cancel button aborts the download's own signal, which is separate from the attempt's
  // signal. The attempt ends when the test settles it below.
  expect(download?.cancelSignal.aborted).toBe(true);

  await end("cancelled");
  await press("Download");
  const second = await attempt(2);
  // The tap on "Download" counts as consent, so this attempt does not ask again.
  expect(second.confirmDownload).toBe(false);
  await second.end("cancelled");
  await press("Download");
  await (await attempt(3)).end("unavailable");
  await press("Try again");
  // Attempt 3 used up the consent given before it, so a plain retry asks once more.
  expect((await attempt(4)).confirmDownload).toBe(true);
});

describe("an attempt that brings no new UI", () => {
  // "current" has no message of its own in the table of failures, so it tests the general
  // fallback.
  test.each([
    ["unsupported", /^This installation cannot load the selected mobile app update\./],
    ["unavailable", /^Your computer has no phone app to give this phone\./],
    ["current", /^No newer compatible mobile app was available\./],
  ] as const)("explains the result %j", async (result, message) => {
    await (await openAccount()).end(result);
    expect(screen.getByRole("alert").textContent).toMatch(message);
  });

  // The first two rows test both sides of the limit of 60 characters. "fetch failed" is short but
  // gets reworded, so it has details. A rejection that is no Error is replaced by a fixed message
  // of 35 characters, which is shown verbatim and needs none.
  test.each([
    [new Error("x".repeat(60)), false],
    [new Error("x".repeat(61)), true],
    [new Error("fetch failed"), true],
    ["no error", false],
  ])("offers the details of %o: %s", async (failure, hasDetails) => {
    await (await openAccount()).fail(failure);
    const details = screen.queryByText("Technical details");
    expect(details !== null).toBe(hasDetails);
    if (!details) return;
    fireEvent.click(details);
    // The raw message may stand both in the alert and in the details, so more than one match is
    // allowed.
    expect(screen.getAllByText((failure as Error).message).length).toBeGreaterThan(0);
  });

  test("lets the back button lead to the accounts, where none unlocks automatically", async () => {
    const { end, signal, onStatus } = await openAccount();
    await end("unavailable");
    history.back();
    await screen.findByText("Choose an account");
    // Leaving aborts even an attempt that has already ended, which is what silences its callbacks
    // later.
    expect(signal?.aborted).toBe(true);
    expect(vault.getUnlockedProfile()).toBeNull();

    await press("ada");
    await attempt(2);
    // The first attempt reports while the second runs; its own aborted signal makes the app drop
    // the text.
    act(() => onStatus?.("From the first attempt"));
    expect(screen.queryByText("From the first attempt")).toBeNull();
  });
});

test("a native clear command returns the user to the accounts", async () => {
  const { signal } = await openAccount();
  sendAcceptanceCommand({
    action: "clear",
    planSha256: "0".repeat(64),
    expectedUpdateId: "7c9e6679-7425-40de-944b-e07fc1f90ae7",
    expectedRuntimeVersion: "1.0.0",
    nonce: "n".repeat(32),
  });
  await screen.findByText("Choose an account");
  expect(signal?.aborted).toBe(true);
  expect(vault.getUnlockedProfile()).toBeNull();
});

test("late results of a replaced attempt are ignored", async () => {
  const first = await openAccount();
  act(() => {
    // The link changes the launch mode while the account stays open, and that alone replaces the
    // attempt.
    globalThis.location.hash = `link=${encodeURIComponent("zanvocode:///run-here")}`;
  });
  await attempt(2);
  expect(first.signal?.aborted).toBe(true);
  await first.fail(new Error("Too late."));
  expect(screen.queryByText("Too late.")).toBeNull();
  // Cleared so that later tests do not start from this link.
  globalThis.location.hash = "";
});

test("the demo needs no account", async () => {
  vi.mocked(launchLink).mockReturnValue("zanvocode:///review-demo");
  // The demo's table of failures has no entry for "unavailable", so the general demo message is
  // expected.
  vi.mocked(applyPublishedMobileUiUpdate).mockResolvedValueOnce("unavailable");
  render(<PairedMobileBootstrapApp />);
  await screen.findByText("The demo is not available. Check your connection, then try again.");
  expect(vi.mocked(applyPublishedMobileUiUpdate).mock.lastCall?.[0]).toMatchObject({
    mode: "demo",
  });
  await press("Back to accounts");
  // No account is stored here, so leaving leads to the connect page and not to the choice of
  // accounts.
  await screen.findByText("Connect this device");
});
