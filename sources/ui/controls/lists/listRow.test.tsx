/*
 * Renders list rows to a DOM and compares their styles, roles and text with what their props call
 * for. Layout, selection and pressing are tested on ControlListRow, while statuses and machine
 * marks go through ListRow and MenuItem. Expected fills come from DARK_THEME, and the tests render
 * no theme provider, so they rely on that theme being in effect without one.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { rgb } from "@zanvo/zoda/testing/testPage";
import { Text } from "react-native";
import { expect, test, vi } from "vitest";
import { DARK_THEME as palette } from "../../theme/zodaTheme";
import { PageContentScope } from "../styles/controlScopes";
import { ListRow, type ListRowProps, MenuItem } from "./indicatedRows";
import { ControlListRow } from "./listRow";
import { RowIndicatorContext, type RowIndicatorMarks } from "./rowIndicators";

/**
 * A transparent background computes to this rgba value. The empty weight means that the title sets
 * no fontWeight of its own.
 */
const UNSELECTED = { fill: "rgba(0, 0, 0, 0)", weight: "", isCurrent: false };
const SELECTED = { ...UNSELECTED, fill: rgb(palette.surface2) };

// `current` overrides `selected` even when it is false, and an ancestor is neither selected nor
// marked as current, whatever `current` says. A surface brings its own selected colour: #123456 is
// 18, 52, 86 in decimal.
test.each([
  [{ selected: true }, SELECTED],
  [{ selected: true, current: false }, UNSELECTED],
  [{ current: true }, { ...SELECTED, weight: "500", isCurrent: true }],
  [
    { current: true, ancestor: true },
    { ...UNSELECTED, weight: "600" },
  ],
  [{ selected: true, disabled: true }, SELECTED],
  [
    { selected: true, surface: { radius: 9, selected: "#123456" } },
    { ...SELECTED, fill: "rgb(18, 52, 86)" },
  ],
] satisfies [ListRowProps, typeof SELECTED][])("a row with %j", (props, expected) => {
  render(<ControlListRow title="Row" {...props} onPress={() => {}} />);
  const row = screen.getByRole("button", { name: "Row" });
  // The weight is read from the inline style because a computed style would report a default where
  // none was set.
  expect({
    fill: getComputedStyle(row).backgroundColor,
    weight: screen.getByText("Row").style.fontWeight,
    isCurrent: row.hasAttribute("aria-current"),
  }).toEqual(expected);
});

test("a row is pressable only if it has a handler and is not disabled", () => {
  const press = vi.fn();
  const { rerender } = render(<ControlListRow title="Row" onPress={press} />);
  fireEvent.click(screen.getByRole("button"));
  // The handler is called without the event.
  expect(press.mock.calls).toEqual([[]]);
  // A disabled row keeps its button role, so the query still finds it, but the count stays at 1.
  rerender(<ControlListRow title="Row" onPress={press} disabled />);
  fireEvent.click(screen.getByRole("button"));
  expect(press).toHaveBeenCalledTimes(1);
  // A long-press handler alone does not make a row pressable: without `onPress` it is a plain
  // View.
  rerender(<ControlListRow title="Row" onLongPress={press} />);
  expect(screen.queryByRole("button")).toBeNull();
});

test("zero is rendered, but an empty string and a plain object are not", () => {
  // The cast gets a plain object past the types. React throws when asked to render one, so the row
  // has to filter it out first.
  const record = { id: "no element" } as unknown as string;
  const { rerender } = render(
    <ControlListRow
      title="Row"
      leading={record}
      trailing={0}
      subtitle={0}
      subtitleLayout="centred"
      testID="row"
    />,
  );
  // The first 0 is the subtitle, which is drawn with the title, and the second is the trailing
  // detail.
  expect(screen.getByTestId("row").textContent).toBe("Row00");
  rerender(<ControlListRow title="Row" trailing="" subtitle="" testID="row" />);
  // Just the box with the title is left; empty slots must not leave wrappers behind, since each
  // would add a gap.
  expect(screen.getByTestId("row").childElementCount).toBe(1);
});

test("a subtitle keeps marks and actions on the title's line unless it is stacked or centred", () => {
  // Unmounts after measuring, so that the next call finds a single element for each test id.
  const layout = (subtitleLayout?: ListRowProps["subtitleLayout"]) => {
    const { unmount } = render(
      <PageContentScope>
        <ControlListRow
          title="Row"
          subtitle="More"
          subtitleLayout={subtitleLayout}
          icon="folder"
          action={<Text>act</Text>}
          testID="row"
        />
      </PageContentScope>,
    );
    const { alignItems, paddingTop } = getComputedStyle(screen.getByTestId("row"));
    // Exists only in the title-line layout; in the others the action is placed without this
    // wrapper, hence the null results below.
    const line = screen.queryByTestId("list-row-action-line");
    const result = [alignItems, paddingTop, line && getComputedStyle(line).paddingTop];
    unmount();
    return result;
  };
  // The action sits outside the row's box, so its line repeats the row's 9px of padding. If the
  // two differed, the action would no longer be level with the title.
  expect(layout()).toEqual(["flex-start", "9px", "9px"]);
  expect(layout("stacked")).toEqual(["flex-start", "8px", null]);
  expect(layout("centred")).toEqual(["center", "0px", null]);
});

test("pressing an action does not press its row", () => {
  const press = vi.fn();
  const act = vi.fn();
  render(
    <ControlListRow
      title="Row"
      selected
      onPress={press}
      action={<ListRow title="Delete" onPress={act} />}
      actionOverlay={6}
    />,
  );
  // The action is rendered beside the row's pressable, not inside it, so its click does not bubble
  // through the row, even though `actionOverlay` lays it on top.
  fireEvent.click(screen.getByRole("button", { name: "Delete" }));
  expect([press.mock.calls.length, act.mock.calls.length]).toEqual([0, 1]);
  // Only the wrapper around the row and its action shows the selection.
  const row = screen.getByRole("button", { name: "Row" });
  expect(getComputedStyle(row).backgroundColor).toBe("rgba(0, 0, 0, 0)");
  expect(getComputedStyle(row.parentElement as Element).backgroundColor).toBe(SELECTED.fill);
});

test("a status replaces the leading mark", () => {
  render(
    <ListRow title="Build" status="failed" statusLabel="Failed" leading={<Text>mark</Text>} />,
  );
  expect(screen.getByRole("img", { name: "Failed" })).toBeTruthy();
  expect(screen.queryByText("mark")).toBeNull();
});

/**
 * Marks made of plain text, so that their order can be read from textContent. Trailing receives
 * the row's own trailing content as children and has to render it, or it would be lost.
 */
const MACHINE_MARKS: RowIndicatorMarks = {
  Leading: () => <Text>[laptop]</Text>,
  Trailing: ({ children }) => (
    <>
      <Text>[offline]</Text>
      {children}
    </>
  ),
};

test("rows and menu items render their indicator's marks around their own content", () => {
  const machine = { machine: { kind: "laptop", offline: true, status: "Offline" } } as const;
  render(
    <RowIndicatorContext value={MACHINE_MARKS}>
      <ListRow title="Desk" leading={machine} trailing="3h" testID="row" />
      <MenuItem label="Desk" leading={machine} iconContent={<Text>own</Text>} testID="item" />
    </RowIndicatorContext>,
  );
  expect(screen.getByTestId("row").textContent).toBe("[laptop]Desk[offline]3h");
  // "own" is missing because the machine's mark takes the place of `iconContent`.
  expect(screen.getByTestId("item").textContent).toBe("[laptop]Desk[offline]");
});
