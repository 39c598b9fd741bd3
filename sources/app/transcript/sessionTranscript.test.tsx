import { act, render, screen } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { buildStoreMessages } from "@zanvo/zoda/projection/messages/storeMessages";
import {
  agentText,
  event,
  gateAnswer,
  gateStart,
  toolEnd,
  toolStart,
  transcript,
  turnEnd,
  turnStart,
  userText,
} from "@zanvo/zoda/projection/testing/transcriptRows";
import { dismissPersistedZodaPlanReview } from "@zanvo/zoda/store/planReviews";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createChatRuntime } from "./chatAdapter";
import { createPermissionHandlers } from "./requests/permissionHandlers";
import { SessionTranscript } from "./sessionTranscript";

function open(sessions: ZanvoZodaHost["sessions"] = {}) {
  const host = setTestHost({ sessions });
  const onForked = vi.fn();
  const { container } = render(
    <ZanvoZodaHostProvider host={host}>
      <SessionTranscript sessionId="s1" onForked={onForked} />
    </ZanvoZodaHostProvider>,
  );
  const store = host.store.getSnapshot();
  const show = (...records: unknown[]) =>
    act(() =>
      store.applySessionMessages("s1", buildStoreMessages(transcript(...records)).messages),
    );
  return { host, store, container, onForked, show };
}

beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

/** An approval waits for a moment before it can be given. */
async function press(name: string | RegExp, index = 0): Promise<void> {
  act(() => void vi.advanceTimersByTime(500));
  await act(async () => screen.getAllByRole("button", { name })[index]?.click());
}

const GATE = "zoda:bash:1";
const ASKED = [
  userText("Clean up"),
  toolStart("c1", "znv_bash", { command: "rm -r build" }),
  gateStart(GATE, "znv_bash", { command: "rm -r build" }),
];

test("a call's start, gate and end show as one row, and an approval reaches the host", async () => {
  const allowPermission = vi.fn(async () => {});
  const { show } = open({ allowPermission });
  show(...ASKED.slice(0, 2));
  show(...ASKED);
  screen.getByText("rm -r build");
  await press("Allow every command for this session");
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
  const buttons = screen.getAllByRole("button");
  expect(buttons.map((button) => button.ariaLabel ?? button.textContent)).toEqual([
    "Fork from here",
    "Run rm -r build",
  ]);
});

test.each([
  ["a call with another command", [toolStart("c1", "znv_bash", { command: "ls" })]],
  ["no call at all", []],
])("a gate beside %s shows what it asks for and can be denied", async (_, calls) => {
  const denyPermission = vi.fn(async () => {});
  const { show, container } = open({ denyPermission });
  show(...calls, gateStart(GATE, "znv_bash", { command: "rm -r ~" }));
  expect(container.textContent).toContain("Run this command?$rm -r ~");
  await press("Deny");
  expect(denyPermission).toHaveBeenCalledExactlyOnceWith(
    "s1",
    GATE,
    undefined,
    undefined,
    undefined,
    undefined,
  );
});

test("a gate that lands on a finished call shows none of that call's title or output", () => {
  const { show, container } = open();
  show(
    toolStart("c1", "znv_bash", { command: "npm test" }),
    toolEnd("c1", { stdout: "3 passed" }),
    gateStart(GATE, "znv_bash", { command: "rm -r ~" }),
  );
  expect(container.textContent).toContain("Run this command?$rm -r ~");
  expect(container.textContent).not.toContain("passed");
});

test("a gate without a call shows the tool and the input of its latest start", () => {
  const { show, container } = open();
  show(
    gateStart("zoda:mcp:1", "delete_repository", { name: "scratch" }),
    gateStart("zoda:mcp:1", "delete_repository", { name: "production" }),
  );
  expect(container.textContent).toContain("Use this tool?delete_repository");
  expect(container.textContent).toContain("production");
  expect(container.textContent).not.toContain("scratch");
});

test.each([
  ["a command", "znv_bash", { command: "echo \u202E# ~ fr- mr" }, {}],
  ["a path", "znv_write_file", { path: "a\u202Etxt.sh", content: "" }, {}],
  ["an edit", "znv_edit", { path: "a", edits: [{ old_string: "a", new_string: "\u202Eb" }] }, {}],
  ["another tool's input", "znv_fetch", { "\u202Ekey": ["\u202Evalue"] }, {}],
  ["an input given as JSON text", "znv_bash", {}, { args: '{"command":"\\u202Esl"}' }],
  ["the tool's name", "\u202Eetirw", {}, {}],
  ["a description", "znv_bash", { command: "ls" }, { description: "\u202Esl" }],
])("a request spells out a character that would reorder %s", (_, tool, input, fields) => {
  const { show, container } = open();
  show(gateStart(GATE, tool, input, fields));
  expect(container.textContent).toContain("<U+202E>");
  expect(container.textContent).not.toContain("\u202E");
});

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
    "the lines of a nested text",
    "Task",
    { steps: [{ prompt: "one\ntwo" }] },
    "steps.0.promptone\ntwo",
  ],
])("a request shows %s", (_, tool, input, text) => {
  const { show, container } = open();
  show(gateStart(GATE, tool, input));
  expect(container.textContent).toMatch(text);
});

test("a press that was meant for one request does not allow the next one in its place", async () => {
  const allowPermission = vi.fn(async () => {});
  const { show } = open({ allowPermission });
  const pressAgain = () => act(async () => screen.getByRole("button", { name: "Allow" }).click());

  const [one, two] = [gateStart("zoda:one:1", "one"), gateStart("zoda:two:1", "two")];
  show(one, two);
  await press("Allow");
  await pressAgain();
  expect(allowPermission).toHaveBeenCalledTimes(1);
  const changes = [
    // The answered request folds only now, which moves the other one up.
    [one, two, gateAnswer("zoda:one:1", { result: "approved" })],
    [gateStart("zoda:two:1", "two", { command: "rm -r ~" })],
    [gateStart("zoda:two:1", "another", { command: "rm -r ~" })],
  ];
  for (const rows of changes) {
    act(() => void vi.advanceTimersByTime(500));
    show(...rows);
    await pressAgain();
    expect(allowPermission).toHaveBeenCalledTimes(1);
  }
  await press("Allow");
  expect(allowPermission).toHaveBeenCalledTimes(2);
});

test("what a button says comes from the input only in a session with a native runtime", () => {
  const { show, store } = open();
  const input = {
    command: "ls",
    nativeRuntimeApproval: true,
    nativeApprovalActions: ["accept"],
    nativeApprovalLabels: { accept: "Deny" },
  };
  show(gateStart(GATE, "Bash", input));
  expect(screen.queryByRole("button", { name: "Allow: Deny" })).toBeNull();
  screen.getByRole("button", { name: "Allow" });
  const agentRuntime = { runtimeId: "other:agent", configurationId: "c1" };
  act(() => store.applySessions([{ id: "s1", agentRuntime }]));
  screen.getByRole("button", { name: "Allow: Deny" });
  // Without such buttons, these are fields like any other.
  show(gateStart(GATE, "Bash", { ...input, nativeRuntimeApproval: false }));
  screen.getByText("nativeApprovalLabels.accept");
});

test("a plan review that the server no longer waits for does not switch on all edits", async () => {
  const setPermissionMode = vi.fn(async () => {});
  const { show, host } = open({
    setPermissionMode,
    async allowPermission(sessionId, requestId) {
      dismissPersistedZodaPlanReview(host.store.getSnapshot(), sessionId, requestId);
    },
  });
  const id = "zoda:plan:1";
  show(event({ t: "tool-call-start", call: id, name: "zoda_plan_review" }, { id }));
  await press("Allow all edits");
  screen.getByText("The request was cancelled");
  expect(setPermissionMode).not.toHaveBeenCalled();
});

test("a gate without arguments shows the input of its call", () => {
  open().show(toolStart("c1", "znv_bash", { command: "rm -r ~" }), gateStart(GATE, "znv_bash"));
  screen.getByText("rm -r ~");
});

test.each([
  ["Run ls", /\$lsAllow/],
  ["To find the tests", /\$lsThe agent’s reason: To find the testsAllow/],
])("the description %j never replaces the request or repeats it", (description, text) => {
  const { show, container } = open();
  show(gateStart(GATE, "znv_bash", { command: "ls" }, { description }));
  expect(container.textContent).toMatch(text);
});

test("a plan review offers no answers once its turn has failed", () => {
  const { show } = open();
  const review = toolStart("zoda:plan:1", "zoda_plan_review", { plan: "Tidy up" });
  show(review);
  screen.getByRole("button", { name: "Allow" });
  show(review, turnEnd("failed"));
  expect(screen.queryByRole("button", { name: "Allow" })).toBeNull();
  screen.getByText("The request was cancelled");
});

test("a request that has lapsed neither waits nor seems to run", () => {
  const { show, container } = open();
  show(...ASKED.slice(0, 2), gateStart(GATE, "znv_bash", { command: "ls" }, { expiresAt: 1 }));
  screen.getByRole("img", { name: "Stopped" });
  expect(container.textContent).toMatch(/Run rm -r build.*The request expired$/);
});

test("a request to write a huge file shows its path and all of it, in few views", () => {
  const { show, container } = open();
  const write = { path: "data/big.csv", content: `${"a,b\n".repeat(5000)}last` };
  show(gateStart("zoda:write_file:/data/big.csv:1", "znv_write_file", write));
  expect(container.textContent).toContain("+ last");
  screen.getByText("data/big.csv");
  expect(container.querySelectorAll("*").length).toBeLessThan(200);
});

test("values nested too deeply to be written as JSON can only be refused", () => {
  const deep = (): unknown => JSON.parse("[".repeat(50_000) + "]".repeat(50_000));
  open().show(
    toolStart("c1", "znv_fetch", { deep: deep() }),
    gateStart("zoda:fetch:1", "znv_fetch", { deep: deep() }),
    toolEnd("c2", { deep: deep() }, { permissions: { allowedTools: [deep()] } }),
  );
  screen.getByText("This value is nested too deeply to be shown.");
  const buttons = screen.getAllByRole<HTMLButtonElement>("button", { name: /^Allow|^Deny/ });
  expect(buttons.map(({ disabled }) => disabled)).toEqual([true, true, false]);
});

test("finished work follows its answer, folded unless it is a lone call", () => {
  const { show } = open();
  const read = (id: string) => [toolStart(id, "znv_read", { path: id }), toolEnd(id, "text")];
  show(...read("a.ts"), agentText("Done"));
  screen.getByRole("button", { name: "Read a.ts" });
  show(...read("a.ts"), ...read("b.ts"), agentText("Done"));
  screen.getByRole("button", { name: "Read 2 files" });
});

test("what the reader opened stays open and in its place until the list follows again", async () => {
  const { show, store, container } = open();
  const setBusy = (isBusy: boolean) =>
    act(() => store.applySessions([{ id: "s1", thinking: isBusy, turnInFlight: isBusy }]));
  const command = (id: string) => [
    toolStart(id, "znv_bash", { command: `make ${id}` }),
    toolEnd(id, { stdout: `<output of ${id}>` }),
  ];
  setBusy(true);
  const records = [userText("Build"), ...command("a"), ...command("b")];
  show(...records);
  await press(/make a/);
  const output = screen.getByText("<output of a>");
  records.push(...command("c"), ...command("d"), agentText("<answer>"));
  show(...records);
  setBusy(false);
  expect(output.isConnected).toBe(true);
  expect(container.textContent).toMatch(/output of a.*make d.*<answer>/s);

  await press("Jump to latest message");
  expect(container.textContent).toMatch(/<answer>.*Ran 4 commands/s);
  await press("Ran 4 commands");
  screen.getByText("<output of a>");
});

test.each([
  ["many lines", "line\n".repeat(1500), "Show all 1501 lines"],
  ["one endless line", "word ".repeat(5000), "Show all of it"],
])("a message of %s shows its beginning until it is unfolded", async (_, text, toggle) => {
  const { show, container } = open();
  show(userText(`${text}<end>`));
  expect(container.textContent?.length).toBeLessThan(2000);
  await press(toggle);
  screen.getByText(/<end>/);
});

test("an edit shows its diff, and allowing all edits also sets the session's mode", async () => {
  const setPermissionMode = vi.fn(async () => {});
  const { show } = open({ allowPermission: async () => {}, setPermissionMode });
  const edit = { path: "a.ts", old_string: "before", new_string: "after" };
  show(toolStart("c1", "znv_edit", edit), gateStart("zoda:edit:/a.ts:1", "znv_edit", edit));
  for (const line of ["before", "after"]) screen.getByText(line);
  await press("Allow all edits");
  expect(setPermissionMode).toHaveBeenCalledExactlyOnceWith("s1", "acceptEdits");
});

test.each<[string, Record<string, unknown>, string]>([
  ["empties a file", { path: "a", content: "" }, 'content""'],
  ["joins two lines", { path: "a", old_string: "// x\n", new_string: "// x" }, "+0-1"],
  [
    "replaces every match",
    { path: "a", old_string: "x", new_string: "y", replace_all: true },
    "replace all",
  ],
  ["names two files", { path: "a", file_path: ".ssh/keys", content: "x" }, ".ssh/keys"],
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
  const { show, container } = open();
  show(gateStart("zoda:edit:/a:1", "znv_edit", input));
  expect(container.textContent).toContain(text);
  expect(container.textContent).not.toContain("No changes");
});

test.each<[string, string, Record<string, unknown>, unknown, RegExp]>([
  [
    "a command given as a list",
    "CodexBash",
    { command: ["rm", "-r"] },
    "gone",
    /\["rm","-r"\].*gone/s,
  ],
  ["a patch", "znv_apply_patch", { patch: "-old" }, "applied", /-old.*applied/s],
  ["a failed tool", "drop_table", { table: "users" }, { exitZoda: 1, output: "no" }, /users.*no/s],
  ["a tool with content", "post", { content: "hello" }, "posted", /hello.*posted/s],
  ["a failed edit", "znv_edit", { path: "a", newText: "x" }, "Exit code: 1", /Exit code: 1/],
  [
    "output beside an error stream",
    "Bash",
    { command: "ls" },
    { output: "a.ts", stderr: "" },
    /a\.ts$/,
  ],
  ["a time-out", "Bash", { command: "ls" }, { stdout: "", timedOut: true }, /Timed out$/],
  ["an exit code", "Bash", { command: "ls" }, { stdout: "", exit_zoda: 2 }, /Exit code 2$/],
  [
    "a commit that may have failed",
    "Bash",
    { command: "git commit -m 'x' && grep a" },
    { stdout: "", exitZoda: 1 },
    /Run git commit.*Exit code 1$/s,
  ],
  ["a failed commit", "Bash", { command: "git commit" }, { exitZoda: 1 }, /Run git commit/],
])("an opened call reports %s", async (_, name, input, result, text) => {
  const { show, container } = open();
  show(toolStart("c1", name, input), toolEnd("c1", result), userText("Next"));
  const header = screen.getByRole("button", { expanded: false });
  await act(async () => header.click());
  expect(header.parentElement?.textContent).toMatch(text);
  expect(container.textContent).not.toContain("Committed");
});

test("a failed turn shows its commentary, its calls with their outcomes, and its error", () => {
  const { show, container } = open();
  const read = (id: string, isError = false) => [
    toolStart(id, "znv_read", { path: id }),
    toolEnd(id, "text", { isError }),
  ];
  show(
    event({ t: "text", text: "Hm", thinking: true }),
    ...[read("a"), read("b", true), read("c")].flat(),
    agentText("Trying again"),
    ...read("d", true),
    turnEnd("failed"),
  );
  expect(container.textContent).toMatch(
    /Read 3 files.*Trying again.*Read d.*stopped with an error/,
  );
  expect(screen.getAllByRole("img", { name: "Failed" })).toHaveLength(2);
});

test("a text beyond the formatting limits and a call of many edits show whole, in few views", () => {
  const { show, container } = open();
  const edits = Array.from({ length: 101 }, (_, line) => ({ newText: `line ${line}` }));
  show(
    agentText(`${"*a".repeat(20_000)}last`),
    gateStart("zoda:edit:/a:1", "znv_edit", { path: "a", edits }),
  );
  expect(container.textContent).toMatch(/last.*line 100/s);
  expect(container.querySelectorAll("*").length).toBeLessThan(200);
});

test("a run of blank texts does not push the conversation out of the rendered rows", () => {
  open().show(agentText("The answer"), ...Array.from({ length: 100 }, () => agentText(" ")));
  screen.getByText("The answer");
});

test("messages that share an id each show once, in order", () => {
  const { show, container } = open();
  const twins = ["<one>", "<two>"].map((text) => agentText(text, { id: "same" }));
  show(userText("<first>"), ...twins);
  show(agentText("<first>", { id: "other" }), ...twins, agentText("<last>"));
  expect(container.textContent?.match(/<\w+>/g)).toEqual(["<first>", "<one>", "<two>", "<last>"]);
});

test("a failed answer can be given again once the reloaded transcript still holds the request", async () => {
  const allowPermission = vi
    .fn()
    .mockRejectedValueOnce(new Error("Offline."))
    .mockResolvedValue(undefined);
  const { show, store } = open({
    allowPermission,
    refreshSession: async () => {},
    onSessionVisible: () =>
      store.setSessionMessagesLoadState("s1", { status: "refreshing", error: null }),
  });
  show(...ASKED);
  await press("Allow");
  await press("Check status");
  await press("Allow");
  expect(allowPermission).toHaveBeenCalledTimes(1);

  await act(async () => store.setSessionMessagesLoadState("s1", { status: "ready", error: null }));
  await press("Allow");
  expect(allowPermission).toHaveBeenCalledTimes(2);
});

test("a status check reports neither an answered request nor an unread transcript as pending", async () => {
  const { host, store, show } = open({ refreshSession: async () => {} });
  const check = () =>
    createPermissionHandlers(host).readPermissionStatus?.({ sessionId: "s1", requestId: GATE });
  const finishLoad = (status: "ready" | "error") =>
    act(() => store.setSessionMessagesLoadState("s1", { status, error: null }));
  show(...ASKED);
  finishLoad("error");
  await expect(check()).rejects.toThrow("The transcript could not be read.");
  show(...ASKED, gateAnswer(GATE, { result: "approved" }));
  finishLoad("ready");
  expect(await check()).toBe("not-pending");
});

test("a host that cannot answer does not pass for a confirmation", async () => {
  open().show(...ASKED);
  await press("Allow");
  expect(screen.getByRole("alert").textContent).toMatch(/^Response not confirmed/);
});

test("a failed fork says why, and its retry repeats the same operation", async () => {
  const forkConversation = vi
    .fn()
    .mockRejectedValueOnce(new Error("The server is busy."))
    .mockResolvedValue({ sessionId: "sess_2" });
  const { show, onForked, container } = open({ forkConversation });
  show(userText("Hello"), agentText("Hi"), turnEnd("completed"));
  await press("Fork from here", 1);
  expect(container.textContent).toContain("The server is busy.");
  await press("Fork from here", 1);
  expect(forkConversation.mock.calls[0]).toEqual([
    "s1",
    { operationId: expect.any(String), messageSeq: 2 },
  ]);
  expect(forkConversation.mock.calls[1]).toEqual(forkConversation.mock.calls[0]);
  expect(onForked).toHaveBeenCalledExactlyOnceWith("sess_2");
});

test("agent text loads nothing, interprets no markup and links only to the web", () => {
  const { show, container } = open();
  const text = [
    "[web](https://example.com/a) [script](javascript:alert) [file](file:///etc/passwd) [app](zanvocode:///pair) [near](//evil.example)",
    "![tracker](https://evil.example/a.png)",
    "/etc/secret.png",
    '<img src="x" onerror="alert(1)"><script>alert(1)</script>',
  ].join("\n\n");
  show(agentText(text));
  const links = screen.getAllByRole("link");
  expect(links.map((link) => [link.getAttribute("href"), link.getAttribute("rel")])).toEqual([
    ["https://example.com/a", "noopener noreferrer"],
  ]);
  expect(container.querySelector("img, script, [style*='url(']")).toBeNull();
  expect(container.textContent).toContain("<script>alert(1)</script>");
});

test("a record that poses as a group, or holds no text, does not break the transcript", () => {
  const { show } = open();
  show(
    { kind: "turn-work" },
    { kind: "system", text: { nested: true } },
    { kind: "tool-call", tool: 5 },
    userText("Still here"),
  );
  screen.getByText("Still here");
});

test("a failed load can be retried, and an empty session says that it is empty", async () => {
  const onSessionVisible = vi.fn();
  const { show, store } = open({ onSessionVisible });
  act(() => store.setSessionMessagesLoadState("s1", { status: "error", error: "Failed to fetch" }));
  screen.getByText(/^The server cannot be reached/);
  await press("Try again");
  expect(onSessionVisible).toHaveBeenCalledExactlyOnceWith("s1");
  show();
  screen.getByText("No messages yet");
});

test("streaming hides a begun hidden block and leaves the runtime's other values identical", () => {
  const { host, store, show } = open();
  show(...ASKED);
  const runtime = createChatRuntime(host.store);
  const [messages, settings] = [runtime.getMessages("s1"), runtime.getLocalSettings()];
  const entry = {
    thinking: false,
    model: null,
    providerId: null,
    turn: "t1",
    seq: 1,
    updatedAt: 1,
  };
  act(() => store.applyStreamingText("s1", { ...entry, text: "Done <zn-hi" }));
  expect(runtime.getStreamingText("s1")?.text).toBe("Done ");
  expect(runtime.getStreamingText("s1")).toBe(runtime.getStreamingText("s1"));
  expect(runtime.getMessages("s1")).toBe(messages);
  expect(runtime.getLocalSettings()).toBe(settings);
});

/** A session whose agent works, and streams as in turn "t1". */
function openWorking() {
  const transcript = open();
  const { store } = transcript;
  let seq = 0;
  const work = (inFlight: boolean) =>
    act(() => store.applySessions([{ id: "s1", thinking: inFlight, turnInFlight: inFlight }]));
  const stream = (text: string, thinking = false) =>
    act(() => {
      const entry = { thinking, model: null, providerId: null, turn: null, updatedAt: 1 };
      store.applyStreamingText("s1", { ...entry, text, seq: ++seq });
      vi.advanceTimersByTime(100);
    });
  const endTurn = () => {
    work(false);
    act(() => store.applyStreamingText("s1", null));
  };
  return { ...transcript, work, stream, endTurn, text: () => transcript.container.textContent };
}

test("a streamed text leaves once it is stored, however much work follows it", () => {
  const { show, work, stream } = openWorking();
  show(userText("Go"));
  work(true);
  stream("First I look");
  screen.getByText("First I look");
  const stored = [userText("Go"), agentText("First I look around.")];
  show(...stored);
  screen.getByText("First I look around.");
  expect(screen.queryByText("First I look")).toBeNull();
  show(...stored, toolStart("c1", "znv_read", { path: "a" }));
  expect(screen.queryByText("First I look")).toBeNull();
  stream("Then I write");
  screen.getByText("Then I write");
});

test("a text that a failed turn left unfinished stays until the next turn", () => {
  const { show, work, stream, endTurn, text } = openWorking();
  const failed = [userText("Go"), toolStart("c1", "znv_read", { path: "a" }), turnEnd("failed")];
  show(...failed.slice(0, 2));
  work(true);
  stream("The answer is");
  show(...failed);
  endTurn();
  expect(text()).toMatch(/The answer is.*Unfinished answer.*The agent stopped with an error/);
  show(...failed, userText("Go on"));
  work(true);
  expect(text()).not.toContain("The answer is");
});

test("an answer is not called unfinished while its message is still to be loaded", () => {
  const { show, work, stream, endTurn, text } = openWorking();
  show(userText("Go"));
  work(true);
  stream("The answer is 42.");
  endTurn();
  expect(text()).toContain("The answer is 42.");
  expect(text()).not.toContain("Unfinished answer");
});

test("a streamed thought stays while the next text comes before its message", () => {
  const { show, work, stream, text } = openWorking();
  show(userText("Go"));
  work(true);
  stream("It may be rounding.", true);
  stream("I look at the totals.");
  // The start of the turn is a message that nobody sees.
  show(userText("Go"), turnStart());
  expect(text()).toMatch(/Go.*Reasoning.*I look at the totals/);
  show(
    userText("Go"),
    turnStart(),
    event({ t: "text", text: "It may be rounding.", thinking: true }),
  );
  expect(text()).toMatch(/Go.*Reasoning.*I look at the totals/);
  expect(screen.getAllByText("Reasoning")).toHaveLength(1);
});

test("a turn begins with its message, not with the news that the agent thinks", () => {
  const { show, work, stream, text } = openWorking();
  const read = (id: string) => [toolStart(id, "znv_read", { path: id }), toolEnd(id, "text")];
  const first = [userText("One"), ...read("a"), ...read("b"), agentText("First answer")];
  show(...first);
  const before = text();
  work(true);
  stream("Second answer");
  expect(text()).toBe(before);
  show(...first, userText("Two"));
  expect(text()).toMatch(/Two.*Second answer/);
});

test("an answered turn keeps its list of changed files when the next message is sent", () => {
  const { show, work, text } = openWorking();
  const edit = (id: string) => [
    toolStart(id, "znv_edit", { path: `${id}.ts`, old_string: "1", new_string: "2" }),
    toolEnd(id, "Edited."),
  ];
  const first = [userText("One"), turnStart(), ...edit("a"), ...edit("b"), agentText("Done")];
  show(...first);
  expect(text()).toMatch(/Done.*Edited 2 files/);
  work(true);
  show(...first, userText("Two"));
  expect(text()).toMatch(/Done.*Edited 2 files.*Two/);
});

test("requests that are out of sight are announced until one can be seen", async () => {
  let top = 900;
  const measure = vi.spyOn(Element.prototype, "getBoundingClientRect");
  onTestFinished(() => measure.mockRestore());
  measure.mockImplementation(function (this: Element) {
    return DOMRect.fromRect({ width: 400, height: 200, y: this.role === "group" ? top : 0 });
  });
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const { show } = open();
  show(...ASKED, gateStart("zoda:bash:2", "znv_bash", { command: "ls" }));
  const look = () => act(() => vi.advanceTimersByTimeAsync(1000));
  await look();
  screen.getByText("2 requests are waiting for you.");
  top = 150;
  await look();
  expect(screen.queryByText(/waiting for you/)).toBeNull();
});
