/*
 * Runs the published update flow against in-memory platform modules, a simulated phone and a
 * stubbed fetch that serves a generated release. The setup before each test resets the shared
 * memory stores, publishes a fresh release and installs a new phone that holds the publisher's
 * key. Tests then disturb one part, such as the feed, the engine, the user's answer or a signal,
 * and check the result together with the registration and the reload count. The later tests drive
 * the same flow through acceptance commands.
 */
import { isAbortError } from "@zanvo/zoda/lib/abort";
import { answerMemoryQuestions, memoryQuestions } from "@zanvo/zoda/platform/alerts/index.memory";
import { appConfig } from "@zanvo/zoda/platform/appConfig/index.memory";
import { memorySecureItems } from "@zanvo/zoda/platform/secureStore/index.memory";
import {
  memoryMobileUpdatesBridge,
  sendAcceptanceCommand,
  setMemoryMobileUpdatesBridge,
} from "@zanvo/zoda/platform/updates/mobileUpdatesBridge.memory";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  createMobileUiRelease,
  createPublisher,
  type MobileUiRelease,
} from "../../../dev/platform/mobileUiRelease";
import { createPublishedFeed, type PublishedFeed } from "../../../dev/platform/publishedFeed";
import {
  readPendingMobileUiCandidateLaunch,
  readPendingMobileUiLaunch,
} from "../launch/pendingMobileUiLaunch";
import { readVerifiedMobileUiUpdate } from "../mobileUiUpdateRegistry";
import { installTestPhone, type TestPhone } from "../testing/testPhone";
import { MOBILE_UI_PACKAGES_ORIGIN } from "./publishedFeed";
import {
  applyPublishedMobileUiUpdate,
  installPublishedMobileUiAcceptanceHandler,
  isCurrentVerifiedPublishedMobileUiLaunch,
} from "./publishedUpdate";

/**
 * Shared by all tests. The phone is given this publisher's public key, so a release from another
 * publisher fails its signature check.
 */
const publisher = createPublisher();
let release: MobileUiRelease;
let feed: PublishedFeed;
let phone: TestPhone;
/** Called before the feed responds to an asset request. */
let beforeAsset: () => Promise<void> | void;

beforeEach(async () => {
  // The memory modules outlive a single test, so registrations and pending launches would
  // otherwise leak into the next one.
  memorySecureItems.clear();
  // Emptying the array in place keeps the object that the alert module fills; an imported binding
  // could not be reassigned anyway.
  memoryQuestions.length = 0;
  answerMemoryQuestions(() => true);
  // One test sets this to true, and a leftover true would turn later calls into "unsupported".
  appConfig.isDevelopment = false;
  release = createMobileUiRelease({
    publisher,
    title: "Zanvo Zoda 2",
    runtimeVersion: "1.0.0",
    desktopVersion: "2.0.0",
    pictureBytes: 1_500_000,
  });
  publish(release);
  // The stubbed fetch reads this variable at request time, so a test can replace the hook after
  // the release has been published.
  beforeAsset = () => undefined;
  phone = await installTestPhone(publisher.publicKey);
});

// Also removes a fetch stub that a test put in place of the one from publish.
afterEach(() => vi.unstubAllGlobals());

/**
 * Can be called again within a test to replace the release that the setup published.
 */
function publish(published: MobileUiRelease): void {
  feed = createPublishedFeed({
    release: published,
    packagesOrigin: MOBILE_UI_PACKAGES_ORIGIN,
  });
  vi.stubGlobal("fetch", async (address: string, init?: RequestInit) => {
    // Rejects at once for a signal that has already aborted, as the real fetch does.
    init?.signal?.throwIfAborted();
    // The hook is awaited before the feed answers, so a test can abort while an asset request is
    // under way.
    if (address.includes("/assets/")) await beforeAsset();
    return (await feed.fetch?.(new Request(address, init))) ?? new Response(null, { status: 404 });
  });
}

/**
 * The default signal belongs to a controller that nobody keeps, so it never aborts.
 */
function download(cancelSignal = new AbortController().signal) {
  return { cancelSignal, onProgress: vi.fn() };
}

test("a release is downloaded, registered and started, and is the current one from then on", async () => {
  const statuses: string[] = [];
  const order: unknown[] = [];
  const handle = download();
  const options = {
    mode: "run-here",
    requiredDesktopVersion: "2.0.0",
    onStatus: (status: string) => void statuses.push(status),
    download: handle,
    // Records what is already true when the hook runs: the update is registered and no reload has
    // happened. The error it then throws must not stop the reload.
    async beforeReload() {
      order.push((await readVerifiedMobileUiUpdate())?.updateId, phone.reloads);
      throw new Error("The profile could not be remembered.");
    },
  } as const;
  expect(await applyPublishedMobileUiUpdate(options)).toBe("reloading");
  // Registration has to precede the reload, otherwise the new UI would start without a record to
  // be verified against.
  expect(order).toEqual([release.updateId, 0]);
  expect(phone.reloads).toBe(1);
  expect(statuses).toEqual([
    "Checking the signed Zanvo mobile UI release…",
    "Downloading the signed Zanvo mobile UI…",
    "Opening the downloaded Zanvo mobile UI…",
  ]);
  expect(memoryQuestions).toMatchObject([
    { title: "Download Zanvo Zoda", message: "Zanvo Zoda 2.0.0 is a 1.4 MB download." },
  ]);
  const totalBytes = release.totalBytes;
  // Progress ends at the full asset total, whereas the question above shows the size formatted
  // from the compressed transfer size.
  expect(handle.onProgress).toHaveBeenLastCalledWith({ receivedBytes: totalBytes, totalBytes });
  expect(await readPendingMobileUiLaunch()).toBe("run-here");
  // The reload has been requested, but the phone has not started the new UI yet, so the running
  // one is still not the published release.
  expect(await isCurrentVerifiedPublishedMobileUiLaunch()).toBe(false);

  expect(await phone.start()).toContain("Zanvo Zoda 2");
  expect(await isCurrentVerifiedPublishedMobileUiLaunch()).toBe(true);
  // The release is now running, so a second call registers it again and returns "current" without
  // another reload.
  expect(await applyPublishedMobileUiUpdate()).toBe("current");
  expect(phone.reloads).toBe(1);
});

test.each(["pointer", "descriptor", "manifest", "asset"] as const)(
  "one changed byte in the %s ends the attempt, and nothing is registered or kept",
  async (object) => {
    // Each run damages a different object of the feed, so every stage of the download has to
    // notice the change by itself.
    feed.spoil(object);
    await expect(applyPublishedMobileUiUpdate()).rejects.toThrow();
    expect(await readVerifiedMobileUiUpdate()).toBeNull();
    expect(await phone.start()).toBeNull();

    // Repairs the feed. The same phone must now succeed, which shows that the failed attempt left
    // nothing behind that blocks a retry.
    feed.spoil(null);
    expect(await applyPublishedMobileUiUpdate()).toBe("reloading");
  },
);

test("a release signed by somebody else is refused by the engine", async () => {
  // Reuses the values of the existing release and changes only the signer, so the signature is
  // what makes the difference.
  publish(createMobileUiRelease({ ...release, publisher: createPublisher() }));
  // The engine's own error is kept as the cause, while the message is the general one for a failed
  // check or download.
  await expect(applyPublishedMobileUiUpdate()).rejects.toMatchObject({
    message: "The verified mobile UI update could not be cached for this device. Try again.",
    cause: { message: expect.stringContaining("Code signing verification failed") },
  });
  expect(await readVerifiedMobileUiUpdate()).toBeNull();
});

test('a release for another desktop version is "incompatible" before the engine is called', async () => {
  const check = vi.spyOn(phone.engine, "checkForUpdate");
  // The feed offers 2.0.0 and the caller requires 1.0.0. The comparison needs only the pointer,
  // which is why the engine stays untouched.
  expect(await applyPublishedMobileUiUpdate({ requiredDesktopVersion: "1.0.0" })).toBe(
    "incompatible",
  );
  expect(check).not.toHaveBeenCalled();
});

test("a declined or aborted download ends as cancelled", async () => {
  answerMemoryQuestions(() => false);
  expect(await applyPublishedMobileUiUpdate()).toBe("cancelled");

  const cancel = new AbortController();
  // Aborts through the download handle. That ends in the result "cancelled", whereas aborting the
  // signal option rejects the promise.
  beforeAsset = () => cancel.abort();
  const options = { confirmDownload: false, download: download(cancel.signal) };
  expect(await applyPublishedMobileUiUpdate(options)).toBe("cancelled");
  // Still the one question from the declined attempt: confirmDownload was false the second time,
  // so nothing was asked.
  expect(memoryQuestions).toHaveLength(1);
  expect(await readVerifiedMobileUiUpdate()).toBeNull();
});

test("a development build and a switched-off engine load nothing", async () => {
  appConfig.isDevelopment = true;
  expect(await applyPublishedMobileUiUpdate()).toBe("unsupported");
  // Switched back so that the next "unsupported" can come only from the newly installed phone.
  appConfig.isDevelopment = false;
  await installTestPhone("*");
  expect(await applyPublishedMobileUiUpdate()).toBe("unsupported");
});

test("if the engine offers no update, the feed's release must already be running", async () => {
  // The phone has not started the release, so an engine without an offer leaves nothing that
  // matches the feed.
  phone.engine.checkForUpdate = async () => ({ isAvailable: false, isRollBackToEmbedded: false });
  await expect(applyPublishedMobileUiUpdate()).rejects.toThrow(
    "No signed UI matching the published Zanvo mobile UI feed is cached on this device. Connect to the internet and retry.",
  );
  // The situation is the same, but naming an expected update selects the message about the pinned
  // feed.
  await expect(
    applyPublishedMobileUiUpdate({ expectedUpdateId: release.updateId }),
  ).rejects.toThrow("The signed candidate update is not available in the pinned feed.");
  // Refused by comparing the runtime versions, before the feed or the engine is consulted.
  await expect(applyPublishedMobileUiUpdate({ expectedRuntimeVersion: "2.0.0" })).rejects.toThrow(
    "The pinned mobile UI candidate targets a different Android runtime.",
  );
});

test("nothing starts if the engine checked or cached a manifest other than the feed's", async () => {
  // Keeps the original methods so that they can be wrapped and restored. They are called without
  // the engine as receiver, so they must not depend on this.
  const { checkForUpdate, fetchUpdate } = phone.engine;
  // Keeps the right id and runtime version but empties the metadata. A wrong id in the fetched
  // manifest would lead to the "could not be cached" error instead of the mismatch that is
  // expected here.
  const exchange = <Result extends object>(result: Result) => ({
    ...result,
    manifest: { id: release.updateId, runtimeVersion: "1.0.0", metadata: {} },
  });
  phone.engine.checkForUpdate = async () => exchange(await checkForUpdate());
  await expect(applyPublishedMobileUiUpdate()).rejects.toThrow("did not match its pinned signed");
  // The mismatch is found before the user is asked to download anything.
  expect(memoryQuestions).toEqual([]);

  phone.engine.checkForUpdate = checkForUpdate;
  phone.engine.fetchUpdate = async () => exchange(await fetchUpdate());
  await expect(applyPublishedMobileUiUpdate()).rejects.toThrow("did not match its pinned signed");

  // The manifest is correct this time; isNew alone makes the attempt fail.
  phone.engine.fetchUpdate = async () => ({ ...(await fetchUpdate()), isNew: false });
  await expect(applyPublishedMobileUiUpdate()).rejects.toThrow("could not be cached");
  expect(await readVerifiedMobileUiUpdate()).toBeNull();
  expect(phone.reloads).toBe(0);
});

test("an app that the engine cannot replace is restarted", async () => {
  const restartIntoPendingUpdate = vi.fn(async () => undefined);
  setMemoryMobileUpdatesBridge({ ...memoryMobileUpdatesBridge, restartIntoPendingUpdate });
  // This particular message leads to the native restart. The other error further down has to reach
  // the caller unchanged.
  phone.engine.reload = async () => {
    throw new Error("CANNOT relaunch without a launched update.");
  };
  expect(await applyPublishedMobileUiUpdate()).toBe("reloading");
  expect(restartIntoPendingUpdate).toHaveBeenCalledOnce();

  phone.engine.reload = async () => {
    throw new Error("The engine is busy.");
  };
  await expect(applyPublishedMobileUiUpdate()).rejects.toThrow("The engine is busy.");
});

test("an identical call shares the running attempt, and a different one is refused", async () => {
  // Left unawaited so that the attempt is still running when the next two calls are made.
  const first = applyPublishedMobileUiUpdate({ expectedUpdateId: release.updateId });
  // The update id is lowercased in the attempt key, so this spelling joins the first attempt.
  const same = applyPublishedMobileUiUpdate({ expectedUpdateId: release.updateId.toUpperCase() });
  await expect(applyPublishedMobileUiUpdate({ mode: "demo" })).rejects.toThrow(
    "Another signed mobile UI update is already in progress. Try again in a moment.",
  );
  expect(await Promise.all([first, same])).toEqual(["reloading", "reloading"]);
  // Two callers received "reloading", but only one attempt ran.
  expect(phone.reloads).toBe(1);

  feed.spoil("pointer");
  const onStatus = vi.fn();
  // Callbacks are not part of the attempt key. The second call joins the first and shares its
  // failure, and its own onStatus is never used.
  const failed = [applyPublishedMobileUiUpdate(), applyPublishedMobileUiUpdate({ onStatus })];
  expect(await Promise.allSettled(failed)).toMatchObject(
    failed.map(() => ({ reason: { message: "The public mobile UI feed is invalid." } })),
  );
  expect(onStatus).not.toHaveBeenCalled();
});

test("an attempt after a cancelled one waits for it to end and then runs separately", async () => {
  const cancel = new AbortController();
  // An answer that never arrives holds the attempt at the question, so the abort is the only way
  // for it to end.
  answerMemoryQuestions(() => new Promise(() => undefined));
  const cancelled = applyPublishedMobileUiUpdate({ signal: cancel.signal });
  await vi.waitFor(() => expect(memoryQuestions).toHaveLength(1));
  cancel.abort();
  // Applies to the question of the next attempt; the pending one stays unanswered.
  answerMemoryQuestions(() => true);

  // Both calls are made before the cancelled attempt has been awaited. The first one gets the next
  // turn, and the second is refused because its mode gives it a different key.
  const next = Promise.allSettled([
    applyPublishedMobileUiUpdate(),
    applyPublishedMobileUiUpdate({ mode: "demo" }),
  ]);
  const failure = await cancelled.catch((error: Error) => error);
  expect(failure).toMatchObject({ message: "The mobile UI update was cancelled." });
  expect(isAbortError(failure)).toBe(true);
  expect(await next).toMatchObject([{ value: "reloading" }, { status: "rejected" }]);
  // A signal that aborted before the call also rejects.
  await expect(applyPublishedMobileUiUpdate({ signal: cancel.signal })).rejects.toThrow(
    "The mobile UI update was cancelled.",
  );
});

test("a cancelled attempt aborts its requests", async () => {
  // Runs one attempt and hands its cancel function to the caller, who decides at which point it
  // fires.
  const during = async (cancelAt: (cancel: () => void) => void): Promise<void> => {
    const cancel = new AbortController();
    cancelAt(() => cancel.abort());
    await expect(applyPublishedMobileUiUpdate({ signal: cancel.signal })).rejects.toThrow(
      "The mobile UI update was cancelled.",
    );
  };
  let assets = 0;
  await during((cancel) => {
    beforeAsset = () => {
      assets += 1;
      cancel();
    };
  });
  // The abort during the first asset request must keep any further asset request from reaching the
  // hook.
  expect(assets).toBe(1);

  await during((cancel) => {
    // This fetch never answers and fails only when its own signal aborts, so the attempt can end
    // only if the cancellation reaches the request.
    vi.stubGlobal("fetch", async (_address: string, { signal }: RequestInit) => {
      await new Promise((_resolve, reject) => {
        // The listener must be added before cancel is called, because an abort event that has
        // already fired is not repeated.
        signal?.addEventListener("abort", reject);
        cancel();
      });
    });
  });
});

test("an attempt that is cancelled at the last moment starts nothing", async () => {
  const cancel = new AbortController();
  // The hook runs after the download and registration, so this leaves only the check right before
  // the reload to stop the attempt.
  const beforeReload = () => cancel.abort();
  await expect(
    applyPublishedMobileUiUpdate({ signal: cancel.signal, beforeReload }),
  ).rejects.toThrow("The mobile UI update was cancelled.");
  expect(phone.reloads).toBe(0);
});

const accepted = { planSha256: "a".repeat(64), nonce: "n".repeat(32) };

/**
 * Reads feed.candidate at the time of the call, so it describes whichever release was published
 * last.
 */
function acceptanceOf({ updateId }: MobileUiRelease) {
  return {
    ...accepted,
    phase: "candidate",
    expectedUpdateId: updateId,
    expectedRuntimeVersion: "1.0.0",
    publishedFeed: feed.candidate,
  };
}

/**
 * Returns the mocks together with the unsubscribe function, so a test can inspect the calls after
 * disposing of the handler.
 */
function installHandler() {
  const calls = { onStatus: vi.fn(), onError: vi.fn(), onClear: vi.fn() };
  return { ...calls, dispose: installPublishedMobileUiAcceptanceHandler(calls) };
}

test("acceptance commands install a candidate for a launch and clear it again", async () => {
  const acknowledge = vi.fn();
  setMemoryMobileUpdatesBridge({
    ...memoryMobileUpdatesBridge,
    acknowledgeMobileUiAcceptanceClear: acknowledge,
  });
  const handler = installHandler();
  // The launch mode is what causes a candidate launch to be stored along with the plan digest and
  // nonce.
  sendAcceptanceCommand({ ...acceptanceOf(release), launchMode: "demo" });
  await vi.waitFor(() => expect(phone.reloads).toBe(1));
  // The word appears twice because the phase, here "candidate", is inserted before the fixed words
  // "mobile UI candidate".
  expect(handler.onStatus).toHaveBeenCalledWith(
    "Loading the signed candidate mobile UI candidate…",
  );
  expect(await readPendingMobileUiCandidateLaunch()).toEqual({
    ...accepted,
    mode: "demo",
    expectedUpdateId: release.updateId,
    expectedRuntimeVersion: "1.0.0",
    candidateFeedReference: feed.candidate,
  });

  // Drops phase and publishedFeed. The four fields that remain are exactly those the
  // acknowledgement must carry.
  const { phase: _, publishedFeed: __, ...update } = acceptanceOf(release);
  sendAcceptanceCommand({ ...update, action: "clear" });
  // onClear is called last, so the acknowledgement and the cleared launch can be checked straight
  // afterwards.
  await vi.waitFor(() => expect(handler.onClear).toHaveBeenCalledOnce());
  expect(acknowledge).toHaveBeenCalledWith(update);
  expect(await readPendingMobileUiLaunch()).toBeNull();
  expect(handler.onError).not.toHaveBeenCalled();
  handler.dispose();
});

test("a failed acceptance command is reported, unless the handler was disposed", async () => {
  answerMemoryQuestions(() => false);
  const handler = installHandler();
  // Has no publishedFeed and therefore must not add an error; only the declined command that
  // follows is reported.
  sendAcceptanceCommand({ ...accepted, phase: "candidate", expectedUpdateId: release.updateId });
  sendAcceptanceCommand(acceptanceOf(release));
  await vi.waitFor(() => expect(handler.onError).toHaveBeenCalledOnce());
  expect(handler.onError).toHaveBeenCalledWith(
    new Error("The pinned mobile UI candidate download was cancelled."),
  );

  answerMemoryQuestions(() => new Promise(() => undefined));
  sendAcceptanceCommand(acceptanceOf(release));
  // The declined command asked the first question, so a count of 2 means that the second attempt
  // is now waiting for its answer.
  await vi.waitFor(() => expect(memoryQuestions).toHaveLength(2));
  handler.dispose();
  answerMemoryQuestions(() => true);
  // This call has a different key and would be refused if the disposed handler's attempt were
  // still running.
  expect(await applyPublishedMobileUiUpdate()).toBe("reloading");
  expect(handler.onError).toHaveBeenCalledOnce();
});
