/*
 * Exercises the on-phone target checks with fake timers and scripted fetch functions, so
 * five-second limits pass without real waiting and without a network. One fetch helper plays a
 * list of statuses and another hangs until it is aborted; between them they drive the health
 * polling, account creation and the return from the companion app. The vault is replaced by a
 * mocked unlock function. The times used rely on the module's defaults, a limit of 5000 ms and a
 * pause of 200 ms. Mocks shared between tests are cleared before each one, because several tests
 * count calls.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  companionInstallGuidance,
  completeRunHereReadiness,
  isOnPhoneTargetProfile,
  isStoppedOnPhoneTargetFailure,
  OnPhoneTargetNotReadyError,
  onPhoneAccountTargetConfig,
  prepareOnPhoneAccountCreation,
  runNativeRuntimeStartupAttempt,
  waitForOnPhoneTargetReady,
} from "./nativeTargetStartup";
import type { AccountProfileHeader } from "./vault/profileRecords";
import type { UnlockedAccountProfile } from "./vault/unlockedProfile";

/**
 * Starts from a header that counts as on-phone and unlocks without a PIN. `change` is spread last
 * so that it wins, and the cast covers the fields left out.
 */
const profile = (profileId: string, change: Partial<AccountProfileHeader> = {}) =>
  ({
    profileId,
    protection: "device",
    ...onPhoneAccountTargetConfig(),
    ...change,
  }) as AccountProfileHeader;

/**
 * Plays the statuses in order and repeats the last one for good. `answers(0, 503, 503, 200)` fails
 * the first call, returns 503 twice, then 200 from the fourth call on.
 */
const answers = (...statuses: number[]) =>
  vi.fn(async (_address: string, _init?: RequestInit) => {
    const status = statuses.length > 1 ? statuses.shift() : statuses[0];
    // A `Response` cannot be built with status 0, so 0 is free to mean a failed connection.
    if (!status) throw new TypeError("Network request failed");
    return new Response(null, { status });
  });

/** Settles only when aborted, like a request to a port that drops all packets. */
const silence = vi.fn(
  (_address: string, init?: RequestInit) =>
    new Promise<Response>((_resolve, reject) => {
      init?.signal?.addEventListener("abort", () => reject(init.signal?.reason));
    }),
);

beforeEach(() => {
  // Must be in place before the tested code starts its timeout, or that timeout would run on the
  // real clock.
  vi.useFakeTimers();
  silence.mockClear();
});
afterEach(() => {
  vi.useRealTimers();
});

test.each<[boolean, Partial<AccountProfileHeader>]>([
  [true, {}],
  [true, { serverUrl: "http://127.0.0.1:13040/" }],
  [false, { serverUrl: "http://127.0.0.1:13041" }],
  [false, { serverUrl: "http://127.0.0.1:13040/other" }],
  [false, { serverUrl: "http://127.0.0.1:13040?x=1" }],
  [false, { serverUrl: "http://somebody@127.0.0.1:13040" }],
  [false, { serverUrl: "127.0.0.1" }],
  [false, { transportPreference: "auto" }],
  [false, { pairedMachine: { machineId: "machine" } }],
])("detects an on-phone profile: %s for %j", (isOnPhone, change) => {
  expect(isOnPhoneTargetProfile(profile("one", change))).toBe(isOnPhone);
});

test("a failure is attributed to a stopped target only for an on-phone profile", () => {
  const failure = new TypeError("Network request failed");
  expect(isStoppedOnPhoneTargetFailure(failure, profile("one"))).toBe(true);
  expect(isStoppedOnPhoneTargetFailure(failure, null)).toBe(false);
  expect(isStoppedOnPhoneTargetFailure(new Error("HTTP 503"), profile("one"))).toBe(false);
});

describe("waiting for the target", () => {
  test("polls until the health check succeeds", async () => {
    const fetchImpl = answers(0, 503, 503, 200);
    const ready = waitForOnPhoneTargetReady({ fetchImpl });
    // Requests go out at 0, 200, 400 and 600 ms, so three have been made at 599 ms and the fourth
    // follows one millisecond later.
    await vi.advanceTimersByTimeAsync(599);
    expect(fetchImpl).toHaveBeenCalledTimes(3);
    await vi.advanceTimersByTimeAsync(1);
    await ready;
    expect(fetchImpl).toHaveBeenCalledTimes(4);
    expect(fetchImpl.mock.lastCall?.[0]).toBe("http://127.0.0.1:13040/v1/system/health");
    // The 5000 ms limit has to be released on success, not left running.
    expect(vi.getTimerCount()).toBe(0);
  });

  test("times out and aborts the request", async () => {
    const ready = waitForOnPhoneTargetReady({ fetchImpl: silence });
    // Attached before the clock moves, so the rejection already has a handler when it happens.
    const refused = expect(ready).rejects.toThrow(OnPhoneTargetNotReadyError);
    await vi.advanceTimersByTimeAsync(4999);
    expect(silence.mock.lastCall?.[1]?.signal?.aborted).toBe(false);
    await vi.advanceTimersByTimeAsync(1);
    expect(silence.mock.lastCall?.[1]?.signal?.aborted).toBe(true);
    await refused;
    // The hanging request used up the whole limit, so the loop never reached a second one.
    expect(silence).toHaveBeenCalledTimes(1);
  });

  test("account creation waits for it too, and calls no listener when cancelled", async () => {
    const notified: string[] = [];
    const prepare = (fetchImpl: typeof silence, signal?: AbortSignal) =>
      prepareOnPhoneAccountCreation({
        fetchImpl,
        signal,
        onReady: () => notified.push("ready"),
        onNotReady: () => notified.push("not ready"),
      });
    expect(await prepare(answers(200))).toBe("ready");
    const late = prepare(silence);
    await vi.advanceTimersByTimeAsync(5000);
    // The timeout becomes a result here; the promise does not reject.
    expect(await late).toBe("not-ready");
    const cancellation = new AbortController();
    const cancelled = prepare(silence, cancellation.signal);
    // No time passes, so the abort alone has to end the wait.
    cancellation.abort();
    expect(await cancelled).toBe("cancelled");
    expect(notified).toEqual(["ready", "not ready"]);
  });
});

describe("returning from the companion app", () => {
  // Can stay empty because the tested code hands it on without reading it.
  const unlocked = {} as UnlockedAccountProfile;
  const unlock = vi.fn(async (_profile: AccountProfileHeader) => unlocked);
  const elsewhere = profile("elsewhere", { serverUrl: "https://zanvo.example" });
  const first = profile("first");
  const second = profile("second");
  const withPin = profile("pin", { protection: "pin" });

  // `options` comes last, so a test can replace the healthy target, the signal or the preferred
  // account.
  const complete = (
    profiles: AccountProfileHeader[],
    options: Partial<Parameters<typeof completeRunHereReadiness>[0]> = {},
  ) =>
    completeRunHereReadiness({
      fetchImpl: answers(200),
      listProfiles: async () => profiles,
      unlock,
      ...options,
    });

  beforeEach(() => {
    // Clears the recorded calls but keeps the implementation.
    unlock.mockClear();
  });

  test("unlocks the only on-phone account, or the preferred one", async () => {
    const profiles = [elsewhere, first];
    // `profiles` returns the full list, including the account that is not on the phone, although
    // only one was a candidate.
    expect(await complete(profiles)).toEqual({
      kind: "unlocked",
      profiles,
      profile: first,
      unlocked,
    });
    expect(await complete([first, second], { preferredProfileId: "second" })).toMatchObject({
      kind: "unlocked",
      profile: second,
    });
  });

  test("unlocks nothing when the user has to choose an account or enter a PIN", async () => {
    const both = { kind: "selection-required", localProfiles: [first, second] };
    expect(await complete([first, second])).toMatchObject(both);
    expect(await complete([first, second], { preferredProfileId: "gone" })).toMatchObject(both);
    // A preferred id that no longer exists is not replaced by the only account left; the user is
    // asked instead.
    expect(await complete([first], { preferredProfileId: "gone" })).toMatchObject({
      kind: "selection-required",
    });
    expect(await complete([withPin])).toMatchObject({ kind: "pin-required", profile: withPin });
    expect(await complete([elsewhere])).toEqual({
      kind: "no-local-profile",
      profiles: [elsewhere],
    });
    expect(unlock).not.toHaveBeenCalled();
  });

  test("checks the target once and passes vault errors through unchanged", async () => {
    // A second request would succeed, so the rejection and the single call show that this check
    // does not poll.
    const fetchImpl = answers(503, 200);
    await expect(complete([first], { fetchImpl })).rejects.toThrow(OnPhoneTargetNotReadyError);
    expect(fetchImpl).toHaveBeenCalledTimes(1);
    unlock.mockRejectedValueOnce(new Error("This profile cannot be unlocked on this device."));
    await expect(complete([first])).rejects.toThrow("cannot be unlocked on this device");
    expect(vi.getTimerCount()).toBe(0);
  });

  test("hands back a profile that was unlocked after the user cancelled", async () => {
    const cancellation = new AbortController();
    unlock.mockImplementationOnce(async () => {
      // Aborts inside the unlock, after the earlier signal check has passed, so only the check
      // that follows the unlock can notice it.
      cancellation.abort();
      return unlocked;
    });
    const onCancelledAfterUnlock = vi.fn();
    const { signal } = cancellation;
    await expect(complete([first], { signal, onCancelledAfterUnlock })).rejects.toThrow(
      OnPhoneTargetNotReadyError,
    );
    // The promise rejects, so this callback is the caller's only way to get hold of the unlocked
    // profile.
    expect(onCancelledAfterUnlock).toHaveBeenCalledWith(first, unlocked);
  });
});

test("a runtime from a stale attempt is disposed, and a stale error is dropped", async () => {
  // Returns the callbacks that ran, in order, so that an unexpected extra call fails the
  // comparison as well.
  const attempt = async (isCurrent: boolean, createRuntime: () => Promise<string>) => {
    const events: string[] = [];
    await runNativeRuntimeStartupAttempt({
      createRuntime,
      isCurrent: () => isCurrent,
      onReady: (runtime) => void events.push(`ready ${runtime}`),
      dispose: (runtime) => void events.push(`dispose ${runtime}`),
      onError: (error) => void events.push(String(error)),
    });
    return events;
  };
  // A function, so the rejection is created inside the attempt that handles it.
  const fail = (): Promise<string> => Promise.reject(new Error("No runtime."));
  expect(await attempt(true, async () => "one")).toEqual(["ready one"]);
  expect(await attempt(false, async () => "one")).toEqual(["dispose one"]);
  expect(await attempt(true, fail)).toEqual(["Error: No runtime."]);
  expect(await attempt(false, fail)).toEqual([]);
});

test("the install guidance depends on the companion's package id", () => {
  expect(companionInstallGuidance("app.zanvo.androidservice").kind).toBe("play");
  expect(companionInstallGuidance("app.zanvo.androidservice.dev").kind).toBe("development");
  // The id is compared as a whole; ending in ".dev" is not enough.
  expect(companionInstallGuidance("app.zanvo.androidservice.dev.dev")).toEqual({ kind: "manual" });
  expect(companionInstallGuidance(undefined)).toEqual({ kind: "manual" });
});
