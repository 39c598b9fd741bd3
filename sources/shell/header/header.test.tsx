/*
 * Checks how a page's title, breadcrumb and tabs are divided between the header and the second
 * row, by comparing the text of each. `Chrome` publishes a presentation as a page would, and the
 * two rows pick it up from the shared host. The remaining tests cover presses on tabs and the
 * arithmetic that scrolls the strip.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import {
  type SharedShellPresentation,
  usePublishSharedShellPresentation,
  useRegisterPageHeaderTitle,
  useRegisterSidebarSections,
} from "@zanvo/zoda/ui/pageLayout/shellHost/sharedShellHost";
import type { ComponentProps, ReactElement } from "react";
import { Text } from "react-native";
import { expect, test, vi } from "vitest";
import { SharedShellContextualHeader } from "./sharedShellContextualHeader";
import { SharedShellTabStrip, SharedShellTabsRow } from "./sharedShellTabStrip";
import { hiddenTabSides, offsetAfterStep, offsetRevealing } from "./tabStripScroll";

const tabs = [
  { id: "runs", label: "Runs" },
  { id: "logs", label: "Logs", disabled: true },
];
const base: SharedShellPresentation = { title: "Flow", tabs, activeTab: "runs" };
const breadcrumb = <Text>Trail</Text>;

/**
 * The rows get no props, so whatever they show has passed through the three hooks above them.
 */
function Chrome({
  presentation,
  hostsSections = false,
  pageTitle,
}: {
  readonly presentation: SharedShellPresentation;
  readonly hostsSections?: boolean;
  readonly pageTitle?: string;
}): ReactElement {
  usePublishSharedShellPresentation(presentation);
  useRegisterSidebarSections(hostsSections);
  useRegisterPageHeaderTitle(pageTitle);
  return (
    <>
      <SharedShellContextualHeader />
      <SharedShellTabsRow />
    </>
  );
}

// A tab's label appears twice: once to reserve its width.
const TABS = "RunsRunsLogsLogs";

// The strings after the props are the expected texts of the rows, from top to bottom. A row that
// is not rendered has no string, so the last case has none.
test.each<[string, ComponentProps<typeof Chrome>, string?, string?]>([
  ["tabs follow the title", { presentation: base }, `Flow${TABS}`],
  [
    "a breadcrumb moves the tabs to the second row",
    { presentation: { ...base, breadcrumb } },
    "FlowTrail",
    TABS,
  ],
  [
    "a sidebar with sections replaces the tabs by the page label",
    { presentation: { ...base, breadcrumb }, hostsSections: true },
    "FlowTrailRuns",
  ],
  [
    "a label that the page shows is not repeated",
    { presentation: base, hostsSections: true, pageTitle: " RUNS " },
    "Flow",
  ],
  [
    "a hidden page header leaves nothing",
    { presentation: { ...base, breadcrumb, hidePageHeader: true } },
  ],
])("%s", (_name, props, ...rows) => {
  render(<Chrome {...props} />);
  // The empty array makes `flatMap` skip a missing row, whereas a row rendered without text would
  // still count as "".
  const texts = ["contextual-header", "tabs-row"].flatMap(
    (row) => screen.queryByTestId(`shared-shell-${row}`)?.textContent ?? [],
  );
  expect(texts).toEqual(rows);
});

test("only an enabled tab reports a press", () => {
  const onTabChange = vi.fn();
  render(<SharedShellTabStrip presentation={{ ...base, onTabChange }} />);
  for (const tab of screen.getAllByRole("tab")) fireEvent.click(tab);
  expect(onTabChange.mock.calls).toEqual([["runs"]]);
});

test("the strip scrolls within its content and only as far as needed", () => {
  // 100 of 300 is visible, so offsets run from 0 to 200.
  const at = (offset: number) => ({ visibleWidth: 100, contentWidth: 300, offset });
  // Being 2 away from either end still counts as having reached it.
  expect([2, 100, 198].map((offset) => Object.values(hiddenTabSides(at(offset))))).toEqual([
    [false, true],
    [true, true],
    [true, false],
  ]);
  // A step is 65 here. From 180 it would lead to 245 and stops at 200; from 10 backwards it stops
  // at 0.
  expect([
    offsetAfterStep(at(0), 1),
    offsetAfterStep(at(180), 1),
    offsetAfterStep(at(10), -1),
  ]).toEqual([65, 200, 0]);
  // The tab spans 120 to 170. From 0 the strip moves to 170 - 100 + 6 = 76, from 200 back to 120 -
  // 6 = 114, which leaves a margin of 6. At 100 and 115 the tab is fully visible, so null means no
  // scrolling.
  expect(
    [0, 100, 115, 200].map((offset) => offsetRevealing(at(offset), { x: 120, width: 50 })),
  ).toEqual([76, null, null, 114]);
});
