/*
 * Installs a mobile UI release from the published feed and restarts the app into it. Identical
 * calls share one attempt, which persists the launch mode, starts a bridge that supplies the
 * feed's pointer, and points the update engine at that bridge. What the engine offers and later
 * fetches is compared with the pointer, and the result is registered before the reload. Checks
 * after the asynchronous steps let a cancellation end the attempt before the next step begins.
 * Native acceptance commands run through the same path with a pinned candidate, or clear the
 * pending launch.
 */
import { raceWithSignal } from "@zanvo/zoda/lib/abort";
import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { ask } from "@zanvo/zoda/platform/alerts";
import { updateEngine } from "@zanvo/zoda/platform/updates/updateEngine";
import {
  clearPendingMobileUiLaunch,
  type MobileUiCandidateLaunch,
  persistPendingMobileUiLaunch,
} from "../launch/pendingMobileUiLaunch";
import { formatDownloadSize, type MobileUiDownloadHandle } from "../mobileUiDownload";
import {
  createVerifiedMobileUiUpdate,
  recordVerifiedMobileUiUpdate,
} from "../mobileUiUpdateRegistry";
import {
  type AcceptanceApplyCommand,
  type AcceptanceClearCommand,
  carryOutMobileUpdateAcceptance,
} from "../mobileUpdateAcceptance";
import {
  acknowledgeMobileUiAcceptanceClear,
  type PublishedUpdatesBridgeHandle,
  restartIntoPendingMobileUpdate,
  startPublishedMobileUiUpdatesBridge,
} from "../nativeMobileUpdatesBridge";
import {
  type AttemptCancellation,
  canLoadUpdates,
  createAttemptSlot,
  fetchOfferedUpdate,
  type MobileUiUpdateResult,
  openFetchedUpdate,
  pointEngineAt,
  readMobileUpdatesChannel,
  readRuntimeVersion,
  verifyRunningMobileUi,
  withCancellation,
  withEngineErrorMessage,
} from "../updateAttempt";
import { isSameUpdate } from "../valueForms";
import type { CandidateFeedReference } from "./publishedFeed";
import type { MobileUiFeedPointer } from "./publishedFeedDocuments";

/** "incompatible" means that the published release is for another desktop version. */
export type PublishedMobileUiUpdateResult = MobileUiUpdateResult | "incompatible";

export interface PublishedMobileUiUpdateOptions {
  /** The mode that the new UI should start in. It is persisted before anything else happens. */
  readonly mode?: "demo" | "run-here" | undefined;
  /**
   * If this differs from the phone's runtime version, the call rejects before anything is
   * persisted or requested.
   */
  readonly expectedRuntimeVersion?: string | undefined;
  readonly expectedUpdateId?: string | undefined;
  /** Selects this release instead of the current stable one. */
  readonly candidateFeedReference?: CandidateFeedReference | undefined;
  /** Identifies the acceptance command that requested the candidate. */
  readonly acceptanceContext?: { readonly planSha256: string; readonly nonce: string } | undefined;
  /**
   * A different version in the pointer ends the attempt as "incompatible", before the engine is
   * involved.
   */
  readonly requiredDesktopVersion?: string | undefined;
  /** Pass false to download without asking the user. */
  readonly confirmDownload?: boolean | undefined;
  /**
   * Aborting this rejects the promise, while cancelling through the download handle resolves it to
   * "cancelled".
   */
  readonly signal?: AbortSignal | undefined;
  /**
   * Only the call that starts an attempt receives statuses; a call that joins it does not.
   */
  readonly onStatus?: ((status: string) => void) | undefined;
  readonly download?: MobileUiDownloadHandle | undefined;
  /** Runs just before the reload. Its errors are ignored. */
  readonly beforeReload?: (() => Promise<void> | void) | undefined;
}

/**
 * In this module onStatus reports the progress of a release being applied, onError receives failed
 * commands, and onClear confirms a finished clear.
 */
export interface PublishedAcceptanceHandler {
  readonly onStatus: (status: string) => void;
  readonly onError: (error: Error) => void;
  readonly onClear: () => void;
}

/**
 * Serves for a failed engine check, a failed fetch, and a fetched update that is not new or has
 * the wrong id or runtime.
 */
const NOT_CACHED = "The verified mobile UI update could not be cached for this device. Try again.";

/**
 * One slot for the whole module. The callback throws when a call with a different key arrives
 * while an attempt is running.
 */
const runAttempt = createAttemptSlot<PublishedMobileUiUpdateResult>(() => {
  throw new Error("Another signed mobile UI update is already in progress. Try again in a moment.");
});

/** Installs the mobile UI from the published feed and restarts the app into it. */
export function applyPublishedMobileUiUpdate(
  options: PublishedMobileUiUpdateOptions = {},
): Promise<PublishedMobileUiUpdateResult> {
  const { candidateFeedReference: candidate } = options;
  // Two calls with the same key share one attempt. Missing values become empty parts, so { mode:
  // "demo" } gives "demo||||confirm|||". Callbacks are left out, which means that a joining call
  // gets the result but not the notifications.
  const key = [
    options.mode,
    options.expectedRuntimeVersion,
    options.expectedUpdateId?.toLowerCase(),
    options.requiredDesktopVersion,
    options.confirmDownload === false ? "no-confirm" : "confirm",
    candidate?.url,
    candidate?.sha256,
    candidate?.sizeBytes,
  ].join("|");
  return runAttempt(key, options.signal, () => applyPublishedMobileUiUpdateOnce(options));
}

/** Whether the running UI was accepted from the published feed. Never rejects. */
export async function isCurrentVerifiedPublishedMobileUiLaunch(): Promise<boolean> {
  try {
    // The embedded UI did not come from the feed, so it is ruled out before the registration is
    // consulted.
    if (!canLoadUpdates() || updateEngine.isEmbeddedLaunch) return false;
    const launch = await verifyRunningMobileUi();
    // A verified UI from another source also gives false; register writes this kind for published
    // releases.
    return launch.status === "verified" && launch.registration.source.kind === "published-feed";
  } catch {
    return false;
  }
}

/** Handles native acceptance commands for published releases. Returns an unsubscribe function. */
export function installPublishedMobileUiAcceptanceHandler(
  handler: PublishedAcceptanceHandler,
): () => void {
  return carryOutMobileUpdateAcceptance(async (command, signal) => {
    // A command that is neither a clear nor carries a published feed is ignored without an error.
    if (command.action === "clear") await clearAcceptedMobileUi(command, handler);
    else if (command.publishedFeed) await applyAcceptedRelease(command, handler, signal);
  }, handler.onError);
}

async function applyPublishedMobileUiUpdateOnce(
  options: PublishedMobileUiUpdateOptions,
): Promise<PublishedMobileUiUpdateResult> {
  const { mode, signal, onStatus } = options;
  // Comes before the launch mode is persisted, so an unsupported build returns without leaving a
  // pending launch.
  if (!canLoadUpdates()) return "unsupported";
  const runtimeVersion = readRuntimeVersion();
  // A missing expectation is replaced by the phone's own version and therefore passes.
  if ((options.expectedRuntimeVersion ?? runtimeVersion) !== runtimeVersion) {
    throw new Error(
      "The pinned mobile UI candidate targets a different Android runtime. Update Zanvo Zoda from Google Play.",
    );
  }
  return withCancellation(signal, options.download, async (cancellation) => {
    if (mode) {
      // Stored before the feed is contacted, so the mode is already in place when the app
      // restarts. The candidate details are added only for a fully pinned acceptance launch.
      await persistPendingMobileUiLaunch(mode, undefined, candidateLaunchOf(options, mode));
      cancellation.check();
    }
    onStatus?.("Checking the signed Zanvo mobile UI release…");
    const bridge = await startPublishedMobileUiUpdatesBridge({
      runtimeVersion,
      channel: readMobileUpdatesChannel(),
      candidateFeedReference: options.candidateFeedReference,
      expectedUpdateId: options.expectedUpdateId,
      transfer: cancellation.meter,
      signal,
    });
    try {
      // The await is needed: returning the bare promise would run the finally block at once and
      // stop the bridge while the engine still uses it.
      return await installRelease(bridge, runtimeVersion, options, cancellation);
    } finally {
      bridge.stop();
    }
  });
}

/**
 * Must run while the bridge is active, since the engine's check and fetch both follow
 * pointEngineAt.
 */
async function installRelease(
  bridge: PublishedUpdatesBridgeHandle,
  runtimeVersion: string,
  options: PublishedMobileUiUpdateOptions,
  cancellation: AttemptCancellation,
): Promise<PublishedMobileUiUpdateResult> {
  const { onStatus } = options;
  const { check, meter } = cancellation;
  const { pointer } = bridge.snapshot;
  check();
  // Without a required version the pointer is compared with itself and passes.
  if ((options.requiredDesktopVersion ?? pointer.desktopVersion) !== pointer.desktopVersion) {
    return "incompatible";
  }

  // Has to precede checkForUpdate, which would otherwise not be directed at this attempt's bridge.
  pointEngineAt(bridge);
  const offer = await withEngineErrorMessage(updateEngine.checkForUpdate(), NOT_CACHED);
  check();
  // No offer is acceptable only if the feed's release is the one already running. Anything else
  // means that the phone has no matching UI, and the message depends on whether a particular
  // update was expected.
  if (!offer.isAvailable) {
    if (!isRunningRelease(pointer, runtimeVersion)) {
      throw new Error(
        options.expectedUpdateId
          ? "The signed candidate update is not available in the pinned feed."
          : "No signed UI matching the published Zanvo mobile UI feed is cached on this device. Connect to the internet and retry.",
      );
    }
    // Records the running release again, so that it counts as verified even if its earlier
    // registration is gone.
    await register(updateEngine.manifest, pointer, runtimeVersion);
    check();
    return "current";
  }
  // Done before the question, so the user is never asked to confirm an offer that does not match
  // the feed.
  assertEngineManifestMatchesFeed(offer.manifest, pointer, runtimeVersion);
  if (options.confirmDownload !== false) {
    const isConfirmed = await confirmDownload(pointer, options.signal);
    // Precedes the test of the answer, so an aborted signal ends the attempt as a cancellation
    // whatever the user chose.
    check();
    if (!isConfirmed) return "cancelled";
  }

  onStatus?.("Downloading the signed Zanvo mobile UI…");
  // Receives both sizes: the sum of the asset sizes and the compressed size that the question
  // showed.
  meter.start(pointer.totalDownloadSizeBytes, pointer.transferSizeBytes);
  const fetched = await fetchOfferedUpdate(cancellation, NOT_CACHED);
  // An empty result stands for a download that was cancelled through its handle; failures are
  // thrown instead.
  if (!fetched) return "cancelled";
  const { isNew, manifest } = fetched;
  // Separates two failures. A stale update, or one with another id or runtime, counts as not
  // cached, while a matching id with wrong metadata reaches the assertion below and is reported as
  // a mismatch.
  if (!isNew || !isManifestOf(manifest, pointer, runtimeVersion)) {
    throw new Error(NOT_CACHED);
  }
  assertEngineManifestMatchesFeed(manifest, pointer, runtimeVersion);
  // Must happen before the reload, because the check of the running UI reads its source from this
  // registration.
  await register(manifest, pointer, runtimeVersion);
  check();

  onStatus?.("Opening the downloaded Zanvo mobile UI…");
  // The async wrapper turns a synchronous throw into a rejection, so the catch covers both kinds
  // of hook. It also makes a missing hook resolve at once.
  await (async () => options.beforeReload?.())().catch(() => undefined);
  // The hook may itself abort the signal, and this is the last point in this method at which the
  // reload can still be prevented.
  check();
  return openFetchedUpdate(cancellation);
}

/**
 * Returns undefined unless the feed reference, update id, runtime version and acceptance context
 * are all present. An ordinary call with just a mode therefore persists that mode without
 * candidate details.
 */
function candidateLaunchOf(
  options: PublishedMobileUiUpdateOptions,
  mode: "demo" | "run-here",
): MobileUiCandidateLaunch | undefined {
  const { candidateFeedReference, expectedUpdateId, expectedRuntimeVersion } = options;
  const { acceptanceContext } = options;
  const isPinned = candidateFeedReference && expectedUpdateId && expectedRuntimeVersion;
  if (!isPinned || !acceptanceContext) return undefined;
  const { planSha256, nonce } = acceptanceContext;
  return {
    mode,
    expectedUpdateId,
    expectedRuntimeVersion,
    candidateFeedReference,
    planSha256,
    nonce,
  };
}

async function register(
  manifest: unknown,
  pointer: MobileUiFeedPointer,
  runtimeVersion: string,
): Promise<void> {
  const { updateId, sourceSha, componentDigest, desktopVersion } = pointer;
  // The kind is what isCurrentVerifiedPublishedMobileUiLaunch looks for later, so the two must
  // stay equal.
  const source = { kind: "published-feed", sourceSha, componentDigest, desktopVersion } as const;
  await recordVerifiedMobileUiUpdate(
    createVerifiedMobileUiUpdate({ updateId, runtimeVersion, manifest, source }),
  );
}

/**
 * Checks the engine's manifest as well as its reported update id; matching only one of them is not
 * enough.
 */
function isRunningRelease(pointer: MobileUiFeedPointer, runtimeVersion: string): boolean {
  return (
    isManifestOfFeed(updateEngine.manifest, pointer, runtimeVersion) &&
    isSameUpdate(updateEngine.updateId, pointer.updateId)
  );
}

function assertEngineManifestMatchesFeed(
  manifest: unknown,
  pointer: MobileUiFeedPointer,
  runtimeVersion: string,
): void {
  if (!isManifestOfFeed(manifest, pointer, runtimeVersion)) {
    throw new Error(
      "The published update did not match its pinned signed runtime, identity, API, and download-size metadata.",
    );
  }
}

/**
 * Compares only the id and runtime version. It also narrows the value to a record, which
 * isManifestOfFeed needs in order to read the metadata.
 */
function isManifestOf(
  manifest: unknown,
  { updateId }: MobileUiFeedPointer,
  runtimeVersion: string,
): manifest is UnknownRecord {
  return (
    isRecord(manifest) && manifest.id === updateId && manifest.runtimeVersion === runtimeVersion
  );
}

function isManifestOfFeed(
  manifest: unknown,
  pointer: MobileUiFeedPointer,
  runtimeVersion: string,
): boolean {
  // The runtime version has to agree in three places: the phone, the manifest and the pointer. The
  // metadata must be a record before its fields are compared.
  return (
    isManifestOf(manifest, pointer, runtimeVersion) &&
    runtimeVersion === pointer.runtimeVersion &&
    isRecord(manifest.metadata) &&
    manifest.metadata.mobileUiApiVersion === 1 &&
    manifest.metadata.totalDownloadSizeBytes === pointer.totalDownloadSizeBytes
  );
}

/**
 * Stops waiting when the signal aborts; otherwise an unanswered alert would block all later
 * attempts.
 */
function confirmDownload(
  { desktopVersion, transferSizeBytes }: MobileUiFeedPointer,
  signal: AbortSignal | undefined,
): Promise<boolean> {
  const size = formatDownloadSize(transferSizeBytes);
  const question = ask({
    title: "Download Zanvo Zoda",
    message: `Zanvo Zoda ${desktopVersion} is a ${size} download.`,
    yes: "Download",
    no: "Not now",
    signal,
  });
  // The signal goes to the alert as well as to the race, so this promise can settle even if the
  // alert never does.
  return raceWithSignal(question, signal);
}

async function clearAcceptedMobileUi(
  command: AcceptanceClearCommand,
  { onClear }: PublishedAcceptanceHandler,
): Promise<void> {
  const { planSha256, expectedUpdateId, expectedRuntimeVersion, nonce } = command;
  // The order matters: if clearing fails, the error leaves the method and neither the
  // acknowledgement nor onClear follows, so a clear is not confirmed before it has happened.
  await clearPendingMobileUiLaunch();
  // Only these four identifying fields are passed on; the action is left out.
  await acknowledgeMobileUiAcceptanceClear({
    planSha256,
    expectedUpdateId,
    expectedRuntimeVersion,
    nonce,
  });
  onClear();
}

async function applyAcceptedRelease(
  command: AcceptanceApplyCommand,
  { onStatus }: PublishedAcceptanceHandler,
  signal: AbortSignal,
): Promise<void> {
  // Without a launch mode the acceptance context is undefined too, and the attempt then persists
  // no launch.
  const { phase, expectedUpdateId, launchMode, planSha256, nonce } = command;
  onStatus(`Loading the signed ${phase} mobile UI candidate…`);
  const result = await applyPublishedMobileUiUpdate({
    candidateFeedReference: command.publishedFeed,
    expectedUpdateId,
    expectedRuntimeVersion: command.expectedRuntimeVersion,
    mode: launchMode,
    acceptanceContext: launchMode && { planSha256, nonce },
    signal,
    onStatus,
  });
  // Results that are normal for other callers count as failures here. They are thrown so that the
  // command is reported through onError.
  if (result === "unsupported") {
    throw new Error("Published mobile UI acceptance is unavailable in this build.");
  }
  if (result === "cancelled") {
    throw new Error("The pinned mobile UI candidate download was cancelled.");
  }
  // For "reloading" the restart is already under way. "incompatible" cannot occur, because no
  // required desktop version was passed.
  if (result !== "current") return;
  // "current" only says that the feed's release is running, so its id is still compared with the
  // one that the command asked for.
  if (!isSameUpdate(updateEngine.updateId, expectedUpdateId)) {
    throw new Error(`The public feed did not expose expected ${phase} update ${expectedUpdateId}.`);
  }
  // A "current" result involves no reload, so a restart is needed for the persisted launch mode to
  // take effect.
  if (launchMode) await restartIntoPendingMobileUpdate();
}
