/*
 * Checks the grid's column arithmetic, the accessible summary of the run bars and the size handed
 * to an identity mark's child. jsdom computes no layout, so the grid cases fake the measured
 * width. They then read the width set on the cells.
 */
import { render, screen } from "@testing-library/react";
import { View } from "react-native";
import { afterEach, expect, test, vi } from "vitest";
import { CardGrid, IdentityMark, RunBars } from "./cardGrid";

afterEach(() => vi.restoreAllMocks());

// Two columns need 300 + 16 + 300 = 616, so 615 still gives one. At 631 the halves of 615 are
// rounded down to 307.
test.each([
  [360, "360px"],
  [615, "615px"],
  [616, "300px"],
  [631, "307px"],
  [1000, "322px"],
  [1248, "300px"],
])("cards in a grid %d wide are %s wide", (width, card) => {
  vi.spyOn(HTMLElement.prototype, "getBoundingClientRect").mockReturnValue(
    new DOMRect(0, 0, width, 100),
  );
  render(
    <CardGrid testID="grid">
      {null}
      <View />
    </CardGrid>,
  );
  const cells = [...screen.getByTestId("grid").children] as HTMLElement[];
  // There is one width for two children, because `null` gets no cell.
  expect(cells.map((cell) => cell.style.width)).toEqual([card]);
});

// `queued` has no word in the summary, so it takes up a slot without being counted.
test.each([
  [["done", "done", "needs-you", "failed"], 14, "Last 4 runs: 2 done, 1 failed, 1 need you"],
  [["failed", "done", "queued"], 2, "Last 2 runs: 1 done"],
  [["done"], 0, "No runs"],
  [["done"], -1, "No runs"],
  [[], 14, "No runs"],
])("runs %j in %d slots", (runs, slots, label) => {
  render(<RunBars runs={runs} slots={slots} />);
  expect(screen.getByRole("img", { name: label })).toBeTruthy();
});

test("an identity mark passes its size to its child", () => {
  const mark = vi.fn(() => null);
  render(<IdentityMark size="large">{mark}</IdentityMark>);
  expect(mark).toHaveBeenCalledWith(44);
});
