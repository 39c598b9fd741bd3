/*
 * Tests the motion primitives by rendering them under fake timers, advancing the clock and reading
 * inline styles from the DOM. Expected values follow from the `MOTION` durations, the dot timings
 * and the cubic ease-out, so a change to those can move the checkpoints. Reduced motion is shared
 * state and is reset after each test, along with the real timers.
 */
import { act, render, screen } from "@testing-library/react";
import { setMemoryReducedMotion } from "@zanvo/zoda/platform/accessibility/index.memory";
import { layOut, pass } from "@zanvo/zoda/testing/testPage";
import type { ReactElement } from "react";
import { Text } from "react-native";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  Collapse,
  CollapseChevronHost,
  clampStaggerIndex,
  FadeUp,
  LoadingDots,
  MOTION,
  StaggeredEntrance,
  staggerDelayMs,
} from "./motionPrimitives";

const LAID_OUT_HEIGHT = 100;

layOut(() => LAID_OUT_HEIGHT);

// With NODE_ENV "test", react-native-web skips every animation to its end.
vi.hoisted(() => {
  process.env.NODE_ENV = "development";
});

beforeEach(() => {
  vi.useFakeTimers();
});

afterEach(() => {
  act(() => setMemoryReducedMotion(false));
  vi.useRealTimers();
});

/** The animated view around the content. */
const mover = (): HTMLElement => screen.getByText("content").parentElement as HTMLElement;
/**
 * An element without an inline opacity reads as 0, because `Number("")` is 0.
 */
const opacity = (element = mover()): number => Number(element.style.opacity);

const content = <Text>content</Text>;

test("a stagger index stays between the first and the ninth item", () => {
  expect([-3, 2.9, 12, Number.NaN, "4", undefined].map(clampStaggerIndex)).toEqual([
    0, 2, 8, 0, 0, 0,
  ]);
  // Three steps of 35 ms each.
  expect(staggerDelayMs(3)).toBe(105);
});

test("content fades in once, after the delay that it started with", () => {
  const { rerender } = render(<FadeUp delay={2}>{content}</FadeUp>);
  rerender(<FadeUp delay={0}>{content}</FadeUp>);
  // The delay is index 2 * 35 = 70 ms from the first render, so nothing has moved at 60 ms; had
  // the rerender's delay of 0 counted, the fade would be under way.
  pass(60);
  expect(opacity()).toBe(0);
  expect(mover().style.transform).toBe("translateY(8px)");
  // Now at 210 ms, 140 ms into the 300 ms fade, where the ease-out has reached about 0.85.
  pass(150);
  expect(opacity()).toBeGreaterThan(0.5);
  pass(200);
  expect(opacity()).toBe(1);
  expect(mover().style.transform).toBe("translateY(0px)");

  // A new kind runs the effect again, but the finished entrance is remembered.
  rerender(<FadeUp kind="modal-in">{content}</FadeUp>);
  pass(50);
  expect(opacity()).toBe(1);
});

test("a list item replays its entrance only for a new replay key", () => {
  const item = (replayKey?: string): ReactElement => (
    <StaggeredEntrance index={0} replayKey={replayKey}>
      {content}
    </StaggeredEntrance>
  );
  const { rerender } = render(item());
  pass(400);
  rerender(item());
  expect(opacity()).toBe(1);
  // The key changes from "__initial" to "reloaded", which remounts `FadeUp` at opacity 0.
  rerender(item("reloaded"));
  expect(opacity()).toBe(0);
});

test("a closing section shrinks and then unmounts", async () => {
  const { container, rerender } = render(<Collapse open={false}>{content}</Collapse>);
  expect(container.childElementCount).toBe(0);

  rerender(<Collapse open>{content}</Collapse>);
  const section = mover().parentElement as HTMLElement;
  // The height is limited only while closing, so that open content can grow.
  expect(section.style.maxHeight).toBe("");
  expect(opacity(section)).toBe(0);
  await act(async () => {
    await vi.advanceTimersByTimeAsync(MOTION.collapse + 50);
  });
  expect(opacity(section)).toBe(1);

  rerender(<Collapse open={false}>{content}</Collapse>);
  expect(section.style.maxHeight).toBe(`${LAID_OUT_HEIGHT}px`);
  pass(MOTION.collapse / 2);
  // Half the time leaves 0.5 cubed, or 12.5 px of 100.
  expect(Number.parseFloat(section.style.maxHeight)).toBeLessThan(LAID_OUT_HEIGHT / 2);
  pass(MOTION.collapse);
  expect(container.childElementCount).toBe(0);
});

test("a section reopened while closing stays mounted", () => {
  const { rerender } = render(<Collapse open>{content}</Collapse>);
  rerender(<Collapse open={false}>{content}</Collapse>);
  // Well inside the 260 ms collapse, so the section has not unmounted yet.
  pass(100);
  rerender(<Collapse open>{content}</Collapse>);
  pass(1000);
  expect(opacity(mover().parentElement as HTMLElement)).toBe(1);
});

test("reduced motion stops every animation, including running ones", async () => {
  const { container, rerender } = render(
    <CollapseChevronHost open={false}>{content}</CollapseChevronHost>,
  );
  rerender(<CollapseChevronHost open>{content}</CollapseChevronHost>);
  pass(50);
  expect(mover().style.transform).not.toBe("rotate(90deg)");
  act(() => setMemoryReducedMotion(true));
  // The running rotation jumps to its end without any time passing.
  expect(mover().style.transform).toBe("rotate(90deg)");

  rerender(<FadeUp>{content}</FadeUp>);
  expect([opacity(), mover().style.transform]).toEqual([1, "translateY(0px)"]);

  rerender(<Collapse open={false}>{content}</Collapse>);
  rerender(<Collapse open>{content}</Collapse>);
  expect(opacity(mover().parentElement as HTMLElement)).toBe(1);
  rerender(<Collapse open={false}>{content}</Collapse>);
  expect(container.childElementCount).toBe(0);

  rerender(<LoadingDots label="Loading" />);
  const dots = [...screen.getByRole("progressbar", { name: "Loading" }).children];
  pass(500);
  expect(dots.map((dot) => opacity(dot as HTMLElement))).toEqual([0.6, 0.6, 0.6]);
});

test("loading dots light up one after the other", () => {
  render(<LoadingDots label="Loading" />);
  const dots = [...screen.getByRole("progressbar").children] as HTMLElement[];
  const brightest = (): number => dots.findIndex((dot) => opacity(dot) > 0.9);
  // The checks fall at 300, 440 and 580 ms, when each dot in turn peaks: 300 ms of fading in plus
  // 140 ms of lag per dot.
  const seen = [300, 140, 140].map((wait) => {
    pass(wait);
    return brightest();
  });
  expect(seen).toEqual([0, 1, 2]);
  // One cycle lasts 1000 ms for each dot, so this lands 300 ms into the second.
  pass(1000 - 580 + 300);
  expect(brightest()).toBe(0);
});
