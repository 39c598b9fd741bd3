/*
 * Pins down the rules by which tool calls are labelled, summarised, matched to a renderer and
 * offered for permission. The functions are called directly with plain values, and the renderers
 * here return strings, so no page is needed. Most tests are tables that pair an input with its
 * expected result, and none depends on another having run.
 */
import { toolCall } from "@zanvo/zoda/agentChat/testing/testChat";
import { expect, test } from "vitest";
import { createAgentFilePreview } from "./disclosures/filePreview";
import { readNativeChoices } from "./permission/nativeChoices";
import { isAgentPermissionToolAllowed } from "./permission/toolIdentifier";
import { getAgentMixedToolsLabel } from "./toolGroupLabels";
import { renderAgentTool } from "./toolRenderers";
import { aggregateAgentToolStatus, getAgentZodaCommandIconIntent } from "./toolStatus";
import { formatAgentToolInputSummary, formatAgentToolMinimalResultPreview } from "./toolSummaries";
import {
  isAgentCancelError,
  parseAgentToolUseError,
  parseAllAgentToolUseErrors,
} from "./toolUseErrors";

// An empty list is neutral, error outranks running, and running outranks completed. Pending and
// stopped together count as completed.
test("statuses aggregate to the most pressing one", () => {
  const lists = [[], ["completed", "running"], ["running", "error"], ["pending", "stopped"]];
  expect(lists.map(aggregateAgentToolStatus)).toEqual(["neutral", "running", "error", "completed"]);
});

// The first row makes three runs and keeps their order; the second makes four and is reduced to
// totals. The third has a tool without a phrase of its own.
test.each([
  [["Read", "Read", "Bash", "Read"], "Read 2 files, Ran 1 command, Read 1 file"],
  [["Read", "Bash", "Read", "Bash"], "Read 2 files, Ran 2 commands"],
  [["znv_ls", "znv_web_fetch", "znv_web_fetch"], "Listed 1 directory, 2 web fetch calls"],
])("the label of %j", (names, label) => {
  expect(getAgentMixedToolsLabel({ items: names.map((name) => toolCall(name, { name })) })).toBe(
    label,
  );
});

// "znv_ls" is asked for twice because a successful test with a global expression leaves
// `lastIndex` at 4, from where the next test would fail. "constructor" exists on every plain
// object by inheritance and must not be taken for a registry entry.
test("the registry wins over matchers, and a global expression matches every time", () => {
  const options = {
    registry: { znv_read: () => "registry" },
    matchers: [{ match: /^znv_/g, render: () => "matcher" }],
    fallback: () => "fallback",
  };
  const views = ["znv_read", "znv_ls", "znv_ls", "constructor"].map((name) =>
    renderAgentTool(toolCall("id", { name }), options),
  );
  expect(views).toEqual(["registry", "matcher", "matcher", "fallback"]);
});

// A command wins over a pattern and is trimmed, a blank pattern is skipped, and an array is not
// accepted as input.
test.each([
  [{ command: " ls -la ", pattern: "x" }, "ls -la"],
  [{ pattern: "foo", glob: "*.txt", path: "src" }, "foo  (*.txt)  in src"],
  [{ pattern: " ", path: " docs " }, "docs"],
  [["ls"], null],
])("the summary of %j", (input, summary) => {
  expect(formatAgentToolInputSummary(input)).toBe(summary);
});

// Blank lines are not counted, so "a", an empty line and "b" make 2 lines. The cut comes at 140
// characters in general and at 80 for a "znv_ls" entry. `JSON.stringify` throws on a bigint, so
// `42n` needs handling of its own.
test.each([
  ["other", "a\r\n\r\nb", "2 lines · a"],
  ["other", "x".repeat(200), `${"x".repeat(140)}…`],
  ["znv_ls", `${"x".repeat(81)}\nb`, `2 entries · ${"x".repeat(80)}…`],
  ["other", { a: 1 }, '{"a":1}'],
  ["other", 42n, "42"],
  ["other", " \n", null],
])("result preview %#", (name, result, preview) => {
  expect(formatAgentToolMinimalResultPreview(name, result)).toBe(preview);
});

// "rg" with nothing to search for is not a search, and a value that is not a string falls back to
// the terminal icon.
test("search commands are recognised in any case", () => {
  expect(["RG needle", "rg ", 5].map(getAgentZodaCommandIconIntent)).toEqual([
    "search",
    "terminal",
    "terminal",
  ]);
});

// The single parser returns the first tagged text, trimmed. Four tagged texts yield three results,
// as the two blank ones leave just one empty string.
test("tool-use error markup and cancellations", () => {
  const tagged = ["\na\n", "", " ", "b"]
    .map((text) => `<tool_use_error>${text}</tool_use_error>`)
    .join("x");
  expect(parseAgentToolUseError(tagged)).toEqual({ isToolUseError: true, errorMessage: "a" });
  expect(parseAllAgentToolUseErrors(tagged)).toEqual(["a", "", "b"]);
  // Many opening tags without a closing one: a scan that ran to the end from each of them would
  // take quadratic time.
  const unclosed = "<tool_use_error>".repeat(100_000);
  expect(
    [tagged, "so: USER CANCELLED", "it was called off", unclosed, 5].map(isAgentCancelError),
  ).toEqual([true, true, false, false, false]);
});

// The cut text has 23 characters: eleven times "x" with a line feed, then a twelfth "x". That
// shows 12 of 17 lines and hides 5. The final line feed is what makes the seventeenth line.
test("a preview cuts texts of more than 16 lines, counting a final line feed", () => {
  const sixteen = Array(16).fill("x").join("\n");
  expect(createAgentFilePreview(sixteen, false)).toMatchObject({ text: sixteen, isLong: false });
  expect(createAgentFilePreview(`${sixteen}\n`, false)).toEqual({
    text: sixteen.slice(0, 23),
    totalLines: 17,
    isLong: true,
    hiddenLineCount: 5,
  });
});

// Without a list nothing is allowed. Commands are compared whole, so an entry for "ls -a" does not
// cover "ls".
test("an allow-list holds a tool by its name or by its exact command", () => {
  const tool = { toolName: "Bash", toolInput: { command: "ls" } };
  const lists = [undefined, ["Bash"], ["Bash(ls)"], ["Bash(ls -a)"]];
  expect(lists.map((list) => isAgentPermissionToolAllowed(tool, list))).toEqual([
    false,
    true,
    true,
    false,
  ]);
});

// A supplied label is put after "Allow: " or "Deny: ", taken from the action's kind, so an accept
// button labelled "Deny" reads "Allow: Deny". The invisible character is spelled out as its code
// point, and outer spaces are trimmed.
test("native choices keep their order, and a supplied label cannot hide what its button does", () => {
  const choices = readNativeChoices({
    nativeApprovalActions: ["cancel", "accept:all", "accept", "decline"],
    nativeApprovalLabels: { "accept:all": " Always ", accept: "Deny", decline: "Allow\u200B" },
  });
  expect(choices).toEqual([
    { decision: "cancel", kind: "cancel", label: "Cancel turn" },
    { decision: "accept:all", kind: "accept", label: "Allow: Always" },
    { decision: "accept", kind: "accept", label: "Allow: Deny" },
    { decision: "decline", kind: "decline", label: "Deny: Allow<U+200B>" },
  ]);
});

/**
 * All distinct and each given a label below, which leaves the length of the list as the thing
 * under test.
 */
const many = Array.from({ length: 33 }, (_, index) => `accept:${index}`);

// One bad entry refuses the whole list: "accept" is valid by itself, but next to "cancel:all" it
// is dropped too.
test.each<[string, unknown[], unknown]>([
  ["33 actions", many, Object.fromEntries(many.map((action) => [action, action]))],
  ["an unknown kind", ["accept", "cancel:all"], { "cancel:all": "All" }],
  ["an empty suffix", ["accept", "decline:"], { "decline:": "No" }],
  ["a longer word", ["acceptable"], { acceptable: "Yes" }],
  ["a repeated action", ["accept", "accept"], undefined],
  ["a suffix without a label", ["decline", "accept:all"], undefined],
  ["a label for no action", ["accept"], { decline: "No" }],
  ["a label with a line break", ["accept"], { accept: "a\nb" }],
  ["labels that read alike", ["accept", "decline"], { decline: "allow  ONCE" }],
  ["null labels", ["accept"], null],
])("%s refuses all native choices", (_, nativeApprovalActions, nativeApprovalLabels) => {
  expect(readNativeChoices({ nativeApprovalActions, nativeApprovalLabels })).toEqual([]);
});
