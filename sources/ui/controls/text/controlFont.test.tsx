/*
 * Checks that a missing font never breaks the interface: labels keep the default family, failures
 * become warnings, and a later attempt can still succeed. The first test goes through the hook and
 * its module-wide store, which stays loaded afterwards, so a test that expects the default family
 * has to run before it. The others build their own store or loader and share only the silenced
 * `console.warn`.
 */
import { act, renderHook } from "@testing-library/react";
import { memoryFontLoader } from "@zanvo/zoda/platform/fonts/index.memory";
import { afterEach, expect, test, vi } from "vitest";
import { loadControlFont, useControlFontFamily } from "./controlFont";
import { createControlFontStore } from "./controlFontStore";
import { installSafeFontLoader, installSafeWebFontLoader, loadFontsSafely } from "./safeFontLoader";

/**
 * `mockClear` forgets the recorded calls but keeps the empty implementation, so each test counts
 * its own warnings and the output stays quiet.
 */
const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(() => warn.mockClear());

test("labels use the control font once it has loaded", async () => {
  const { result } = renderHook(useControlFontFamily);
  expect(result.current).toBe("sans-serif");
  await act(loadControlFont);
  expect(result.current).toBe("ZanvoControlsInter500");
});

test("concurrent calls share one load, and a failed load can be retried", async () => {
  // The first call rejects and later ones resolve. `mockResolvedValue` returns the mock itself, so
  // the store calls the same `start` that is counted below.
  const start = vi.fn<() => Promise<void>>().mockRejectedValueOnce(new Error("No such file."));
  const store = createControlFontStore(start.mockResolvedValue());
  const listener = vi.fn();
  const gone = vi.fn();
  store.subscribe(listener);
  const stop = store.subscribe(gone);

  // The second call comes before the first has settled and gets the same promise. `Promise.all`
  // would throw here if `load` passed on the failure.
  await Promise.all([store.load(), store.load()]);
  expect(start).toHaveBeenCalledTimes(1);
  expect(store.loaded()).toBe(false);
  expect(listener).not.toHaveBeenCalled();
  expect(warn).toHaveBeenCalledWith(
    "[fonts] Inter500 unavailable; retaining the existing native fallback.",
    new Error("No such file."),
  );

  stop();
  // The first call retries because the failure cleared the stored attempt; the second reuses the
  // successful one. That makes two starts in all and one notification.
  await store.load();
  await store.load();
  expect(start).toHaveBeenCalledTimes(2);
  expect(store.loaded()).toBe(true);
  expect(listener).toHaveBeenCalledTimes(1);
  expect(gone).not.toHaveBeenCalled();
});

test("a guarded loader logs a warning instead of rejecting", async () => {
  const loader = {
    loadAsync: (family: string): Promise<unknown> =>
      family === "Inter" ? Promise.resolve() : Promise.reject(new Error("No such file.")),
  };
  expect([installSafeFontLoader(loader), installSafeFontLoader(loader)]).toEqual([true, false]);
  expect([await loader.loadAsync("Inter"), await loader.loadAsync("Geist")]).toEqual([true, false]);
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    "[fonts] Falling back to the default font for Geist: No such file.",
  );
  // Nothing is installed where there is no loader or it has no `loadAsync`.
  expect([installSafeFontLoader(null), installSafeFontLoader({})]).toEqual([false, false]);

  // Covers an empty family list and a rejection with a plain string, which has no `message` to
  // read.
  await loadFontsSafely([], () => Promise.reject("refused"));
  expect(warn).toHaveBeenLastCalledWith(
    "[fonts] Falling back to the default font for unknown family: refused",
  );
});

test("a page's own loader gets the guard", async () => {
  // The rejecting function must be in place before the guard is installed; assigned afterwards, it
  // would replace the guard.
  memoryFontLoader.loadAsync = () => Promise.reject(new Error("No such file."));
  installSafeWebFontLoader();
  expect(await memoryFontLoader.loadAsync("Geist", "geist.woff2")).toBe(false);
});
