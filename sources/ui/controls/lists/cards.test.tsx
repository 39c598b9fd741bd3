/*
 * Checks when a card becomes a button, how its parts depend on one another and how a "needs you"
 * card treats its action. The cards are rendered to the DOM and looked up by role and name where
 * they can be pressed. Test IDs are used for cards that have no role.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { Text } from "react-native";
import { expect, test, vi } from "vitest";
import { ControlCard, NeedsYouCard } from "./cards";

const body = "Body";

test("a card is a button only if it has a press handler", () => {
  const press = vi.fn();
  const { rerender } = render(<ControlCard title="Laptop" onPress={press} selected />);
  const card = screen.getByRole("button", { name: "Laptop" });
  fireEvent.click(card);
  expect(press).toHaveBeenCalledTimes(1);
  // The card passes `aria-selected`, and the button it renders carries `aria-pressed`.
  expect(card.getAttribute("aria-pressed")).toBe("true");
  rerender(<ControlCard title="Laptop" onPress={press} disabled accessibilityLabel="Computer" />);
  fireEvent.click(screen.getByRole("button", { name: "Computer" }));
  // The count is still 1, so the click on the disabled card did not reach the handler.
  expect(press).toHaveBeenCalledTimes(1);
  rerender(<ControlCard title="Laptop" selected testID="card" />);
  expect(screen.queryByRole("button")).toBeNull();
  // A card that cannot be pressed still shows that it is selected.
  expect(screen.getByTestId("card").style.backgroundColor).toBe("rgb(38, 38, 40)");
});

test("without a title a card has no header at all", () => {
  render(
    <ControlCard icon="folder" subtitle="Subtitle" badge={<Text>{body}</Text>} testID="card">
      <Text>{body}</Text>
    </ControlCard>,
  );
  // The text is equal to the children alone, so neither the subtitle nor the badge was rendered,
  // although both were given.
  expect(screen.getByTestId("card").textContent).toBe(body);
});

test("a padding of 0 applies to all sides", () => {
  render(<ControlCard padding={0} testID="card" />);
  const { paddingTop, paddingLeft } = getComputedStyle(screen.getByTestId("card"));
  expect([paddingTop, paddingLeft]).toEqual(["0px", "0px"]);
});

test('a "needs you" card is labelled, and its action is disabled while it runs', () => {
  const press = vi.fn();
  render(
    <NeedsYouCard title="Approve" action={{ label: "Review", onPress: press, loading: true }} />,
  );
  expect(
    screen.getByTestId("needs-you").contains(screen.getByRole("img", { name: "Needs you" })),
  ).toBe(true);
  // A loading button keeps its name and role, so it can still be found here.
  fireEvent.click(screen.getByRole("button", { name: "Review" }));
  expect(press).not.toHaveBeenCalled();
});
