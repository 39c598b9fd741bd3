/*
 * Exercises the shell's shared registries through their public setters and hooks, then the hosted
 * header, the sidebar frame and the alignment helpers that work alongside them. The registries
 * live at module level, so a value published under a plain string owner outlasts its test unless
 * it is withdrawn, while the publishing hooks withdraw on unmount. Changes made outside a render
 * are wrapped in act, so that the reading hooks have rendered again before their results are
 * compared.
 */
import { act, render, renderHook, screen } from "@testing-library/react";
import { layOut } from "@zanvo/zoda/testing/testPage";
import type { ReactElement } from "react";
import { Text, View } from "react-native";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { measureViewsAs } from "../testing/layoutWidth";
import {
  clearSharedShellGlobalActions,
  clearSharedShellPresentation,
  SharedShellHostProvider,
  setSharedShellGlobalActions,
  setSharedShellPresentation,
  setSidebarPageSlot,
  setSurfaceHeaderSlot,
  subscribeSharedShellPresentation,
  usePageHeaderShowsTitle,
  usePortaledHeaderActive,
  usePublishSharedShellGlobalActions,
  usePublishSharedShellTopRowItems,
  usePublishSharedShellTopRowLeft,
  useRegisterSidebarCollapsed,
  useRegisterSidebarSections,
  useSharedShellGlobalActions,
  useSharedShellPresentation,
  useSharedShellTopRowItems,
  useSharedShellTopRowLeft,
  useSidebarActiveSectionLabel,
  useSidebarCollapsed,
  useSidebarPageSlot,
  useSidebarSectionsHosted,
} from "./sharedShellHost";
import { SharedSidebarFrame } from "./sharedSidebarFrame";
import { SharedSurfaceHeader, SharedSurfaceSubtitle } from "./sharedSurfaceHeader";
import { shellTopOffsets } from "./shellAlignment";
import { FixedAlignment, useMeasuredSegments } from "./shellAlignmentScope";
import { useShellStripWidth } from "./shellStripWidth";

/**
 * Kept as shared constants because the registry compares by identity: publishing the same object
 * twice must count as no change, which a fresh literal with an equal title would not.
 */
const [first, second] = [{ title: "First" }, { title: "Second" }];

// These owners are plain strings with no component behind them, so no unmount withdraws them.
// Withdrawing an owner that has no entry does nothing, so tests that never used them are
// unaffected.
afterEach(() => {
  for (const owner of ["a", "b"]) {
    act(() => {
      clearSharedShellPresentation(owner);
      clearSharedShellGlobalActions(owner);
    });
  }
});

test("priority wins, then the latest publication, and only a new winner notifies", () => {
  const { result } = renderHook(useSharedShellPresentation);
  const listener = vi.fn();
  onTestFinished(subscribeSharedShellPresentation(listener));
  // Returns the title that wins after the publication, which need not be the one just passed in.
  const publish = (...args: Parameters<typeof setSharedShellPresentation>) => {
    act(() => setSharedShellPresentation(...args));
    return result.current?.title;
  };
  // At equal priority b replaces a because it came later. Publishing a's same object again returns
  // early and does not move it to the end, so b still wins. The blank owner is ignored in spite of
  // its priority of 9.
  expect([
    publish("a", first),
    publish("b", second),
    publish("a", first),
    publish(" ", first, 9),
  ]).toEqual(["First", "Second", "Second", "Second"]);
  // Raising a to priority 1 makes it win. A new object from b at priority 0 then changes nothing
  // visible, until null withdraws a and leaves "Third".
  expect([publish("a", first, 1), publish("b", { title: "Third" }), publish("a", null)]).toEqual([
    "First",
    "First",
    "Third",
  ]);
  // The winner went from nothing to First, Second, First and Third; the other three calls left it
  // as it was.
  expect(listener).toHaveBeenCalledTimes(4);
});

test("undefined global actions hide those of lower priority, while null withdraws", () => {
  const { result } = renderHook(useSharedShellGlobalActions);
  act(() => {
    setSharedShellGlobalActions("a", "tools");
    setSharedShellGlobalActions("b", undefined, 5);
  });
  // The entry of b wins with priority 5, and the store turns its undefined value into null rather
  // than falling back to "tools".
  expect(result.current).toBeNull();
  act(() => setSharedShellGlobalActions("b", null));
  expect(result.current).toBe("tools");
});

/**
 * Feeds one label to a ranked registry and a keyed one, so that a single test covers the order of
 * both. With a null label the item is withdrawn, but the section stays registered under an empty
 * label.
 */
function usePublisher(label: string | null): void {
  usePublishSharedShellTopRowItems(label);
  useRegisterSidebarSections(true, label);
}

test("top-row items and the section label follow the latest publisher that is still mounted", () => {
  const { result } = renderHook(() => [
    useSharedShellTopRowItems(),
    useSidebarActiveSectionLabel(),
    useSidebarSectionsHosted(),
  ]);
  const mount = (label: string) =>
    renderHook<void, string | null>(usePublisher, { initialProps: label });
  const [a, b] = [mount("A"), mount("B")];
  // A changed label moves its owner to the end of both registries, so A2 beats B although B
  // mounted later.
  a.rerender("A2");
  expect(result.current).toEqual(["A2", "A2", true]);
  // The top row drops A's entry, and the label lookup skips A's empty string, so both fall back to
  // B.
  a.rerender(null);
  expect(result.current).toEqual(["B", "B", true]);
  b.unmount();
  // A is still mounted with its empty label, so sections count as hosted although there is no
  // label to show.
  expect(result.current).toEqual([null, null, true]);
});

function useCollapsedPage(name: string): void {
  useRegisterSidebarCollapsed(true);
  usePublishSharedShellGlobalActions(`${name} tools`);
  usePublishSharedShellTopRowLeft(`${name} cell`);
}

test("what a page registered goes when it unmounts, and another page's stays", () => {
  const { result } = renderHook(() => [
    useSidebarCollapsed(),
    useSharedShellGlobalActions(),
    useSharedShellTopRowLeft(),
  ]);
  const a = renderHook(useCollapsedPage, { initialProps: "A" });
  // B published last and so won while it was mounted; its unmount removes only what its own id
  // registered.
  renderHook(useCollapsedPage, { initialProps: "B" }).unmount();
  expect(result.current).toEqual([true, "A tools", "A cell"]);
  a.unmount();
  expect(result.current).toEqual([false, null, null]);
});

test("a sidebar page slot holds an element under its own key until it is emptied", () => {
  const { result } = renderHook(() => [useSidebarPageSlot("runs"), useSidebarPageSlot("files")]);
  act(() => setSidebarPageSlot("runs", "Filters"));
  expect(result.current).toEqual(["Filters", null]);
  // Leaving out the element deletes the key, and the hook reads a missing key as null.
  act(() => setSidebarPageSlot("runs"));
  expect(result.current).toEqual([null, null]);
});

/**
 * Offers the slot and reports the header's state in its label. The lookup for "runs" matches the
 * title "Runs" because both are trimmed and lowercased first.
 */
function PageSlot(): ReactElement {
  const label = `${usePortaledHeaderActive() ? "portaled" : "in place"}${usePageHeaderShowsTitle("runs") ? ", titled" : ""}`;
  return <View ref={setSurfaceHeaderSlot} testID="slot" aria-label={label} />;
}

// The widths stand on either side of the limit: 620 moves the header into the slot, while 619
// leaves it in place, where it registers its title.
test.each([
  [620, "portaled"],
  [619, "in place, titled"],
])("a hosted header %i wide is %s", (width, state) => {
  measureViewsAs(width);
  render(
    <SharedShellHostProvider>
      <PageSlot />
      <SharedSurfaceHeader title="Runs">
        <SharedSurfaceSubtitle purpose testID="purpose" />
      </SharedSurfaceHeader>
    </SharedShellHostProvider>,
  );
  expect(screen.getByTestId("slot").getAttribute("aria-label")).toBe(state);
  expect(screen.queryByTestId("purpose")).toBeNull();
});

/**
 * Prints both context values as one text, so that a single query can wait for them.
 */
function Strip(): ReactElement {
  return <Text>{`${useMeasuredSegments().fixed}/${useShellStripWidth()}`}</Text>;
}

test("the sidebar shares the rounded heights of its bottom blocks, which notifications replace", async () => {
  layOut((element) => (element.dataset.testid === "shared-sidebar-v2-fixed" ? 92.5 : 0));
  onTestFinished(() => {
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  });
  const { rerender } = render(<SharedSidebarFrame contextVisible strip={<Strip />} v2={{}} />);
  // The height of 92.5 is shared as 93, and 48 is the strip width published when a strip is given.
  // The query retries, which allows for a measurement that arrives after the first render.
  await screen.findByText("93/48");
  rerender(<SharedSidebarFrame contextVisible v2={{}} notificationsView={<View />} />);
  expect(screen.queryByTestId("shared-sidebar-v2-fixed")).toBeNull();
});

test("a fixed alignment fills in the segments that it was not given", () => {
  const { result } = renderHook(useMeasuredSegments, {
    wrapper: (props) => <FixedAlignment {...props} segments={{ fixed: 90 }} />,
  });
  expect(result.current).toEqual({ notices: 0, legacy: 0, fixed: 90 });
});

// With the same header of 51, the three section rows move the list down by 117, from 91 to 208.
test.each([
  [3, 208],
  [0, 91],
])("below %i section rows the list starts at %i", (sectionRowCount, top) => {
  expect(shellTopOffsets({ headerHeight: 51, sectionRowCount }).list).toBe(top);
});
