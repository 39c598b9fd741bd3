// Chooses where a profile's mobile UI comes from (paired computer or published feed) and installs
// it.

import type { AuthV3Capabilities } from "@zanvo/zoda/authV3/account/capabilities";
import {
  AuthV3CapabilitiesTimeoutError,
  type CapabilityDiscoveryOptions,
  discoverAuthV3Capabilities,
} from "@zanvo/zoda/authV3/account/capabilityDiscovery";
import { DEFAULT_STANDALONE_SERVER_URL } from "@zanvo/zoda/authV3/account/serverConnectionDefaults";
import {
  createNativeExactPeerTunnel,
  type ExactPeerTunnel,
} from "@zanvo/zoda/authV3/nativeExactPeerTunnel";
import { waitForOnPhoneTargetReady } from "@zanvo/zoda/authV3/nativeTargetStartup";
import { NativeAccountSessionAgent } from "@zanvo/zoda/authV3/session/sessionAgent";
import type { AccountProfileHeader } from "@zanvo/zoda/authV3/vault/profileRecords";
import { abortError } from "@zanvo/zoda/lib/abort";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { appConfig } from "@zanvo/zoda/platform/appConfig";
import {
  consumeVerifiedMobileUiCandidateForStartup,
  persistPendingMobileUiLaunch,
} from "./launch/pendingMobileUiLaunch";
import {
  publishedMobileUiVersionFor,
  selectMobileUiDeliverySource,
} from "./mobileUiDeliverySource";
import {
  applyPairedBackendMobileUpdate,
  assertCurrentPairedMobileUiSource,
  type PairedBackendUpdateOptions,
} from "./paired/pairedBackendUpdate";
import {
  applyPublishedMobileUiUpdate,
  isCurrentVerifiedPublishedMobileUiLaunch,
} from "./published/publishedUpdate";
import type { MobileUiUpdateResult } from "./updateAttempt";

/**
 * The whole object is handed on to the paired installer, so the members used here but not declared
 * here, such as profile, vault and signal, come from the base interface.
 */
export interface MobileUiForProfileOptions extends PairedBackendUpdateOptions {
  /** Pass false to download a published release without asking the user. */
  readonly confirmDownload?: boolean | undefined;
  /** Timeout for the capabilities request, not counting the time to open the tunnel. */
  readonly capabilityTimeoutMs?: number | undefined;
  /** Replaces the account HTTP client when no tunnel is needed. */
  readonly capabilityFetchImpl?: typeof fetch | undefined;
}

/**
 * Used when the caller gives no timeout. An explicit 0 is passed on as it is, because only null
 * and undefined fall back to this.
 */
const CAPABILITY_LIMIT_MS = 8000;

export const NO_MOBILE_UI_MESSAGE =
  "Your computer has no phone app to give this phone. The phone app comes from the computer’s own Zanvo Zoda, and its mobile-update folder is missing or does not match this phone. Update or reinstall Zanvo Zoda on the computer, then try again.";

/**
 * Shown both when the target does not become ready and when its capabilities request fails for a
 * reason other than a timeout.
 */
const TARGET_SILENT_MESSAGE =
  "Zanvo Android Service is not responding. Tap Run here to start it, then retry.";

/**
 * Lets callers tell a slow target from a silent one. The text is the same for each phase; the
 * phase itself is in the field.
 */
export class RunHereCapabilityTimeoutError extends Error {
  override readonly name = "RunHereCapabilityTimeoutError";

  constructor(readonly phase: AuthV3CapabilitiesTimeoutError["phase"]) {
    super(
      "Run here could not confirm this phone target in time. Open Zanvo Android Service, tap Start target, then retry Run here.",
    );
  }
}

/** Whether the account is on this phone's own target. The address must match exactly. */
export function isRunHereProfile({
  transportPreference,
  serverUrl,
}: Pick<AccountProfileHeader, "transportPreference" | "serverUrl">): boolean {
  // Plain text comparison without URL parsing: the same address with a slash at the end is not Run
  // here.
  return transportPreference === "direct" && serverUrl === DEFAULT_STANDALONE_SERVER_URL;
}

/** Keeps the running UI if it was accepted for this paired account; otherwise fetches one. */
export async function openMobileUiForProfile(
  options: MobileUiForProfileOptions,
): Promise<MobileUiUpdateResult> {
  const { serverId, transportPreference } = options.profile.header;
  // The running UI is checked only for paired accounts. A direct account skips the check and goes
  // through a full attempt, which decides for itself.
  const mayStay =
    transportPreference === "webrtc" && (await keepLaunchedMobileUi(serverId)) === "current";
  return mayStay ? "current" : applyMobileUiUpdateForProfile(options);
}

/** Makes one attempt to install the account's full mobile UI on the phone. */
export async function applyMobileUiUpdateForProfile(
  options: MobileUiForProfileOptions,
): Promise<MobileUiUpdateResult> {
  const { header } = options.profile;
  const runHere = isRunHereProfile(header);
  // Created once per attempt, so the elapsed times in all its log lines count from the same
  // moment.
  const trace = startTrace();
  // A signal that is already aborted rejects here, before an account can be reported as
  // unsupported and before anything is stored.
  throwIfCancelled(options);
  if (header.transportPreference === "direct" && !runHere) return "unsupported";
  // Development builds install no UI for paired accounts. Run here passes both checks.
  if (appConfig.isDevelopment && !runHere) return "unsupported";

  // Has to come before the capabilities request, which would otherwise go to a target that may
  // still be starting.
  if (runHere) await prepareOnPhoneTarget(options, trace);
  const capabilities = await readCapabilities(options, runHere, trace);
  // Checked before a source is chosen, so a different server behind the same address causes
  // neither an installation nor a download.
  if (capabilities.serverIdentity !== header.serverId) {
    trace("identity-mismatch");
    throw new Error(
      "The account server identity changed. Return to accounts and verify the connection.",
    );
  }
  const source = selectMobileUiDeliverySource({ capabilities, runHere });
  const { mobileUiApiVersion, canServeMobileUi, productVersion } = capabilities;
  // The source becomes part of the phase name, for example "source-published-feed".
  trace(`source-${source}`, { mobileUiApiVersion, canServeMobileUi });

  if (source === "paired-backend") return applyPairedBackendMobileUpdate(options);
  if (source === "published-feed") return applyPublishedRelease(options, runHere, productVersion);
  // Reached when neither source applies. Nothing is installed, and the result tells whether the
  // running UI may stay.
  return keepLaunchedMobileUi(header.serverId);
}

/** Rejects unless the running UI was accepted from the published feed or from this server. */
export async function assertLaunchedMobileUiMayOpen(serverIdentity: string): Promise<void> {
  // A published UI is tied to no server, so it passes for any identity. Only a UI from a paired
  // computer is compared with the given server.
  if (await isCurrentVerifiedPublishedMobileUiLaunch()) return;
  await assertCurrentPairedMobileUiSource(serverIdentity);
}

/** Fetches the paired server's capabilities over a temporary tunnel. */
export async function discoverPairedMobileUiCapabilities(
  { profile, vault, signal }: MobileUiForProfileOptions,
  readOptions: CapabilityDiscoveryOptions,
): Promise<AuthV3Capabilities> {
  const { pairedWebRtc } = profile.secrets;
  // Without pairing data there is no machine to connect to, so this fails before an agent or
  // tunnel is created.
  if (!pairedWebRtc) {
    throw new Error("Pair this device with a desktop backend before loading the mobile app.");
  }
  // This function owns the agent and has to dispose of it on every path, also when the tunnel
  // fails to open.
  const agent = new NativeAccountSessionAgent(profile, vault);
  // Stays undefined if opening fails, which is why the cleanup closes it conditionally.
  let tunnel: ExactPeerTunnel | undefined;
  try {
    const { machineId } = pairedWebRtc;
    // Gets the signal but not the timeout, so a slow opening can be cancelled without using up the
    // time allowed for the request.
    tunnel = await createNativeExactPeerTunnel({ profile, agent, machineId, signal });
    // The await matters: returning the bare promise would run the cleanup at once and close the
    // tunnel under the request.
    return await discoverAuthV3Capabilities(
      profile.header.serverUrl,
      tunnel.transport.fetch,
      undefined,
      readOptions,
    );
  } finally {
    // The tunnel goes first because it was opened with the agent.
    tunnel?.close();
    agent.dispose();
  }
}

async function prepareOnPhoneTarget(
  options: MobileUiForProfileOptions,
  trace: Trace,
): Promise<void> {
  trace("target-readiness-start");
  // Stored before the wait, and nothing here removes it when the wait fails or is cancelled. The
  // Run here choice therefore outlives an unsuccessful attempt.
  await persistPendingMobileUiLaunch("run-here");
  throwIfCancelled(options);
  try {
    // Uses the global fetch. The replacement client from the options applies to the capabilities
    // request only.
    await waitForOnPhoneTargetReady({ fetchImpl: fetch, signal: options.signal });
  } catch {
    // Cancelling also makes the wait fail, so this comes first; otherwise the user would be told
    // that the target is silent.
    throwIfCancelled(options);
    trace("target-readiness-failed");
    throw new Error(TARGET_SILENT_MESSAGE);
  }
  // The wait may succeed just as the user cancels, so the signal is checked on this path too.
  throwIfCancelled(options);
  trace("target-ready");
}

async function readCapabilities(
  options: MobileUiForProfileOptions,
  runHere: boolean,
  trace: Trace,
): Promise<AuthV3Capabilities> {
  const { profile, signal, onStatus, capabilityFetchImpl, capabilityTimeoutMs } = options;
  const { serverUrl, transportPreference } = profile.header;
  onStatus?.(
    runHere
      ? "Checking the on-phone target compatibility…"
      : "Checking your backend mobile UI capability…",
  );
  const readOptions: CapabilityDiscoveryOptions = {
    timeoutMs: capabilityTimeoutMs ?? CAPABILITY_LIMIT_MS,
    signal,
    // The whole event is passed on, but the trace function picks out the few fields that it logs.
    onTrace: (event) => trace(event.phase, event),
  };
  let capabilities: AuthV3Capabilities;
  try {
    // Paired accounts go through their own tunnel and ignore the replacement client; for others
    // that client is used if given.
    capabilities = await (transportPreference === "webrtc"
      ? discoverPairedMobileUiCapabilities(options, readOptions)
      : discoverAuthV3Capabilities(serverUrl, capabilityFetchImpl, undefined, readOptions));
  } catch (error) {
    throwIfCancelled(options);
    const timeout = error instanceof AuthV3CapabilitiesTimeoutError ? error : null;
    trace(timeout ? `capability-timeout-${timeout.phase}` : "capability-failed");
    // A paired account gets one message for timeouts and other failures alike. The difference
    // shows only in the trace.
    if (!runHere) {
      throw new Error(
        "Could not reach your computer to check for the mobile app. Check that Zanvo is running on it, then try again.",
      );
    }
    throw timeout
      ? new RunHereCapabilityTimeoutError(timeout.phase)
      : new Error(TARGET_SILENT_MESSAGE);
  }
  // An answer that arrives after cancellation is dropped here, before it can lead to an
  // installation.
  throwIfCancelled(options);
  return capabilities;
}

async function applyPublishedRelease(
  options: MobileUiForProfileOptions,
  runHere: boolean,
  productVersion: string | undefined,
): Promise<MobileUiUpdateResult> {
  const { profile, vault, signal, onStatus, download, confirmDownload } = options;
  const { profileId, serverId } = profile.header;
  // Taken out of the store before the attempt, so a retry after a failure is not bound to the same
  // update. Paired accounts leave a stored candidate untouched.
  const candidate = runHere ? consumeVerifiedMobileUiCandidateForStartup("run-here") : null;
  try {
    const result = await applyPublishedMobileUiUpdate({
      mode: runHere ? "run-here" : undefined,
      candidateFeedReference: candidate?.candidateFeedReference,
      expectedUpdateId: candidate?.expectedUpdateId,
      expectedRuntimeVersion: candidate?.expectedRuntimeVersion,
      requiredDesktopVersion: runHere
        ? undefined
        : (publishedMobileUiVersionFor(productVersion) ?? undefined),
      signal,
      onStatus,
      download,
      confirmDownload,
      // Handed over as a callback so that the profile is remembered only if the installer gets as
      // far as reloading.
      beforeReload: () => vault.rememberForRestart(profileId),
    });
    // A release that does not fit this app is no error: the running UI stays if it was accepted,
    // and the result is "unavailable" if not.
    return result === "incompatible" ? await keepLaunchedMobileUi(serverId) : result;
  } catch (error) {
    throwIfCancelled(options);
    // A failing feed is tolerated while a published UI is running. With a pinned candidate the
    // error goes to the caller, since "current" would hide that the requested update was not
    // installed.
    if (!candidate && (await isCurrentVerifiedPublishedMobileUiLaunch())) return "current";
    throw error;
  }
}

/** For when there is no newer UI: keeps the running one if it was accepted for this server. */
async function keepLaunchedMobileUi(serverIdentity: string): Promise<"current" | "unavailable"> {
  // Both outcomes are handled in one call, so a rejection for whatever reason becomes
  // "unavailable" and this function does not reject.
  return assertLaunchedMobileUiMayOpen(serverIdentity).then(
    () => "current",
    () => "unavailable",
  );
}

function throwIfCancelled({ signal }: Pick<MobileUiForProfileOptions, "signal">): void {
  // Used after each awaited step and first in each catch block, so that cancelling gives the same
  // abort error wherever it strikes.
  if (signal?.aborted) throw abortError("The mobile UI source check was cancelled.");
}

/**
 * The details are limited to three plain values. A caller may pass a larger object, and its other
 * fields are not logged.
 */
type Trace = (
  phase: string,
  details?: {
    readonly status?: number | undefined;
    readonly mobileUiApiVersion?: number | undefined;
    readonly canServeMobileUi?: boolean | undefined;
  },
) => void;

/** Logs one console line per phase, in development builds only. */
function startTrace(): Trace {
  const start = Date.now();
  return (phase, { status, mobileUiApiVersion, canServeMobileUi } = {}) => {
    // Read at each call rather than once at the start, so a change of the setting takes effect
    // within an attempt.
    if (!appConfig.isDevelopment) return;
    // The system clock can be set back during an attempt. From a start of 1000 and a present time
    // of 990 this gives 0, not -10.
    const elapsedMs = Math.max(0, Date.now() - start);
    // Copies the fields by name, which keeps everything else out of the log. JSON leaves out those
    // that are undefined.
    const details = { status, mobileUiApiVersion, canServeMobileUi };
    const line = { tag: "mobile-ui-capability", phase, elapsedMs, ...details };
    quietly(() => console.info(JSON.stringify(line)));
  };
}
