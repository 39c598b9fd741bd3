/*
 * Checks the behaviour of the headings in two ways. The component tests render a heading, press it
 * as a user would and look at the callbacks or the resulting content. The scroll tests call the
 * page scroll rules directly, with values on both sides of each limit.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { Text, View } from "react-native";
import { expect, test, vi } from "vitest";
import { SectionHeading } from "../../controls/text/sectionHeading";
import { Breadcrumb } from "./breadcrumb";
import { CollapsibleSection } from "./collapsibleSection";
import { isUnderHeader, leadsPage, nextPageScroll } from "./pageScroll";

test("the current crumb is never a link", () => {
  const onPress = vi.fn();
  render(
    <Breadcrumb
      crumbs={[{ label: "Flow", onPress }, { label: "Runs" }, { label: "Runs", onPress }]}
    />,
  );
  fireEvent.click(screen.getByLabelText("Current: Runs"));
  // This query throws unless there is exactly one link, so it also proves that the middle crumb,
  // which has no `onPress`, is not one.
  fireEvent.click(screen.getByRole("link"));
  expect(onPress).toHaveBeenCalledOnce();
});

test("a controlled section changes only through its owner", () => {
  const onToggle = vi.fn();
  const section = (open?: boolean) => (
    <CollapsibleSection title="More" open={open} onToggle={onToggle}>
      <View testID="body" />
    </CollapsibleSection>
  );
  const pressShowsBody = (): boolean => {
    fireEvent.click(screen.getByRole("button"));
    return screen.queryByTestId("body") !== null;
  };
  const { rerender } = render(section(true));
  expect(pressShowsBody()).toBe(true);
  rerender(section());
  // Without `open` the section uses its own state, which started as true and was left alone by the
  // controlled press. It therefore closes first and then opens.
  expect([pressShowsBody(), pressShowsBody()]).toEqual([false, true]);
  // The first false comes from the controlled press, the other two values from the uncontrolled
  // ones.
  expect(onToggle.mock.calls.flat()).toEqual([false, false, true]);
});

test("a section heading shows a count of zero and prefers its action to its link", () => {
  render(
    <SectionHeading
      title="Runs"
      count={0}
      link={{ label: "All", onPress: vi.fn() }}
      action={<Text>New</Text>}
      testID="heading"
    />,
  );
  expect(screen.getByTestId("heading").textContent).toBe("Runs 0New");
});

test("a header collapses only on a long page and expands only at the top", () => {
  const collapses = (collapsed: boolean, top: number, spare: number) =>
    nextPageScroll({ scrolled: collapsed, collapsed }, top, spare).collapsed;
  // Collapsing needs a top above 24 and a spare above 96, so 24 and 96 themselves fail. Once
  // collapsed, spare no longer counts: a top of 1 stays collapsed and 0 expands.
  expect([
    collapses(false, 25, 97),
    collapses(false, 24, 97),
    collapses(false, 25, 96),
    collapses(true, 1, 0),
    collapses(true, 0, 500),
  ]).toEqual([true, false, false, true, false]);
});

test.each([
  [50, 32, 200, true],
  [51, 32, 200, false],
  [50, 31, 200, false],
  [50, 32, 199, false],
])("a region at %i, %i that is %i high lies under the header: %s", (x, y, height, isUnder) => {
  // The header is 100 wide and ends at 40. Starting at 50 overlaps exactly half of it, and a top
  // of 32 is just within the tolerance of 8.
  expect(isUnderHeader(new DOMRect(0, 0, 100, 40), new DOMRect(x, y, 100, height))).toBe(isUnder);
});

test.each([
  ["column", 0, true],
  ["column", 10, false],
  ["row", 0, false],
] as const)(
  "in a %s, after a sibling %i high, a head leads the page: %s",
  (flexDirection, height, leads) => {
    const { container } = render(
      <div style={{ display: "flex", flexDirection }}>
        <View testID="before" />
        <View>
          <View testID="head" />
        </View>
      </div>,
    );
    // The height is set by hand, so the result does not depend on the test environment doing
    // layout.
    screen.getByTestId("before").getBoundingClientRect = () => new DOMRect(0, 0, 0, height);
    expect(leadsPage(screen.getByTestId("head"), container)).toBe(leads);
  },
);
