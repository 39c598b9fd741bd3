/*
 * Checks the layouts at widths on both sides of their breakpoints, where an off-by-one in a
 * comparison would show. The measured width is set before each render, and the parts are then
 * found by the test ids that the layouts derive from their own.
 */
import { render, screen } from "@testing-library/react";
import { View } from "react-native";
import { expect, test, vi } from "vitest";
import { measureViewsAs } from "../testing/layoutWidth";
import { DetailsColumn } from "./detailsColumn";
import { InboxLayout, InboxRow } from "./inboxLayout";
import { KnowledgeLayout } from "./knowledgeLayout";

/**
 * Throws when either element is absent, so a part that was never rendered fails the test instead
 * of counting as "outside".
 */
const contains = (outer: string, inner: string) =>
  screen.getByTestId(outer).contains(screen.getByTestId(inner));

test.each([
  [899, false, ["list"]],
  [899, true, ["reading", "back"]],
  [900, true, ["list", "reading"]],
])("an inbox %i wide with an open item %s shows %j", (width, open, parts) => {
  measureViewsAs(width);
  render(<InboxLayout open={open} onBack={vi.fn()} testID="inbox" />);
  expect(
    ["list", "reading", "back"].filter((part) => screen.queryByTestId(`inbox-${part}`)),
  ).toEqual(parts);
});

// No tree is passed, yet its box is expected, because the layout renders it even when empty. The
// side needs an element to appear at all.
test.each([
  [1060, []],
  [1059, ["side"]],
  [699, ["tree", "side"]],
])("a knowledge layout %i wide moves %j into the article's column", (width, parts) => {
  measureViewsAs(width);
  render(<KnowledgeLayout side={<View />} testID="page" />);
  expect(["tree", "side"].filter((part) => contains("page-article", `page-${part}`))).toEqual(
    parts,
  );
});

test.each([
  [1040, true],
  [1039, false],
])("details %i wide keep the attention in the side column: %s", (width, inSide) => {
  measureViewsAs(width);
  render(<DetailsColumn attention={<View />} testID="details" />);
  expect(contains("details-side", "details-attention")).toBe(inSide);
});

test("an inbox row's label skips what is empty", () => {
  render(<InboxRow unread title="Review" time="2m" snippet="" />);
  expect(screen.getByRole("button", { name: "Review, 2m, Unread" })).toBeDefined();
});
