/*
 * Runs the paired update from end to end, with an account server, a fake computer and a test phone
 * in place of the real ones. Before each test a profile is paired, a signed release is served and
 * the tunnel mock is told to answer the session's requests in process. A test then bends one of
 * these pieces, calls apply, and looks at the result, the number of reloads and the stored
 * registration. The module variables are shared by the helpers and tests, so the setup has to
 * assign them before apply is used.
 */
import { createNativeAuthV3Account } from "@zanvo/zoda/authV3/account/nativeAccount";
import { createNativeExactPeerTunnel } from "@zanvo/zoda/authV3/nativeExactPeerTunnel";
import { AccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { memorySecureItems } from "@zanvo/zoda/platform/secureStore/index.memory";
import {
  memoryMobileUpdatesBridge,
  sendAcceptanceCommand,
  setMemoryMobileUpdatesBridge,
} from "@zanvo/zoda/platform/updates/mobileUpdatesBridge.memory";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createAccountServer } from "../../../dev/platform/accountServer";
import {
  createMobileUiRelease,
  createPublisher,
  type MobileUiRelease,
} from "../../../dev/platform/mobileUiRelease";
import { createPairedMobileUpdates } from "../../../dev/platform/pairedMobileUpdates";
import { createPublishedFeed } from "../../../dev/platform/publishedFeed";
import { answer, type RunningServer, type Service, serve } from "../../../dev/platform/serve";
import { describeLaunchedMobileUi } from "../launch/launchedMobileUi";
import {
  createVerifiedMobileUiUpdate,
  readVerifiedMobileUiUpdate,
  recordVerifiedMobileUiUpdate,
} from "../mobileUiUpdateRegistry";
import { MOBILE_UI_PACKAGES_ORIGIN } from "../published/publishedFeed";
import {
  applyPublishedMobileUiUpdate,
  isCurrentVerifiedPublishedMobileUiLaunch,
} from "../published/publishedUpdate";
import { installTestPhone, type TestPhone } from "../testing/testPhone";
import {
  applyPairedBackendMobileUpdate,
  assertCurrentPairedMobileUiSource,
  installPairedMobileUpdateAcceptanceHandler,
} from "./pairedBackendUpdate";

// Vitest hoists this call above the imports, so the code under test receives the mocked tunnel
// too.
vi.mock("@zanvo/zoda/authV3/nativeExactPeerTunnel");

/**
 * One key signs every release here, and the phone is installed with the matching public key, so a
 * refusal in these tests does not come from a foreign signature.
 */
const publisher = createPublisher();
/**
 * This identity is the one that a registration must name: the first test accepts "computer" and
 * rejects "another".
 */
const accounts = createAccountServer({ serverIdentity: "computer" });
let server: RunningServer;
let vault: AccountProfileVault;
let profile: UnlockedAccountProfile;
let phone: TestPhone;
/** The fake computer, reachable only through the tunnel. */
let computer: Service;
let release: MobileUiRelease;
/**
 * Every mocked tunnel shares this function, so a test can tell whether the attempt closed its
 * tunnel.
 */
const closeTunnel = vi.fn();

beforeAll(async () => {
  server = await serve([accounts]);
});

// Takes back the fetch stub that the published feed test installs.
afterEach(() => vi.unstubAllGlobals());

afterAll(() => server.close());

beforeEach(async () => {
  memorySecureItems.clear();
  closeTunnel.mockClear();
  phone = await installTestPhone(publisher.publicKey);
  // The vault must exist before pairProfile runs, because that function uses it by default.
  vault = new AccountProfileVault();
  profile = await pairProfile("Ada");
  serveRelease();
  // The reset drops earlier calls as well, so mock.calls and lastCall describe the current test
  // only.
  vi.mocked(createNativeExactPeerTunnel).mockReset();
  vi.mocked(createNativeExactPeerTunnel).mockImplementation(async ({ agent, signal }) => {
    signal?.throwIfAborted();
    // The variable is read again on each request, so a test can replace the computer after this
    // setup and even while an attempt is running.
    agent.useTransport((address, init) =>
      answer([computer, accounts], new Request(String(address), init)),
    );
    // The attempt only ever closes the tunnel it gets, so the transport can stay empty.
    return { transport: {} as never, close: closeTunnel };
  });
});

/**
 * Creates an account on the server and adds the pairing secrets by hand. The default vault is
 * looked up at each call, not once. The machine id contains the account name, which lets a test
 * see whose computer was dialled.
 */
async function pairProfile(accountName: string, openIn = vault): Promise<UnlockedAccountProfile> {
  const { profile: created } = await createNativeAuthV3Account({
    serverUrl: server.origin,
    accountName,
    protection: "device",
    transportPreference: "webrtc",
  });
  return openIn.createProfile({
    ...created,
    secrets: {
      ...created.secrets,
      pairedWebRtc: {
        clientDeviceId: "phone",
        machineId: `${accountName}'s computer`,
        signalingEndpoint: buildSettings.signalingEndpoint,
        machineSigningPublicKey: "signing",
        machineExchangePublicKey: "exchange",
      },
    },
  });
}

/**
 * Replaces both the release and the computer that serves it. The change is applied to the manifest
 * text before signing, so an altered manifest still has a valid signature and reaches the checks
 * that come after it. The picture of 2,500,000 bytes needs three parts: 1,048,576, 1,048,576 and
 * 402,848. The release variable keeps the unaltered manifest.
 */
function serveRelease(change: (manifest: string) => string = (manifest) => manifest): void {
  release = createMobileUiRelease({
    publisher,
    title: "Ada's Zanvo",
    runtimeVersion: "1.0.0",
    pictureBytes: 2_500_000,
  });
  const manifest = new Uint8Array(Buffer.from(change(Buffer.from(release.manifest).toString())));
  const manifestSignature = publisher.sign(manifest);
  computer = createPairedMobileUpdates({
    accounts,
    release: { ...release, manifest, manifestSignature },
  });
}

/**
 * The options are spread last, so a test can also replace the profile or the vault.
 */
function apply(options = {}) {
  return applyPairedBackendMobileUpdate({ profile, vault, ...options });
}

test("the computer's UI is downloaded, registered for that computer and started", async () => {
  const statuses: string[] = [];
  const onProgress = vi.fn();
  const cancelSignal = new AbortController().signal;
  const onStatus = (status: string) => void statuses.push(status);
  expect(await apply({ onStatus, download: { cancelSignal, onProgress } })).toBe("reloading");
  expect(phone.reloads).toBe(1);
  expect(statuses).toEqual([
    "Connecting securely to your Zanvo backend…",
    "Checking your backend for the mobile app…",
    "Downloading Zanvo Zoda from your computer…",
    "Opening the updated mobile app…",
  ]);
  // One report at the start, one for the script and three for the picture's parts.
  expect(onProgress).toHaveBeenCalledTimes(5);
  // The last report must equal the full size, which shows that the announced total and the bytes
  // counted per asset agree.
  const { totalBytes } = release;
  expect(onProgress).toHaveBeenLastCalledWith({ receivedBytes: totalBytes, totalBytes });
  expect(closeTunnel).toHaveBeenCalledOnce();

  expect(await phone.start()).toContain("Ada's Zanvo");
  expect(await describeLaunchedMobileUi(vault)).toEqual({ account: "Ada", isAccepted: true });
  expect(await vault.takeProfileToReopen()).toBeNull();
  // A registration holds for one server identity only, so the same running UI passes for this
  // computer and fails for another.
  await assertCurrentPairedMobileUiSource("computer");
  expect(await isCurrentVerifiedPublishedMobileUiLaunch()).toBe(false);
  await expect(assertCurrentPairedMobileUiSource("another")).rejects.toThrow(
    "This cached mobile UI came from a different update source.",
  );
  // The running UI is now the one that the computer offers, and its registration is found, so
  // nothing is downloaded again.
  expect(await apply()).toBe("current");
});

test("an asset that was changed on the computer is never started", async () => {
  const spoiled = createPairedMobileUpdates({ accounts, release });
  // The manifest stays as it was signed and only the asset differs, so the digest comparison is
  // what has to stop the update.
  spoiled.spoil(true);
  computer = spoiled;
  await expect(apply()).rejects.toMatchObject({
    message: "The backend update could not be cached. Try again.",
    cause: { message: expect.stringContaining("SHA-256 did not match") },
  });
  expect(await phone.start()).toBeNull();
  expect(await readVerifiedMobileUiUpdate()).toBeNull();
  // The tunnel is closed in a finally block, so a failed attempt must release it just like a
  // successful one.
  expect(closeTunnel).toHaveBeenCalledOnce();
});

test.each([0, 1])(
  "a manifest without the digest of file %i is refused, because the engine would not verify it",
  async (file) => {
    // Cuts out the first or second digest entry in the order of the manifest text. If there were
    // no such entry, the manifest would stay whole and the expected refusal would not come.
    serveRelease((manifest) =>
      manifest.replace(manifest.match(/"hash":"[^"]+",/g)?.[file] ?? "", ""),
    );
    const fetchUpdate = vi.spyOn(phone.engine, "fetchUpdate");
    await expect(apply()).rejects.toThrow("does not state the digest of every file.");
    // The refusal has to fall between the check and the download, so the engine must not have been
    // asked to fetch.
    expect(fetchUpdate).not.toHaveBeenCalled();
  },
);

test("a manifest that the computer swaps after the check is never downloaded", async () => {
  // Kept before serveRelease runs again, because that call replaces the release.
  const { updateId } = release;
  const offered = computer;
  serveRelease((manifest) => manifest.replace(/"hash":"[^"]+",/, ""));
  const exchanged = computer;
  let manifests = 0;
  computer = {
    fetch(request) {
      if (request.url.endsWith("/v3/mobile-updates")) manifests += 1;
      // The first manifest request gets the offered release and a second one would get the altered
      // release. The bridge handler answers the engine's second request from memory, so the count
      // stays at 1 and the assets also come from the offered release.
      return (manifests > 1 ? exchanged : offered).fetch?.(request) ?? null;
    },
  };
  expect(await apply()).toBe("reloading");
  await phone.start();
  expect(phone.engine.updateId).toBe(updateId);
});

test("an update that the engine did not cache is neither registered nor started", async () => {
  const manifest = JSON.parse(Buffer.from(release.manifest).toString());
  // The manifest is valid, so only the missing isNew flag can cause the refusal.
  phone.engine.fetchUpdate = async () => ({ isNew: false, isRollBackToEmbedded: false, manifest });
  await expect(apply()).rejects.toThrow("The backend update could not be cached. Try again.");
  expect(await readVerifiedMobileUiUpdate()).toBeNull();
  expect(phone.reloads).toBe(0);
});

test("an update id in upper case is registered as it is", async () => {
  serveRelease((manifest) => manifest.replace(release.updateId, release.updateId.toUpperCase()));
  expect(await apply()).toBe("reloading");
  // The engine spells the id in lower case, so this passes only if the id is taken from the
  // manifest.
  expect((await readVerifiedMobileUiUpdate())?.updateId).toBe(release.updateId.toUpperCase());
});

test("a running UI from the feed is also registered for a computer that has nothing newer", async () => {
  await apply();
  await phone.start();
  const { updateId, runtimeVersion } = release;
  memorySecureItems.delete("");
  const source = {
    kind: "published-feed",
    sourceSha: "a".repeat(40),
    componentDigest: "b".repeat(64),
    desktopVersion: "1.0.0",
  } as const;
  // The same update is now recorded with the feed as its source, which does not count for the
  // computer.
  const { manifest } = phone.engine;
  await recordVerifiedMobileUiUpdate(
    createVerifiedMobileUiUpdate({ updateId, runtimeVersion, manifest, source }),
  );
  await expect(assertCurrentPairedMobileUiSource("computer")).rejects.toThrow();
  // The attempt finds no registration for this computer, adds one for the running UI and verifies
  // it, so the check that failed above succeeds below.
  expect(await apply()).toBe("current");
  await assertCurrentPairedMobileUiSource("computer");
});

test("the embedded UI stays current without a registration", async () => {
  phone.engine.checkForUpdate = async () => ({ isAvailable: false, isRollBackToEmbedded: false });
  // No cached UI was launched in this test, so the attempt ends before it reads or writes a
  // registration.
  expect(await apply()).toBe("current");
  expect(await readVerifiedMobileUiUpdate()).toBeNull();
});

test("a rollback to the embedded UI is started without a registration", async () => {
  phone.engine.checkForUpdate = async () => ({ isAvailable: false, isRollBackToEmbedded: true });
  // A rollback brings no new update and no manifest. The attempt must accept isNew as false here,
  // although it refuses that for an ordinary update.
  phone.engine.fetchUpdate = async () => ({ isNew: false, isRollBackToEmbedded: true });
  expect(await apply()).toBe("reloading");
  expect(phone.reloads).toBe(1);
  expect(await readVerifiedMobileUiUpdate()).toBeNull();
});

test("a profile that is not paired is refused before anything is sent", async () => {
  // The pairing secrets are still present; the transport preference alone is enough for the
  // refusal.
  profile.header.transportPreference = "direct";
  await expect(apply()).rejects.toThrow(
    "Pair this device with a desktop backend before loading the mobile app.",
  );
  expect(createNativeExactPeerTunnel).not.toHaveBeenCalled();
});

test("a cancelled download ends as cancelled and keeps nothing", async () => {
  const cancel = new AbortController();
  // Cancels at the first progress report. Cancelling through the download handle gives the result
  // "cancelled", whereas the signal option makes the attempt reject.
  const onProgress = () => cancel.abort();
  expect(await apply({ download: { cancelSignal: cancel.signal, onProgress } })).toBe("cancelled");
  expect(await phone.start()).toBeNull();
});

test("an attempt that is cancelled at the last moment starts nothing", async () => {
  const cancel = new AbortController();
  // Remembering the profile is the last awaited step before the restart. The mock resolves
  // normally, so only the check that follows it can prevent the reload.
  vi.spyOn(vault, "rememberForRestart").mockImplementation(async () => cancel.abort());
  await expect(apply({ signal: cancel.signal })).rejects.toThrow(
    "The mobile UI update was cancelled.",
  );
  expect(phone.reloads).toBe(0);
});

test("calls for one profile share an attempt, and another profile gets its own afterwards", async () => {
  // A vault keeps only one profile unlocked, so Bob needs his own.
  const bob = await pairProfile("Bob", new AccountProfileVault());
  const results = await Promise.all([apply(), apply({ profile: bob }), apply()]);
  expect(results).toEqual(["reloading", "reloading", "reloading"]);
  const dialled = vi.mocked(createNativeExactPeerTunnel).mock.calls.map(([options]) => options);
  // Three calls lead to two dials: both calls for Ada share the first attempt, and Bob's runs
  // after it. That also explains the two reloads.
  expect(dialled.map(({ machineId }) => machineId)).toEqual(["Ada's computer", "Bob's computer"]);
  expect(phone.reloads).toBe(2);
});

test("a published update waits for the paired update instead of sharing its requests", async () => {
  const published = createMobileUiRelease({ publisher, title: "Zanvo", runtimeVersion: "1.0.0" });
  const feed = createPublishedFeed({
    release: published,
    packagesOrigin: MOBILE_UI_PACKAGES_ORIGIN,
  });
  // The feed is reached through the global fetch and the computer through the session, so each
  // update has its own fake source.
  vi.stubGlobal("fetch", (address: string, init: RequestInit) =>
    answer([feed], new Request(address, init)),
  );
  const attempts = [apply(), applyPublishedMobileUiUpdate({ confirmDownload: false })];
  expect(await Promise.all(attempts)).toEqual(["reloading", "reloading"]);

  // Looks up by id and runtime version without naming a source, so the stored source itself is
  // what gets compared.
  const sourceOf = async ({ updateId }: MobileUiRelease) =>
    (await readVerifiedMobileUiUpdate({ updateId, runtimeVersion: "1.0.0" }))?.source.kind;
  expect(await sourceOf(release)).toBe("paired-backend");
  expect(await sourceOf(published)).toBe("published-feed");
});

test("a caller starts its own attempt when the shared one is cancelled", async () => {
  const cancel = new AbortController();
  // Cancels at the first status, when the attempt has already begun and the next call can join it.
  const cancelled = apply({ signal: cancel.signal, onStatus: () => cancel.abort() });
  const next = apply();
  await expect(cancelled).rejects.toMatchObject({
    name: "AbortError",
    message: "The mobile UI update was cancelled.",
  });
  // The second caller gave no signal of its own, so the cancellation of the first must not reach
  // it.
  expect(await next).toBe("reloading");
});

test("the device's acceptance commands are carried out for the open profile", async () => {
  const onError = vi.fn();
  const onStatus = vi.fn();
  const dispose = installPairedMobileUpdateAcceptanceHandler({ profile, vault, onStatus, onError });
  const command = {
    planSha256: "a".repeat(64),
    nonce: "n".repeat(32),
    phase: "rollback",
    expectedUpdateId: release.updateId,
  };
  // A command to clear has no phase. It is ignored, so no status may appear.
  const { phase: _, ...update } = command;
  sendAcceptanceCommand({ ...update, action: "clear", expectedRuntimeVersion: "1.0.0" });
  expect(onStatus).not.toHaveBeenCalled();

  // Without an expected runtime version the command cannot match the phone's "1.0.0", so it fails
  // before any status is reported.
  sendAcceptanceCommand(command);
  await vi.waitFor(() => expect(onError).toHaveBeenCalledOnce());
  expect(onError).toHaveBeenLastCalledWith(
    new Error("The paired mobile update acceptance command targets a different Android runtime."),
  );

  sendAcceptanceCommand({ ...command, expectedRuntimeVersion: "1.0.0" });
  // This status is reported before the first await of the update, so it can be checked without
  // waiting.
  expect(onStatus).toHaveBeenCalledWith("Applying rollback mobile acceptance update…");
  await vi.waitFor(() => expect(phone.reloads).toBe(1));

  await phone.start();
  // The phone now runs the computer's release, so the attempt ends as "current". A random id
  // cannot be the running one, which turns that result into an error.
  const expectedUpdateId = crypto.randomUUID();
  sendAcceptanceCommand({ ...command, expectedRuntimeVersion: "1.0.0", expectedUpdateId });
  await vi.waitFor(() => expect(onError).toHaveBeenCalledTimes(2));
  expect(onError).toHaveBeenLastCalledWith(
    new Error(`The paired backend did not expose expected rollback update ${expectedUpdateId}.`),
  );
  dispose();
});

test("an endpoint on another port is refused, because another app may hold the engine's port", async () => {
  const url = "http://127.0.0.1:13999/v3/mobile-updates";
  const start = async () => ({ url, token: "t".repeat(32) });
  setMemoryMobileUpdatesBridge({ ...memoryMobileUpdatesBridge, start });
  const setRequestHeaders = vi.spyOn(phone.engine, "setRequestHeaders");
  const checkForUpdate = vi.spyOn(phone.engine, "checkForUpdate");
  await expect(apply()).rejects.toThrow(
    "The native mobile update bridge returned an invalid endpoint.",
  );
  // Neither the headers nor the check may reach the engine, because the endpoint is refused before
  // the engine is pointed at it.
  expect(setRequestHeaders).not.toHaveBeenCalled();
  expect(checkForUpdate).not.toHaveBeenCalled();
});

test("without the native bridge, the tunnel and session are closed again", async () => {
  setMemoryMobileUpdatesBridge(null);
  await expect(apply()).rejects.toThrow("does not contain the paired mobile update bridge.");
  expect(closeTunnel).toHaveBeenCalledOnce();
  // The agent is created inside the attempt, so the options passed to the tunnel are the way to
  // get hold of it. Its refusal to fetch shows that it was disposed.
  const [tunnel] = vi.mocked(createNativeExactPeerTunnel).mock.lastCall ?? [];
  await expect(tunnel?.agent.authorizedFetch("/")).rejects.toThrow(
    "The native account session is closed.",
  );
  setMemoryMobileUpdatesBridge(memoryMobileUpdatesBridge);
});
