/** What a reader can tell of an agent's work once it is done. */
import { act, cleanup, screen } from "@testing-library/react";
import {
  agentText,
  event,
  gateAnswer,
  gateStart,
  toolEnd,
  toolStart,
  turnEnd,
  turnStart,
  userText,
} from "@zanvo/zoda/projection/testing/transcriptRows";
import { expect, test } from "vitest";
import { openTranscript, press } from "./testing/openTranscript";

/**
 * Feeds records to a transcript and checks the text and the roles that a reader would find on the
 * page. The helper puts a user's message and the start of a turn before the given records, and
 * returns a function that reads the page anew, so it can be called again after something was
 * pressed. Finished calls come as a pair of records that share an id, which the tests spread into
 * the list. The page's text has no gaps between elements, so expected titles, counts and names run
 * together.
 */
function show(...records: unknown[]) {
  const { show, text } = openTranscript();
  show(userText("Go"), turnStart(), ...records);
  return text;
}

/**
 * Never reset, so no two calls made by the helper share an id, even across tests.
 */
let calls = 0;
/**
 * The last argument goes to the end record, which is how a call is marked as failed or stopped.
 */
function call(name: string, args: object, result: unknown = "Done.", fields = {}): unknown[] {
  const id = `c${++calls}`;
  return [toolStart(id, name, { ...args }), toolEnd(id, result, fields)];
}

const edit = (path: string, old_string: string, new_string: string) =>
  call("znv_edit", { path: `/home/ada/shop/${path}`, old_string, new_string });

// The two edits of a.ts add and remove one line each, and the patch adds two and removes one:
// +4-3. With the one new line of b.ts the total is +5-3. The failed edit of c.ts counts neither as
// a file nor in the lines.
test("a finished turn sums up its changes by file, from edits and patches", async () => {
  const patch =
    "*** Update File: /home/ada/shop/src/a.ts\n-3\n+4\n+5\n*** Add File: /home/ada/shop/b.ts\n+6";
  const text = show(
    ...edit("src/a.ts", "1", "2"),
    agentText("Now the rest."),
    ...edit("src/a.ts", "2", "3"),
    ...call("znv_apply_patch", { patch }),
    ...call("znv_edit", { path: "/c.ts", old_string: "1", new_string: "2" }, "No", {
      isError: true,
    }),
    agentText("All done."),
    turnEnd("completed"),
  );
  expect(text()).toMatch(/All done\.Edited 2 files in ada\/shop\+5-3a\.ts · src\+4-3b\.ts\+1-0/);
  await press(/^a\.ts/);
  // The opened file lists its three changes in the order they were made. The end reads as "+1-0"
  // for b.ts, followed by "1 failed edit call".
  expect(text()).toMatch(
    /\/home\/ada\/shop\/src\/a\.ts-1\+2-2\+3-3\+4\+5b\.ts\+1-01 failed edit call/,
  );
});

test("a finished turn names the only file that it changed, once", () => {
  // The same two records serve several renders, while each call of the edit helper makes a new id.
  const [thought, answer] = [event({ t: "text", text: "Hm.", thinking: true }), agentText("Done.")];
  const whole = show(thought, ...edit("a.ts", "1", "2"), answer, turnEnd("completed"));
  expect(whole()).toMatch(/Done\.Edited 1 file in ada\/shop\+1-1a\.ts\+1-1Last edits/);
  // Unmounts the transcript before the next one, or the page would hold both and the name would be
  // found too often.
  cleanup();
  const lone = show(...edit("a.ts", "1", "2"), answer, turnEnd("completed"));
  // Without a match this is null or undefined, which fails the length check too.
  expect(lone()?.match(/a\.ts/g)).toHaveLength(1);
  cleanup();
  const stopped = show(thought, ...edit("a.ts", "1", "2"), turnEnd("cancelled"));
  expect(stopped()?.match(/a\.ts/g)).toHaveLength(1);
});

test("the files of a finished turn include emptied ones, and tell which were written as a whole", () => {
  const write = (path: string, content: string) => call("znv_write_file", { path, content });
  const text = show(...write("/b/a.py", ""), ...write("/b/c.yml", "1"), turnEnd("completed"));
  // The emptied a.py has no line counts after its "write" mark, yet it is one of the two files.
  expect(text()).toMatch(/Edited 2 files in b\+1-0a\.pywritec\.ymlwrite\+1-0/);
});

test("a call that the user denied is marked as denied, not as failed", () => {
  // The call and the request have different ids but the same tool and input, and are expected to
  // appear as one row.
  const text = show(
    toolStart("c1", "znv_bash", { command: "ls" }),
    gateStart("zoda:bash:1", "znv_bash", { command: "ls" }),
    gateAnswer("zoda:bash:1", { result: "denied", reason: "Not now" }),
    toolEnd("c1", "Denied.", { isError: true }),
  );
  // The end record says that the call failed, so the full list of icons is compared: a mark of
  // failure beside "Denied" would break it.
  expect(screen.getAllByRole("img").map(({ ariaLabel }) => ariaLabel)).toEqual(["Denied"]);
  expect(text()).toContain("Run lsDenied Bash: Not now");
});

test("folded calls that were stopped do not count as done", () => {
  // Both stopped calls name the same path but are counted by id, not by file, and so make two.
  const stop = (name: string) => call(name, { path: "a" }, "Stopped.", { stopped: true });
  const text = show(...stop("znv_bash"), ...stop("znv_edit"), ...call("znv_ls", {}));
  expect(text()).toContain("2 stopped calls, Listed 1 directory");
});

test("folded calls are counted by their tool's name, whatever that is", () => {
  // Plain objects inherit a property of this name, so a careless lookup of the tool in a table of
  // labels would find a function instead of nothing.
  const text = show(...call("constructor", {}), ...call("constructor", {}), agentText("Done."));
  expect(text()).toContain("2 constructor calls");
});

test.each([
  ["Ask Grace first.", "Ask Grace first."],
  ["Ask Grace first:\n- the import\n- the totals", "Show all of it"],
])("all that the user wrote when denying a call can be read: %j", async (reason, last) => {
  // There is no call here, so the request has to show the reason by itself.
  const text = show(
    gateStart("zoda:bash:1", "znv_bash", { command: "ls" }),
    gateAnswer("zoda:bash:1", { result: "denied", reason }),
  );
  expect(text()).toMatch(new RegExp(`${last}$`));
  // A reason of several lines is folded behind a button, and a single line is not. Pressing only
  // when needed lets both cases share the last check.
  if (!text()?.includes(reason)) await press(last);
  expect(text()).toContain(reason);
});

test("a patch that failed says which file it was for", () => {
  const patch = "*** Begin Patch\n*** Update File: src/cart/a.ts\n-1\n+2\n*** End Patch";
  show(...call("znv_apply_patch", { patch }, "No such line", { isError: true }));
  // The query throws when nothing matches, so it is the check itself. The call has no path of its
  // own, and the title is made from the one file in the patch.
  screen.getByRole("button", { name: "Edit a.ts · src/cart" });
});

test("an answered plan, a list of tasks and a sub-agent's job can be read again", async () => {
  const todos = [
    { content: "Look", status: "completed" },
    { content: "Change", status: "in_progress" },
  ];
  const text = show(
    toolStart("zoda:plan:1", "zoda_plan_review", { plan: "# The plan" }),
    gateAnswer("zoda:plan:1", { result: "approved" }),
    ...call("znv_todo", { todos }),
    agentText("Next."),
    ...call("Task", { description: "Find it", prompt: "Find **it** in src" }, "It is in a.ts"),
  );
  await press("Plan approved");
  screen.getByRole("heading", { name: "The plan" });
  await press("1 of 2 tasks done, now: Change");
  expect(screen.getAllByRole("listitem").map(({ textContent }) => textContent)).toEqual([
    "Look",
    "Change",
  ]);
  screen.getByLabelText("In progress");
  await press("Sub-agent: Find it");
  // The prompt is rendered as Markdown, so the asterisks around "it" are gone from the text.
  expect(text()).toContain("Find it in src");
  expect(text()).toContain("It is in a.ts");
});

// The columns are the case, the tool, its input, its result and what the opened call must show.
// The exit code is spelled in two ways on purpose, as both must be understood. A pattern that ends
// in $ also demands that nothing follows, and the s flag lets a dot span the lines of an output.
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
  [
    "a failed commit",
    "Bash",
    { command: "git commit" },
    { exitZoda: 1 },
    /Run git commit.*Exit code 1$/,
  ],
  ["a silent command", "Bash", { command: "cd" }, { exitZoda: 0, signal: null }, /with no output$/],
  [
    "texts, pictures and files",
    "get_issue",
    { id: 7 },
    {
      content: [
        { type: "text", text: "A cent\nis lost." },
        { type: "image", data: "iVBORw0KGgo", mimeType: "image/png" },
        { type: "resource", resource: { uri: "log://1", text: "0.01" } },
        { type: "resource", resource: { uri: "log://2", blob: "AAAA" } },
      ],
    },
    /id7A cent\nis lost\.\n\(image\)\n0\.01\n\(log:\/\/2\)$/,
  ],
  [
    "records that only look like parts",
    "list_shapes",
    {},
    [{ type: "image", name: "logo" }],
    /"name": "logo"/,
  ],
  [
    "a picture that was read",
    "Read",
    { file_path: "C:\\shop\\docs\\a.png" },
    [{ type: "image", source: { data: "iVBORw0KGgo" } }],
    /^Read a\.png · shop\/docsC:\\shop\\docs\\a\.png\(image\)$/,
  ],
])("an opened call reports %s", async (_, name, input, result, text) => {
  const whole = show(...call(name, input, result), userText("Next"));
  // Throws unless exactly one button is folded, so the call must start closed.
  const header = screen.getByRole("button", { expanded: false });
  await act(async () => header.click());
  // The parent holds the title and the opened body but not the user's next message, which lets
  // patterns be tied to the end.
  expect(header.parentElement?.textContent).toMatch(text);
  // Matters for the two commits that end with exit code 1: no row may claim that they succeeded.
  expect(whole()).not.toContain("Committed");
});

test("a command shows the arguments and the environment that it ran with", async () => {
  const input = { command: "npm", args: ["publish", "it's"], env: { CI: "1" } };
  const text = show(...call("znv_bash", input, { stdout: "ok" }));
  // A quote inside a quoted argument is written by closing the quotes, adding an escaped quote and
  // opening them again. The environment is looked for in front of the command once it is open.
  await press("Run npm publish 'it'\\''s'");
  expect(text()).toContain("CI=1 npm publish 'it'\\''s'");
});

test.each([
  ["a call", [toolStart("c1", "znv_bash", { command: "make" })]],
  ["a request without a call", []],
])("what a sub-agent does comes below %s for which another one waits", (_, calls) => {
  // The request is left unanswered, so its buttons are on the page, and "Deny" marks their place
  // between the reader's two messages.
  const text = show(
    agentText("I read.", { agent: "reader" }),
    ...calls,
    gateStart("zoda:bash:1", "znv_bash", { command: "make" }),
    agentText("I have read.", { agent: "reader" }),
  );
  expect(text()).toMatch(/I read\..*make.*Deny.*I have read\./s);
});

test.each([
  [
    "what agents did for single jobs is put together",
    `_${"0a".repeat(8)}`,
    "Assistant Reader Tester Assistant Assistant",
    /Reading one\..*Reading two\..*Read\..*Testing one\..*Testing two\./s,
  ],
  [
    "agents who answer each other keep their order",
    "",
    "Assistant Reader Tester Reader Assistant Tester Reader Assistant Assistant",
    /Reading one\..*Testing one\..*Reading two\..*Testing two\..*Read\./s,
  ],
])("%s once a later turn has followed", (_, job, after, order) => {
  // The transcript's own function is used because the records are shown twice, the second time
  // with one message more.
  const { show, text } = openTranscript();
  // The job is a suffix of the agent's name. With one, the three messages of the reader come
  // together under one label, and so do the two of the tester. Without one, the order of the
  // records stays.
  const say = (role: string, said: string) => agentText(said, { agent: `agent_${role}${job}` });
  const first = [
    userText("Go"),
    turnStart(),
    agentText("Two can look."),
    say("reader", "Reading one."),
    say("tester", "Testing one."),
    say("reader", "Reading two."),
    agentText("I wait."),
    say("tester", "Testing two."),
    say("reader", "Read."),
    agentText("All done."),
    turnEnd("completed"),
  ];
  // Lists the speaker labels in page order. The messages avoid these exact words, so only labels
  // match.
  const speakers = () =>
    text()
      ?.match(/Assistant|Reader|Tester/g)
      ?.join(" ");
  const before = "Assistant Reader Tester Reader Assistant Tester Reader Assistant";
  show(...first, userText("Next"));
  expect(speakers()).toBe(before);
  // The user's message alone changes nothing. A message of turn t2 settles the first turn, and
  // only then is its work gathered.
  show(...first, userText("Next"), agentText("Of course.", { turn: "t2" }));
  expect(speakers()).toBe(after);
  expect(text()).toMatch(order);
  // In both cases the main agent's own messages keep their order around the gathered work.
  expect(text()).toMatch(/I wait\..*All done\..*Next.*Of course\./s);
});
