/*
 * Checks how long `useHeldLoading` keeps an indicator on screen, through small probes that print
 * "shown" or "gone" under fake timers. Several cases start with `loadFor`, which loads for a set
 * time, ends loading and hands back a rerender function; the test then moves the clock to either
 * side of the expected end. The expected times assume a 300 ms reveal delay and a 400 ms minimum.
 */
import { render, screen } from "@testing-library/react";
import { pass } from "@zanvo/zoda/testing/testPage";
import { useLayoutEffect } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type HeldLoadingOptions, useHeldLoading } from "./heldLoading";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function Probe({ loading, ...options }: HeldLoadingOptions & { readonly loading: boolean }) {
  return <p>{useHeldLoading(loading, options) ? "shown" : "gone"}</p>;
}

/** Advances the clock between its render and its effects. */
function SlowProbe({ loading }: { readonly loading: boolean }) {
  const held = useHeldLoading(loading);
  vi.setSystemTime(Date.now() + 10);
  return <p>{held ? "shown" : "gone"}</p>;
}

/** Renders so slowly that timers come due before its passive effects run. */
function LateProbe({ loading }: { readonly loading: boolean }) {
  const held = useHeldLoading(loading);
  // React runs the cleanup of the hook's layout effect before this one, so the reveal timer is
  // already cleared when the clock moves on.
  useLayoutEffect(() => {
    if (!loading) vi.advanceTimersByTime(10);
  }, [loading]);
  return <p>{held ? "shown" : "gone"}</p>;
}

const shown = () => screen.queryByText("shown") !== null;

/** Loads for a while; the indicator appears after 300 ms. */
function loadFor(ms: number, options: HeldLoadingOptions = {}) {
  const { rerender } = render(<Probe {...options} loading />);
  pass(ms);
  rerender(<Probe {...options} loading={false} />);
  return (next: HeldLoadingOptions & { readonly loading: boolean }) =>
    rerender(<Probe {...next} />);
}

// With the defaults the indicator appears at 300 ms and may go at 700, so loading that ends at 350
// leaves 350 ms to hold. With a reveal of 0 and a minimum of 400, ending at 100 leaves 300.
test.each([
  ["never appeared", 200, {}, 0],
  ["has just appeared", 350, {}, 350],
  ["was seen long enough", 1000, {}, 0],
  ["need not be seen for long", 350, { minVisibleMs: 0 }, 0],
  ["appeared at once", 100, { revealAfterMs: 0, minVisibleMs: 400 }, 300],
])("an indicator that %s is held for the rest of its time", (_, loadingMs, options, heldMs) => {
  loadFor(loadingMs, options);
  if (heldMs > 0) {
    expect(shown()).toBe(true);
    pass(heldMs - 1);
    expect(shown()).toBe(true);
    pass(1);
  }
  expect(shown()).toBe(false);
});

test("changing the options never extends a hold or makes it permanent", () => {
  const rerender = loadFor(350);
  pass(100);
  rerender({ loading: false, minVisibleMs: 5000, revealAfterMs: 10 });
  // The hold began at 300 ms and ends at 700; 350 + 100 + 249 is 699, one short of it.
  pass(249);
  expect(shown()).toBe(true);
  pass(1);
  expect(shown()).toBe(false);
});

test("setting the clock back does not extend a hold", () => {
  loadFor(350);
  vi.setSystemTime(0);
  pass(350);
  expect(shown()).toBe(false);
});

test("a hold that expires during a render still ends", () => {
  const { rerender } = render(<SlowProbe loading />);
  pass(300);
  pass(395);
  // The hold's timer has 5 ms left here, while the render moves the system time on by 10.
  rerender(<SlowProbe loading={false} />);
  pass(400);
  expect(shown()).toBe(false);
});

test("an indicator does not appear after loading has ended", () => {
  const { rerender } = render(<LateProbe loading />);
  pass(295);
  rerender(<LateProbe loading={false} />);
  expect(shown()).toBe(false);
});

test("loading that restarts during a hold starts a new delay", () => {
  const rerender = loadFor(350);
  pass(100);
  // Restarting cancels the hold that would have lasted until 700 ms, and only 100 ms of the new
  // delay pass before loading ends again.
  rerender({ loading: true });
  pass(100);
  rerender({ loading: false });
  expect(shown()).toBe(false);
});
