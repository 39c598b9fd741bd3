/*
 * Exercises the readers that turn unchecked manifest and catalog data into contract entries,
 * action entries, marketplace categories and agent tool lists. Many cases put malformed input
 * beside a good entry, so a reader passes only if it drops the bad part without throwing and keeps
 * the rest. The data is built inside each test, partly with the `provided` fixture, so no test
 * depends on another having run.
 */
import { expect, test } from "vitest";
import { provided } from "../testing/extensionFixtures";
import { humanizeProvidesId, toActionProvidesEntry } from "./actionEntries";
import { buildAgentProvidesEntriesList, extractAgentProvidesSummary } from "./agentEntries";
import { contractEntries, parseContractReference, readImplementations } from "./providesEntries";
import { catalogItemHasThemeProvidesEntries, inferMarketplaceCategory } from "./themeEntries";

test("contract references are read strictly", () => {
  expect(parseContractReference("a2ui-surface@2147483647")).toEqual({
    contractId: "a2ui-surface",
    contractVersion: 2147483647,
  });
  // 2147483648 is one above the highest version allowed. The trailing newline checks that the
  // pattern matches to the very end, and the array would turn into a valid text if `exec` were
  // allowed to coerce it.
  const refused = [
    "tool@0",
    "tool@01",
    "Tool@1",
    "tool@",
    "tool",
    "tool@2147483648",
    "tool@1\n",
    ["tool@1"],
  ];
  // A parsed reference is an object and so truthy, which means that a text accepted by mistake
  // shows up by itself in the failure message.
  expect(refused.filter(parseContractReference)).toEqual([]);
});

test("malformed entries are skipped, and pointers still count them", () => {
  const good = { ...provided("tool", "t"), targetApplications: ["", 1, "app"], fields: [] };
  // Four bad entries come first, so the good one must keep index 4 even though it is the only one
  // returned.
  const provides = [null, [], { ...good, runtime: "" }, { ...good, id: 1 }, good];
  expect(readImplementations({ provides })).toMatchObject([
    { pointer: "/provides/4", targetApplications: ["app"], fields: {} },
  ]);
  // An object with a length and numbered keys is not an array, so it counts as an empty list.
  expect(readImplementations({ provides: { length: 1, 0: good } })).toEqual([]);
});

test("fields cannot replace an entry's id or its prototype", () => {
  // `JSON.parse` makes "__proto__" an ordinary own key, whereas an object literal would set the
  // prototype. If merging assigned that key, `slot` would be inherited by the entry.
  const fields = JSON.parse('{"id":"other","component":"c","__proto__":{"slot":"anywhere"}}');
  // The cycle makes any recursive copy of the fields fail.
  fields.self = fields;
  const [entry] = contractEntries(
    [{ ...provided("action", "a", fields), type: "action@2" }],
    "action",
  );
  expect([entry?.id, entry?.component, entry?.slot]).toEqual(["a", "c", undefined]);
  expect(entry).not.toHaveProperty("targetApplications");
});

test.each([
  ["run_tests--now", "Run Tests Now"],
  ["com.vendor.openInBrowser", "Open In Browser"],
  ["vendor.-_", "Extension action"],
  ["x".repeat(200), `X${"x".repeat(95)}`],
])("the id %s is titled %s", (id, title) => {
  expect(humanizeProvidesId(id)).toBe(title);
});

test("an action takes its defaults from its id, placements and enablement", () => {
  // The number is passed over, so the slot is the first placement that is a text.
  const entry = { id: "a.run", placements: [1, "here"], enablement: { when: "x" } };
  expect(toActionProvidesEntry(entry)).toEqual({
    ...entry,
    slot: "here",
    title: "Run",
    command: "a.run",
    when: "x",
  });
});

test("a category marks a manifest as a theme, but not a catalog item", () => {
  expect(inferMarketplaceCategory({ category: "theme" })).toBe("themes");
  expect(inferMarketplaceCategory({ category: "ui" })).toBe("extensions");
  expect(catalogItemHasThemeProvidesEntries({ category: "theme" })).toBe(false);
  expect(catalogItemHasThemeProvidesEntries({ provides: [provided("theme", "t")] })).toBe(true);
});

test("tools are active only in a started extension that was granted tool.invoke", () => {
  // The tool with a blank id is left out: each of the four listed extensions adds one tool and one
  // skill to the totals.
  const provides = [
    provided("tool", "t", { name: " run tests " }),
    provided("skill", "s"),
    provided("tool", " "),
  ];
  const serversOnly = { id: "mcp", name: "mcp", provides: [provided("mcp-server", "m")] };
  const ids = ["stopped", "ungranted", "acme.tools"];
  const { extensions, totals } = buildAgentProvidesEntriesList({
    catalog: [serversOnly, ...[...ids, "uninstalled"].map((id) => ({ id, name: id, provides }))],
    installedIds: new Set(ids),
    startedIds: new Set(["ungranted", "acme.tools", "uninstalled"]),
    grantedByExtensionId: new Map(["stopped", "acme.tools"].map((id) => [id, ["tool.invoke"]])),
  });
  // The result is in alphabetical order, not catalog order, and the extension with only servers is
  // absent. Skills need no grant, so "ungranted" has active skills but no active tools.
  // "uninstalled" is in the started set, yet counts as not started.
  expect(extensions).toMatchObject([
    {
      id: "acme.tools",
      tools: [{ id: "t", namespacedName: "ext__acme_tools__run_tests", active: true }],
    },
    { id: "stopped", toolsActive: false, skillsActive: false },
    { id: "ungranted", toolsActive: false, skillsActive: true },
    { id: "uninstalled", started: false, skillsActive: false },
  ]);
  expect(totals).toEqual({ tools: 4, skills: 4, activeTools: 1, activeSkills: 2 });
  expect(extractAgentProvidesSummary(serversOnly)).toMatchObject({
    mcpServerCount: 1,
    hasAgentTools: false,
  });
});
