/*
 * Tracks the download of a mobile UI from received bytes to the text on screen. A screen gets a
 * handle from the hook and passes it to an update attempt; a meter built on that handle adds up
 * the bytes per asset and reports scaled progress through it. The hook accepts progress only from
 * its latest handle, and only until that is cancelled. Two pure functions format the numbers.
 */
import { useCallback, useRef, useState } from "react";

/** The cancel signal and progress callback that a screen passes to one update attempt. */
export interface MobileUiDownloadHandle {
  readonly cancelSignal: AbortSignal;
  readonly onProgress: (progress: MobileUiDownloadProgress) => void;
}

/** Whole byte counts for display. */
export interface MobileUiDownloadProgress {
  readonly receivedBytes: number;
  readonly totalBytes: number;
}

/** Combines the bytes received per asset into the progress of the whole download. */
export interface MobileUiDownloadMeter {
  readonly signal: AbortSignal | undefined;
  /** The assets add up to `expectedBytes`; the user sees `displayBytes` as the total. */
  start(expectedBytes: number, displayBytes?: number): void;
  onAssetBytes(assetKey: string, bytes: number): void;
}

export interface MobileUiDownload {
  readonly progress: MobileUiDownloadProgress | null;
  /** Starts tracking a new attempt's download. Progress from the previous one is ignored. */
  readonly begin: () => MobileUiDownloadHandle;
  readonly cancel: () => void;
}

const KIBIBYTE = 1024;
const MEBIBYTE = 1_048_576;

export function useMobileUiDownload(): MobileUiDownload {
  const [progress, setProgress] = useState<MobileUiDownloadProgress | null>(null);
  // The controller of the latest attempt. Its identity tells current progress from stale progress,
  // and being a ref it can change without a render.
  const current = useRef<AbortController | null>(null);

  const begin = useCallback((): MobileUiDownloadHandle => {
    const controller = new AbortController();
    current.current = controller;
    setProgress(null);
    return {
      cancelSignal: controller.signal,
      onProgress(next) {
        if (current.current === controller && !controller.signal.aborted) setProgress(next);
      },
    };
  }, []);

  const cancel = useCallback((): void => {
    current.current?.abort();
    setProgress(null);
  }, []);

  return { progress, begin, cancel };
}

export function createMobileUiDownloadMeter(
  handle: Partial<MobileUiDownloadHandle> = {},
): MobileUiDownloadMeter {
  const received = new Map<string, number>();
  let expected = 0;
  let shown = 0;

  function report(): void {
    // Also covers bytes that arrive before `start`, and avoids dividing by zero.
    if (expected === 0 || handle.cancelSignal?.aborted) return;
    const sum = [...received.values()].reduce((total, bytes) => total + bytes, 0);
    // Capped, so surplus bytes can't push progress past the total. With 500 of 2,000 expected
    // bytes and 800 shown, the report is 200 of 800.
    const fraction = Math.min(expected, sum) / expected;
    handle.onProgress?.({ receivedBytes: Math.round(fraction * shown), totalBytes: shown });
  }

  return {
    signal: handle.cancelSignal,
    start(expectedBytes, displayBytes = expectedBytes) {
      expected = positiveOr(expectedBytes, 0);
      // An unusable display size falls back to the expected size.
      shown = positiveOr(displayBytes, expected);
      report();
    },
    onAssetBytes(assetKey, bytes) {
      // Counts are running totals per asset, not increments. Keeping the highest stops progress
      // from falling when an asset reports a lower count.
      received.set(assetKey, Math.max(received.get(assetKey) ?? 0, bytes));
      report();
    },
  };
}

export function downloadPercent({ receivedBytes, totalBytes }: MobileUiDownloadProgress): number {
  if (totalBytes <= 0) return 0;
  // Rounds down, so 100 appears only once every byte has arrived.
  return Math.min(100, Math.max(0, Math.floor((receivedBytes / totalBytes) * 100)));
}

export function formatDownloadSize(bytes: number): string {
  // Rounds up, so a single byte reads as 1 KB and not 0 KB.
  if (bytes < MEBIBYTE) return `${Math.ceil(bytes / KIBIBYTE)} KB`;
  return `${(Math.round((bytes / MEBIBYTE) * 10) / 10).toFixed(1)} MB`;
}

function positiveOr(value: number, otherwise: number): number {
  return Number.isFinite(value) && value > 0 ? value : otherwise;
}
