/*
 * Brings the mobile UI of a paired computer onto the phone and ties it to that computer. An
 * attempt opens a session and a tunnel, starts a local bridge, points the update engine at it, and
 * then lets the engine check and download. The fetched update is registered under the server's
 * identity before the restart, since the running UI is later verified against that registration.
 * If there is nothing newer, the running UI is registered and verified instead. Acceptance
 * commands take the same path and then compare the result with what they expected.
 */
import {
  createNativeExactPeerTunnel,
  type ExactPeerTunnel,
} from "@zanvo/zoda/authV3/nativeExactPeerTunnel";
import { NativeAccountSessionAgent } from "@zanvo/zoda/authV3/session/sessionAgent";
import type { AccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { updateEngine } from "@zanvo/zoda/platform/updates/updateEngine";
import type { MobileUiDownloadHandle } from "../mobileUiDownload";
import {
  createVerifiedMobileUiUpdate,
  type PairedBackendSource,
  readVerifiedMobileUiUpdate,
  recordVerifiedMobileUiUpdate,
} from "../mobileUiUpdateRegistry";
import {
  type AcceptanceApplyCommand,
  carryOutMobileUpdateAcceptance,
} from "../mobileUpdateAcceptance";
import {
  type MobileUpdatesBridgeHandle,
  startPairedMobileUpdatesBridge,
} from "../nativeMobileUpdatesBridge";
import {
  type AttemptCancellation,
  canLoadUpdates,
  createAttemptSlot,
  fetchOfferedUpdate,
  type MobileUiUpdateResult,
  openFetchedUpdate,
  pointEngineAt,
  readRuntimeVersion,
  verifyRunningMobileUi,
  withCancellation,
  withEngineErrorMessage,
} from "../updateAttempt";
import { isSameUpdate, isUpdateId } from "../valueForms";

export interface PairedBackendUpdateOptions {
  readonly profile: UnlockedAccountProfile;
  readonly vault: AccountProfileVault;
  /**
   * Aborting this signal makes the attempt reject, while cancelling through the download handle
   * resolves it with "cancelled".
   */
  readonly signal?: AbortSignal | undefined;
  readonly onStatus?: ((status: string) => void) | undefined;
  readonly download?: MobileUiDownloadHandle | undefined;
}

export interface PairedAcceptanceHandler {
  readonly profile: UnlockedAccountProfile;
  readonly vault: AccountProfileVault;
  readonly onStatus: (status: string) => void;
  readonly onError: (error: Error) => void;
}

/**
 * Stands in for the engine's own error messages and also reports a download that left nothing new
 * in the cache.
 */
const NOT_CACHED = "The backend update could not be cached. Try again.";

/**
 * The slot belongs to the module because all attempts use the one update engine. Calls with the
 * same key join the running attempt, and a call with another key gets its own afterwards.
 */
const runAttempt = createAttemptSlot<MobileUiUpdateResult>();

/** Installs the mobile UI that the paired computer serves and restarts the app into it. */
export function applyPairedBackendMobileUpdate(
  options: PairedBackendUpdateOptions,
): Promise<MobileUiUpdateResult> {
  // Share an attempt only within one profile: another profile may belong to another computer.
  return runAttempt(options.profile.header.profileId, options.signal, () =>
    applyPairedBackendMobileUpdateOnce(options),
  );
}

/** Rejects unless the running UI was accepted from this server. */
export async function assertCurrentPairedMobileUiSource(serverIdentity: string): Promise<void> {
  const launch = await verifyRunningMobileUi(pairedSource(serverIdentity));
  if (launch.status !== "verified") {
    throw new Error(
      "This cached mobile UI came from a different update source. Reopen Zanvo Zoda from the pairing shell while the selected backend is available.",
    );
  }
}

/** Registers the running UI for this server, after the server has reported nothing newer. */
export async function recordCurrentPairedMobileUiAfterHttp204(launch: {
  readonly serverIdentity: string;
  readonly updateId: string | null;
  readonly runtimeVersion: string;
  readonly manifest: unknown;
  readonly isEmbeddedLaunch: boolean;
}): Promise<void> {
  const { serverIdentity, updateId, runtimeVersion, manifest } = launch;
  // An embedded UI comes with the app and is not a cached update, so it has nothing to register.
  if (launch.isEmbeddedLaunch) {
    throw new Error("An embedded app launch cannot be registered as a cached mobile UI.");
  }
  if (!isUpdateId(updateId)) {
    throw new Error("The launched mobile UI has no valid update ID for peer verification.");
  }
  // The engine lower-cases the id; register it as the manifest spells it.
  const isSame = isRecord(manifest) && isSameUpdate(manifest.id, updateId);
  // If the engine reports "ab12…" and the manifest says "AB12…", "AB12…" is registered. If the two
  // ids differ in more than case, the engine's id is used.
  await register(isSame ? String(manifest.id) : updateId, runtimeVersion, manifest, serverIdentity);
}

/**
 * Handles native acceptance commands for the paired computer's UI. Returns an unsubscribe function.
 */
export function installPairedMobileUpdateAcceptanceHandler(
  handler: PairedAcceptanceHandler,
): () => void {
  return carryOutMobileUpdateAcceptance(async (command, signal) => {
    // Commands to clear and commands for the published feed end here without a status or an error.
    if (command.action === "clear" || command.publishedFeed) return;
    await applyAcceptedUpdate(command, handler, signal);
  }, handler.onError);
}

async function applyPairedBackendMobileUpdateOnce(
  options: PairedBackendUpdateOptions,
): Promise<MobileUiUpdateResult> {
  const { profile, vault, signal, onStatus } = options;
  // Comes before the pairing check, so an app that cannot load updates gets a result and not an
  // error about pairing.
  if (!canLoadUpdates()) return "unsupported";
  const paired = profile.secrets.pairedWebRtc;
  // Both conditions are needed: a profile may hold pairing secrets and still prefer another
  // transport.
  if (!paired || profile.header.transportPreference !== "webrtc") {
    throw new Error("Pair this device with a desktop backend before loading the mobile app.");
  }
  const { machineId } = paired;
  return withCancellation(signal, options.download, async (cancellation) => {
    onStatus?.("Connecting securely to your Zanvo backend…");
    const agent = new NativeAccountSessionAgent(profile, vault);
    // Declared outside the try block so that the finally block can release whatever was opened
    // before a failure.
    let tunnel: ExactPeerTunnel | undefined;
    let bridge: MobileUpdatesBridgeHandle | undefined;
    try {
      tunnel = await createNativeExactPeerTunnel({ profile, agent, machineId, signal });
      // A cancellation may arrive during any await, so it is checked after each one. The tunnel is
      // already assigned by then and will be closed.
      cancellation.check();
      bridge = await startPairedMobileUpdatesBridge(agent, cancellation.meter);
      cancellation.check();
      // The endpoint comes from the started bridge, and the engine must know it before it checks
      // for an update.
      pointEngineAt(bridge);
      // The await is essential: without it the finally block would stop the bridge and close the
      // tunnel while the engine was still downloading.
      return await installServedUpdate(options, cancellation);
    } finally {
      // Releases in reverse order, so the bridge stops serving the engine before the tunnel and
      // session behind it go away.
      bridge?.stop();
      tunnel?.close();
      agent.dispose();
    }
  });
}

async function installServedUpdate(
  { profile, vault, onStatus }: PairedBackendUpdateOptions,
  cancellation: AttemptCancellation,
): Promise<MobileUiUpdateResult> {
  const { check, meter } = cancellation;
  const { profileId, serverId } = profile.header;
  onStatus?.("Checking your backend for the mobile app…");
  const offer = await withEngineErrorMessage(updateEngine.checkForUpdate(), NOT_CACHED);
  check();
  // Neither an update nor a rollback means that the computer has nothing newer for this phone.
  if (!offer.isAvailable && !offer.isRollBackToEmbedded) {
    await keepRunningMobileUi(serverId, check);
    return "current";
  }
  // A rollback returns to the embedded UI and has no files to check.
  if (offer.isAvailable) assertAssetDigests(offer.manifest);

  onStatus?.("Downloading Zanvo Zoda from your computer…");
  // The meter needs the total before the first bytes arrive; a rollback has no manifest and
  // announces 0.
  meter.start(announcedSizeOf(offer.manifest));
  const fetched = await fetchOfferedUpdate(cancellation, NOT_CACHED);
  if (!fetched) return "cancelled";
  // A fetch can succeed without caching anything new. Restarting then would not open the offered
  // update, so it counts as a failure, except for a rollback.
  if (!fetched.isNew && !fetched.isRollBackToEmbedded) {
    throw new Error(NOT_CACHED);
  }
  if (!fetched.isRollBackToEmbedded) {
    // Registration has to precede the restart, because the restarted UI is accepted only with a
    // matching registration.
    await registerFetched(fetched.manifest, serverId);
    check();
  }

  onStatus?.("Opening the updated mobile app…");
  // Remembering the profile is optional: if it fails, the update still goes on.
  await vault.rememberForRestart(profileId).catch(() => undefined);
  check();
  return openFetchedUpdate(cancellation);
}

/** For when the computer has nothing newer: registers the running UI for it and verifies it. */
async function keepRunningMobileUi(
  serverIdentity: string,
  check: AttemptCancellation["check"],
): Promise<void> {
  const { updateId, manifest, isEmbeddedLaunch } = updateEngine;
  if (isEmbeddedLaunch) return;
  const runtimeVersion = readRuntimeVersion();
  const source = pairedSource(serverIdentity);
  // The source is part of the lookup, so a registration of the same update from the feed or
  // another computer is not enough.
  const registration = await readVerifiedMobileUiUpdate({ updateId, runtimeVersion, source });
  check();
  if (!registration) {
    await recordCurrentPairedMobileUiAfterHttp204({
      serverIdentity,
      updateId,
      runtimeVersion,
      manifest,
      isEmbeddedLaunch,
    });
    check();
  }
  // Runs for an existing registration as well as a new one, so "current" is returned only for a UI
  // that passed verification.
  await assertCurrentPairedMobileUiSource(serverIdentity);
  check();
}

async function registerFetched(manifest: unknown, serverIdentity: string): Promise<void> {
  const runtimeVersion = readRuntimeVersion();
  // The manifest must name the phone's exact runtime: one for "1.1.0" is refused on "1.0.0" and
  // never registered.
  if (
    !isRecord(manifest) ||
    !isUpdateId(manifest.id) ||
    manifest.runtimeVersion !== runtimeVersion
  ) {
    throw new Error("The backend update identity did not match this Android runtime.");
  }
  await register(manifest.id, runtimeVersion, manifest, serverIdentity);
}

async function register(
  updateId: string,
  runtimeVersion: string,
  manifest: unknown,
  serverIdentity: string,
): Promise<void> {
  const source = pairedSource(serverIdentity);
  await recordVerifiedMobileUiUpdate(
    createVerifiedMobileUiUpdate({ updateId, runtimeVersion, manifest, source }),
  );
}

function pairedSource(serverIdentity: string): PairedBackendSource {
  return { kind: "paired-backend", serverIdentity };
}

/**
 * The engine verifies an asset only if the signed manifest states its digest. Without one, the
 * signature would not cover the code that runs.
 */
function assertAssetDigests(manifest: unknown): void {
  // Anything that is not a record is read as an empty manifest. Its launch asset is then
  // undefined, which fails the check below, so a malformed manifest is refused too.
  const { launchAsset, assets }: UnknownRecord = isRecord(manifest) ? manifest : {};
  const all = [launchAsset, ...(Array.isArray(assets) ? assets : [])];
  if (!all.every((asset) => isRecord(asset) && typeof asset.hash === "string" && asset.hash)) {
    throw new Error("The backend update does not state the digest of every file.");
  }
}

function announcedSizeOf(manifest: unknown): number {
  const metadata = isRecord(manifest) ? manifest.metadata : undefined;
  const size = isRecord(metadata) ? metadata.totalDownloadSizeBytes : undefined;
  // An unknown size becomes 0 and does not stop the update.
  return typeof size === "number" ? size : 0;
}

async function applyAcceptedUpdate(
  command: AcceptanceApplyCommand,
  { profile, vault, onStatus }: PairedAcceptanceHandler,
  signal: AbortSignal,
): Promise<void> {
  const { phase, expectedUpdateId, expectedRuntimeVersion } = command;
  let runtimeVersion: string;
  try {
    runtimeVersion = readRuntimeVersion();
  } catch {
    // Without a readable runtime version the command cannot be matched to this app, so it is
    // dropped without an error.
    return;
  }
  if (expectedRuntimeVersion !== runtimeVersion) {
    throw new Error(
      "The paired mobile update acceptance command targets a different Android runtime.",
    );
  }
  onStatus(`Applying ${phase} mobile acceptance update…`);
  const result = await applyPairedBackendMobileUpdate({ profile, vault, signal, onStatus });
  if (result === "unsupported") {
    throw new Error("Mobile updates are disabled in the acceptance package.");
  }
  // The id matters only when nothing was installed, because then the running UI is the final one.
  // The comparison ignores case.
  if (result === "current" && !isSameUpdate(updateEngine.updateId, expectedUpdateId)) {
    throw new Error(
      `The paired backend did not expose expected ${phase} update ${expectedUpdateId}.`,
    );
  }
}
