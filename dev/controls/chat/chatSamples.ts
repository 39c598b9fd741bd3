/** The conversations that the chat's families show. */
import type { AgentChatMessage } from "@zanvo/zoda/agentChat";
import { agentText, toolCall, userText } from "@zanvo/zoda/agentChat/testing/testChat";

/**
 * The code before the sample edit. It waits 1000 ms whatever the attempt. The edit call below and
 * the diffs among the tool call samples show it against NEW_CODE.
 */
export const OLD_CODE =
  "export function retry(attempt) {\n  const delay = 1000;\n  return wait(delay);\n}\n";
/**
 * Differs from OLD_CODE in two of its four lines, which is why the edited files sample counts 2
 * additions and 2 deletions. Attempt 1 gives 2000 ms; attempt 5 would give 32,000 and is capped at
 * 30,000, as the table in MARKDOWN says.
 */
export const NEW_CODE =
  "export function retry(attempt) {\n  const delay = Math.min(1000 * 2 ** attempt, 30_000);\n  return wait(delay + jitter(delay));\n}\n";
/**
 * Names count from one and values from zero: the text runs from "const line1 = 0;" to "const
 * line40 = 39;".
 */
export const LONG_FILE = Array.from(
  { length: 40 },
  (_, line) => `const line${line + 1} = ${line};`,
).join("\n");

/**
 * One answer that mixes many kinds of Markdown, including a nested list, a table, fenced code, an
 * image and a block of options. The backticks are escaped because the text is itself a template
 * literal. The quote's link has a javascript target to show that it stays text.
 */
const MARKDOWN = `## What changed

The client now backs off **exponentially** in \`retry()\`, with *a little* jitter. See https://example.com/backoff.

1. Delays double with every attempt
   - capped at 30 seconds
2. The tests cover the cap

| Attempt | Before | After |
|---|---|---|
| 1 | 1 s | 2 s |
| 5 | 1 s | 30 s |

\`\`\`ts
const delay = Math.min(1000 * 2 ** attempt, 30_000);
\`\`\`

> Links such as [this one](javascript:alert) stay text.

![A chart of the delays](/tmp/delays.png)

---

<options>
<option>Open a pull request</option>
<option>Keep going</option>
</options>`;

/**
 * The fields that messages of one turn share. The time is taken when this is called, so 12 minutes
 * becomes 720,000 ms before the module loaded.
 */
const turn = (id: string, minutesAgo: number) => ({
  turn: id,
  createdAt: Date.now() - minutesAgo * 60_000,
  turnModel: "sample-large",
  turnTokens: 1840,
});
/**
 * Returns LONG_FILE whatever the path, so the path changes only what the call claims to have read.
 */
const read = (id: string, path: string, fields: Partial<AgentChatMessage>) =>
  toolCall(id, { name: "znv_read", input: { path }, result: LONG_FILE }, fields);

/**
 * Has no result or permission, so that a caller can spread it and add its own.
 */
const edit = {
  name: "znv_edit",
  input: { path: "src/net/retry.ts", old_string: OLD_CODE, new_string: NEW_CODE },
};
/**
 * Leaves out state and result, because the same command appears both finished and running.
 */
const test = { name: "znv_bash", input: { command: "npm test", cwd: "~/code/client" } };

/**
 * Has one task in each of three statuses.
 */
const tasks = {
  name: "znv_todo",
  input: {
    todos: [
      { content: "Find the delay", status: "completed" },
      { content: "Let it grow", status: "in_progress" },
      { content: "Run the tests", status: "pending" },
    ],
  },
};

const first = turn("t1", 12);
/**
 * The three reads stand next to each other, with no text between them, so the transcript gets a
 * run of similar calls.
 */
export const FINISHED_TURN = [
  userText("ask", {
    ...first,
    text: "The client hammers the server when it is down. Can you fix that?",
  }),
  agentText("thought", {
    ...first,
    isThinking: true,
    text: "The retry delay is probably fixed. I should read the network code first.",
  }),
  read("read-1", "src/net/retry.ts", first),
  read("read-2", "src/net/client.ts", first),
  read("read-3", "src/net/retry.test.ts", first),
  agentText("comment", {
    ...first,
    text: "The delay never grows. I will change that and run the tests.",
  }),
  toolCall("tasks", tasks, first),
  toolCall("edit", edit, first),
  toolCall("test", { ...test, result: { stdout: "12 passed\n", exitZoda: 0 } }, first),
  agentText("answer", { ...first, text: MARKDOWN }),
];

/**
 * Shared by the next two conversations, which therefore have the same turn id. Show them in
 * separate transcripts.
 */
const second = turn("t2", 2);
/**
 * Puts a permission that was approved once beside one that is still pending. The pending call is
 * last and already has the state "running".
 */
export const AWAITING_PERMISSION = [
  userText("push", { ...second, text: "Ship it." }),
  toolCall(
    "grep",
    { name: "znv_grep", input: { pattern: "retry", path: "src" }, result: "src/net/retry.ts:1" },
    second,
  ),
  toolCall(
    "lint",
    {
      name: "znv_bash",
      state: "error",
      input: { command: "npm run lint" },
      result: { stderr: "1 problem", exitZoda: 1 },
    },
    second,
  ),
  toolCall(
    "fix",
    { ...edit, permission: { id: "gate-1", status: "approved", scope: "once" } },
    second,
  ),
  toolCall(
    "gated",
    {
      name: "znv_bash",
      state: "running",
      input: { command: "git push origin main" },
      permission: { id: "gate-2", status: "pending" },
    },
    second,
  ),
];

/**
 * The user's message must stay first: the streaming sample takes just that one with slice(0, 1).
 */
export const LIVE_WORK = [
  userText("go", { ...second, text: "Run the tests again." }),
  agentText("plan", { ...second, agent: "agent_reviewer", text: "Checking the change first." }),
  read("look", "src/net/retry.ts", { ...second, agent: "agent_reviewer" }),
  toolCall("running", { ...test, state: "running" }, { ...second, agent: "agent_reviewer" }),
];

/**
 * These carry no turn fields. The warning has the same kind as the event before it and differs by
 * its servicePresentation.
 */
export const NOTICES = [
  agentText("milestone", { kind: "system", text: "Plan approved with edits enabled" }),
  agentText("event", { kind: "agent-event", text: "Turn stopped before finishing." }),
  agentText("warning", {
    kind: "agent-event",
    servicePresentation: "warning",
    text: "The provider is busy. Retrying in 20 seconds.",
  }),
  agentText("error", { kind: "agent-error", text: "The agent stopped with an error." }),
];
