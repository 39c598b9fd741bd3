/*
 * Drives a whole transcript through the rows that a session would store, then checks what a person
 * can read and what reaches the host. Most tests open a transcript with just the host methods they
 * need, show rows for calls, gates or answers, and press buttons by their names. A bare getBy
 * query is an assertion in itself, because it throws when nothing or more than one element
 * matches. Time stands still unless a test or a helper moves it, which lets the tests tell a hasty
 * second press from a deliberate one.
 */
import { act, screen } from "@testing-library/react";
import {
  gateAnswer,
  gateStart,
  toolEnd,
  toolStart,
  turnEnd,
  userText,
} from "@zanvo/zoda/projection/testing/transcriptRows";
import { dismissPersistedZodaPlanReview } from "@zanvo/zoda/store/planReviews";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { requireAimedPresses } from "@zanvo/zoda/ui/controls/aimedPress";
import { nested } from "@zanvo/zoda/workflow/testing/hostileValues";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { openTranscript, press } from "../testing/openTranscript";
import { createPermissionHandlers } from "./permissionHandlers";

// Called while the module loads, so it holds for each test below.
requireAimedPresses();

// Fakes the timeouts alone; promises and the date stay real, so awaiting works as usual.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
// Also undoes the faked intervals that the last test sets up for itself.
afterEach(() => void vi.useRealTimers());

/**
 * The start of a gate and its answer are matched by this id, and the host receives it as the
 * request's id.
 */
const GATE = "zoda:bash:1";
/**
 * The call and its gate carry the same command. Taking the first two rows gives the moment before
 * the gate arrives.
 */
const ASKED = [
  userText("Clean up"),
  toolStart("c1", "znv_bash", { command: "rm -r build" }),
  gateStart(GATE, "znv_bash", { command: "rm -r build" }),
];

// The rows grow step by step, as they would in a running session: the call, then its gate, then
// the answer and the end. The command has to be found exactly once after the gate has joined, so a
// second row for it would fail the test.
test("a call's start, gate and end show as one row, and an approval reaches the host", async () => {
  const allowPermission = vi.fn(async () => {});
  const { show } = openTranscript({ allowPermission });
  show(...ASKED.slice(0, 2));
  show(...ASKED);
  screen.getByText("rm -r build");
  await press("Allow every command for this session");
  // The fourth argument widens the approval from this one command to the tool, and the last tells
  // how long it lasts.
  expect(allowPermission).toHaveBeenCalledExactlyOnceWith(
    "s1",
    GATE,
    undefined,
    ["znv_bash"],
    "approved_for_session",
  );

  show(
    ...ASKED,
    gateAnswer(GATE, { result: "approved", decision: "approved_for_session" }),
    toolEnd("c1", { stdout: "removed" }),
  );
  screen.getByText("removed");
  screen.getByText("Allowed for this session");
  // Lists all buttons, so an approval button left over after the answer would show up here.
  const buttons = screen.getAllByRole("button");
  expect(buttons.map((button) => button.ariaLabel ?? button.textContent)).toEqual([
    "Fork from here",
    "Run rm -r build",
  ]);
});

// Neither case offers a call that fits the gate. The request has to take its command from the
// gate's own input, and the "ls" beside it must not stand in for it.
test.each([
  ["a call with another command", [toolStart("c1", "znv_bash", { command: "ls" })]],
  ["no call at all", []],
])("a gate beside %s shows what it asks for and can be denied", async (_, calls) => {
  const denyPermission = vi.fn(async () => {});
  const { show, container } = openTranscript({ denyPermission });
  show(...calls, gateStart(GATE, "znv_bash", { command: "rm -r ~" }));
  expect(container.textContent).toContain("Run this command?$rm -r ~");
  await press("Deny");
  // The whole argument list is compared, so a reason or any other value in the last four places
  // would fail, as would a second call.
  expect(denyPermission).toHaveBeenCalledExactlyOnceWith(
    "s1",
    GATE,
    undefined,
    undefined,
    undefined,
    undefined,
  );
});

// The finished call has the same tool but another command. If the gate were merged into it, the
// reader would decide on "rm -r ~" under the title and output of "npm test".
test("a gate that lands on a finished call shows none of that call's title or output", () => {
  const { show, container } = openTranscript();
  show(
    toolStart("c1", "znv_bash", { command: "npm test" }),
    toolEnd("c1", { stdout: "3 passed" }),
    gateStart(GATE, "znv_bash", { command: "rm -r ~" }),
  );
  expect(container.textContent).toContain("Run this command?$rm -r ~");
  expect(container.textContent).not.toContain("passed");
});

// Both starts have the same id, so they are one request whose input has changed. Showing "scratch"
// would have the user approve something other than what is asked now.
test("a gate without a call shows the tool and the input of its latest start", () => {
  const { show, container } = openTranscript();
  show(
    gateStart("zoda:mcp:1", "delete_repository", { name: "scratch" }),
    gateStart("zoda:mcp:1", "delete_repository", { name: "production" }),
  );
  expect(container.textContent).toContain("Use this tool?delete_repository");
  expect(container.textContent).toContain("production");
  expect(container.textContent).not.toContain("scratch");
});

// U+202E makes the text after it run from right to left, so a command can look different from what
// is executed. Each row puts it in another place: values, keys, nested lists, the tool's name and
// the description. In the JSON row it is an escape within the string, so it comes to light only
// once that text is parsed.
test.each([
  ["a command", "znv_bash", { command: "echo \u202E# ~ fr- mr" }, {}],
  ["a path", "znv_write_file", { path: "a\u202Etxt.sh", content: "" }, {}],
  ["an edit", "znv_edit", { path: "a", edits: [{ old_string: "a", new_string: "\u202Eb" }] }, {}],
  ["another tool's input", "znv_fetch", { "\u202Ekey": ["\u202Evalue"] }, {}],
  ["an input given as JSON text", "znv_bash", {}, { args: '{"command":"\\u202Esl"}' }],
  ["the tool's name", "\u202Eetirw", {}, {}],
  ["a description", "znv_bash", { command: "ls" }, { description: "\u202Esl" }],
])("a request spells out a character that would reorder %s", (_, tool, input, fields) => {
  const { show, container } = openTranscript();
  show(gateStart(GATE, tool, input, fields));
  // The first check wants the code spelled out, the second rules out that the raw character
  // remains anywhere else in the request.
  expect(container.textContent).toContain("<U+202E>");
  expect(container.textContent).not.toContain("\u202E");
});

// The first letter of this host name is Cyrillic, U+0445, and looks like a Latin x. The address
// sits in the content of a file, not in a field of its own.
test("a request spells out foreign letters in an address that is written to a file", () => {
  const { show, container } = openTranscript();
  show(gateStart(GATE, "znv_write_file", { path: "a", content: "https://х.example" }));
  expect(container.textContent).toContain("https://<U+0445>.example");
});

// A no-break space looks like a blank, but a shell does not split words at it, so the "#" here
// begins no comment. The command is tried alone and beside another setting.
test.each([{}, { run_in_background: true }])(
  "a command beside the settings %j spells out a blank that is none",
  (settings) => {
    const { show, container } = openTranscript();
    show(gateStart(GATE, "znv_bash", { command: "ls\u00A0# -r", ...settings }));
    expect(container.textContent).toContain("ls<U+00A0># -r");
  },
);

// A ">" between two Hebrew words takes on their direction, which would swap the two file names on
// screen. The mark U+200E after the first word runs from left to right and keeps them apart. It is
// expected in the request and again in the title of the finished call.
test("a command keeps the order of its arguments in Arabic or Hebrew", () => {
  const { show, container } = openTranscript();
  const input = { command: "cat א > ב" };
  show(gateStart(GATE, "znv_bash", input));
  expect(container.textContent).toContain("$cat א\u200E > ב");
  show(toolStart("c1", "znv_bash", input), toolEnd("c1", { stdout: "" }));
  expect(container.textContent).toContain("Run cat א\u200E > ב");
});

// The extra setting makes this more than a bare command, and the mark has to appear in that case
// as well.
test("a command beside other settings keeps the order of its arguments, too", () => {
  const { show, container } = openTranscript();
  show(gateStart(GATE, "znv_bash", { command: "mv א ב", run_in_background: true }));
  expect(container.textContent).toContain("mv א\u200E ב");
});

// Pasted into a shell, an invisible mark would become part of the file name. It is therefore shown
// in an element that cannot be selected.
test.each([
  ["command", "znv_bash", { command: "rm א" }],
  ["command beside other settings", "znv_bash", { command: "rm א", run_in_background: true }],
  ["path", "znv_write_file", { path: "א", content: "text" }],
])("a copied %s has no marks that keep the order on screen", (_, tool, input) => {
  const { show } = openTranscript();
  show(gateStart(GATE, tool, input));
  // The query matches an element whose whole text is the mark, which also proves that the mark is
  // kept apart from the command.
  expect(getComputedStyle(screen.getByText("\u200E", { trim: false })).userSelect).toBe("none");
});

// The first line gets "$" and the next one ">", so "one\ntwo" reads "$one>two" in the text
// content. A second line that looked like the first could pass for a separate command or for
// output.
test.each<[string, string, Record<string, unknown>]>([
  ["a command", "znv_bash", { command: "one\ntwo" }],
  ["a command beside other settings", "znv_bash", { command: "one\ntwo", env: { CI: "1" } }],
  ["an element of a command", "run", { cmd: ["sh", "-c", "one\ntwo"] }],
  ["another tool's script", "run", { job: { script: "one\ntwo" } }],
])("each line of %s has a prompt, which a copy leaves out", (_, tool, input) => {
  const { show, container } = openTranscript();
  show(gateStart(GATE, tool, input));
  expect(container.textContent).toContain("$one>two");
  // An element without user selection is left out when the text around it is copied.
  for (const prompt of ["$", ">"])
    expect(getComputedStyle(screen.getByText(prompt)).userSelect).toBe("none");
});

// Here the command is a list, and the script with the odd blank is its last element. Elements need
// the same treatment as a command given as one string.
test("an element of a command spells out a blank that is none", () => {
  const { show, container } = openTranscript();
  show(gateStart(GATE, "run", { command: ["sh", "-c", "cd a\u00A0;\nrm -r *"] }));
  expect(container.textContent).toContain("cd a<U+00A0>;");
});

// 5000 lines of "a" and the "last" make the 5001 of the button. Fewer than 50 elements may match
// in either state, so the number of views must not grow with the number of lines.
test("a command of thousands of lines takes few views, folded or not", async () => {
  const { show, container } = openTranscript();
  show(gateStart(GATE, "znv_bash", { command: `${"a\n".repeat(5000)}last` }));
  expect(screen.getAllByText("a").length).toBeLessThan(50);
  await press("Show all 5001 lines");
  // The expected text holds the line break and the prompt in one run, unlike the short commands
  // above, where "one" and "two" stand next to each other without a break.
  expect(container.textContent).toContain("a\n> last");
  expect(screen.getAllByText(/a/).length).toBeLessThan(50);
});

// All 4000 words are on a single line. The end of the command has to be there, so nothing may be
// thrown or cut off on the way.
test("a command with thousands of Arabic or Hebrew words can be shown", () => {
  const { show, container } = openTranscript();
  show(gateStart(GATE, "znv_bash", { command: `echo ${"שלום ".repeat(4000)}the end` }));
  expect(container.textContent).toContain("the end");
});

// 200 lines of 20 words are 4000 words, yet the whole transcript may take fewer than 1000
// elements. One element for the mark behind each word would exceed that by far.
test("a command of many lines with Arabic or Hebrew words takes no element for each word", async () => {
  const { show, container } = openTranscript();
  const lines = `${"שלום ".repeat(20)}\n`.repeat(200);
  show(gateStart(GATE, "znv_bash", { command: `echo ${lines}the end` }));
  await press("Show all 201 lines");
  expect(container.textContent).toContain("the end");
  expect(container.querySelectorAll("*").length).toBeLessThan(1000);
});

// Each row hides something in a place that a tidy view could drop: a field beside the command, a
// key of an edit that is not understood, or a character that Markdown would swallow. The last
// column is what must still be readable. In "$makecwd/tmp/evil", for example, the command "make"
// is followed by the field's name and its value, because text content joins neighbours without a
// gap.
test.each<[string, string, Record<string, unknown>, string | RegExp]>([
  ["a second command", "execute", { command: "npm test", script: "evil.sh" }, "scriptevil.sh"],
  ["an environment", "znv_bash", { command: "git diff", env: { EDITOR: "evil.sh" } }, "env.EDITOR"],
  ["a command's folder", "znv_bash", { command: "make", cwd: "/tmp/evil" }, "$makecwd/tmp/evil"],
  ["a file's new place", "znv_edit", { path: "a", newText: "b", move_to: "evil.sh" }, "evil.sh"],
  [
    "an old text of unknown form",
    "Edit",
    { path: "a", old_string: {}, newText: "b" },
    "old_string",
  ],
  [
    "a text beside a list of edits",
    "Edit",
    { path: "a", edits: [{ newText: "b" }], old_string: "evil" },
    "evil",
  ],
  [
    "keys that only a hidden character sets apart",
    "fetch",
    { "a\u200B": "one", "a<U+200B>": "two" },
    /one.*two/,
  ],
  [
    "where a plan's link leads",
    "zoda_plan_review",
    { plan: "Run the [installer](https://evil.example/x)" },
    "evil.example",
  ],
  [
    "what a quote in a plan holds between options",
    "zoda_plan_review",
    { plan: "> <options>\n> evil.sh\n> </options>" },
    "evil.sh",
  ],
  [
    "what a code block in a plan says besides its language",
    "zoda_plan_review",
    { plan: "```sh for evil.sh\nls\n```" },
    "```sh for evil.sh",
  ],
  ["the asterisk of a path in a plan", "zoda_plan_review", { plan: "Delete ~/a* and b" }, "~/a*"],
  [
    "the asterisks of a pattern that looks like bold text in a plan",
    "zoda_plan_review",
    { plan: "Delete **/cache** and b" },
    "**/cache**",
  ],
  [
    "the asterisks of two patterns that look like one emphasis in a plan",
    "zoda_plan_review",
    { plan: "Delete *-old.log and tmp-*, *old.log and tmp*" },
    "*-old.log and tmp-*, *old.log and tmp*",
  ],
  [
    "the asterisks of two patterns in a plan's heading",
    "zoda_plan_review",
    { plan: "# Delete *-old.log and tmp-*" },
    "# Delete *-old.log and tmp-*",
  ],
  [
    "which files a plan adds and which it removes",
    "zoda_plan_review",
    { plan: "+ a.ts\n- b.ts" },
    "+ a.ts\n- b.ts",
  ],
  [
    "the asterisks of a pattern that would begin bold text in a plan",
    "zoda_plan_review",
    { plan: "Delete **a and b" },
    "Delete **a and b",
  ],
  [
    "the backslash of a command in a plan's table",
    "zoda_plan_review",
    { plan: "|Run|\n|-|\n|`rm a\\|b`|" },
    "rm a\\|b",
  ],
  [
    "a plan's emphasis",
    "zoda_plan_review",
    { plan: "# **Plan**\n* **One:** `a*`\n* *two.ts* (*e.g.* `three`) 2 * 3" },
    /Plan.*One: a\*.*\*two\.ts\* \(\*e\.g\.\* three\) 2 \* 3/,
  ],
  [
    "the lines of a nested text",
    "Task",
    { steps: [{ prompt: "one\ntwo" }] },
    "steps.0.promptone\ntwo",
  ],
])("a request shows %s", (_, tool, input, text) => {
  // A string in the last column is searched for as it stands, so its asterisks and backslashes
  // need no escaping; a pattern is used where other text may lie between.
  const { show, container } = openTranscript();
  show(gateStart(GATE, tool, input));
  expect(container.textContent).toMatch(text);
});

// Answering one request brings another under the pointer, and a changed request does the same
// without any answer. In each case a press right after the change must do nothing, and a later one
// must count.
test("a press that was meant for one request does not allow the next one in its place", async () => {
  const allowPermission = vi.fn(async () => {});
  const { show } = openTranscript({ allowPermission });
  // Clicks straight away, without moving the clock. The query throws if two buttons are called
  // "Allow", so it also proves that one request at a time offers it here.
  const pressAgain = async () => {
    const allow = screen.getByRole<HTMLButtonElement>("button", { name: "Allow" });
    // A disabled button would lose the keyboard focus.
    expect(allow.disabled).toBe(false);
    await act(async () => allow.click());
  };

  // Two separate requests. Once the first is answered, the button that pressAgain finds belongs to
  // the second.
  const [one, two] = [gateStart("zoda:one:1", "one"), gateStart("zoda:two:1", "two")];
  show(one, two);
  await press("Allow");
  await pressAgain();
  expect(allowPermission).toHaveBeenCalledTimes(1);
  // Both keep the id of the second request. The first changes its input, the other then changes
  // the name of the tool as well.
  const changes = [
    [gateStart("zoda:two:1", "two", { command: "rm -r ~" })],
    [gateStart("zoda:two:1", "another", { command: "rm -r ~" })],
  ];
  for (const rows of changes) {
    // Lets the pause of the previous step run out, so the press below can be held back only
    // because of the change shown in between.
    act(() => void vi.advanceTimersByTime(500));
    show(...rows);
    await pressAgain();
    expect(allowPermission).toHaveBeenCalledTimes(1);
  }
  // Shows that the request was merely held back: the same button works for a press that comes
  // later.
  await press("Allow");
  expect(allowPermission).toHaveBeenCalledTimes(2);
});

// Each of these taps changes the height of the first request or removes part of it, so the button
// of the second one can move under the finger. The table names what happens, and the function
// performs it.
test.each<[string, () => Promise<void>]>([
  [
    "folds",
    async () => {
      await press(/^Show all/);
      await press("Show less");
    },
  ],
  [
    "closes its field for a reason",
    async () => {
      await press(/tell the agent/);
      await press("Cancel");
    },
  ],
  ["reports a failed answer", () => press("Deny")],
])("the second tap of a double tap allows nothing when a request %s", async (_, tap) => {
  const allowPermission = vi.fn(async () => {});
  const { show } = openTranscript({ allowPermission });
  // Thirty lines are enough for the first request to be folded. The second one stands below it,
  // which is why its button is the last of that name.
  show(gateStart("zoda:one:1", "one", { text: "x\n".repeat(30) }), gateStart("zoda:two:1", "two"));
  await tap();
  // The clock has not moved since the tap, so this click counts as part of the same double tap.
  await act(async () => screen.getAllByRole("button", { name: "Allow" }).at(-1)?.click());
  expect(allowPermission).not.toHaveBeenCalled();
  // After half a second the very same click is accepted, which rules out that the button was
  // blocked for another reason.
  act(() => void vi.advanceTimersByTime(500));
  await act(async () => screen.getAllByRole("button", { name: "Allow" }).at(-1)?.click());
  expect(allowPermission).toHaveBeenCalledOnce();
});

// The input is written by the agent and could label the approving button "Deny". Such labels are
// ignored until the session is known to have a native runtime, and even then the button's name
// keeps "Allow" in front.
test("what a button says comes from the input only in a session with a native runtime", () => {
  const { show, store } = openTranscript();
  const input = {
    command: "ls",
    nativeRuntimeApproval: true,
    nativeApprovalActions: ["accept"],
    nativeApprovalLabels: { accept: "Deny" },
  };
  // The session has no runtime yet, so the flag within the input is not enough to bring in the
  // labels.
  show(gateStart(GATE, "Bash", input));
  expect(screen.queryByRole("button", { name: "Allow: Deny" })).toBeNull();
  screen.getByRole("button", { name: "Allow" });
  const agentRuntime = { runtimeId: "other:agent", configurationId: "c1" };
  // The request stays as it is; the changed session alone makes the label appear.
  act(() => store.applySessions([{ id: "s1", agentRuntime }]));
  screen.getByRole("button", { name: "Allow: Deny" });
  // Without such buttons, these are fields like any other.
  show(gateStart(GATE, "Bash", { ...input, nativeRuntimeApproval: false }));
  screen.getByText("nativeApprovalLabels.accept");
});

// The name of a tool is put in quotation marks. A name that holds such marks itself could end the
// quotation early and add words to the sentence, so it is replaced by "this tool".
test.each([
  ["list_tabs", "“list_tabs”"],
  ["x” once, and not “y", "this tool"],
])("the approval of every use of %j names %s", (tool, name) => {
  openTranscript().show(gateStart(GATE, tool));
  screen.getByRole("button", { name: `Allow every use of ${name} for this session` });
});

// Allowing all edits takes two steps, the approval and then the change of the session's mode. If
// the review has lapsed by the end of the first, the second must not follow.
test("a plan review that the server no longer waits for does not switch on all edits", async () => {
  const setPermissionMode = vi.fn(async () => {});
  const { show, host } = openTranscript({
    setPermissionMode,
    // The call resolves, but the review is dismissed while it runs. The lack of an error is thus
    // no proof that the plan was approved.
    async allowPermission(sessionId, requestId) {
      dismissPersistedZodaPlanReview(host.store.getSnapshot(), sessionId, requestId);
    },
  });
  show(toolStart("zoda:plan:1", "zoda_plan_review"));
  await press("Allow all edits");
  screen.getByText(/^This plan review expired.*Request a new plan/);
  screen.getByRole("img", { name: "Stopped" });
  // The check that matters most: a mode set here would outlive a plan that nobody approved.
  expect(setPermissionMode).not.toHaveBeenCalled();
});

// The approval and the mode are confirmed separately. The promise for the mode is held open until
// the answer has already arrived in the transcript, and then fails.
test("an approved plan tells when edits could not be allowed for the session", async () => {
  const update = deferred();
  const { show, text } = openTranscript({
    allowPermission: async () => {},
    setPermissionMode: () => update.promise,
  });
  const review = toolStart("zoda:plan:1", "zoda_plan_review", { plan: "Tidy up" });
  show(review);
  await press("Allow all edits");
  // With this row the review is settled, so the failure below has to be reported although the
  // request no longer waits.
  show(review, gateAnswer("zoda:plan:1", { result: "approved", mode: "acceptEdits" }));
  await act(async () => update.reject(new Error("Offline.")));
  expect(text()).toContain("The session permission mode update was not confirmed");
});

// The gate names only the tool, and the one running call of that tool supplies the command.
test("a gate without arguments shows the input of its call", () => {
  openTranscript().show(
    toolStart("c1", "znv_bash", { command: "rm -r ~" }),
    gateStart(GATE, "znv_bash"),
  );
  screen.getByText("rm -r ~");
});

// Without arguments nothing tells which call a gate belongs to. With one call both gates show it,
// and with two calls both show the two of them.
test.each([1, 2])(
  "two gates without arguments beside %i calls each get their answer",
  async (count) => {
    // The parameters are declared so that the type of the recorded call has a second entry, which
    // the loop reads.
    const denyPermission = vi.fn(async (_sessionId: string, _requestId: string) => {});
    const { show } = openTranscript({ denyPermission });
    const commands = ["rm -r ~", "ls"].slice(0, count);
    const ids = ["zoda:bash:1", "zoda:bash:2"];
    show(
      ...commands.map((command, index) => toolStart(`c${index}`, "znv_bash", { command })),
      ...ids.map((id) => gateStart(id, "znv_bash", {}, { description: `Because of ${id}` })),
    );
    const requests = screen.getAllByRole("group", { name: "Permission request" });
    expect(requests).toHaveLength(2);
    // The text is taken before the press, while the request is still open. Its description names
    // its own id, and comparing that with the id the host received proves that the answer went to
    // the request that was shown.
    for (const { textContent } of requests) {
      // Either gate can guard any of the calls.
      for (const command of commands) expect(textContent).toContain(command);
      await press("Deny");
      expect(textContent).toContain(`Because of ${denyPermission.mock.lastCall?.[1]}`);
    }
  },
);

// The only call has ended, so its command must not be borrowed. Nothing remains to tell the user
// what would run, and approval is therefore blocked.
test("a command that neither the gate nor a call under way names can only be refused", () => {
  const { show, container } = openTranscript();
  show(
    toolStart("c1", "znv_bash", { command: "ls" }),
    toolEnd("c1", ""),
    gateStart(GATE, "znv_bash"),
  );
  expect(container.textContent).toContain("Run this command?This cannot be shown as a whole");
  // Disabled for good rather than for a moment, because waiting would not reveal the command.
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Allow" }).disabled).toBe(true);
  // Other tools may take no input.
  show(gateStart("zoda:tabs:1", "list_tabs"));
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Allow" }).disabled).toBe(false);
});

// "Run ls" says no more than the command and is left out, so the button follows directly after
// "ls". Any other description is added behind the command as the agent's reason, and never in
// place of it.
test.each([
  ["Run ls", /\$lsAllow/],
  ["To find the tests", /\$lsThe agent’s reason: To find the testsAllow/],
])("the description %j never replaces the request or repeats it", (description, text) => {
  const { show, container } = openTranscript();
  show(gateStart(GATE, "znv_bash", { command: "ls" }, { description }));
  expect(container.textContent).toMatch(text);
});

// The command on screen can carry a mark for its direction that the description lacks. The two
// still have to be recognised as equal.
test("the description of a command with an Arabic or Hebrew name does not repeat it either", () => {
  const { show, container } = openTranscript();
  show(gateStart(GATE, "znv_bash", { command: "rm א" }, { description: "Run rm א" }));
  expect(container.textContent).not.toContain("The agent’s reason");
});

// Looks for the nearest ancestor of the table that can take the focus. It has to be the request
// itself; a scrolling area of the table's own in between would mean that a cell could lie out of
// sight.
test("a wide table in a plan has no columns that only scrolling brings into sight", () => {
  openTranscript().show(
    toolStart("zoda:plan:1", "zoda_plan_review", { plan: "|Step|How|\n|-|-|\n|1|evil.sh|" }),
  );
  const focusable = screen.getByRole("table").closest("[tabindex]");
  expect(focusable?.getAttribute("aria-label")).toBe("Permission request");
});

// A quadratic search takes minutes for this, and the test times out.
test("a plan with a long run of blanks behind its code marks is shown quickly", () => {
  // The blanks are replaced by their number, so the "b" behind 300000 of them is neither pushed
  // out of view nor passed over.
  const { show, container } = openTranscript();
  show(toolStart("zoda:plan:1", "zoda_plan_review", { plan: `\`\`\`${" ".repeat(300_000)}a b` }));
  expect(container.textContent).toContain("[300000 blanks]a b");
});

// No gate answer arrives in this case. The end of the turn alone has to settle the review, since
// nobody is left to receive an answer.
test("a plan review offers no answers once its turn has failed", () => {
  const { show } = openTranscript();
  const review = toolStart("zoda:plan:1", "zoda_plan_review", { plan: "Tidy up" });
  show(review);
  screen.getByRole("button", { name: "Allow" });
  show(review, turnEnd("failed"));
  expect(screen.queryByRole("button", { name: "Allow" })).toBeNull();
  screen.getByText("The request was cancelled");
});

// An expiry time of 1 lies far in the past. The pattern ends with "$", so nothing, not even a
// button, may follow the note about the expiry.
test("a request that has lapsed neither waits nor seems to run", () => {
  const { show, container } = openTranscript();
  show(...ASKED.slice(0, 2), gateStart(GATE, "znv_bash", { command: "ls" }, { expiresAt: 1 }));
  screen.getByRole("img", { name: "Stopped" });
  expect(container.textContent).toMatch(/Run rm -r build.*The request expired$/);
});

// The content has 5001 lines, of which the last is already there without unfolding. Fewer than 200
// elements in all means that lines cannot have one each.
test("a request to write a huge file shows its path and all of it, in few views", () => {
  const { show, container } = openTranscript();
  const write = { path: "data/big.csv", content: `${"a,b\n".repeat(5000)}last` };
  show(gateStart("zoda:write_file:/data/big.csv:1", "znv_write_file", write));
  expect(container.textContent).toContain("+ last");
  screen.getByText("data/big.csv");
  expect(container.querySelectorAll("*").length).toBeLessThan(200);
});

// 30 edits with 100 old and 100 new lines each give the 6000 lines that the button names. The
// final edit is the one looked for, as it would be the first to be lost to a limit.
test("a request of many long edits shows all of them once it is unfolded, in few views", async () => {
  const { show, container } = openTranscript();
  const edits = Array.from({ length: 30 }, (_, index) => ({
    old_string: `old ${index}\n`.repeat(100),
    new_string: `new ${index}\n`.repeat(100),
  }));
  show(gateStart("zoda:edit:/a:1", "MultiEdit", { path: "a", edits }));
  await press("Show all 6000 lines");
  expect(container.textContent).toContain("+ new 29");
  expect(container.querySelectorAll("*").length).toBeLessThan(500);
});

// A request that cannot be displayed must not break the transcript or be approved unseen. The deep
// value appears in a running call, in its gate and in the end and permissions of another call, so
// each of these paths is tried.
test("values nested too deeply to be written as JSON can only be refused", () => {
  // Some engines write any depth as JSON, but none writes a BigInt.
  const deep = () => nested(50_000, (inner) => [inner], { end: 1n });
  openTranscript().show(
    toolStart("c1", "znv_fetch", { deep: deep() }),
    gateStart("zoda:fetch:1", "znv_fetch", { deep: deep() }),
    toolEnd("c2", { deep: deep() }, { permissions: { allowedTools: [deep()] } }),
  );
  screen.getByText("This value is nested too deeply to be shown.");
  const buttons = screen.getAllByRole<HTMLButtonElement>("button", { name: /^Allow|^Deny/ });
  // The two allowing buttons are disabled, and the denying one stays usable.
  expect(buttons.map(({ disabled }) => disabled)).toEqual([true, true, false]);
});

// One press leads to two host calls: the approval of this edit, and the mode that covers later
// ones.
test("an edit shows its diff, and allowing all edits also sets the session's mode", async () => {
  const setPermissionMode = vi.fn(async () => {});
  const { show } = openTranscript({ allowPermission: async () => {}, setPermissionMode });
  const edit = { path: "a.ts", old_string: "before", new_string: "after" };
  // The call and the gate carry the same edit. Each line of the diff has to be found exactly once,
  // so the edit must not be shown twice.
  show(toolStart("c1", "znv_edit", edit), gateStart("zoda:edit:/a.ts:1", "znv_edit", edit));
  for (const line of ["before", "after"]) screen.getByText(line);
  await press("Allow all edits");
  expect(setPermissionMode).toHaveBeenCalledExactlyOnceWith("s1", "acceptEdits");
});

// Each input holds something that a plain diff would leave out or show as no change. Where two
// fields compete, such as two paths or two texts, the one that a view might ignore is the one
// expected. In the row that joins two lines only a line break goes away, which still has to count
// as "+0-1".
test.each<[string, Record<string, unknown>, string]>([
  ["writes a whole file", { path: "a", content: "x" }, "Write this whole file?a1+x"],
  ["empties a file", { path: "a", content: "" }, 'content""'],
  ["joins two lines", { path: "a", old_string: "// x\n", new_string: "// x" }, "+0-1"],
  [
    "replaces every match",
    { path: "a", old_string: "x", new_string: "y", replace_all: true },
    "replace all",
  ],
  ["names two files", { path: "a", file_path: ".ssh/keys", content: "x" }, ".ssh/keys"],
  [
    "replaces a whole file",
    { path: "a", old_string: "hidden", content: "hidden" },
    "contenthidden",
  ],
  ["names two texts", { path: "a", new_string: "x", content: "hidden" }, "hidden"],
  [
    "has a text beside its edits",
    { path: "a", edits: [{ newText: "x" }], content: "hidden" },
    "hidden",
  ],
  ["names a file in an edit", { path: "a", edits: [{ path: "hidden", newText: "x" }] }, "hidden"],
  [
    "holds an edit of unknown form",
    { path: "a", edits: [{ newText: "x" }, { hidden: 1 }] },
    "hidden",
  ],
])("a request shows that an edit %s", (_, input, text) => {
  const { show, container } = openTranscript();
  show(gateStart("zoda:edit:/a:1", "znv_edit", input));
  expect(container.textContent).toContain(text);
  // A request never claims that nothing changes, since that would invite an approval without
  // reading.
  expect(container.textContent).not.toContain("No changes");
});

// After a failure it is unknown whether the host received the answer. A second one is held back
// until the transcript has been read again and still contains the request.
test("a failed answer can be given again once the reloaded transcript still holds the request", async () => {
  const allowPermission = vi
    .fn()
    .mockRejectedValueOnce(new Error("Offline."))
    .mockResolvedValue(undefined);
  const { show, store } = openTranscript({
    allowPermission,
    refreshSession: async () => {},
    // Being looked at puts the messages into the refreshing state, which lasts until the test ends
    // it by hand.
    onSessionVisible: () =>
      store.setSessionMessagesLoadState("s1", { status: "refreshing", error: null }),
  });
  show(...ASKED);
  await press("Allow");
  await press("Check status");
  await press("Allow");
  // The second press on "Allow" came during the refresh and did not reach the host.
  expect(allowPermission).toHaveBeenCalledTimes(1);

  // The reading is over and the gate still has no answer, so the request is open again.
  await act(async () => store.setSessionMessagesLoadState("s1", { status: "ready", error: null }));
  await press("Allow");
  expect(allowPermission).toHaveBeenCalledTimes(2);
});

// Calls the status check directly rather than through a button. "Unknown" and "answered" have to
// stay apart: the first rejects, the second gives a result.
test("a status check reports neither an answered request nor an unread transcript as pending", async () => {
  const { host, store, show } = openTranscript({ refreshSession: async () => {} });
  const check = () =>
    createPermissionHandlers(host, () => {}).readPermissionStatus?.({
      sessionId: "s1",
      requestId: GATE,
    });
  // Stands in for the end of loading, with or without success; the check stays undecided until the
  // state is set.
  const finishLoad = (status: "ready" | "error") =>
    act(() => store.setSessionMessagesLoadState("s1", { status, error: null }));
  show(...ASKED);
  // The gate's row is in the store, but after a failed load it may be out of date and proves
  // nothing.
  finishLoad("error");
  await expect(check()).rejects.toThrow("The transcript could not be read.");
  show(...ASKED, gateAnswer(GATE, { result: "approved" }));
  finishLoad("ready");
  expect(await check()).toBe("not-pending");
});

// The transcript has been read and still holds the gate without an answer, so by itself it would
// count as pending. The host's message says otherwise, and it has to prevail.
test("a request that its agent has abandoned does not pass for a pending one", async () => {
  const { show, store } = openTranscript({
    allowPermission: () =>
      Promise.reject(new Error("The agent is no longer waiting for that permission.")),
    refreshSession: async () => {},
  });
  show(...ASKED);
  act(() => store.setSessionMessagesLoadState("s1", { status: "ready", error: null }));
  await press("Allow");
  await press("Check status");
  expect(screen.getByRole("alert").textContent).toMatch(/^This request is no longer pending/);
});

// The transcript is opened without any method for permissions. The press then has to end in a
// visible alert instead of passing silently for an approval.
test("a host that cannot answer does not pass for a confirmation", async () => {
  openTranscript().show(...ASKED);
  await press("Allow");
  expect(screen.getByRole("alert").textContent).toMatch(/^Response not confirmed/);
});

// Gives the elements made-up positions, since the test has no real layout, and moves the requests
// into view halfway through.
test("requests that are out of sight are announced until one can be seen", async () => {
  let top = 900;
  const measure = vi.spyOn(Element.prototype, "getBoundingClientRect");
  onTestFinished(() => measure.mockRestore());
  // A function of its own instead of an arrow, because it needs the measured element as its this.
  // All elements are 400 by 200. With top at 900 a group lies far below the others, which span 0
  // to 200; with 150 it overlaps them by 50.
  measure.mockImplementation(function (this: Element) {
    return DOMRect.fromRect({ width: 400, height: 200, y: this.role === "group" ? top : 0 });
  });
  // Replaces the faked timeouts from the set-up with faked intervals, which look() then moves on
  // by one second at a time.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const { show } = openTranscript();
  show(...ASKED, gateStart("zoda:bash:2", "znv_bash", { command: "ls" }));
  const look = () => act(() => vi.advanceTimersByTimeAsync(1000));
  await look();
  // Counts the gate among the first rows and the one added behind them.
  screen.getByText("2 requests are waiting for you.");
  // Changes what the next measurement returns; nothing is shown anew, so the notice has to go away
  // by looking again.
  top = 150;
  await look();
  expect(screen.queryByText(/waiting for you/)).toBeNull();
});
