// The steps, cancellation and locking shared by paired and published mobile UI updates.

import { abortError, linkAbort, raceWithSignal } from "@zanvo/zoda/lib/abort";
import { createSerialQueue } from "@zanvo/zoda/lib/concurrency";
import { appConfig } from "@zanvo/zoda/platform/appConfig";
import { type FetchedUpdate, updateEngine } from "@zanvo/zoda/platform/updates/updateEngine";
import {
  BRIDGE_TOKEN_HEADER,
  ENGINE_HEADERS,
  MOBILE_UPDATES_LOOPBACK_ORIGIN,
} from "@zanvo/zoda/platform/updates/updateProtocol";
import {
  createMobileUiDownloadMeter,
  type MobileUiDownloadHandle,
  type MobileUiDownloadMeter,
} from "./mobileUiDownload";
import {
  type LaunchVerification,
  type MobileUiUpdateSource,
  readVerifiedMobileUiUpdate,
  verifyLaunchedMobileUiUpdate,
} from "./mobileUiUpdateRegistry";
import {
  type MobileUpdatesBridgeHandle,
  restartIntoPendingMobileUpdate,
} from "./nativeMobileUpdatesBridge";
import { reloadIntoDownloadedUpdate } from "./reloadScreen";
import { isChannel, isRuntimeVersion } from "./valueForms";

/** The outcome of an attempt to install a mobile UI. */
export type MobileUiUpdateResult =
  /** This installation cannot load updates. */
  | "unsupported"
  /** The running UI is already the newest. */
  | "current"
  | "unavailable"
  /** The user declined or cancelled the download. */
  | "cancelled"
  | "reloading";

const DEFAULT_CHANNEL = "production";

export function canLoadUpdates(): boolean {
  return updateEngine.isEnabled && !appConfig.isDevelopment;
}

export function readRuntimeVersion(): string {
  const version = updateEngine.runtimeVersion ?? appConfig.runtimeVersion;
  if (!isRuntimeVersion(version)) {
    throw new Error("This version of Zanvo Zoda can’t load updates. Update it from Google Play.");
  }
  return version;
}

export function readMobileUpdatesChannel(): string {
  const { mobileUpdatesChannel } = appConfig.product;
  return isChannel(mobileUpdatesChannel) ? mobileUpdatesChannel : DEFAULT_CHANNEL;
}

/** Checks the running UI against its registration from the given source, or from any source. */
export async function verifyRunningMobileUi(
  source?: MobileUiUpdateSource,
): Promise<LaunchVerification> {
  const { updateId, manifest, isEmbeddedLaunch, isEnabled } = updateEngine;
  const runtimeVersion = readRuntimeVersion();
  return verifyLaunchedMobileUiUpdate({
    development: false,
    updatesEnabled: isEnabled,
    isEmbeddedLaunch,
    updateId,
    runtimeVersion,
    manifest,
    registration: await readVerifiedMobileUiUpdate({ updateId, runtimeVersion, source }),
  });
}

export interface AttemptCancellation {
  /** Throws if the attempt's signal has aborted. */
  check(): void;
  readonly meter: MobileUiDownloadMeter;
}

/**
 * Runs an attempt whose downloads abort with it. After an abort, any error is reported as the
 * cancellation.
 */
export async function withCancellation<Result>(
  signal: AbortSignal | undefined,
  download: MobileUiDownloadHandle | undefined,
  attempt: (cancellation: AttemptCancellation) => Promise<Result>,
): Promise<Result> {
  const linked = linkAbort([signal, download?.cancelSignal]);
  const check = (): void => throwIfCancelled(signal);
  try {
    const meter = createMobileUiDownloadMeter({ ...download, cancelSignal: linked.signal });
    return await attempt({ check, meter });
  } catch (error) {
    check();
    throw error;
  } finally {
    linked.release();
  }
}

/**
 * The engine always calls one fixed address. If our bridge is not on it, another app listening
 * there would receive the token and be trusted.
 */
export function pointEngineAt({ url, token }: MobileUpdatesBridgeHandle): void {
  if (new URL(url).origin !== MOBILE_UPDATES_LOOPBACK_ORIGIN) {
    throw new Error("The native mobile update bridge returned an invalid endpoint.");
  }
  updateEngine.setRequestHeaders({
    [ENGINE_HEADERS.channelName]: readMobileUpdatesChannel(),
    [BRIDGE_TOKEN_HEADER]: token,
  });
}

/**
 * Replaces the engine's technical error, which names local addresses, with the message `failure`.
 */
export async function withEngineErrorMessage<Value>(
  operation: Promise<Value>,
  failure: string,
): Promise<Value> {
  try {
    return await operation;
  } catch (error) {
    throw new Error(failure, { cause: error });
  }
}

/** Null when the download was cancelled. */
export async function fetchOfferedUpdate(
  { check, meter }: AttemptCancellation,
  failure: string,
): Promise<FetchedUpdate | null> {
  let fetched: FetchedUpdate | null = null;
  try {
    fetched = await withEngineErrorMessage(updateEngine.fetchUpdate(), failure);
  } catch (error) {
    if (!meter.signal?.aborted) throw error;
  }
  check();
  return meter.signal?.aborted ? null : fetched;
}

export async function openFetchedUpdate({ check }: AttemptCancellation): Promise<"reloading"> {
  try {
    await reloadIntoDownloadedUpdate();
  } catch (error) {
    // The engine cannot reload a UI that it did not launch, so restart the whole app instead.
    if (!/cannot relaunch without a launched update/i.test(String(error))) throw error;
    check();
    await restartIntoPendingMobileUpdate();
  }
  return "reloading";
}

interface RunningAttempt<Result> {
  readonly key: string;
  readonly signal: AbortSignal | undefined;
  readonly result: Promise<Result>;
}

/**
 * Paired and published updates share one engine and endpoint, whose requests reach every open
 * bridge.
 */
const enqueue = createSerialQueue();

/**
 * Runs one attempt at a time. A call with the same key shares the running attempt, and starts its
 * own if another caller cancels that one. A call with a different key waits its turn, unless
 * `onOther` throws.
 */
export function createAttemptSlot<Result>(onOther: () => void = () => undefined) {
  let running: RunningAttempt<Result> | null = null;
  return async (
    key: string,
    signal: AbortSignal | undefined,
    start: () => Promise<Result>,
  ): Promise<Result> => {
    for (;;) {
      throwIfCancelled(signal);
      if (!running) break;
      const { signal: owner, result } = running;
      const isShared = running.key === key && !owner?.aborted;
      if (!isShared && !owner?.aborted) onOther();
      try {
        const shared = await raceWithSignal(result, signal);
        if (isShared) return shared;
      } catch (error) {
        if (isShared && !owner?.aborted && !signal?.aborted) throw error;
      }
    }
    const result = enqueue(() => {
      throwIfCancelled(signal);
      return start();
    }).finally(() => {
      running = null;
    });
    running = { key, signal, result };
    return result;
  };
}

function throwIfCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw abortError("The mobile UI update was cancelled.");
}
