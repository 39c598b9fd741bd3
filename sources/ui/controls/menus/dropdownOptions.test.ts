/*
 * Checks grouping, tabs, search and the choice made by Enter on one small set of options, with
 * each section condensed into a line of text.
 */
import { expect, test } from "vitest";
import { type DropdownOption, dropdownSections, firstMatch } from "./dropdownOptions";

/**
 * "constructor" is also a property that plain objects inherit, so it would trip grouping by object
 * keys. "plain" and "c0" name no tabs and belong to all.
 */
const options: DropdownOption[] = [
  { id: "plain", label: "Plain" },
  { id: "a1", label: "Alpha 1", section: "Alpha", tabs: ["work"], disabled: true },
  { id: "a0", label: "Alpha 0", section: "Alpha", tabs: ["work"], more: true },
  { id: "b", label: "Beta", section: "constructor", description: "Quick", tabs: ["home"] },
  { id: "c0", label: "Old", section: "Gamma", more: true },
];

const list = (query = "", tab: string | null = null, ...expanded: string[]) =>
  dropdownSections(options, { query, tab, expanded: new Set(expanded) });

/** Formats each section as "section: options +moreCount". */
const summary = (...filter: Parameters<typeof list>) =>
  list(...filter).map(
    ({ name, options: listed, moreCount }) =>
      `${name}: ${listed.map((option) => option.id).join(" ")} +${moreCount}`,
  );

test("options are grouped by section, with more versions behind a count", () => {
  // Gamma's only option is hidden, which leaves two spaces before its count.
  expect(summary()).toEqual([": plain +0", "Alpha: a1 +1", "constructor: b +0", "Gamma:  +1"]);
  expect(summary("  ", null, "Alpha")[1]).toBe("Alpha: a1 a0 +1");
});

test("a tab lists its own options and those of every tab, and counts all further versions", () => {
  // Sections with a listed option come first; Alpha and Gamma are added only when further versions
  // are counted.
  expect(summary("", "home")).toEqual([
    ": plain +0",
    "constructor: b +0",
    "Alpha:  +1",
    "Gamma:  +1",
  ]);
});

test("a search matches labels, descriptions and sections across all options", () => {
  expect(summary(" ALPHA ")).toEqual(["Alpha: a1 a0 +0"]);
  expect(summary("quick")).toEqual(["constructor: b +0"]);
  expect(summary("old")).toEqual(["Gamma: c0 +0"]);
  expect(summary("none")).toEqual([]);
});

test("the first match is the first that can be chosen", () => {
  // "a1" comes first but is disabled.
  expect(firstMatch(options, list("alpha"))?.id).toBe("a0");
  expect(firstMatch(options, list("alpha 1"))).toBeUndefined();
});
