/*
 * Checks what a single transcript row becomes as a store message, and how hidden blocks are cut
 * from finished and from growing text. Rows come from shared builders and pass through `project`,
 * whose result is a message or null. The two text functions are also called directly, with exact
 * results, since whitespace matters there. The last test guards their running time on very long
 * input.
 */
import { describe, expect, it } from "vitest";
import {
  agentText,
  event,
  gateStart,
  notice,
  toolEnd,
  transcript,
  turnEnd,
  userText,
} from "../testing/transcriptRows";
import { stripHiddenContent, visibleStreamingText } from "./hiddenContent";
import { toStoreMessage } from "./rowMessage";

/**
 * The local id is laid over the built row, and the message of the first row is returned. As the
 * expectations show, that row has the id "m1", seq 1 and the creation time 1000.
 */
function project(record: unknown, localId: string | null = null) {
  return transcript(record).map((row) => toStoreMessage({ ...row, localId }))[0];
}

describe("toStoreMessage", () => {
  // Its id and time differ from the row's, so the test can tell that the envelope's own values
  // win.
  const wrapped = {
    type: "session",
    data: { id: "w", role: "agent", time: 7, ev: { t: "text", text: "hi" } },
  };

  // Several entries settle which of two signals wins. A call both stopped and denied counts as an
  // error, and `exitZoda` 2 marks a failure while a `status` of 200 does not. The user's
  // "<zn-hide>" stays because only agent text is stripped. The entry { toString: 1 } would make
  // `String()` throw, so it is expected as JSON. Limits of 5 and 0 read as a limit hit, a lone 5
  // does not, and a turn that failed with 5 left gets the general error text.
  it.each<[string, unknown, object]>([
    ["a row that did not decrypt", null, { id: "m1", kind: "agent-text", text: null }],
    ["a bare text", "a<zn-hide>{}</zn-hide>", { kind: "agent-text", text: "a" }],
    [
      "a user record",
      userText("sent", { displayText: "shown" }),
      { kind: "user-text", text: "shown" },
    ],
    [
      "a wrapped envelope",
      { role: "session", content: wrapped },
      { id: "w", createdAt: 7, text: "hi" },
    ],
    [
      "a user's envelope",
      agentText("<zn-hide>", { role: "user" }),
      { kind: "user-text", text: "<zn-hide>" },
    ],
    ["reasoning", event({ t: "text", text: "hm", thinking: true }), { isThinking: true }],
    [
      "a milestone",
      notice("a.b", "milestone", "Done"),
      { kind: "system", role: "system", serviceZoda: "a.b" },
    ],
    ["an error notice", notice("", "error", "No"), { kind: "agent-error", serviceText: "No" }],
    [
      "an unknown presentation",
      notice("", "loud", "Hi"),
      { kind: "agent-event", servicePresentation: "detail" },
    ],
    [
      "a gate",
      gateStart("g", "znv_bash", {}, { expiresAt: 9 }),
      { text: "znv_bash", tool: { permission: { status: "pending", expiresAt: 9 } } },
    ],
    [
      "a stopped call",
      toolEnd("c", null, { stopped: true }),
      { text: "Tool completed", tool: { state: "stopped" } },
    ],
    [
      "a denied call",
      toolEnd("c", null, { stopped: true, permissions: { result: "denied" } }),
      { text: "Tool failed", tool: { state: "error" } },
    ],
    ["a failed command", toolEnd("c", { exitZoda: 2 }), { tool: { state: "error" } }],
    ["an HTTP status in a result", toolEnd("c", { status: 200 }), { tool: { state: "completed" } }],
    [
      "a tool list with a hostile entry",
      toolEnd("c", 1, { permissions: { allowedTools: [5, { toString: 1 }] } }),
      { tool: { permission: { allowedTools: ["5", '{"toString":1}'] } } },
    ],
    [
      "an image",
      event({ t: "file", name: "a.png", image: {} }),
      { text: "Attached image: a.png", tool: { input: { image: { width: 0 } } } },
    ],
    [
      "a blocked turn",
      turnEnd("BLOCKED"),
      { kind: "agent-error", text: "The agent stopped: planning is blocked." },
    ],
    [
      "a turn that its provider failed",
      event({ t: "turn-end", status: "failed", providerId: "acme", zoda: "rate" }),
      { kind: "agent-event", text: "The acme route hit a usage limit." },
    ],
    [
      "a report of limits that are not used up",
      event({ t: "provider-status", provider: "acme", limits: [{ name: "tokens", remaining: 5 }] }),
      { text: "The acme route reported a provider status update." },
    ],
    [
      "a report of a limit that is used up",
      event({
        t: "provider-status",
        limits: [
          { name: "tokens", remaining: 5 },
          { name: "week", remaining: 0 },
        ],
      }),
      { text: "The provider route hit a usage limit." },
    ],
    [
      "a refusal with something left of the limits",
      event({
        t: "provider-status",
        errorZoda: "quota",
        limits: [{ name: "tokens", remaining: 5 }],
      }),
      { text: "The provider route hit a usage limit." },
    ],
    [
      "a turn that failed although something was left of the limits",
      event({
        t: "turn-end",
        status: "failed",
        providerStatus: { limits: [{ name: "tokens", remaining: 5 }] },
      }),
      { kind: "agent-error", text: "The agent stopped with an error." },
    ],
    [
      "a turn that failed otherwise",
      event({ t: "turn-end", status: "failed", zoda: "disk_full" }),
      { kind: "agent-error", text: "The agent stopped with an error." },
    ],
    [
      "a turn that carries its provider's report",
      event({ t: "turn-end", status: "failed", providerFailure: { message: "Key revoked" } }),
      { text: "Key revoked" },
    ],
    ["an agent's hidden block", agentText("a<zn-hide>{}</zn-hide>"), { text: "a" }],
    ["an unknown record's hidden block", { text: "a<zn-hide>{}</zn-hide>" }, { text: "a" }],
    ["a notice's summary", event({ t: "service", text: "long", summary: "s" }), { text: "s" }],
    [
      "a call that reports an error",
      toolEnd("c", "", { isError: true }),
      { tool: { state: "error" } },
    ],
    ["an envelope without a text id", agentText("a", { id: 5 }), { id: "m1", role: "session" }],
    ["an envelope without an event", event({}, { ev: null }), { id: "m1", role: "session" }],
  ])("projects %s", (_name, record, expected) => {
    // `toMatchObject` ignores fields that an entry does not list, so each one states just what its
    // case is about.
    expect(project(record)).toMatchObject(expected);
  });

  // Rows that must not show up as messages. "constructor" is there because a plain property lookup
  // would find it on every object, through the prototype, and take it for a known status.
  it.each<[string, unknown]>([
    ["a mistyped thinking flag", event({ t: "text", text: "a", thinking: "yes" })],
    ["a text that is none", event({ t: "text", text: {} })],
    ["a notice without text", event({ t: "service", text: {} })],
    ["a steering echo", notice("", "detail", "User: go on")],
    ["a notice from the user's role", event({ t: "service", text: "a" }, { role: "user" })],
    ["a completed turn", turnEnd("completed")],
    ["an inherited name as a status", turnEnd("constructor")],
    ["an unknown event", event({ t: "later" })],
  ])("yields nothing for %s", (_name, record) => {
    // Null and not undefined: the row exists but is dropped on purpose.
    expect(project(record)).toBeNull();
  });

  it("gives only user texts the row's local id", () => {
    expect(project(userText("a"), "local")?.localId).toBe("local");
    // The property must be absent altogether; one set to null would fail here.
    expect(project(agentText("a"), "local")).not.toHaveProperty("localId");
  });

  it("passes an unknown record through, without mistyped fields or the marks of unsent messages", () => {
    // The numeric id, the object as text, the numeric turn and the string as tool have the wrong
    // types. `own` is a field the projection does not know, and it must survive.
    const record = {
      id: 5,
      kind: "note",
      own: [1],
      text: {},
      turn: 3,
      tool: "x",
      pendingSend: true,
      pendingReconciliation: true,
    };
    // `toEqual` compares the whole message, so a dropped field that came back with a value would
    // fail. The id, seq and creation time are the row's own.
    expect(project(record)).toEqual({ id: "m1", seq: 1, createdAt: 1000, kind: "note", own: [1] });
  });
});

describe("hidden content", () => {
  // The first text has no open tag and so keeps even its outer whitespace. In the third, the cut
  // leaves "a \n\n\n\nb", which loses the space before the newline and then all newlines but one.
  // In the fourth, the escaped quote keeps the string open, so the close tag inside it does not
  // count. "[1]" is no JSON object, so that block never ends and the "b" is hidden with it.
  it.each([
    [" plain \n\n", " plain \n\n"],
    ['a <zn-hide> {"k":1} </zn-hide> b', "a  b"],
    ["a \n\n<zn-hide>{}</zn-hide>\n\nb", "a\nb"],
    ['a<zn-hide>{"k":"\\"</zn-hide>"}</zn-hide>b', "ab"],
    ["a<zn-hide>[1]</zn-hide>b", "a"],
    ['a<zn-hide>{"k":', "a"],
  ])("strips %j to %j", (text, visible) => {
    expect(stripHiddenContent(text)).toBe(visible);
  });

  // A tail that could still grow into the open tag is held back, even a lone "<". In the last text
  // the "<" is followed by more, so it is shown, and the newlines stay because streaming text is
  // not tidied.
  it.each([
    ["a <zn-hi", "a "],
    ["a <", "a "],
    ["a<zn-hide b", "a"],
    ["a\n\n<zn-hide>{}</zn-hide>b < c", "a\n\nb < c"],
  ])("shows the streaming text %j as %j", (text, visible) => {
    expect(visibleStreamingText(text)).toBe(visible);
  });

  // A quadratic scan of these takes minutes, and the test times out.
  it("stays fast on a flood of close tags and spaces", () => {
    // All the close tags lie inside a JSON string that never ends, so one pass must step over them
    // without trying to parse at each.
    expect(visibleStreamingText(`a<zn-hide>{"k":"${"</zn-hide>".repeat(200_000)}`)).toBe("a");
    // The lookbehind in `stripHiddenContent` lets a match start only at the first space of a run,
    // not at each of the million. The open tag is needed, as text without one is returned before
    // the patterns run.
    expect(stripHiddenContent(`${" ".repeat(1_000_000)}a<zn-hide>`)).toBe("a");
  });
});
