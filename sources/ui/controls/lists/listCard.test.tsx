/*
 * Renders the card, the toolbar and some of the buttons that go with them to a DOM, and checks
 * what can be found and pressed there. Queries go by role and accessible name, so the labels that
 * the components build are tested along with their behaviour. Where a test needs a second state,
 * it rerenders the same tree with new props instead of mounting a fresh one.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { Pressable, Text } from "react-native";
import { expect, test, vi } from "vitest";
import { IconWell, PriorityActions, TextLink } from "../buttons/priorityActions";
import { ListCard, ListToolbar } from "./listCard";

const words = "Body";
const body = <Text>{words}</Text>;

test("the title and the chevron both expand a card", () => {
  const press = vi.fn();
  const card = (expanded: boolean) => (
    <ListCard title="Build" onPress={press} expanded={expanded} testID="card">
      {body}
    </ListCard>
  );
  const { rerender } = render(card(false));
  // FoldingBody hands the body to Collapse even while closed, so this expects Collapse to leave
  // out content that has not been open yet.
  expect(screen.queryByText(words)).toBeNull();
  // A string name must match in full, so "Build" finds the title's button and not the chevron's
  // "Expand Build".
  fireEvent.click(screen.getByRole("button", { name: "Build", expanded: false }));
  fireEvent.click(screen.getByRole("button", { name: "Expand Build" }));
  expect(press).toHaveBeenCalledTimes(2);
  rerender(card(true));
  expect(screen.getByText(words)).toBeTruthy();
  expect(screen.getByTestId("card-disclosure").getAttribute("aria-label")).toBe("Collapse Build");
});

// The column needs trailing content, or a handler together with a defined `expanded`. A handler
// alone makes just the title pressable, and `expanded` alone gives the chevron nothing to call.
test.each([
  [{}, false],
  [{ onPress: () => {} }, false],
  [{ expanded: true }, false],
  [{ onPress: () => {}, expanded: false }, true],
  [{ trailing: 0 }, true],
])("a card with %j has a side column: %s", (props, hasSide) => {
  const trailing = "trailing" in props ? <Text>{props.trailing}</Text> : undefined;
  render(<ListCard title="Build" {...props} trailing={trailing} testID="card" />);
  expect(screen.queryByTestId("card-metadata") !== null).toBe(hasSide);
});

test("a disabled card keeps its buttons and ignores presses", () => {
  const press = vi.fn();
  render(<ListCard title="Build" onPress={press} expanded={false} disabled />);
  // getAllByRole throws if it finds nothing, so the loop also proves that a disabled card still
  // renders buttons.
  for (const button of screen.getAllByRole("button")) fireEvent.click(button);
  expect(press).not.toHaveBeenCalled();
});

test("a toolbar adds a spacer only if it has trailing content", () => {
  const { rerender } = render(<ListToolbar action={body} testID="bar" />);
  expect(screen.getByTestId("bar").childElementCount).toBe(1);
  rerender(<ListToolbar action={body} trailing={body} testID="bar" />);
  // The action, the spacer and the trailing content; the fragment around the last two adds no
  // element.
  expect(screen.getByTestId("bar").childElementCount).toBe(3);
});

test("an entry moves within its list, and the row around it is not pressed", () => {
  const moved = vi.fn();
  const entry = (index: number, disabled = false) => (
    <Pressable onPress={() => moved("row")}>
      <PriorityActions
        label="Build"
        index={index}
        count={3}
        onMoveUp={() => moved("up")}
        onMoveDown={() => moved("down")}
        disabled={disabled}
      />
    </Pressable>
  );
  const { rerender } = render(entry(1));
  const press = (direction: string) =>
    fireEvent.click(screen.getByRole("button", { name: `Move Build ${direction}` }));
  press("up");
  press("down");
  // Comparing the whole call list also proves that "row" was never recorded by the Pressable
  // around the buttons.
  expect(moved.mock.calls).toEqual([["up"], ["down"]]);
  // The index counts from 0 and the label from 1, so index 1 reads as 2 of 3.
  expect(screen.getByRole("img", { name: "Build priority 2 of 3" }).textContent).toBe("#2");

  const isOff = (direction: string) =>
    screen.getByRole("button", { name: `Move Build ${direction}` }).hasAttribute("disabled");
  // Index 0 has nothing above it and index 2 is the last of 3, so one direction is off at either
  // end.
  rerender(entry(0));
  expect([isOff("up"), isOff("down")]).toEqual([true, false]);
  rerender(entry(2));
  expect([isOff("up"), isOff("down")]).toEqual([false, true]);
  rerender(entry(1, true));
  expect([isOff("up"), isOff("down")]).toEqual([true, true]);
});

test("a text link is pressed by mouse and keyboard", () => {
  const press = vi.fn();
  render(<TextLink onPress={press}>{words}</TextLink>);
  const link = screen.getByRole("link", { name: words });
  fireEvent.click(link);
  // fireEvent sends just the keydown and no click follows from it, so the second call must come
  // from the link's own key handling.
  fireEvent.keyDown(link, { key: "Enter" });
  expect(press).toHaveBeenCalledTimes(2);
});

// The two sizes sit on either side of the step between the radii.
test.each([
  [31, "6px"],
  [32, "10px"],
])("a well of %d has corners of %s", (size, radius) => {
  render(<IconWell icon="settings" size={size} testID="well" />);
  expect(screen.getByTestId("well").style.borderTopLeftRadius).toBe(radius);
});
