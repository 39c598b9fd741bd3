/*
 * Renders the navigation row components into a DOM and checks the colours, ARIA attributes, fills
 * and offsets that come out, then checks the guide-line geometry directly. The tests share one
 * mutable pixel ratio, which the mocked window module reads on each call. It stays at 1 until the
 * last table writes to it, so the 15px guide expected earlier depends on that table running last.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { Text } from "react-native";
import { expect, test, vi } from "vitest";
import { NavChildRows } from "./navChildRows";
import {
  inlineActionsTargetStyle,
  NavigationDisclosure,
  NavigationRowMetadata,
  NavigationTarget,
} from "./navigationRows";
import { treeGuideBox, treeGuideLeftUnderMark } from "./treeGuide";

/**
 * The mock factory is hoisted above the imports, so this must be hoisted too. An object lets later
 * writes reach the mock.
 */
const ratio = vi.hoisted(() => ({ of: 1 }));
vi.mock("@zanvo/zoda/platform/windowSize", async (original) => ({
  ...(await original<object>()),
  pixelRatio: () => ratio.of,
}));

const content = (color: string) => <Text testID="content">{color}</Text>;

// Columns are props, content colour, background and one attribute as "name=value". A value of
// "null" means the attribute is absent, because String(null) is compared. A disabled, selected
// target keeps the highlighted fill but takes the faint content colour.
test.each([
  [{}, "#8C8C8F", "rgba(0, 0, 0, 0)", "aria-pressed=null"],
  [{ current: true }, "#EDEDEF", "rgb(38, 38, 40)", "aria-current=page"],
  [{ current: false, selected: true }, "#EDEDEF", "rgb(38, 38, 40)", "aria-pressed=true"],
  [{ expanded: true }, "#8C8C8F", "rgba(0, 0, 0, 0)", "aria-expanded=true"],
  [{ expanded: true, highlightExpanded: true }, "#EDEDEF", "rgb(38, 38, 40)", "aria-expanded=true"],
  [{ disabled: true, selected: true }, "#646467", "rgb(38, 38, 40)", "aria-disabled=true"],
  [{ current: true, groupSurface: true }, "#EDEDEF", "rgba(0, 0, 0, 0)", "aria-current=page"],
])("a target with %j", (props, color, fill, aria) => {
  render(
    <NavigationTarget label="Projects" {...props}>
      {content}
    </NavigationTarget>,
  );
  const target = screen.getByRole("button", { name: "Projects" });
  const [state = "", value] = aria.split("=");
  expect(screen.getByTestId("content").textContent).toBe(color);
  expect(target.style.backgroundColor).toBe(fill);
  expect(String(target.getAttribute(state))).toBe(value);
});

test("with a fill box, the box gets the background instead of the target", () => {
  render(<NavigationTarget selected fillBox={{ left: 8, selected: "#010203" }} testID="target" />);
  expect(screen.getByTestId("target").style.backgroundColor).toBe("rgba(0, 0, 0, 0)");
  expect(screen.getByTestId("target-fill").style.backgroundColor).toBe("rgb(1, 2, 3)");
});

test("on a device without hover, actions are always revealed", () => {
  const actions = vi.fn(() => null);
  render(
    <NavigationDisclosure
      label="Machines"
      open
      onToggle={() => {}}
      actions={actions}
      inlineActions={actions}
    />,
  );
  // Both props share one mock, so a single render gives two calls, each with revealed set to true.
  expect(actions.mock.calls).toEqual([[true], [true]]);
  expect(inlineActionsTargetStyle([{ flex: 1, height: 30 }])).toEqual({
    height: 30,
    flexGrow: 0,
    flexShrink: 0,
    flexBasis: "auto",
  });
});

test("a value with a label is announced by that label", () => {
  render(<NavigationRowMetadata label="3 sessions">{3}</NavigationRowMetadata>);
  expect(screen.getByRole("img", { name: "3 sessions" }).textContent).toBe("3");
});

test("child rows are a list in which the current one is marked", () => {
  const press = vi.fn();
  const rows = [
    { id: "a", label: "First", current: true, onPress: press },
    { id: "b", label: "Second", onPress: press },
  ];
  const { rerender } = render(<NavChildRows rows={rows} leadingInset={16} guide testID="rows" />);
  expect(screen.getByTestId("rows").getAttribute("role")).toBe("list");
  // Half of the 16px mark gives floor(15 / 2) = 7, which leaves 8 for the row's own padding.
  expect(screen.getByTestId("rows-guide").style.left).toBe("15px");
  fireEvent.click(screen.getByRole("button", { name: "Second" }));
  expect(press).toHaveBeenCalledTimes(1);
  expect(screen.getByRole("button", { current: true }).textContent).toBe("First");
  rerender(<NavChildRows rows={[]} leadingInset={0} testID="rows" />);
  expect(screen.queryByTestId("rows-guide")).toBeNull();
});

// At 2.75, 19 * 2.75 = 52.25 rounds to 52 physical pixels, so the line moves slightly left to 52 /
// 2.75.
test.each([
  [1, 19, 19, 1],
  [3, 19, 19, 1 / 3],
  [2.75, 19, 52 / 2.75, 1 / 2.75],
])("a guide at a pixel ratio of %d", (pixels, x, left, width) => {
  ratio.of = pixels;
  expect(treeGuideBox(x)).toEqual({ left, width });
  expect(treeGuideLeftUnderMark(12, 16)).toBe(19);
});
