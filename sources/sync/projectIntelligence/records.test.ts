/*
 * Checks how current records are read and which of their parts are accepted. The reading tests
 * queue server responses with `scriptResponses` and then call the real fetch functions, so the
 * order of the queued responses has to match the order of the requests. The remaining tests call
 * the validators directly with tables of values: interactions, times, scopes and sources. Bad
 * pages make a whole read fail, whereas a bad interaction only becomes null and leaves its record
 * usable.
 */
import { scriptResponses } from "@zanvo/zoda/host/testing/scriptedResponses";
import { describe, expect, test } from "vitest";
import {
  fetchProjectIntelligenceCurrentRecord,
  fetchProjectIntelligenceCurrentRecords,
} from "./currentRecords";
import { readProjectIntelligenceRecordInteraction } from "./projectIntelligenceInteraction";
import { isProjectIntelligenceSource } from "./projectIntelligenceSources";
import { normalizeCurrentRecordInteraction } from "./record";
import { isSameScope } from "./scope";
import { filled, interaction, MESSAGE_SOURCE, record, SCOPE } from "./testing/fixtures";
import { instantOf } from "./valueSchemas";

/**
 * The default kind suits most tests; passing a signal takes the read out of the shared first-page
 * request.
 */
const read = (kind = "feature", signal?: AbortSignal) =>
  fetchProjectIntelligenceCurrentRecords("p:1", kind, signal);

/**
 * Record ids join page and index, and each cursor is the id of the last record on its page:
 * `fullPages(2, 3)` gives "0-0" to "0-2" with cursor "0-2", then "1-0" to "1-2" with cursor "1-2".
 * As even the last page has a cursor, the reader asks for one more.
 */
function fullPages(pageCount: number, size: number) {
  return Array.from({ length: pageCount }, (_, page) => ({
    records: Array.from({ length: size }, (_, index) => record(`${page}-${index}`)),
    nextCursor: `${page}-${size - 1}`,
  }));
}

describe("the inventory", () => {
  // 25 pages of 200 make exactly 5000, and the empty 26th page ends the read. One record on that
  // page makes 5001, which is an error and not a shortened list.
  test("holds at most 5000 records", async () => {
    scriptResponses(...fullPages(25, 200), { records: [] });
    expect(await read()).toHaveLength(5000);
    scriptResponses(...fullPages(25, 200), { records: [record("one more")] });
    await expect(read()).rejects.toThrow("exceeds the bounded record inventory");
  });

  // The 26 endless pages hold one record each, so the page bound is reached long before the record
  // bound. A cursor must equal the id of the last record on its page, which "z" after record "a"
  // does not.
  test.each<[string, unknown[], string]>([
    ["endless pages", fullPages(26, 1), "exceeded the page bound"],
    ["an oversized page", fullPages(1, 201), "response was not valid"],
    ["a cursor that skips", [{ records: [record("a")], nextCursor: "z" }], "cursor was invalid"],
    ["a cursor on an empty page", [{ records: [], nextCursor: "a" }], "cursor was invalid"],
    [
      "a repeated record",
      [{ records: [record("a")], nextCursor: "a" }, { records: [record("a")] }],
      "malformed or outside",
    ],
    [
      "another account's record",
      [{ records: [record("a", { scope: { ...SCOPE, accountId: "other" } })] }],
      "malformed or outside",
    ],
    [
      "another project's record",
      [{ records: [record("a", { projectId: "other" })] }],
      "malformed or outside",
    ],
    ["an old revision", [{ records: [record("a", { isCurrent: false })] }], "malformed or outside"],
  ])("refuses %s", async (_name, pages, message) => {
    scriptResponses(...pages);
    await expect(read()).rejects.toThrow(message);
  });

  test("first pages share one request, except for a read that can be aborted", async () => {
    // The abortable read does not wait for the batch, whose request is put off by `delay(0)`. Its
    // `rule` page is therefore requested first and takes the first response.
    const { requests } = scriptResponses(
      { records: [] },
      { kinds: { feature: { records: [record("a")] } } },
    );
    const [first, missing, second] = await Promise.all([
      read(),
      read("constructor").catch((error) => error.message),
      read(),
      read("rule", new AbortController().signal),
    ]);
    // Both `feature` reads add the same kind to a set, so it is listed once.
    expect(requests.map(({ path }) => path)).toEqual([
      "/v1/projects/p:1/intelligence/records?kind=rule&limit=200",
      "/v1/projects/p:1/intelligence/records-by-kind?kinds=feature%2Cconstructor&limit=200",
    ]);
    // Every plain object inherits a `constructor`. Only an own member counts as a page, so this
    // kind is missing from the response and its read alone fails.
    expect(missing).toBe("The project intelligence response was not valid.");
    expect(first).toEqual(second);
    // Equal but not identical: each caller has its own clone, and changing one cannot affect the
    // other.
    expect(first[0]?.payload).not.toBe(second[0]?.payload);
  });
});

test("a single record may be missing or superseded, but not another one", async () => {
  // One response for each `readOne` call below, in the same order.
  scriptResponses(
    new Response(null, { status: 404 }),
    record("a", { isCurrent: false }),
    record("b"),
    record("a", { accountId: "other" }),
  );
  const readOne = () => fetchProjectIntelligenceCurrentRecord("p:1", "feature", "a");
  expect(await readOne()).toBeNull();
  expect(await readOne()).toMatchObject({ recordId: "a", interaction: null });
  await expect(readOne()).rejects.toThrow("response was not valid");
  await expect(readOne()).rejects.toThrow("response was not valid");
});

// 12:00+02:00 and 10:00Z are the same instant, so the third row is refused for the way its time is
// written. "r2" fails because the record that carries the interaction has "r1".
test.each([
  [{}, true],
  [{ occurredAtUtc: "2025-05-01T12:00:00.000+02:00" }, true],
  [{ occurredAtUtc: "2025-05-01T10:00:00.0000Z" }, false],
  [{ constructor: 1 }, false],
  [{ origin: "maintenance_route" }, false],
  [{ principalId: "someone else" }, false],
  [{ revisionRecordId: "r2" }, false],
])("an interaction with %j is trusted: %s", (changes, trusted) => {
  const sent = interaction(changes);
  const normalized = normalizeCurrentRecordInteraction(
    record("a", { revisionRecordId: "r1", interaction: sent }),
  );
  expect(normalized.interaction).toEqual(trusted ? sent : null);
});

// Putting the scope back makes the interaction readable again, which shows that its absence alone
// causes the null.
test("a record without a scope has no trusted interaction", () => {
  const { scope, ...carrier } = record("a", { revisionRecordId: "r1", interaction: interaction() });
  expect(readProjectIntelligenceRecordInteraction({ ...carrier, scope })).not.toBeNull();
  expect(readProjectIntelligenceRecordInteraction(carrier)).toBeNull();
});

// Digits beyond milliseconds are cut off, and a time without a zone is read as UTC. 2023 has no 29
// February, so that text gives NaN, which `toBe` treats as equal to NaN.
test.each([
  ["2024-02-29T10:00:00.1234567Z", Date.UTC(2024, 1, 29, 10, 0, 0, 123)],
  ["2024-02-29T10:00", Date.UTC(2024, 1, 29, 10)],
  ["2023-02-29T10:00:00Z", Number.NaN],
  ["5", Number.NaN],
])("the time %s", (text, instant) => {
  expect(instantOf(text)).toBe(instant);
});

test("scopes compare without regard to product order or null members", () => {
  expect(
    isSameScope(
      { ...SCOPE, productIds: ["a", "b"] },
      { ...SCOPE, productIds: ["b", "a"], branch: null },
    ),
  ).toBe(true);
  // An empty branch is a value of its own and does not equal an absent one.
  expect(isSameScope(SCOPE, { ...SCOPE, branch: "" })).toBe(false);
});

const workflowSource = {
  kind: "workflow",
  sessionId: "",
  messageId: "",
  findingId: "f",
  findingRevision: 1,
  workflow: filled("definitionId instanceId runId versionId workspaceId", "x"),
};
const reference = { sourceId: "x", revision: 1 };

// The empty session id in `workflowSource` is accepted, but leaving it undefined is not. A null
// `import` counts as absent, while an `import` beside an `authored` reference is refused.
test.each([
  [MESSAGE_SOURCE, true],
  [{ ...MESSAGE_SOURCE, kind: null }, false],
  [workflowSource, true],
  [{ ...workflowSource, sessionId: undefined }, false],
  [{ kind: "user", sessionId: " ", import: null }, true],
  [{ kind: "user", messageId: "m1" }, false],
  [{ kind: "imported", import: reference }, true],
  [{ kind: "authored", authored: reference, import: reference }, false],
])("%j is a source: %s", (source, valid) => {
  expect(isProjectIntelligenceSource(source)).toBe(valid);
});
