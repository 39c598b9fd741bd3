/*
 * Renders the palette, the wizard and the review dialog into a DOM and works them through labels,
 * roles and test ids, as their users would. Callbacks write to a list or a mock, so that both the
 * order and the number of calls can be checked.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { View } from "react-native";
import { expect, onTestFinished, test, vi } from "vitest";
import { CommandPalette } from "./commandPalette";
import { ReviewDialog } from "./reviewDialog";
import { WizardDialog } from "./wizardDialog";

test("the palette's keys move through all groups, and a new query starts at the top", () => {
  // Closing and running write to the same list, so the expected order also proves that closing
  // comes first.
  const calls: string[] = [];
  const item = (id: string) => ({ id, label: id, onPress: () => calls.push(id) });
  const groups = [
    { label: "Go", items: [item("a")] },
    { label: "Empty", items: [] },
    { label: "Run", items: [item("b"), item("c")] },
  ];
  const palette = (query: string) => (
    <CommandPalette
      visible
      query={query}
      groups={groups}
      onQueryChange={vi.fn()}
      onClose={() => calls.push("close")}
    />
  );
  const keys = (...names: string[]): void => {
    for (const key of names)
      fireEvent.keyDown(screen.getByLabelText("Search or run a command"), { key });
  };
  const { rerender } = render(palette(""));
  expect(screen.queryByText("Empty")).toBeNull();
  // Down goes from a past the empty group to b. The two ups then go from b to a and wrap around to
  // c. The palette stays open throughout, because `visible` does not change.
  keys("ArrowDown", "Enter", "ArrowUp", "ArrowUp", "Enter");
  // The groups stay the same, so only the changed query can bring the highlight from c back to a.
  rerender(palette("x"));
  keys("Enter");
  expect(calls).toEqual(["close", "b", "close", "c", "close", "a"]);
});

test("Enter without results leaves the focus in the palette's field", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  render(
    <CommandPalette visible query="x" groups={[]} onQueryChange={vi.fn()} onClose={vi.fn()} />,
  );
  const field = screen.getByLabelText("Search or run a command");
  fireEvent.keyDown(field, { key: "Enter" });
  // Lets anything that the key press has put off happen before the focus is checked.
  vi.runOnlyPendingTimers();
  expect(document.activeElement).toBe(field);
});

// Steps out of range read as the nearest valid one. The second step has an empty name, so its
// label ends after the count.
test.each([
  [-1, false, "Step 1 of 2 · Name", 0],
  [5, false, "Step 2 of 2", 1],
  [1, true, "Step 2 of 2", 0],
])("a wizard at step %i, busy %s, reads %s and goes back %i times", (step, busy, name, backs) => {
  const onBack = vi.fn();
  render(
    <WizardDialog
      visible
      title="Pair"
      steps={["Name", ""]}
      step={step}
      busy={busy}
      onBack={onBack}
    />,
  );
  expect(screen.getByRole("progressbar", { name })).toBeDefined();
  // The first case has no Back button and clicks nothing. In the busy case the button is there but
  // disabled, so the click must not count.
  for (const back of screen.queryAllByRole("button", { name: "Back" })) fireEvent.click(back);
  expect(onBack).toHaveBeenCalledTimes(backs);
});

test("a review dialog folds its details away", () => {
  render(<ReviewDialog visible title="Install" details={<View testID="manifest" />} />);
  // Folded details are not in the tree at all, rather than just hidden.
  expect(screen.queryByTestId("manifest")).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: "Details" }));
  expect(screen.getByTestId("manifest")).toBeDefined();
});
