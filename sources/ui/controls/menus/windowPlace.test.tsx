/*
 * Renders popovers as on the phone, where a measurement arrives late, and checks their position
 * before and after it. Fake timers hold the measurement back until a test releases it.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { InfoHint } from "../feedback/inlineNotes";
import { AnchoredHeaderPopover } from "./anchoredHeaderPopover";

// Hoisted above the imports, so that modules already find this window size while they load.
vi.hoisted(() => {
  Object.defineProperties(document.documentElement, {
    clientWidth: { value: 400 },
    clientHeight: { value: 800 },
  });
});

// Act as the phone, which measures asynchronously.
vi.mock("@zanvo/zoda/platform/target", async (original) => ({
  ...(await original<object>()),
  isNativeBuild: true,
}));
// Native icons cannot be rendered in this test.
vi.mock("../text/controlText", async (original) => ({
  ...(await original<object>()),
  ControlIcon: () => null,
}));

beforeEach(() => {
  vi.useFakeTimers();
  // The test DOM has no layout, so every element reports this same box.
  vi.spyOn(HTMLElement.prototype, "getBoundingClientRect").mockReturnValue(
    new DOMRect(100, 200, 24, 24),
  );
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * `act` applies the state updates that the timers cause before the test goes on.
 */
const finishMeasuring = () => act(() => vi.runAllTimers());
const popover = () => screen.queryByTestId("hint-popover");
const place = () => [popover()?.style.left, popover()?.style.top];

test("a popover sits in the corner until measured, and a late measurement does not reopen it", () => {
  render(<InfoHint text="Help" accessibilityLabel="About keys" testID="hint" />);
  const press = () => fireEvent.click(screen.getByTestId("hint"));
  const close = () => fireEvent.click(popover()?.previousElementSibling as Element);
  press();
  close();
  finishMeasuring();
  // The measurement of the first opening arrives only now, after closing.
  expect(popover()).toBeNull();

  press();
  expect(place()).toEqual(["8px", "8px"]);
  finishMeasuring();
  // 228 is the top 200 plus the height 24, and 4 more.
  expect(place()).toEqual(["100px", "228px"]);
});

test("a reopened popover uses its previous position without waiting for a measurement", () => {
  const popover = (visible: boolean) => (
    <AnchoredHeaderPopover
      visible={visible}
      onClose={() => {}}
      anchor={{ x: 100, y: 600, width: 60, height: 40 }}
    />
  );
  const top = () => screen.getByTestId("header-popover").style.top;
  const { rerender } = render(popover(true));
  finishMeasuring();
  expect(top()).toBe("648px");
  rerender(popover(false));
  rerender(popover(true));
  // No timers have run since reopening, so this position is the one kept from before: 600 + 40,
  // and 8 more.
  expect(top()).toBe("648px");
});
