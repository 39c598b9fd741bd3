/** What a reader can tell of an agent's work once it is done. */
import { act, render, screen } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import {
  agentText,
  gateAnswer,
  gateStart,
  messagesOf,
  toolEnd,
  toolStart,
  turnEnd,
  turnStart,
  userText,
} from "@zanvo/zoda/projection/testing/transcriptRows";
import { expect, test } from "vitest";
import { SessionTranscript } from "./sessionTranscript";

function show(...records: unknown[]) {
  const host = setTestHost({});
  const { container } = render(
    <ZanvoZodaHostProvider host={host}>
      <SessionTranscript sessionId="s1" onForked={() => {}} />
    </ZanvoZodaHostProvider>,
  );
  act(() =>
    host.store
      .getSnapshot()
      .applySessionMessages("s1", messagesOf(userText("Go"), turnStart(), ...records)),
  );
  return () => container.textContent;
}

async function press(name: string | RegExp): Promise<void> {
  await act(async () => screen.getByRole("button", { name }).click());
}

let calls = 0;
function call(name: string, args: object, result: unknown = "Done.", fields = {}): unknown[] {
  const id = `c${++calls}`;
  return [toolStart(id, name, { ...args }), toolEnd(id, result, fields)];
}

const edit = (path: string, old_string: string, new_string: string) =>
  call("znv_edit", { path: `/home/ada/shop/${path}`, old_string, new_string });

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
  expect(text()).toMatch(/-1\+2-2\+3-3\+4\+5b\.ts\+1-01 failed edit call/);
});

test("a call that the user denied is marked as denied, not as failed", () => {
  const text = show(
    toolStart("c1", "znv_bash", { command: "ls" }),
    gateStart("zoda:bash:1", "znv_bash", { command: "ls" }),
    gateAnswer("zoda:bash:1", { result: "denied", reason: "Not now" }),
    toolEnd("c1", "Denied.", { isError: true }),
  );
  expect(screen.getAllByRole("img").map(({ ariaLabel }) => ariaLabel)).toEqual(["Denied"]);
  expect(text()).toContain("Run lsDenied Bash: Not now");
});

test("folded calls that were stopped do not count as done", () => {
  const stop = (name: string) => call(name, { path: "a" }, "Stopped.", { stopped: true });
  const text = show(...stop("znv_bash"), ...stop("znv_edit"), ...call("znv_ls", {}));
  expect(text()).toContain("2 stopped calls, Listed 1 directory");
});

test("folded calls are counted by their tool's name, whatever that is", () => {
  const text = show(...call("constructor", {}), ...call("constructor", {}), agentText("Done."));
  expect(text()).toContain("2 constructor calls");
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
  expect(text()).toContain("Find it in src");
  expect(text()).toContain("It is in a.ts");
});

test("a command shows the arguments and the environment that it ran with", async () => {
  const input = { command: "npm", args: ["publish", "it's"], env: { CI: "1" } };
  const text = show(...call("znv_bash", input, { stdout: "ok" }));
  await press("Run npm publish 'it'\\''s'");
  expect(text()).toContain("CI=1 npm publish 'it'\\''s'");
});

test("what each sub-agent did stands together, though they worked at the same time", () => {
  const by = (agent: string, text: string) => agentText(text, { agent });
  const text = show(
    agentText("Two can help."),
    by("coder_1", "a1"),
    by("coder_2", "b1"),
    by("coder_1", "a2"),
    agentText("Thanks."),
    by("coder_2", "b2"),
  );
  expect(text()).toMatch(/Two can help.*a1.*a2.*b1.*b2.*Thanks/s);
});
