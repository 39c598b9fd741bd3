/*
 * Checks how the key-value list shares its label width, names its rows and draws dividers, and how
 * tiles and text blocks choose their look. Widths are supplied by calling the views' layout
 * handlers directly. The list and its labels are measured separately, so a test has to report
 * both.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { KeyValueList, StatTile, TextBlock } from "./keyValueList";

/** Fakes a layout event with this width, because jsdom computes no layout. */
function layOut(element: Element | null | undefined, width: number): void {
  // The view's `onLayout` handler is found on its DOM element under this name. If the element is
  // missing, this line throws and the test fails.
  const { __reactLayoutHandler: report } = element as unknown as {
    __reactLayoutHandler: (event: object) => void;
  };
  // `act` applies the state updates that follow from the event, including those of the layout
  // effects, before the test reads the styles.
  act(() => report({ nativeEvent: { layout: { width } } }));
}

test("labels share the widest width, and leave half of a narrowed list to the values", () => {
  const rows = [{ label: "A" }, { label: "B" }, { label: "C" }];
  render(<KeyValueList rows={rows} testID="list" />);
  // The parent of the text is the measured view, and that view's parent is the column that
  // receives the shared width.
  const label = (name: string) => screen.getByText(name).parentElement;
  const columns = () => rows.map((row) => label(row.label)?.parentElement?.style.minWidth);

  // The list comes first: while its width is 0, so is the cap on the labels.
  layOut(screen.getByTestId("list"), 600);
  layOut(label("A"), 61.2);
  // 61.2 is rounded up to 62, which is below the cap of 600 / 2 = 300.
  expect(columns()).toEqual(Array(3).fill("62px"));
  layOut(label("B"), 288);
  layOut(label("C"), 40);
  // The narrower third label does not reduce the width of 288.
  expect(columns()).toEqual(Array(3).fill("288px"));

  layOut(screen.getByTestId("list"), 200);
  // The cap is now 200 / 2 = 100. The 288 is still remembered and returns once the list is wide
  // again.
  expect(columns()).toEqual(Array(3).fill("100px"));
  layOut(screen.getByTestId("list"), 600);
  expect(columns()).toEqual(Array(3).fill("288px"));
});

// A value joins the name if it is a string, so the number 0 is left out. An explicit label
// replaces both.
test.each([
  [{ value: "laptop" }, "Machine: laptop"],
  [{ value: 0 }, "Machine"],
  [{ value: "laptop", accessibilityLabel: "Open" }, "Open"],
])("a pressable row with %j is named %s", (row, name) => {
  const press = vi.fn();
  render(<KeyValueList rows={[{ label: "Machine", onPress: press, ...row }]} />);
  fireEvent.click(screen.getByRole("button", { name }));
  // Expects no arguments, so the press event must not be passed on.
  expect(press).toHaveBeenCalledWith();
});

test("dividers appear only in the page density", () => {
  const rows = ["a", "b"].map((testID) => ({ label: "Same", testID }));
  const { rerender } = render(<KeyValueList rows={rows} />);
  const lines = () =>
    rows.map((row) => getComputedStyle(screen.getByTestId(row.testID)).borderBottomWidth);
  // The last row has no line below it, even in the page density.
  expect(lines()).toEqual(["1px", "0px"]);
  rerender(<KeyValueList rows={rows} density="panel" />);
  expect(lines()).toEqual(["0px", "0px"]);
});

test("a tile's figure has the colour of its tone", () => {
  render(<StatTile label="Failed" value={0} tone="danger" testID="tile" />);
  const figure = screen.getByTestId("tile-value");
  // A value of 0 has to appear as a figure and not be treated as missing.
  expect([figure.textContent, figure.style.color]).toEqual(["0", "rgb(229, 101, 91)"]);
});

test("a text of an unknown variant looks like body text", () => {
  render(<TextBlock variant={"quote" as "body"} testID="text" />);
  expect(getComputedStyle(screen.getByTestId("text")).fontSize).toBe("13px");
});

test("a section heading has the heading role unless given another", () => {
  const text = "Keys";
  const { rerender } = render(<TextBlock variant="sectionHeading">{text}</TextBlock>);
  expect(screen.getByRole("heading", { name: text })).toBeTruthy();
  rerender(
    <TextBlock variant="sectionHeading" accessibilityRole="link">
      {text}
    </TextBlock>,
  );
  expect(screen.getByRole("link", { name: text })).toBeTruthy();
});
