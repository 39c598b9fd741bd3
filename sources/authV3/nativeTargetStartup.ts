import { discardResponseBody } from "@zanvo/zoda/host/discardResponseBody";
import { delay, linkAbort, raceWithSignal, throwIfAborted } from "@zanvo/zoda/lib/abort";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { DEFAULT_STANDALONE_SERVER_URL } from "./account/serverConnectionDefaults";
import { isServerUnavailableError } from "./account/serverUnavailable";
import type { AccountProfileHeader, TransportPreference } from "./vault/profileRecords";
import type { UnlockedAccountProfile } from "./vault/unlockedProfile";

/**
 * Start-up checks for Run here, where the phone is its own machine: the companion app "Zanvo
 * Android Service" runs a code server on the loopback address, called the on-phone target.
 */
const HEALTH_URL = `${DEFAULT_STANDALONE_SERVER_URL}/v1/system/health`;
const HEALTH_LIMIT_MS = 5000;
const HEALTH_PAUSE_MS = 200;

export const ON_PHONE_TARGET_NOT_READY_MESSAGE =
  "Zanvo Android Service is not running yet. Tap Run here to start it, then return to this account.";
export const ON_PHONE_ACCOUNT_CREATE_RETRY_MESSAGE =
  "Zanvo Android Service stopped before account setup finished. Tap Run here to restart it, then try again.";
export const ON_PHONE_ACCOUNT_NOT_READY_MESSAGE =
  "Could not reach Zanvo Android Service on this phone. Tap Create on this phone to start it, then try again.";

/** Also thrown when the wait is cancelled; check your own signal to distinguish the two. */
export class OnPhoneTargetNotReadyError extends Error {
  override readonly name = "OnPhoneTargetNotReadyError";

  constructor() {
    super(ON_PHONE_TARGET_NOT_READY_MESSAGE);
  }
}

interface TargetCheck {
  readonly fetchImpl: FetchFunction;
  readonly signal?: AbortSignal | undefined;
}

/** The fields of a profile header that determine how its server is reached. */
interface ConnectionHeader
  extends Pick<AccountProfileHeader, "serverUrl" | "transportPreference" | "pairedMachine"> {
  readonly pairedWebRtc?: unknown;
}

export type RunHereReadiness =
  | {
      readonly kind: "selection-required";
      readonly profiles: readonly AccountProfileHeader[];
      readonly localProfiles: readonly [AccountProfileHeader, ...AccountProfileHeader[]];
    }
  | { readonly kind: "no-local-profile"; readonly profiles: readonly AccountProfileHeader[] }
  | {
      readonly kind: "pin-required";
      readonly profiles: readonly AccountProfileHeader[];
      readonly profile: AccountProfileHeader;
    }
  | {
      readonly kind: "unlocked";
      readonly profiles: readonly AccountProfileHeader[];
      readonly profile: AccountProfileHeader;
      readonly unlocked: UnlockedAccountProfile;
    };

export type CompanionInstallGuidance =
  | { readonly kind: "play" | "development"; readonly packageId: string }
  | { readonly kind: "manual" };

/** Whether the account lives on the on-phone target. */
export function isOnPhoneTargetProfile(header: ConnectionHeader | null | undefined): boolean {
  if (header?.transportPreference !== "direct") return false;
  if (header.pairedMachine || header.pairedWebRtc || !URL.canParse(header.serverUrl)) return false;
  const server = new URL(header.serverUrl);
  const target = new URL(DEFAULT_STANDALONE_SERVER_URL);
  return (
    server.origin === target.origin &&
    withoutTrailingSlashes(server.pathname) === withoutTrailingSlashes(target.pathname) &&
    !(server.username || server.password || server.search || server.hash)
  );
}

/** Polls the target's health endpoint until it succeeds or the timeout expires. */
export async function waitForOnPhoneTargetReady({
  fetchImpl,
  signal,
  timeoutMs = HEALTH_LIMIT_MS,
  retryDelayMs = HEALTH_PAUSE_MS,
}: TargetCheck & {
  readonly timeoutMs?: number;
  readonly retryDelayMs?: number;
}): Promise<void> {
  const wait = limitedWait(signal, timeoutMs);
  try {
    while (!(await isTargetHealthy(fetchImpl, wait.signal))) {
      await delay(Math.max(0, retryDelayMs), wait.signal);
    }
  } catch {
    throw new OnPhoneTargetNotReadyError();
  } finally {
    wait.release();
  }
}

/** Calls `onReady` or `onNotReady`, or neither if cancelled. A failed wait does not reject. */
export async function prepareOnPhoneAccountCreation({
  onReady,
  onNotReady,
  ...check
}: TargetCheck & {
  readonly onReady: () => void;
  readonly onNotReady: () => void;
}): Promise<"ready" | "not-ready" | "cancelled"> {
  const isReady = await waitForOnPhoneTargetReady(check).then(
    () => true,
    () => false,
  );
  if (check.signal?.aborted) return "cancelled";
  if (isReady) onReady();
  else onNotReady();
  return isReady ? "ready" : "not-ready";
}

/** Decides the next step of Run here after the user returns from the companion app. */
export async function completeRunHereReadiness({
  fetchImpl,
  listProfiles,
  unlock,
  preferredProfileId,
  signal,
  onCancelledAfterUnlock,
  timeoutMs = HEALTH_LIMIT_MS,
}: TargetCheck & {
  readonly listProfiles: () => Promise<readonly AccountProfileHeader[]>;
  readonly unlock: (profile: AccountProfileHeader) => Promise<UnlockedAccountProfile>;
  readonly preferredProfileId?: string | null | undefined;
  /** Receives a profile that finished unlocking after the caller had cancelled. */
  readonly onCancelledAfterUnlock?: (
    profile: AccountProfileHeader,
    unlocked: UnlockedAccountProfile,
  ) => void;
  /** Applies only to the health check. */
  readonly timeoutMs?: number;
}): Promise<RunHereReadiness> {
  await assertTargetHealthy({ fetchImpl, signal }, timeoutMs);
  const profiles = await listProfiles();
  if (signal?.aborted) throw new OnPhoneTargetNotReadyError();

  const localProfiles = profiles.filter(isOnPhoneTargetProfile);
  const [first, ...others] = localProfiles;
  if (!first) return { kind: "no-local-profile", profiles };
  const preferred = localProfiles.find(({ profileId }) => profileId === preferredProfileId);
  const profile = preferredProfileId || others.length > 0 ? preferred : first;
  if (!profile) {
    return { kind: "selection-required", profiles, localProfiles: [first, ...others] };
  }
  if (profile.protection !== "device") return { kind: "pin-required", profiles, profile };

  const unlocked = await unlock(profile);
  if (signal?.aborted) {
    onCancelledAfterUnlock?.(profile, unlocked);
    throw new OnPhoneTargetNotReadyError();
  }
  return { kind: "unlocked", profiles, profile, unlocked };
}

export function isStoppedOnPhoneTargetFailure(
  error: unknown,
  header: ConnectionHeader | null | undefined,
): boolean {
  return isOnPhoneTargetProfile(header) && isServerUnavailableError(error);
}

/** The connection settings of an account on the on-phone target. */
export function onPhoneAccountTargetConfig(): {
  readonly serverUrl: string;
  readonly transportPreference: TransportPreference;
} {
  return { serverUrl: DEFAULT_STANDALONE_SERVER_URL, transportPreference: "direct" };
}

export function routeAfterRunHereFailure(profileCount: number): "choose" | "connect" {
  return profileCount > 0 ? "choose" : "connect";
}

/** Returns where to install the companion app with this package id from. */
export function companionInstallGuidance(packageId: unknown): CompanionInstallGuidance {
  if (packageId === buildSettings.companionPackage) return { kind: "play", packageId };
  if (packageId === `${buildSettings.companionPackage}.dev`)
    return { kind: "development", packageId };
  return { kind: "manual" };
}

/** Creates a runtime, and disposes it if the attempt is no longer current once it is ready. */
export async function runNativeRuntimeStartupAttempt<Runtime>({
  createRuntime,
  isCurrent,
  onReady,
  dispose,
  onError,
}: {
  readonly createRuntime: () => Promise<Runtime>;
  readonly isCurrent: () => boolean;
  readonly onReady: (runtime: Runtime) => Promise<void> | void;
  readonly dispose: (runtime: Runtime) => Promise<void> | void;
  readonly onError: (error: unknown) => void;
}): Promise<void> {
  try {
    const runtime = await createRuntime();
    await (isCurrent() ? onReady(runtime) : dispose(runtime));
  } catch (error) {
    if (isCurrent()) onError(error);
  }
}

function limitedWait(signal: AbortSignal | undefined, milliseconds: number) {
  const reason = (): Error => new OnPhoneTargetNotReadyError();
  return linkAbort([signal], { milliseconds: Math.max(0, milliseconds), reason });
}

async function assertTargetHealthy(
  { fetchImpl, signal }: TargetCheck,
  timeoutMs: number,
): Promise<void> {
  const wait = limitedWait(signal, timeoutMs);
  const isHealthy = await isTargetHealthy(fetchImpl, wait.signal).catch(() => false);
  wait.release();
  if (!isHealthy) throw new OnPhoneTargetNotReadyError();
}

/** Rejects only when the signal aborts. */
async function isTargetHealthy(fetchImpl: FetchFunction, signal: AbortSignal): Promise<boolean> {
  throwIfAborted(signal);
  let response: Response | null = null;
  try {
    response = await raceWithSignal(fetchImpl(HEALTH_URL, { signal }), signal);
  } catch {
    // The server is not listening yet.
  }
  throwIfAborted(signal);
  if (!response) return false;
  void discardResponseBody(response);
  return response.ok;
}
