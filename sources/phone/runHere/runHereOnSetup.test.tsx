/*
 * Runs the Run here flow against a real store and the hook, with in-memory secure storage, a
 * scripted companion and a stubbed `fetch`. `openScreen` mounts the hook, and `runHere` delivers
 * the link and waits for the resulting state. The pending intent, the vault and the stored
 * accounts live outside the screen, so the setup and teardown hooks reset them between tests. The
 * first group covers leaving for the companion app, the second what happens on return.
 */
import { act, renderHook, waitFor } from "@testing-library/react";
import { onPhoneAccountTargetConfig } from "@zanvo/zoda/authV3/nativeTargetStartup";
import { nativeAccountProfileVault as vault } from "@zanvo/zoda/authV3/vault/profileVault";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import { createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import {
  consumePendingRunHereIntent,
  hasPendingRunHereIntent,
  preparePendingRunHereIntent,
  rememberPendingRunHereIntent,
} from "@zanvo/zoda/mobileUi/launch/pendingRunHereIntent";
import { memorySecureItems } from "@zanvo/zoda/platform/secureStore/index.memory";
import { setMemoryTargetCompanion } from "@zanvo/zoda/platform/targetCompanion/index.memory";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { storeAccount } from "../testing/testAccounts";
import {
  clearRunHereIntent,
  needsRunHere,
  openRunHere,
  type RunHereScreen,
  type RunHereState,
  useRunHereOnSetup,
} from "./runHereOnSetup";

const NOT_RUNNING =
  "Zanvo Android Service is not running yet. Tap Run here to start it, then return to this account.";

/**
 * The PIN starts as "12" so that the PIN test can tell a cleared field from an untouched one.
 */
const opened: RunHereState = {
  mode: "choose",
  profiles: null,
  selectedProfile: null,
  pin: "12",
  busy: false,
  errorMessage: null,
  notice: null,
  createOnPhone: false,
  runHereIntent: null,
  intentGeneration: 0,
  runHereReadyProfileId: null,
  isRecoveryKeyPending: false,
};

function openScreen(onUnlocked: (profile: UnlockedAccountProfile) => void = () => undefined) {
  const store = createStore(opened);
  // Created once per `openScreen` call, because the hook's effects depend on its identity: a new
  // object on each render would cancel and restart the running check.
  const screen: RunHereScreen = {
    read: store.getSnapshot,
    change: (patch) => store.update((state) => ({ ...state, ...patch })),
  };
  const { unmount } = renderHook(() => useRunHereOnSetup(screen, useStore(store), onUnlocked));
  return { screen, close: unmount };
}

/** Delivers the Run here link and waits until the screen has handled it. */
async function runHere({ screen }: ReturnType<typeof openScreen>): Promise<RunHereState> {
  act(rememberPendingRunHereIntent);
  // `carryOut` sets `busy` before its first await, so it is already true when `act` returns. The
  // intent becomes null in the same patch that ends `busy`, which makes it the sign that the check
  // is over.
  expect(screen.read().busy).toBe(true);
  await waitFor(() => expect(screen.read().runHereIntent).toBeNull());
  return screen.read();
}

const onPhone = onPhoneAccountTargetConfig();

/**
 * The flow reads the global `fetch` when a check starts, so a new status applies from the next
 * link on.
 */
const targetRespondsWith = (status: number) =>
  vi.stubGlobal("fetch", async () => new Response(null, { status }));

beforeEach(() => {
  memorySecureItems.clear();
  // A leftover intent would be taken by the next screen as soon as it mounts.
  consumePendingRunHereIntent();
  targetRespondsWith(200);
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vault.lock();
});

describe("opening the companion app", () => {
  // The string "yes" is truthy but not `true`, and `openRunHere` accepts nothing but `true` as
  // installed.
  test.each([
    ["there is no module for it", null],
    ["it is not installed", { isInstalled: async () => "yes", open: async () => undefined }],
  ])("leads to the connect page when %s", async (_what, companion) => {
    setMemoryTargetCompanion(companion);
    const { screen } = openScreen();
    await act(() => openRunHere(screen, "create-local-account"));
    expect(screen.read()).toMatchObject({
      mode: "connect",
      createOnPhone: true,
      busy: false,
      notice:
        "Install Zanvo Android Service, then tap Run here to create an account on this phone.",
    });
    // The default kind opens an existing account, so `createOnPhone` must go back from true to
    // false.
    await act(() => openRunHere(screen));
    expect(screen.read()).toMatchObject({
      createOnPhone: false,
      notice: "Install Zanvo Android Service, then tap Run here to start this phone’s target.",
    });
    act(() => clearRunHereIntent(screen));
    expect(screen.read().notice).toBeNull();
  });

  test("leads back to the account that is to be created", async () => {
    // Opening delivers the link at once, as a return from the companion would. The kind was
    // prepared just before, so it arrives as `create-local-account`.
    setMemoryTargetCompanion({
      isInstalled: async () => true,
      open: async () => rememberPendingRunHereIntent(),
    });
    const { screen } = openScreen();
    await act(() => openRunHere(screen, "create-local-account"));
    await waitFor(() => expect(screen.read().mode).toBe("create"));
    expect(screen.read()).toMatchObject({ createOnPhone: true, runHereIntent: null, busy: false });
  });

  // The first visit prepares an account creation but never delivers its link. If the second visit
  // kept that intent, the link would lead to `create`; with it discarded and no account stored, it
  // leads to `welcome`.
  test("discards the intent of an earlier visit", async () => {
    setMemoryTargetCompanion({ isInstalled: async () => true, open: async () => undefined });
    const target = openScreen();
    await act(() => openRunHere(target.screen, "create-local-account"));
    await act(() => openRunHere(target.screen));
    expect(await runHere(target)).toMatchObject({ mode: "welcome", createOnPhone: false });
  });

  test("may fail, and leaves no intent behind", async () => {
    // The rejection comes after the intent was prepared, so the catch branch has to consume it.
    setMemoryTargetCompanion({
      isInstalled: async () => true,
      open: () => Promise.reject(new Error("No activity.")),
    });
    const { screen } = openScreen();
    await act(() => openRunHere(screen, "create-local-account"));
    expect(screen.read()).toMatchObject({
      busy: false,
      errorMessage:
        "Could not open Zanvo Android Service. Try Run here again or connect from a computer.",
    });
    expect(hasPendingRunHereIntent()).toBe(false);
  });
});

describe("returning from the companion app", () => {
  test("unlocks the only on-phone account", async () => {
    const { profileId } = await storeAccount("ada", onPhone);
    // Has no on-phone target, so it appears in `profiles` but does not compete for the unlock.
    await storeAccount("elsewhere");
    const onUnlocked = vi.fn();
    const state = await runHere(openScreen(onUnlocked));
    expect(state).toMatchObject({
      runHereReadyProfileId: profileId,
      selectedProfile: { profileId },
    });
    expect(state.profiles).toHaveLength(2);
    expect(onUnlocked).toHaveBeenCalledExactlyOnceWith(vault.getUnlockedProfile());
  });

  test("lets the user choose among several accounts, with the first ready to unlock", async () => {
    await storeAccount("ada", onPhone);
    await storeAccount("grace", onPhone);
    const state = await runHere(openScreen());
    const [first, second] = state.profiles ?? [];
    if (!first || !second) throw new Error("Both accounts are listed.");
    expect(state).toMatchObject({ mode: "choose", selectedProfile: first });
    // Only the first account's id is stored as ready, so choosing the second still requires
    // opening the companion. Nothing is unlocked until the user has chosen.
    expect([needsRunHere(state, first), needsRunHere(state, second)]).toEqual([false, true]);
    expect(vault.getUnlockedProfile()).toBeNull();
  });

  test("asks for the PIN of an account that has one", async () => {
    const pin = { protection: "pin", pin: "0481" } as const;
    const { profileId } = await storeAccount("ada", { ...onPhone, ...pin });
    expect(await runHere(openScreen())).toMatchObject({
      mode: "choose",
      pin: "",
      runHereReadyProfileId: profileId,
    });
  });

  test("reports that the target is not running", async () => {
    targetRespondsWith(503);
    const target = openScreen();
    // With no account stored, the failure route is `connect`; a responding target would have led
    // to `welcome`.
    expect(await runHere(target)).toMatchObject({ mode: "connect", errorMessage: NOT_RUNNING });
    const { profileId } = await storeAccount("ada", onPhone);
    expect(await runHere(target)).toMatchObject({
      mode: "choose",
      errorMessage: NOT_RUNNING,
      selectedProfile: { profileId },
      runHereReadyProfileId: null,
    });
    // The earlier selection is searched before the listed profiles, so a second on-phone account
    // does not displace it.
    await storeAccount("grace", onPhone);
    expect(await runHere(target)).toMatchObject({ selectedProfile: { profileId } });
  });

  test("reports that for a new account only after the readiness timeout", async () => {
    // Must come before the check starts, so that its waiting runs on the fake clock.
    vi.useFakeTimers();
    targetRespondsWith(503);
    const { screen } = openScreen();
    // Stands in for `openRunHere`, which prepares the kind before the link arrives.
    preparePendingRunHereIntent("create-local-account");
    act(rememberPendingRunHereIntent);
    await act(() => vi.advanceTimersByTimeAsync(5000));
    expect(screen.read()).toMatchObject({
      mode: "choose",
      createOnPhone: true,
      busy: false,
      runHereIntent: null,
      errorMessage:
        "Could not reach Zanvo Android Service on this phone. Tap Create on this phone to start it, then try again.",
    });
  });

  test("restarts the check for a newer link, even with the same intent", async () => {
    await storeAccount("ada", onPhone);
    const signals: (AbortSignal | null | undefined)[] = [];
    vi.stubGlobal("fetch", async (_address: string, init?: RequestInit) => {
      signals.push(init?.signal);
      // The first request never settles, so the first check is still running when the second link
      // arrives.
      if (signals.length === 1) return new Promise(() => undefined);
      return new Response();
    });
    const onUnlocked = vi.fn();
    const target = openScreen(onUnlocked);
    act(rememberPendingRunHereIntent);
    // Both links carry the same intent, so `intentGeneration`, going from 1 to 2, is what makes
    // the effect run again. Its cleanup aborts the first signal; the second stays live because the
    // screen is still open.
    expect(await runHere(target)).toMatchObject({ errorMessage: null, intentGeneration: 2 });
    expect(signals.map((signal) => signal?.aborted)).toEqual([true, false]);
    expect(onUnlocked).toHaveBeenCalledTimes(1);
  });

  test("locks the account again when the screen has closed meanwhile", async () => {
    await storeAccount("ada", onPhone);
    const onUnlocked = vi.fn();
    const { screen, close } = openScreen(onUnlocked);
    // Bound before the spy is installed, so that the mock calls the real method and not itself.
    const unlock = vault.unlock.bind(vault);
    let profile: UnlockedAccountProfile | undefined;
    vi.spyOn(vault, "unlock").mockImplementation(async (request) => {
      // Closing here puts the cancellation after the check has chosen an account but before the
      // vault opens it, so the unlock succeeds for a screen that is gone.
      close();
      profile = await unlock(request);
      return profile;
    });
    act(rememberPendingRunHereIntent);
    // `runHere` would wait forever here: a closed screen ignores the patch that resets
    // `runHereIntent`. The same rule keeps `profiles` null below.
    await waitFor(() => expect(profile?.closed).toBe(true));
    expect(vault.getUnlockedProfile()).toBeNull();
    expect(onUnlocked).not.toHaveBeenCalled();
    expect(screen.read().profiles).toBeNull();
  });
});
