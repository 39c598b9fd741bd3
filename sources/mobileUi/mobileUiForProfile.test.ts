/*
 * Drives the choice of a mobile UI source from start to finish, with the tunnel and both
 * installers mocked and every request answered by one fake server. Each test builds options for a
 * paired or a Run here account, sets what the server and the mocks answer, and checks the outcome,
 * the URLs asked for and the arguments an installer received. The handler, the URL list and the
 * tunnel count are shared variables that are reset before each test. The pending launch store is
 * real, so the Run here tests also see what an attempt leaves behind.
 */
import { createNativeExactPeerTunnel } from "@zanvo/zoda/authV3/nativeExactPeerTunnel";
import type {
  AccountProfileHeader,
  AccountProfileSecrets,
} from "@zanvo/zoda/authV3/vault/profileRecords";
import type { AccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";
import { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import { appConfig } from "@zanvo/zoda/platform/appConfig/index.memory";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  exposeVerifiedMobileUiCandidateForStartup,
  type MobileUiCandidateLaunch,
  readPendingMobileUiLaunch,
} from "./launch/pendingMobileUiLaunch";
import {
  applyMobileUiUpdateForProfile,
  type MobileUiForProfileOptions,
  openMobileUiForProfile,
} from "./mobileUiForProfile";
import {
  applyPairedBackendMobileUpdate,
  assertCurrentPairedMobileUiSource,
} from "./paired/pairedBackendUpdate";
import {
  applyPublishedMobileUiUpdate,
  isCurrentVerifiedPublishedMobileUiLaunch,
} from "./published/publishedUpdate";

// Vitest hoists these calls above the imports and replaces each function with an empty mock, so
// beforeEach has to give the mocks their results.
vi.mock("@zanvo/zoda/authV3/nativeExactPeerTunnel");
vi.mock("./paired/pairedBackendUpdate");
vi.mock("./published/publishedUpdate");

/**
 * Has to equal the default standalone server URL to the character, or the accounts made by runHere
 * would count as servers elsewhere and get "unsupported".
 */
const TARGET = "http://127.0.0.1:13040";
/**
 * The base answer of the server. It cannot serve a UI itself, so tests that use it unchanged go to
 * the published feed. The build suffix is there to show that only 1.4.2 reaches the installer.
 */
const capabilities = {
  serverIdentity: "server",
  protocolVersions: [3],
  mobileUiApiVersion: 1,
  canServeMobileUi: false,
  productVersion: "1.4.2+build.7",
};

/** The fake account server's request handler. */
let server: (
  address: string,
  signal: AbortSignal | null | undefined,
) => Promise<Response> | Response;
/**
 * Collects requests made directly and through the tunnel alike, because the fake tunnel uses the
 * same fetch. An empty list therefore proves that neither way was used.
 */
let requestedUrls: string[];
/**
 * Goes up when a tunnel opens and down when it closes, so 0 after an attempt means that none was
 * left open.
 */
let openTunnels: number;
const rememberForRestart = vi.fn(async () => undefined);

/**
 * Looks up the handler at call time, so a test can replace it between two attempts.
 */
const request = (async (input, init) => {
  requestedUrls.push(String(input));
  return server(String(input), init?.signal);
}) as typeof fetch;

/**
 * Builds a real unlocked profile around a partial header. The server identity matches the one in
 * the base answer, so the identity check passes unless a test changes the answer.
 */
function optionsFor(
  header: Partial<AccountProfileHeader>,
  options: Partial<MobileUiForProfileOptions> = {},
): MobileUiForProfileOptions {
  // Only a webrtc account gets pairing secrets, since the tunnel code refuses to start without
  // them.
  const isPaired = header.transportPreference === "webrtc";
  return {
    profile: new UnlockedAccountProfile(
      { profileId: "profile", serverId: "server", ...header } as AccountProfileHeader,
      (isPaired ? { pairedWebRtc: { machineId: "machine" } } : {}) as AccountProfileSecrets,
      new Uint8Array(),
    ),
    vault: { rememberForRestart } as unknown as AccountProfileVault,
    ...options,
  };
}

const paired = (options?: Partial<MobileUiForProfileOptions>) =>
  optionsFor({ transportPreference: "webrtc", serverUrl: "https://server.example" }, options);
const runHere = (options?: Partial<MobileUiForProfileOptions>) =>
  optionsFor({ transportPreference: "direct", serverUrl: TARGET }, options);

// The defaults describe a phone whose running UI was accepted from nowhere and whose installers
// succeed. Clearing the mocks drops recorded calls, and the lines below set again each result that
// a test may have changed.
beforeEach(() => {
  vi.clearAllMocks();
  vi.stubGlobal("fetch", request);
  requestedUrls = [];
  openTunnels = 0;
  server = () => Response.json(capabilities);
  appConfig.isDevelopment = false;
  vi.mocked(isCurrentVerifiedPublishedMobileUiLaunch).mockResolvedValue(false);
  // Rejecting means that the running UI does not belong to this server, so a test must opt in to
  // get "current" from it.
  vi.mocked(assertCurrentPairedMobileUiSource).mockRejectedValue(new Error("Another source."));
  vi.mocked(applyPublishedMobileUiUpdate).mockResolvedValue("reloading");
  // The expectation runs inside the installer. If the tunnel were still open it would throw, and
  // the attempt would reject instead of returning "reloading".
  vi.mocked(applyPairedBackendMobileUpdate).mockImplementation(async () => {
    // The capability request has closed its own tunnel by now.
    expect(openTunnels).toBe(0);
    return "reloading";
  });
  vi.mocked(createNativeExactPeerTunnel).mockImplementation(async () => {
    openTunnels += 1;
    const transport = { fetch: request } as Awaited<
      ReturnType<typeof createNativeExactPeerTunnel>
    >["transport"];
    return {
      transport,
      close() {
        // Closing only counts, so a second close of the same tunnel would show as a negative
        // number.
        openTunnels -= 1;
      },
    };
  });
});

// Fake timers and the stubbed fetch are global, and would leak into the next test if left in
// place.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

describe("a paired phone", () => {
  test("takes the UI from its computer", async () => {
    server = () => Response.json({ ...capabilities, canServeMobileUi: true });
    const options = paired({ onStatus: vi.fn() });
    expect(await applyMobileUiUpdateForProfile(options)).toBe("reloading");
    expect(requestedUrls).toEqual(["https://server.example/v3/capabilities"]);
    expect(applyPairedBackendMobileUpdate).toHaveBeenCalledWith(options);
    expect(options.onStatus).toHaveBeenCalledWith("Checking your backend mobile UI capability…");
  });

  test("starts the capability timeout only after the tunnel is open", async () => {
    vi.useFakeTimers();
    // Taken before the mock is replaced, so the slow version can still call the counting one after
    // its delay.
    const open = vi.mocked(createNativeExactPeerTunnel).getMockImplementation();
    vi.mocked(createNativeExactPeerTunnel).mockImplementation(async (options) => {
      await new Promise((resolve) => setTimeout(resolve, 20_000));
      return open?.(options) as ReturnType<typeof createNativeExactPeerTunnel>;
    });
    server = async () => {
      await new Promise((resolve) => setTimeout(resolve, 7900));
      return Response.json(capabilities);
    };
    const result = applyMobileUiUpdateForProfile(paired());
    // Opening takes 20,000 ms and the answer 7,900 ms, together 27,900. The limit is 8,000 ms, so
    // the attempt succeeds only if its clock starts after the opening.
    await vi.advanceTimersByTimeAsync(27_900);
    expect(await result).toBe("reloading");
  });

  test("downloads the release that its computer runs, and reopens the profile in it", async () => {
    expect(await applyMobileUiUpdateForProfile(paired({ confirmDownload: false }))).toBe(
      "reloading",
    );
    // The options of the latest installer call, inspected directly because the test also has to
    // run one of them.
    const [delivery] = vi.mocked(applyPublishedMobileUiUpdate).mock.lastCall ?? [];
    expect(delivery).toMatchObject({ requiredDesktopVersion: "1.4.2", confirmDownload: false });
    expect(delivery?.mode).toBeUndefined();
    // The mocked installer does not call this hook, so the test does, to see which profile is
    // remembered.
    await delivery?.beforeReload?.();
    expect(rememberForRestart).toHaveBeenCalledWith("profile");
  });

  test("keeps the running UI only if it was accepted for this server", async () => {
    // With "incompatible" the result depends on the running UI alone: first no source accepts it,
    // then the paired server does.
    vi.mocked(applyPublishedMobileUiUpdate).mockResolvedValue("incompatible");
    expect(await applyMobileUiUpdateForProfile(paired())).toBe("unavailable");
    vi.mocked(assertCurrentPairedMobileUiSource).mockResolvedValue(undefined);
    expect(await applyMobileUiUpdateForProfile(paired())).toBe("current");
    expect(assertCurrentPairedMobileUiSource).toHaveBeenCalledWith("server");
  });

  test("keeps a published UI when the newer one cannot be fetched", async () => {
    // The feed error reaches the caller while the running UI is unaccepted. Once it counts as a
    // published one, the same error is swallowed.
    vi.mocked(applyPublishedMobileUiUpdate).mockRejectedValue(new Error("No feed."));
    await expect(applyMobileUiUpdateForProfile(paired())).rejects.toThrow("No feed.");
    vi.mocked(isCurrentVerifiedPublishedMobileUiLaunch).mockResolvedValue(true);
    expect(await applyMobileUiUpdateForProfile(paired())).toBe("current");
  });

  test("opens an already accepted UI without a request", async () => {
    vi.mocked(assertCurrentPairedMobileUiSource).mockResolvedValue(undefined);
    expect(await openMobileUiForProfile(paired())).toBe("current");
    vi.mocked(assertCurrentPairedMobileUiSource).mockRejectedValue(new Error("Another source."));
    vi.mocked(isCurrentVerifiedPublishedMobileUiLaunch).mockResolvedValue(true);
    expect(await openMobileUiForProfile(paired())).toBe("current");
    expect(requestedUrls).toEqual([]);
  });

  test("refuses a server with another identity before anything is downloaded", async () => {
    server = () => Response.json({ ...capabilities, serverIdentity: "another" });
    await expect(applyMobileUiUpdateForProfile(paired())).rejects.toThrow(
      "The account server identity changed. Return to accounts and verify the connection.",
    );
    expect(applyPublishedMobileUiUpdate).not.toHaveBeenCalled();
  });

  test("reports an unreachable computer, and closes the tunnel and session", async () => {
    server = () => new Response(null, { status: 503 });
    await expect(applyMobileUiUpdateForProfile(paired())).rejects.toThrow(
      "Could not reach your computer to check for the mobile app.",
    );
    expect(openTunnels).toBe(0);
    // The agent is reached through the arguments of the mocked tunnel. Its refusal to fetch shows
    // that it was disposed after the failed request.
    const [tunnel] = vi.mocked(createNativeExactPeerTunnel).mock.lastCall ?? [];
    await expect(tunnel?.agent.authorizedFetch("/")).rejects.toThrow(
      "The native account session is closed.",
    );
  });

  test("rejects with the cancellation, not with the failure that it caused", async () => {
    const cancellation = new AbortController();
    // Aborts first and throws second, so the signal is already aborted when the network error is
    // caught.
    server = () => {
      cancellation.abort();
      throw new TypeError("Network request failed");
    };
    await expect(
      applyMobileUiUpdateForProfile(paired({ signal: cancellation.signal })),
    ).rejects.toMatchObject({
      name: "AbortError",
      message: "The mobile UI source check was cancelled.",
    });
  });
});

describe("Run here", () => {
  const candidate = {
    mode: "run-here",
    expectedUpdateId: "update",
    expectedRuntimeVersion: "1.0.0",
    candidateFeedReference: { url: "feed", sha256: "digest", sizeBytes: 1 },
  } as MobileUiCandidateLaunch;

  test("waits for the phone's own server and takes the published UI, using a pinned candidate only once", async () => {
    // Puts a pinned candidate into the real launch store, from which the first attempt takes it.
    exposeVerifiedMobileUiCandidateForStartup(candidate);
    vi.mocked(isCurrentVerifiedPublishedMobileUiLaunch).mockResolvedValue(true);
    // Fails only the first attempt; the second gets the default "reloading".
    vi.mocked(applyPublishedMobileUiUpdate).mockRejectedValueOnce(new Error("Not in the feed."));
    // The running published UI would normally hide this error. It comes through because a pinned
    // candidate was in use.
    await expect(applyMobileUiUpdateForProfile(runHere())).rejects.toThrow("Not in the feed.");
    expect(requestedUrls).toEqual([`${TARGET}/v1/system/health`, `${TARGET}/v3/capabilities`]);
    expect(applyPublishedMobileUiUpdate).toHaveBeenLastCalledWith(
      expect.objectContaining({ mode: "run-here", expectedUpdateId: "update" }),
    );
    // The launch mode was stored before the target was contacted, and the failed download did not
    // remove it.
    expect(await readPendingMobileUiLaunch()).toBe("run-here");

    await applyMobileUiUpdateForProfile(runHere());
    const [delivery] = vi.mocked(applyPublishedMobileUiUpdate).mock.lastCall ?? [];
    // The first attempt used up the candidate, so the second asks for no particular update.
    expect(delivery?.expectedUpdateId).toBeUndefined();
    expect(delivery?.requiredDesktopVersion).toBeUndefined();
  });

  test("reports an unresponsive target, or the phase that timed out", async () => {
    vi.useFakeTimers();
    server = () => new Response(null, { status: 503 });
    const silent = applyMobileUiUpdateForProfile(runHere());
    // The expectation is attached before the clock moves, so the rejection has a handler when it
    // happens.
    const refused = expect(silent).rejects.toThrow("Zanvo Android Service is not responding.");
    await vi.advanceTimersByTimeAsync(5000);
    await refused;

    // The health check passes, while the capabilities reply has headers and a body that never
    // ends. The timeout thus falls in the "body" phase after the default 8,000 ms.
    server = (address) =>
      new Response(address.endsWith("/health") ? null : new ReadableStream({ start() {} }));
    const stalled = applyMobileUiUpdateForProfile(runHere());
    const timedOut = expect(stalled).rejects.toMatchObject({
      name: "RunHereCapabilityTimeoutError",
      phase: "body",
    });
    await vi.advanceTimersByTimeAsync(8000);
    await timedOut;
  });
});

test('an account that cannot use a delivered UI gets "unsupported" without a request', async () => {
  // The trailing slash alone makes this a different address, so the account is direct but not Run
  // here.
  const elsewhere = optionsFor({ transportPreference: "direct", serverUrl: `${TARGET}/` });
  expect(await applyMobileUiUpdateForProfile(elsewhere)).toBe("unsupported");
  // In a development build even a paired account is turned away, before a tunnel is opened.
  appConfig.isDevelopment = true;
  expect(await applyMobileUiUpdateForProfile(paired())).toBe("unsupported");
  expect(requestedUrls).toEqual([]);
});

test("a development build traces the phases of a Run here attempt", async () => {
  // Run here is the one kind of account that still goes through in development, which is also when
  // tracing is on.
  appConfig.isDevelopment = true;
  const info = vi.spyOn(console, "info").mockImplementation(() => undefined);
  await applyMobileUiUpdateForProfile(runHere());
  const lines = info.mock.calls.map(([line]) => JSON.parse(line));
  expect(lines[0]).toEqual({
    tag: "mobile-ui-capability",
    phase: "target-readiness-start",
    elapsedMs: expect.any(Number),
  });
  // The chosen source is the last phase traced, since the installers get no trace function.
  expect(lines.at(-1)).toMatchObject({ phase: "source-published-feed", canServeMobileUi: false });
  info.mockRestore();
});
