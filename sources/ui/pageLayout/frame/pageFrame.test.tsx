/*
 * Checks the page frame, the dock split and the aside host by rendering them at simulated sizes.
 * The frame tests look at which container holds a piece of content, found by its test id. The dock
 * and host tests drive the handlers and compare the reported ratios or the resulting state.
 */
import { act, fireEvent, render, renderHook, screen, waitFor } from "@testing-library/react";
import { layOut } from "@zanvo/zoda/testing/testPage";
import { Text, View } from "react-native";
import { expect, onTestFinished, test, vi } from "vitest";
import { PageHead } from "../headings/pageHead";
import { measureViewsAs } from "../testing/layoutWidth";
import { DockSplit } from "./dockSplit";
import { usePageAsideHost } from "./pageAside";
import { PageFrame, type PageFrameProps } from "./pageFrame";

const has = (testID: string) => screen.queryByTestId(testID) !== null;
const aside = <Text testID="facts">Facts</Text>;
const asideSheet = { title: "About", onClose: vi.fn() };

// The rows sit on both sides of the limits: 900 is already wide, and 899 ignores the sheet because
// only phone frames use it. At 599 the aside goes into a sheet only if one is supplied.
test.each([
  [900, asideSheet, "beside", "page-frame-aside-scroll"],
  [899, asideSheet, "below", "page-frame-column"],
  [599, undefined, "below", "page-frame-column"],
  [599, asideSheet, "sheet", "page-frame-sheet"],
])("a frame %i wide with sheet %o places its aside %s", (width, sheet, placement, container) => {
  measureViewsAs(width);
  const onAsidePlacement = vi.fn();
  const { rerender } = render(
    <PageFrame title="Runs" aside={aside} asideSheet={sheet} onAsidePlacement={onAsidePlacement} />,
  );
  expect(screen.getByTestId(container).contains(screen.getByTestId("facts"))).toBe(true);
  expect(onAsidePlacement).toHaveBeenLastCalledWith(placement);

  // A new callback alone must not be notified, since the placement has not changed.
  const later = vi.fn();
  rerender(<PageFrame title="Runs" aside={aside} asideSheet={sheet} onAsidePlacement={later} />);
  expect(later).not.toHaveBeenCalled();
});

test("on a phone a breadcrumb moves the primary button out of the bar, and the title is not repeated", () => {
  measureViewsAs(390);
  const page = (props: Partial<PageFrameProps>) => (
    <PageFrame title="Runs" primary={{ label: "New", onPress: vi.fn() }} {...props}>
      <PageHead title="Heading" />
    </PageFrame>
  );
  const text = (part: string) => screen.getByTestId(`page-frame-${part}`).textContent;
  const { rerender } = render(page({}));
  expect([text("bar"), text("column")]).toEqual(["RunsNew", ""]);
  const breadcrumbs = [{ label: "Flow" }, { label: "Runs" }];
  rerender(page({ breadcrumbs }));
  expect([text("bar"), text("column")]).toEqual(["Flow›Runs", "New"]);
  // Without a bar the column does not take over the primary button, and the heading is shown
  // again.
  rerender(page({ breadcrumbs, bar: false }));
  expect([has("page-frame-bar"), text("column")]).toEqual([false, "Heading"]);
});

test("the dock's handle keeps both panes usable", async () => {
  layOut(() => 512);
  onTestFinished(() => {
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  });
  const onRatioChange = vi.fn();
  render(<DockSplit upper={<View />} dock={<View />} ratio={0.8} onRatioChange={onRatioChange} />);
  const handle = screen.getByRole("slider");
  // The bounds read 40 to 60 until the layout arrives. After that, 512 minus the 12 of the handle
  // leaves 500, and 140/500 gives 28.
  await waitFor(() => expect(handle.getAttribute("aria-valuemin")).toBe("28"));
  fireEvent.keyDown(handle, { key: "ArrowDown" });
  fireEvent.keyDown(handle, { key: "ArrowUp" });
  // The ratio prop stays at 0.8, so both keys start there: 0.85 is cut to 0.824, and 0.75 passes
  // unchanged.
  expect(onRatioChange.mock.calls.flat()).toEqual([expect.closeTo(0.824), expect.closeTo(0.75)]);
});

test("the aside host replaces a registration in place and follows the last one", () => {
  const { result } = renderHook(usePageAsideHost);
  const show = (id: string, label: string, sheetTitle: string | null) =>
    act(() => result.current.host.show({ id, label, sheetTitle, close: vi.fn() }));
  show("a", "A", "Sheet");
  show("b", "B", null);
  // Showing "a" again updates its entry without moving it behind "b", so "b" still supplies the
  // label. Its null sheet title does not fall back to the sheet of "a".
  show("a", "A2", "Sheet");
  expect(result.current).toMatchObject({ label: "B", sheet: null });
  act(() => result.current.host.hide("b"));
  expect(result.current).toMatchObject({ label: "A2", sheet: { title: "Sheet" } });
});
