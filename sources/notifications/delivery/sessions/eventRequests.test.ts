/*
 * Checks what mapping a session event to a request does to its text and kind: reports lose their
 * markdown, texts that need the user keep it, and a failed command overrides the kind the event
 * states.
 */
import { expect, test } from "vitest";
import { ordinarySessionRequest } from "./eventRequests";

const MARKDOWN =
  "## Changes\n\n- **Moved** [`src/a.ts`](src/a.ts#L7)\n- [ ] Delete `b`\n\n212. [Log](https://ci.example/7)";

test.each([
  ["session.completed", "Changes\nMoved src/a.ts\n[ ] Delete b\n\n212. Log (https://ci.example/7)"],
  ["session.awaitingApproval", MARKDOWN],
  ["agent.contact", MARKDOWN],
])("the text of a %s is %j", (category, body) => {
  expect(ordinarySessionRequest("sess_1", { category, body: MARKDOWN }).body).toBe(body);
});

// The address repeats ":1" 300,000 times, so a conversion that rescans it at each step would run
// out of time. Comparing to a boolean keeps both huge strings out of a failure message.
test("a report with a long address is read in linear time", () => {
  const address = `https://a.example/~~${":1".repeat(300_000)}~~`;
  const event = { category: "execution.checkpoint", body: `[Log](${address})` };
  expect(ordinarySessionRequest("sess_1", event).body === `Log (${address})`).toBe(true);
});

test("a background command that failed is reported as an error", () => {
  const event = { id: "background-command:1", category: "task.done", kind: "success" };
  const kindAfter = (body: string) => ordinarySessionRequest("sess_1", { ...event, body }).kind;
  expect(["ls\nExit code: 0", "ls\nExit code: 1"].map(kindAfter)).toEqual(["success", "error"]);
});
