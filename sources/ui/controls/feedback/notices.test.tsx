/*
 * Checks loading states, empty states and notices through the text, roles and computed styles they
 * render. Loading is followed in time: fake timers are moved to just before and exactly onto the
 * reveal, slow and timeout marks, which all count from the same mount. The empty-state cases
 * instead vary the props and the surrounding look, and compare button height and heading role.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { pass } from "@zanvo/zoda/testing/testPage";
import type { ComponentProps } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DARK_THEME as palette } from "../../theme/zodaTheme";
import { UnifiedLookScope } from "../styles/controlScopes";
import {
  ControlEmptyState,
  ControlLoadingState,
  ControlNotice,
  EmptyStateViewport,
} from "./notices";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/**
 * Covers the whole body, so an empty string proves that no text at all is left on the page.
 */
const renderedText = () => document.body.textContent;
const SLOW = "Taking longer than usual";

test("loading appears after a delay, reports slowness, and never times out without a retry handler", () => {
  render(<ControlLoadingState label="Loading sessions" />);
  pass(299);
  expect(renderedText()).toBe("");
  pass(1);
  expect(renderedText()).toBe("Loading sessions");
  expect(screen.getByRole("progressbar", { name: "Loading sessions" })).toBeTruthy();
  // This reaches 8300 ms. The slow mark is at 8000 from mount, not 8000 after the label appeared.
  pass(8000);
  expect(renderedText()).toBe(SLOW);
  pass(60_000);
  expect(renderedText()).toBe(SLOW);
});

test("a retry restarts the slow and timeout timers", () => {
  const retry = vi.fn();
  const late = vi.fn();
  const { rerender } = render(<ControlLoadingState onRetry={retry} errorDetail="No answer." />);
  pass(30_000);
  expect(renderedText()).toBe("Could not loadNo answer.Retry");
  // The latest render's handler is used, and changing it does not restart the timers.
  rerender(<ControlLoadingState onRetry={late} errorDetail="No answer." />);
  // Only the second handler may run, although the error appeared while the first was in place.
  fireEvent.click(screen.getByRole("button", { name: "Retry" }));
  expect([retry.mock.calls.length, late.mock.calls.length]).toEqual([0, 1]);
  // The label is back at once, without another 300 ms delay, because a retry keeps the component
  // mounted and therefore revealed.
  expect(renderedText()).toBe("Loading");
  pass(8000);
  expect(renderedText()).toBe(SLOW);
  // 8000 + 21,999 is one millisecond short of the 30,000 timeout, counted from the retry.
  pass(21_999);
  expect(renderedText()).toBe(SLOW);
  pass(1);
  expect(screen.getByRole("button", { name: "Retry" })).toBeTruthy();
});

test("the slow timer firing after the timeout changes nothing", () => {
  render(<ControlLoadingState onRetry={() => {}} slowAfterMs={2000} timeoutMs={1000} />);
  // The timeout at 1000 ms shows the error; the slow timer at 2000 must not replace it with the
  // slow message.
  pass(5000);
  expect(renderedText()).toBe("Could not loadRetry");
});

test("an inactive state renders nothing and restarts its delay when reactivated", () => {
  const { rerender } = render(<ControlLoadingState />);
  pass(9000);
  // Deactivating unmounts the inner component, so both the slow phase it had reached and its
  // reveal are forgotten.
  rerender(<ControlLoadingState active={false} />);
  expect(renderedText()).toBe("");
  rerender(<ControlLoadingState />);
  expect(renderedText()).toBe("");
  pass(300);
  expect(renderedText()).toBe("Loading");
});

// A missing count gives the default of 3, a negative one gives no lines, and 20 is cut to the
// maximum of 12.
test.each([
  [undefined, 3],
  [0, 0],
  [-1, 0],
  [20, 12],
])("a count of %s renders %i lines", (count, lines) => {
  render(<ControlLoadingState variant="lines" revealAfterMs={0} count={count} testID="lines" />);
  const state = screen.getByTestId("lines");
  // Without a label there is no label row, so every child is a skeleton line and the name exists
  // only as an ARIA label.
  expect([state.childElementCount, state.textContent]).toEqual([lines, ""]);
  expect(state.getAttribute("aria-label")).toBe("Loading");
});

test("an empty label puts no stray text node between skeleton lines", () => {
  // React Native's web renderer reports a bare string inside a view through `console.error`, so
  // the spy catches an empty label that slips through as a child.
  const warning = vi.spyOn(console, "error").mockImplementation(() => {});
  render(<ControlLoadingState variant="lines" revealAfterMs={0} label="" />);
  expect(warning).not.toHaveBeenCalled();
  warning.mockRestore();
});

test("a page keeps its height before, during and after loading", () => {
  // Measures one state still waiting for its reveal, one already showing and one empty, all under
  // the same viewport. Unmounting afterwards keeps the test ids unique for the next call.
  const heights = (viewport?: number) => {
    const { unmount } = render(
      <EmptyStateViewport value={viewport}>
        <ControlLoadingState view testID="waiting" />
        <ControlLoadingState view revealAfterMs={0} testID="loading" />
        <ControlEmptyState view title="Nothing" testID="empty" />
      </EmptyStateViewport>,
    );
    const renderedHeights = ["waiting", "loading", "empty"].map(
      (id) => getComputedStyle(screen.getByTestId(id)).minHeight,
    );
    unmount();
    return renderedHeights;
  };
  // Without a viewport the minimum of 240 applies; with 1000 each state takes half, which is 500.
  expect(heights()).toEqual(Array(3).fill("240px"));
  expect(heights(1000)).toEqual(Array(3).fill("500px"));
});

type EmptyStateProps = ComponentProps<typeof ControlEmptyState>;

/** Returns the button's height and whether the title is a heading. */
function renderEmptyState(props: EmptyStateProps, unified = false) {
  // `props` is spread last, so a case can override the title, the label or the handler.
  const { unmount } = render(
    <UnifiedLookScope enabled={unified}>
      <ControlEmptyState title="Nothing" actionLabel="New" onAction={() => {}} {...props} />
    </UnifiedLookScope>,
  );
  const button = screen.getByRole("button", { name: "New" });
  const result = {
    button: getComputedStyle(button).height,
    isHeading: screen.queryByRole("heading") !== null,
  };
  unmount();
  return result;
}

test("an empty page has a large button unless the page itself is in the denser look", () => {
  // A preset makes the state a page with a heading and a 42px button. If the surrounding page
  // already has the unified look, the button stays at 30px; an unlisted preset still counts as a
  // page.
  expect(renderEmptyState({})).toEqual({ button: "30px", isHeading: false });
  expect(renderEmptyState({ preset: "empty" })).toEqual({ button: "42px", isHeading: true });
  expect(renderEmptyState({ preset: "empty" }, true)).toEqual({ button: "30px", isHeading: true });
  expect(renderEmptyState({ preset: "no-such" as "empty" }).isHeading).toBe(true);
});

test("an action needs its handler, and a disabled one shows its hint", () => {
  const actions = [
    { label: "Import", onPress: () => {} },
    { label: "Help", onPress: () => {} },
  ];
  const { rerender } = render(
    <ControlEmptyState actionLabel="New" secondaryActions={actions} actionDisabledHint="Offline" />,
  );
  // The main button is missing because it has a label but no handler, and its hint is missing
  // because nothing is disabled.
  expect(screen.getAllByRole("button").map((button) => button.textContent)).toEqual([
    "Import",
    "Help",
  ]);
  expect(screen.queryByText("Offline")).toBeNull();
  rerender(
    <ControlEmptyState
      actionLabel="New"
      onAction={() => {}}
      actionDisabled
      actionDisabledHint="Offline"
    />,
  );
  const button = screen.getByRole("button", { name: "New" });
  // The hint is both a description of the button and visible text, so it does not depend on a
  // screen reader.
  expect([button.getAttribute("aria-description"), screen.getByText("Offline").tagName]).toEqual([
    "Offline",
    "DIV",
  ]);
});

test("a notice is one text on its tone's colours", () => {
  const { rerender } = render(
    <ControlNotice tone="warning" title="Careful." detail="It is late." testID="notice" />,
  );
  const notice = screen.getByTestId("notice");
  // The space between title and detail comes from the component, not from either prop.
  expect(notice.textContent).toBe("Careful. It is late.");
  expect(notice.getAttribute("aria-live")).toBe("polite");
  expect(notice.querySelector("svg")?.getAttribute("stroke")).toBe(palette.warn);
  expect(getComputedStyle(notice).backgroundColor).toBe("rgba(229, 165, 75, 0.12)");
  rerender(<ControlNotice title="Careful." surface="#123456" live={false} testID="notice" />);
  // A given surface wins over the tone's colour: #123456 is 18, 52, 86.
  expect(getComputedStyle(notice).backgroundColor).toBe("rgb(18, 52, 86)");
  expect(notice.hasAttribute("aria-live")).toBe(false);
});
