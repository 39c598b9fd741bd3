/*
 * Steps a fake clock through the indicators' cycles and compares the inline styles at chosen
 * moments. The waits follow from the cycle lengths and keyframes in the components, so a change of
 * timing there must be carried over here. Reduced motion is a shared setting, switched inside
 * `act` and reset after each test.
 */
import { act, render, screen } from "@testing-library/react";
import { setMemoryReducedMotion } from "@zanvo/zoda/platform/accessibility/index.memory";
import { pass } from "@zanvo/zoda/testing/testPage";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  ManagerLoaderContext,
  ZanvoLoadingIndicator,
  ZanvoStartupLoadingIndicator,
} from "./startupVisuals";

// With NODE_ENV "test", react-native-web skips every animation to its end.
vi.hoisted(() => {
  // Hoisted so that it runs before the imports are evaluated.
  process.env.NODE_ENV = "development";
});

beforeEach(() => {
  // Must precede the render, so that the animations start on the fake clock.
  vi.useFakeTimers();
});

afterEach(() => {
  act(() => setMemoryReducedMotion(false));
  vi.useRealTimers();
});

/**
 * An element without an inline opacity counts as opaque. The string "0" is truthy, so a hidden
 * element still yields 0.
 */
const opacity = (element: Element): number => Number((element as HTMLElement).style.opacity || 1);

function morph() {
  const mark = screen.getByTestId("zanvo-startup-morph-zoda");
  // The mark is the first child of its parent; the dots follow it.
  const dots = [...(mark.parentElement?.children ?? [])].slice(1);
  return { mark: opacity(mark), dots: dots.map(opacity) };
}

test("the mark bursts into four dots and comes back", () => {
  render(<ZanvoStartupLoadingIndicator label="Opening" />);
  expect(screen.getByRole("progressbar", { name: "Loading" })).toBeTruthy();
  // Half of the 6000 ms cycle, before the mark starts to shrink at 0.6.
  pass(3000);
  expect(morph()).toEqual({ mark: 1, dots: [0, 0, 0, 0] });
  // 4700 / 6000 = 0.78, within the dots' rest in the corners from 0.76 to 0.82.
  pass(1700);
  expect(morph()).toEqual({ mark: 0, dots: [1, 1, 1, 1] });
  // 5990 ms, just short of the restart.
  pass(1290);
  expect(morph()).toEqual({ mark: 1, dots: [0, 0, 0, 0] });
});

test("the manager's dots light up clockwise", () => {
  render(
    <ManagerLoaderContext value={true}>
      <ZanvoStartupLoadingIndicator />
    </ManagerLoaderContext>,
  );
  // Clockwise from the top left, which isn't the order of the component's own list.
  const ids = ["blue", "pink", "cyan", "purple"];
  const brightest = () =>
    ids.filter((id) => opacity(screen.getByTestId(`zanvo-manager-loader-${id}`)) > 0.95);
  // The first wait lets a frame run; each further 600 ms is a quarter of the 2400 ms cycle and
  // hands the light to the next dot.
  const seen = [16, 600, 600, 600].map((wait) => {
    pass(wait);
    return brightest();
  });
  expect(seen).toEqual([["blue"], ["pink"], ["cyan"], ["purple"]]);

  // The still loader drops the animated styles, so all four dots count as opaque.
  act(() => setMemoryReducedMotion(true));
  expect(brightest()).toEqual(ids);
});

test("a page's own brand keeps its mark inside the manager", () => {
  render(
    <ManagerLoaderContext value={true}>
      <ZanvoStartupLoadingIndicator app="flow" />
    </ManagerLoaderContext>,
  );
  expect(screen.getByTestId("zanvo-startup-morph-flow")).toBeTruthy();
});

test("under reduced motion the mark stands still, but the spinner keeps turning", () => {
  act(() => setMemoryReducedMotion(true));
  render(<ZanvoStartupLoadingIndicator />);
  pass(4700);
  expect(morph()).toEqual({ mark: 1, dots: [0, 0, 0, 0] });

  render(<ZanvoLoadingIndicator label="Saving" />);
  expect(screen.getByText("Saving")).toBeTruthy();
  // The first progressbar belongs to the start-up indicator, which is still mounted.
  const ring = screen.getAllByRole("progressbar")[1]?.firstElementChild as HTMLElement;
  // Half of the 1150 ms turn. The pattern accepts 170 to 189 degrees, as frames needn't land
  // exactly on 180.
  pass(575);
  expect(ring.style.transform).toMatch(/^rotate\(1[78]\d/);
});
