/*
 * Checks gate decisions without a real server, worker or vault: where stored profiles lead,
 * whether a snapshot belongs to a profile, which profiles no longer fit their server, and how
 * failure texts are classed. One builder supplies matching defaults, so a case names just the
 * fields that matter to it. Stubs stand in for server discovery, and the timeout case runs on a
 * fake clock.
 */
import { afterEach, describe, expect, test, vi } from "vitest";
import {
  isOrphanedBrowserProfileError,
  isRecoverableBrowserSessionError,
} from "./browserSessionErrors";
import { resolveAccountOnboardingState } from "./gateMemory";
import {
  type RoutedProfile,
  selectServerProfiles,
  snapshotMatchesProfile,
} from "./initialProfileRoute";
import { inspectProfilesForRotatedServerIdentity } from "./profileIdentityInspection";

const SERVER = "https://zanvo.example";

function profile(profileId: string, fields: Partial<RoutedProfile> = {}): RoutedProfile {
  const stored = { accountId: profileId, serverUrl: SERVER, serverIdentity: "server" };
  return { profileId, ...stored, protection: "device", ...fields };
}

/**
 * Differs from `SERVER` in the port alone, which is enough to count as another server below.
 */
const far = profile("far", { serverUrl: "https://zanvo.example:8443" });

afterEach(() => vi.useRealTimers());

// The address with spaces, capitals, port 443, query and fragment still equals `SERVER`, so `a` is
// the single match and opens by itself. The preferred id `b` decides between two matches and is
// ignored where no such profile is stored.
test.each([
  [[], "no-profiles", undefined],
  [[far], "chooser", undefined],
  [[far, profile("a", { serverUrl: " HTTPS://Zanvo.example:443//?q#f" })], "auto-unlock", "a"],
  [[profile("a", { protection: "passkey" }), profile("broken", { serverUrl: "" })], "locked", "a"],
  [[profile("a"), profile("b")], "chooser", "b"],
])("case %# starts on the right route with the right active profile", (profiles, route, active) => {
  const selection = selectServerProfiles(profiles, SERVER, "b");
  expect([selection.route, selection.active?.profileId]).toEqual([route, active]);
});

test.each([
  [{ serverUrl: `${SERVER}/` }, true],
  [{ state: "hydrating" }, false],
  [{ profileId: "v3:a" }, false],
  [{ accountId: "b" }, false],
  [{ serverUrl: far.serverUrl }, false],
  [{ serverUrl: null }, false],
])("a ready snapshot changed by %j matches its profile: %s", (change, matches) => {
  const snapshot = { ...profile("a"), state: "ready", ...change };
  expect(snapshotMatchesProfile(snapshot, profile("a"))).toBe(matches);
});

describe("the inspection of server identities", () => {
  test("asks the expected server once and reports what does not fit it", async () => {
    const discover = vi.fn(async () => ({ serverIdentity: "server" }));
    const old = profile("old", { serverIdentity: "before" });
    const profiles = [profile("a"), old, far, profile("broken", { serverUrl: "?" })];
    // `far` and `broken` are reported without a request of their own, and the list comes back
    // unfiltered.
    expect(
      await inspectProfilesForRotatedServerIdentity(profiles, discover, {
        expectedServerUrl: SERVER,
      }),
    ).toEqual({ profiles, incompatibleProfileIds: ["old", "far", "broken"] });
    expect(discover.mock.calls).toEqual([[SERVER]]);
  });

  test("leaves a silent server's profiles unjudged, unless it is the expected one", async () => {
    vi.useFakeTimers();
    const inspect = (expectedServerUrl?: string) =>
      inspectProfilesForRotatedServerIdentity([profile("a")], () => new Promise(() => undefined), {
        expectedServerUrl,
      });
    // Both calls must start before the clock moves. `catch(String)` turns the expected rejection
    // into text, because a rejection would make `Promise.all` discard the other result.
    const outcomes = Promise.all([inspect(), inspect(SERVER).catch(String)]);
    await vi.advanceTimersByTimeAsync(2500);
    expect(await outcomes).toMatchObject([
      { incompatibleProfileIds: [] },
      expect.stringContaining(`Cannot reach the local cell at ${SERVER} (Timed out discovering`),
    ]);
  });
});

// `client_enrollment_required` marks a profile as orphaned without being a reason for the second
// attempt in `unlockProfile`.
test.each([
  ["Browser session invalid or expired", true, true],
  ["Browser sign-in failed: HTTP 401", true, true],
  ["Browser sign-in failed: HTTP 429", false, false],
  ["client_enrollment_required", false, true],
  [undefined, false, false],
])("the failure %j is recoverable: %s, orphaned: %s", (failure, recoverable, orphaned) => {
  expect(isRecoverableBrowserSessionError(failure)).toBe(recoverable);
  expect(isOrphanedBrowserProfileError(failure)).toBe(orphaned);
});

test("onboarding is pending only for a known older version", () => {
  expect([undefined, 0, 1].map(resolveAccountOnboardingState)).toEqual([
    "complete",
    "pending",
    "complete",
  ]);
});
