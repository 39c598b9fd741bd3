import { expect, test } from "vitest";
import { type DropdownOption, dropdownSections, firstMatch } from "./dropdownOptions";

const options: DropdownOption[] = [
  { id: "plain", label: "Plain" },
  { id: "a1", label: "Alpha 1", section: "Alpha", tabs: ["work"], disabled: true },
  { id: "a0", label: "Alpha 0", section: "Alpha", tabs: ["work"], more: true },
  { id: "b", label: "Beta", section: "constructor", description: "Quick", tabs: ["home"] },
  { id: "c0", label: "Old", section: "Gamma", more: true },
];

const list = (query = "", tab: string | null = null, ...expanded: string[]) =>
  dropdownSections(options, { query, tab, expanded: new Set(expanded) });

/** As "section: options +further versions". */
const drawn = (...filter: Parameters<typeof list>) =>
  list(...filter).map(
    ({ name, options: listed, moreCount }) =>
      `${name}: ${listed.map((option) => option.id).join(" ")} +${moreCount}`,
  );

test("options stand by section, further versions behind a count", () => {
  expect(drawn()).toEqual([": plain +0", "Alpha: a1 +1", "constructor: b +0", "Gamma:  +1"]);
  expect(drawn("  ", null, "Alpha")[1]).toBe("Alpha: a1 a0 +1");
});

test("a tab lists its own options and those of every tab, and counts all further versions", () => {
  expect(drawn("", "home")).toEqual([
    ": plain +0",
    "constructor: b +0",
    "Alpha:  +1",
    "Gamma:  +1",
  ]);
});

test("a search looks at labels, descriptions and sections, through everything", () => {
  expect(drawn(" ALPHA ")).toEqual(["Alpha: a1 a0 +0"]);
  expect(drawn("quick")).toEqual(["constructor: b +0"]);
  expect(drawn("old")).toEqual(["Gamma: c0 +0"]);
  expect(drawn("none")).toEqual([]);
});

test("the first match is the first that can be chosen", () => {
  expect(firstMatch(options, list("alpha"))?.id).toBe("a0");
  expect(firstMatch(options, list("alpha 1"))).toBeUndefined();
});
