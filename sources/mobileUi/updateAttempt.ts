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

/** How an attempt to deliver a mobile UI ended: what both ways of delivering one have in common. */
export type MobileUiUpdateResult =
  /** This installation cannot load any. */
  | "unsupported"
  /** The UI that runs is the newest one. */
  | "current"
  | "unavailable"
  /** The person did not want the download. */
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

/** Compares the UI that runs with its registration, from the given source or from any. */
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
  /** Fails once the attempt's signal has aborted. */
  check(): void;
  readonly meter: MobileUiDownloadMeter;
}

/** A cancelled attempt takes its downloads along, and whatever it runs into comes from the cancellation. */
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

/** The engine asks one fixed address. Whoever else listened there would get the token and be believed. */
export function pointEngineAt({ url, token }: MobileUpdatesBridgeHandle): void {
  if (new URL(url).origin !== MOBILE_UPDATES_LOOPBACK_ORIGIN) {
    throw new Error("The native mobile update bridge returned an invalid endpoint.");
  }
  updateEngine.setRequestHeaders({
    [ENGINE_HEADERS.channelName]: readMobileUpdatesChannel(),
    [BRIDGE_TOKEN_HEADER]: token,
  });
}

/** The engine speaks to developers, and of addresses on this phone. The person gets `failure` instead. */
export async function sayEngineFailure<Answer>(
  answer: Promise<Answer>,
  failure: string,
): Promise<Answer> {
  try {
    return await answer;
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
    fetched = await sayEngineFailure(updateEngine.fetchUpdate(), failure);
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
    // The engine cannot replace a UI that it has not started itself; a restart of the app can.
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

/** Both ways of delivery use the one engine and the one endpoint, whose requests reach every open bridge. */
const inTurn = createSerialQueue();

/**
 * Lets one attempt run at a time. A call for the same thing shares it. A call for something else, once
 * `onOther` has let it pass, waits for its own turn, and so does one whose attempt another caller cancels.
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
    const result = inTurn(() => {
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
