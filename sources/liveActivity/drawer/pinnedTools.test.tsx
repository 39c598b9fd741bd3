/*
 * Exercises the pinned tools hook through localStorage and window events, the two channels by
 * which its instances stay in step. Tests write raw values under an account's key, toggle pins
 * through the hook, then compare its result or the stored text.
 */
import { act, renderHook } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { useShiftDrawerPinnedTools } from "./pinnedTools";

/**
 * This must equal the key the hook uses, since the tests plant and read stored values directly.
 */
const keyOf = (accountId: string) => `zanvo-zoda.account.${accountId}.zanvo-shift:pinned-tools:v1`;
const renderPins = (accountId: string) =>
  renderHook(useShiftDrawerPinnedTools, { initialProps: accountId });

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

test("pins are cleaned when read and kept per account", () => {
  // Cleaning leaves "x" and "y", so toggling "x" removes it and stores just "y". Account b's
  // broken JSON must read as no pins.
  localStorage.setItem(keyOf("a"), '["x", " ", "x", 7, "y"]');
  localStorage.setItem(keyOf("b"), "{");
  const { result, rerender } = renderPins("a");
  act(() => result.current.toggle("x"));
  expect(localStorage.getItem(keyOf("a"))).toBe('["y"]');
  rerender("b");
  expect(result.current.pinned).toEqual([]);
});

test.each([
  ["window events", () => vi.spyOn(window, "dispatchEvent").mockReturnValue(true)],
  ["storage", () => vi.spyOn(Storage.prototype, "setItem").mockReturnValue()],
])("without %s, two components keep each other's pins", (accountId, disable) => {
  // One channel is silenced per row, so the other has to carry the pins alone. The row's label
  // doubles as the account id, which gives each row its own key.
  disable();
  const [first, second] = [renderPins(accountId).result, renderPins(accountId).result];
  act(() => first.current.toggle("x"));
  act(() => second.current.toggle("y"));
  expect([first.current.pinned, second.current.pinned]).toEqual([
    ["x", "y"],
    ["x", "y"],
  ]);
});

test("another window's pins are shown, and survive a toggle before their event", () => {
  const { result } = renderPins("a");
  localStorage.setItem(keyOf("a"), '["x"]');
  // Browsers send storage events to other windows, not the one that wrote, so the test dispatches
  // it by hand.
  act(() => void window.dispatchEvent(new StorageEvent("storage", { key: keyOf("a") })));
  expect(result.current.pinned).toEqual(["x"]);
  // No event follows this write, so the toggle must read storage again or "y" would be lost.
  localStorage.setItem(keyOf("a"), '["x", "y"]');
  act(() => result.current.toggle("z"));
  expect(result.current.pinned).toEqual(["x", "y", "z"]);
});
