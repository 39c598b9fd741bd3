/*
 * Checks the download meter's arithmetic, the hook's handling of successive and cancelled
 * downloads, and the rounding of the displayed sizes and percentages.
 */
import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import {
  createMobileUiDownloadMeter,
  downloadPercent,
  formatDownloadSize,
  type MobileUiDownloadHandle,
  useMobileUiDownload,
} from "./mobileUiDownload";

test("the meter keeps each asset's highest byte count and reports the announced total", () => {
  const onProgress = vi.fn();
  const meter = createMobileUiDownloadMeter({ onProgress });
  // Bytes that arrive before the start are kept but not reported, as the total is still unknown.
  meter.onAssetBytes("early", 100_000);
  expect(onProgress).not.toHaveBeenCalled();

  meter.start(2_000_000, 800_000);
  // 100,000 of 2,000,000 expected bytes is 5%, and 5% of the displayed 800,000 is 40,000.
  expect(onProgress).toHaveBeenLastCalledWith({ receivedBytes: 40_000, totalBytes: 800_000 });
  meter.onAssetBytes("late", 900_000);
  meter.onAssetBytes("late", 300_000);
  // The lower second count is ignored, so the sum stays at 1,000,000, which is half.
  expect(onProgress).toHaveBeenLastCalledWith({ receivedBytes: 400_000, totalBytes: 800_000 });
  meter.onAssetBytes("late", 9_000_000);
  // The sum now exceeds the expected bytes and is capped at the full total.
  expect(onProgress).toHaveBeenLastCalledWith({ receivedBytes: 800_000, totalBytes: 800_000 });
});

test.each([0, -1, Number.NaN, Number.POSITIVE_INFINITY])(
  "a meter that expects %s bytes reports nothing",
  (expected) => {
    const onProgress = vi.fn();
    const meter = createMobileUiDownloadMeter({ onProgress });
    meter.start(expected, 800);
    meter.onAssetBytes("asset", 400);
    expect(onProgress).not.toHaveBeenCalled();
  },
);

test("the hook reports progress only for the latest download, until it is cancelled", () => {
  const { result } = renderHook(useMobileUiDownload);
  const half = { receivedBytes: 1, totalBytes: 2 };
  const full = { receivedBytes: 2, totalBytes: 2 };
  const begin = (): MobileUiDownloadHandle => {
    // The callback given to `act` returns nothing, so the handle is passed out through an array.
    const handles: MobileUiDownloadHandle[] = [];
    act(() => void handles.push(result.current.begin()));
    return handles[0] as MobileUiDownloadHandle;
  };

  const first = begin();
  act(() => first.onProgress(half));
  expect(result.current.progress).toEqual(half);

  const second = begin();
  expect(result.current.progress).toBeNull();
  act(() => first.onProgress(full));
  expect(result.current.progress).toBeNull();
  // Beginning a new download only mutes the earlier one; it does not abort it.
  expect(first.cancelSignal.aborted).toBe(false);

  act(() => second.onProgress(half));
  act(() => result.current.cancel());
  act(() => second.onProgress(full));
  expect(result.current.progress).toBeNull();
  expect(second.cancelSignal.aborted).toBe(true);
});

test.each([
  [0, "0 KB"],
  [1, "1 KB"],
  [1_048_575, "1024 KB"],
  [1_048_576, "1.0 MB"],
  [1_572_864, "1.5 MB"],
  // Exactly 1.25 MB: halves round up.
  [1_310_720, "1.3 MB"],
])("%i bytes read as %s", (bytes, text) => {
  expect(formatDownloadSize(bytes)).toBe(text);
});

test.each([
  [1, 3, 33],
  [4, 3, 100],
  [5, 0, 0],
])("%i of %i bytes are %i percent", (receivedBytes, totalBytes, percent) => {
  expect(downloadPercent({ receivedBytes, totalBytes })).toBe(percent);
});
