/*
 * Opens a whole transcript on a store, feeds it records and session news, and reads the result by
 * role and text as a user would meet it. `show` is given the full list of records each time, so a
 * later call repeats the earlier rows and adds to them. Session state and streamed text reach the
 * store separately, which lets a test choose the order in which they arrive. The tests from
 * `openWorking` on depend on that order: they check where a streamed text stands, and when it
 * goes, before and after its stored message comes.
 */
import { act, screen } from "@testing-library/react";
import {
  agentText,
  event,
  gateStart,
  notice,
  toolEnd,
  toolStart,
  turnEnd,
  turnStart,
  userText,
} from "@zanvo/zoda/projection/testing/transcriptRows";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createChatRuntime } from "./chatAdapter";

import { openTranscript, press } from "./testing/openTranscript";

// Only timeouts are faked. Promises and intervals run as usual, so awaited presses still finish
// without a test moving the clock.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

test("finished work follows its answer, folded unless it is a lone call", () => {
  const { show } = openTranscript();
  // Start and end share the id, which makes them one finished call rather than two rows.
  const read = (id: string) => [toolStart(id, "znv_read", { path: id }), toolEnd(id, "text")];
  show(...read("a.ts"), agentText("Done"));
  screen.getByRole("button", { name: "Read a.ts" });
  show(...read("a.ts"), ...read("b.ts"), agentText("Done"));
  screen.getByRole("button", { name: "Read 2 files" });
});

// Opens a call while the agent works, then lets the turn end around it. The work may fold behind
// the answer only once the reader jumps to the latest message.
test("what the reader opened stays open and in its place until the list follows again", async () => {
  const { show, store, container } = openTranscript();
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
  // The element itself is kept, since a search by text would also find a copy that was mounted
  // anew and had lost its place.
  const output = screen.getByText("<output of a>");
  records.push(...command("c"), ...command("d"), agentText("<answer>"));
  show(...records);
  setBusy(false);
  expect(output.isConnected).toBe(true);
  expect(container.textContent).toMatch(/output of a.*make d.*<answer>/s);

  await press("Jump to latest message");
  expect(container.textContent).toMatch(/<answer>.*Ran 4 commands/s);
  await press("Ran 4 commands");
  // The group has just been unfolded, and the output shows without another press: the call inside
  // it is still open.
  screen.getByText("<output of a>");
});

test("a screen reader hears when the agent works, waits and has finished, but not its text", () => {
  const { show, store } = openTranscript();
  const setBusy = (isBusy: boolean) =>
    act(() => store.applySessions([{ id: "s1", thinking: isBusy, turnInFlight: isBusy }]));
  show(userText("Build"));
  // The same element is read throughout, so the status has to change its text in place instead of
  // being replaced.
  const status = screen.getByRole("status");
  expect(status.textContent).toBe("");
  setBusy(true);
  expect(status.textContent).toBe("The agent is working.");
  const request = gateStart("zoda:bash:1", "znv_bash", { command: "make" });
  // The text of another agent comes after the request and must not turn the status back to
  // working.
  show(userText("Build"), request, agentText("Another helper works on", { agent: "reader" }));
  expect(status.textContent).toBe("The agent waits for you.");
  show(userText("Build"), agentText("Done"));
  setBusy(false);
  expect(status.textContent).toBe("The agent's turn has ended.");
});

// The first message has 750 line breaks on each side, so 1501 lines. The other two have too few
// lines for a count to tell the reader anything, so their button names none.
test.each([
  ["many lines", "line\n".repeat(750), "Show all 1501 lines"],
  ["a few lines that wrap", `${"word ".repeat(200)}\n`, "Show all of it"],
  ["one endless line", "word ".repeat(2500), "Show all of it"],
])("a message of %s shows its start and its end until it is unfolded", async (_, half, toggle) => {
  const { show, container } = openTranscript();
  show(userText(`<start>${half}<middle>${half}<end>`));
  expect(container.textContent).toMatch(/<start>.*<end>/s);
  // Even the shortest of the three messages has 2022 characters, so this limit can only be met if
  // something is left out.
  expect(container.textContent?.length).toBeLessThan(2000);
  await press(toggle);
  screen.getByText(/<middle>/);
});

test("a pasted log shows ten lines, the gap and what is asked below it", () => {
  const { show } = openTranscript();
  const log = Array.from({ length: 40 }, (_, index) => `${index + 1} ${"settled ".repeat(18)}`);
  show(userText([...log, "", "Why?"].join("\n")));
  const shown = screen.getByText(/settled/).textContent?.split("\n");
  const starts = shown?.map((line) => line.split(" ", 1)[0]);
  expect(starts).toEqual([..."123456789", "10", "[…", "38", "39", "40", "", "Why?"]);
});

test("a failed turn shows its commentary, its calls with their outcomes, and its error", () => {
  const { show, container } = openTranscript();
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
  // The calls `b` and `d` failed. A call that fails inside a group of three must still be marked,
  // not only the one that stands alone.
  expect(screen.getAllByRole("img", { name: "Failed" })).toHaveLength(2);
});

test("a text beyond the formatting limits and a call of many edits show whole, in few views", () => {
  const { show, container } = openTranscript();
  const edits = Array.from({ length: 101 }, (_, line) => ({ newText: `line ${line}` }));
  show(
    agentText(`${"*a".repeat(20_000)}last`),
    gateStart("zoda:edit:/a:1", "znv_edit", { path: "a", edits }),
  );
  expect(container.textContent).toMatch(/last.*line 100/s);
  expect(container.querySelectorAll("*").length).toBeLessThan(200);
});

// The hundred blank texts come after the answer. If each took up a row, the answer would lie too
// far from the end to be rendered.
test("a run of blank texts does not push the conversation out of the rendered rows", () => {
  openTranscript().show(
    agentText("The answer"),
    ...Array.from({ length: 100 }, () => agentText(" ")),
  );
  screen.getByText("The answer");
});

test("messages that share an id each show once, in order", () => {
  const { show, container } = openTranscript();
  const twins = ["<one>", "<two>"].map((text) => agentText(text, { id: "same" }));
  show(userText("<first>"), ...twins);
  // Rows are added before and after the twins, so neither the id nor the position alone can tell
  // them apart between the two renders.
  show(agentText("<first>", { id: "other" }), ...twins, agentText("<last>"));
  // Lists each marker found, so a message shown twice would appear as an extra entry.
  expect(container.textContent?.match(/<\w+>/g)).toEqual(["<first>", "<one>", "<two>", "<last>"]);
});

test("a failed fork says why, and its retry repeats the same operation", async () => {
  const forkConversation = vi
    .fn()
    .mockRejectedValueOnce(new Error("The server is busy."))
    .mockResolvedValue({ sessionId: "sess_2" });
  const { show, onForked, container } = openTranscript({ forkConversation });
  show(userText("Hello"), agentText("Hi"), turnEnd("completed"));
  await press("Fork from here", 1);
  expect(container.textContent).toContain("The server is busy.");
  await press("Fork from here", 1);
  expect(forkConversation.mock.calls[0]).toEqual([
    "s1",
    { operationId: expect.any(String), messageSeq: 2 },
  ]);
  // The first comparison accepts any string as the operation id. This one demands the same id
  // again, by which the retry can be recognised as the same request.
  expect(forkConversation.mock.calls[1]).toEqual(forkConversation.mock.calls[0]);
  expect(onForked).toHaveBeenCalledExactlyOnceWith("sess_2");
});

// Of the five links only the one with a web address becomes a link. The one without a scheme is
// left out as well, although a browser would complete it.
test("agent text loads nothing, interprets no markup and links only to the web", () => {
  const { show, container } = openTranscript();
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
  // The selector covers inline backgrounds besides images and scripts, since those would load
  // something too.
  expect(container.querySelector("img, script, [style*='url(']")).toBeNull();
  expect(container.textContent).toContain("<script>alert(1)</script>");
});

test("a link that claims to lead to another host says where it leads", () => {
  const { show, container } = openTranscript();
  for (const text of ["https://github.com/a", "github.com/a"]) {
    const link = (address: string) => `[${text}](${address})`;
    // Both links carry the same text. The second differs from it in path and in the case of the
    // host's letters, which is no other host, so nothing is added to it.
    show(agentText(`${link("https://evil.example/b")}, ${link("https://GitHub.com/c")}.`));
    expect(container.textContent).toContain(`${text} (https://evil.example/b), ${text}.`);
  }
});

// The odd records come before a normal one, so a failure in any of them would take "Still here"
// down with it.
test("a record that poses as a group, or holds no text, does not break the transcript", () => {
  const { show } = openTranscript();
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
  const { show, store } = openTranscript({ onSessionVisible });
  act(() => store.setSessionMessagesLoadState("s1", { status: "error", error: "Failed to fetch" }));
  // The raw error of the failed load is turned into a sentence for the user.
  screen.getByText(/^The server cannot be reached/);
  await press("Try again");
  expect(onSessionVisible).toHaveBeenCalledExactlyOnceWith("s1");
  // No records at all still count as a finished load, which is what sets an empty session apart
  // from a failed one.
  show();
  screen.getByText("No messages yet");
});

test("streaming hides a begun hidden block and leaves the runtime's other values identical", () => {
  const { host, store, show } = openTranscript();
  show(userText("Go"));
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
  // The text ends in the middle of an opening tag. It is held back from the bracket on, so the
  // reader never sees half a tag.
  expect(runtime.getStreamingText("s1")?.text).toBe("Done ");
  // Two reads must give the same object. A value built anew at each read would look like a change
  // to whoever compares by identity.
  expect(runtime.getStreamingText("s1")).toBe(runtime.getStreamingText("s1"));
  expect(runtime.getMessages("s1")).toBe(messages);
  expect(runtime.getLocalSettings()).toBe(settings);
});

/** A session whose agent works. */
function openWorking() {
  // The session does not work yet at this point: each test calls `work(true)` when its story needs
  // it, before or after the first records.
  const transcript = openTranscript();
  const { store } = transcript;
  let seq = 0;
  const work = (inFlight: boolean) =>
    act(() => store.applySessions([{ id: "s1", thinking: inFlight, turnInFlight: inFlight }]));
  // Takes the whole text so far, not just what was added. The number rises with each call, across
  // turns too, and the clock then moves 100 ms so that timeouts due by then run before the test
  // reads.
  const stream = (text: string, { thinking = false, turn = "t1" } = {}) =>
    act(() => {
      const entry = { thinking, model: null, providerId: null, turn, updatedAt: 1 };
      store.applyStreamingText("s1", { ...entry, text, seq: ++seq });
      vi.advanceTimersByTime(100);
    });
  // The news that the work has ended comes first, and the streamed text is cleared after it.
  // Neither adds a record, so the stored messages still say nothing about the end.
  const endTurn = () => {
    work(false);
    act(() => store.applyStreamingText("s1", null));
  };
  return { ...transcript, work, stream, endTurn, text: () => transcript.container.textContent };
}

// Neither call has an end record. Once the agent rests, the command can no longer finish, but the
// question can still be answered.
test("no call runs on after its turn, but a request still waits", () => {
  const { show, work } = openWorking();
  const question = {
    header: "Colour",
    question: "Which one?",
    choices: ["Red", "Blue"].map((id) => ({ id, label: id, description: id })),
    recommended_choice_id: "Red",
  };
  work(true);
  show(
    userText("Go"),
    toolStart("a", "znv_bash", { command: "npm test" }),
    toolStart("b", "znv_ask", question),
  );
  work(false);
  screen.getByRole("img", { name: "Stopped" });
  screen.getByRole("img", { name: "Waiting for your answer" });
});

// The session's error state alone brings the notice. The record of a failed turn explains the end
// itself, so the notice would say it twice.
test("a turn that was given up says so, unless its agent has said why it failed", () => {
  const { show, store, text } = openTranscript();
  act(() => store.applySessions([{ id: "s1", attention: "error" }]));
  show(userText("Go"), agentText("Working"));
  expect(text()).toContain("stopped responding");
  show(userText("Go"), agentText("Working"), turnEnd("failed"));
  expect(text()).not.toContain("stopped responding");
});

test("a streamed text stays while the user's next message is on its way", () => {
  const { store, show, work, stream } = openWorking();
  const sent = { id: "m2", localId: "m2", seq: null, createdAt: 2, pendingReconciliation: true };
  show(userText("Go"));
  work(true);
  stream("First I look");
  // Both changes happen in one step, as the text is cleared just when the sent message appears.
  // That message has no sequence number yet and must not count as the one that replaces the text.
  act(() => {
    store.applyStreamingText("s1", null);
    store.upsertSessionMessageByLocalId("s1", { ...sent, kind: "user-text", text: "Be quick" });
  });
  screen.getByText("First I look");
});

// The same message is shown twice, and only the record before it differs. In an open turn it
// steers the agent, so the text belongs below it. After the stop it begins a new turn.
test("a streamed text stays below the message that steers its turn, but not below the next turn's", () => {
  const { store, show, work, stream, text } = openWorking();
  const asked = [userText("Go"), turnStart()];
  show(...asked);
  work(true);
  stream("First I look");
  act(() => store.applyStreamingText("s1", null));
  show(...asked, userText("Be quick"));
  expect(text()).toMatch(/Be quick.*First I look/);
  const stopped = notice("turn.stopped", "warning", "Turn stopped before finishing.");
  show(...asked, stopped, userText("Be quick"));
  expect(text()).not.toMatch(/Be quick.*First I look/);
});

// The call stored after the thought shows that the agent has moved on, so the thought is not held
// for a message still to come.
test("a finished thought does not come back below the user's next message", () => {
  const { store, show, work, stream, text } = openWorking();
  const asked = [userText("Go"), turnStart()];
  show(...asked);
  work(true);
  stream("Hm", { thinking: true });
  act(() => store.applyStreamingText("s1", null));
  show(...asked, toolStart("a", "znv_bash", { command: "make" }), userText("Be quick"));
  expect(text()).not.toContain("Hm");
});

test("a text that was stopped does not move below the next message before it is stored", () => {
  const { show, work, stream, endTurn, text } = openWorking();
  show(userText("Go"));
  work(true);
  stream("First I look");
  endTurn();
  // The next turn can be announced before its message.
  work(true);
  expect(text()).toContain("First I look");
  stream("Yes", { turn: "t2" });
  show(userText("Go"), userText("Be quick"));
  // Nothing after "Be quick" may be the old text, while the new turn's text must follow. Where the
  // old text stands above is left open.
  expect(text()).toMatch(/Be quick(?!.*First I look).*Yes/);
});

// The two turns take turns in streaming, and each must replace only its own earlier text. The
// pattern allows "The totals" once after the side question.
test("a text shows once while one on the side is written at the same time", () => {
  const { show, work, stream, text } = openWorking();
  show(userText("Go"), turnStart(), userText("/btw why?"));
  work(true);
  stream("The totals");
  stream("Because", { turn: "t2" });
  stream("The totals differ");
  stream("Because of tax", { turn: "t2" });
  expect(text()).toMatch(/btw(?!.*The totals.*The totals).*The totals differ.*Because of tax/);
});

// The stored message begins with the streamed text and goes on, which is enough to count as the
// same text. The stream is not cleared here, so the row has to be hidden by comparison, also when
// a call becomes the last row.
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
  // Leaves out the last record, so the turn is still open while the text streams.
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

// In the first case the stored row completes the streamed text, in the second no row ever does.
// The answer of `t2` must make the text leave in both.
test.each([
  ["finished", agentText("The answer is 42.")],
  ["broken off", toolStart("c1", "znv_read", { path: "a" })],
])("a streamed text that was %s leaves although the next turn passed unseen", (_, row) => {
  const { show, work, stream, endTurn, text } = openWorking();
  show(userText("Go"), turnStart());
  work(true);
  stream("The answer is");
  // The window was offline until another device had sent the next message.
  const next = { turn: "t2" };
  show(userText("Go"), turnStart(), row, userText("And?"), agentText("That is all.", next));
  endTurn();
  // Looks only behind the last answer, since the finished text rightly stands further up.
  expect(text()).toMatch(/That is all\.(?!.*The answer is)/);
});

// Rows of `t0` arrive before and after the known ones and must not end the text, as they belong to
// neither its turn nor a later one. The call of `t2` does end it, although no end of the first
// turn was seen.
test("a text of the turn before is not shown as that of the next one, nor hidden by a late row", () => {
  const { show, work, stream, text } = openWorking();
  const first = [userText("Go"), agentText("I look around.")];
  show(...first);
  work(true);
  stream("The answer is");
  show(agentText("Early", { turn: "t0" }), ...first, agentText("Late", { turn: "t0" }));
  expect(text()).toContain("The answer is");
  // The connection was lost until the agent worked on the next message.
  const call = { t: "tool-call-start", call: "c1", name: "znv_read", args: { path: "a" } };
  show(...first, userText("And?"), event(call, { turn: "t2" }));
  expect(text()).not.toContain("The answer is");
});

// No record says yet how the turn ended, so the text is shown without a verdict. A failed turn's
// record would bring the label.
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
  stream("It may be rounding.", { thinking: true });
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
  // Once the thought is stored, its streamed twin must go, or the label would stand there twice.
  expect(screen.getAllByText("Reasoning")).toHaveLength(1);
});

test("a turn begins with its message, not with the news that the agent thinks", () => {
  const { show, work, stream, text } = openWorking();
  const read = (id: string) => [toolStart(id, "znv_read", { path: id }), toolEnd(id, "text")];
  const first = [userText("One"), ...read("a"), ...read("b"), agentText("First answer")];
  show(...first);
  const before = text();
  work(true);
  stream("Second answer", { turn: "t2" });
  // Compares the whole text, so the new stream may neither appear nor fold or move the finished
  // turn before its message is there.
  expect(text()).toBe(before);
  show(...first, userText("Two"));
  expect(text()).toMatch(/Two.*Second answer/);
});

// The work stops and resumes without an end record, so it is still one turn. A text that continues
// the old one replaces it, while one that starts differently is added below.
test("a text goes on once its agent's computer is back, and shows once while a helper writes", () => {
  const { show, work, stream, text } = openWorking();
  const first = [userText("Go"), turnStart(), agentText("I look around.")];
  show(...first);
  work(true);
  stream("The totals");
  work(false);
  work(true);
  stream("The totals differ");
  expect(text()).toContain("The totals differ");
  work(false);
  work(true);
  stream("It is the tax.");
  expect(text()).toMatch(/The totals differ.*It is the tax\./);
  const helper = { agent: "reader", turn: "h1" };
  show(...first, agentText("The totals differ by a cent."), agentText("I read.", helper));
  // Splitting at a text that occurs once gives two parts. The helper's row comes last and must not
  // keep the stored text from being recognised.
  expect(text()?.split("The totals differ")).toHaveLength(2);
});

// The records come before the news of the work, the reverse of the usual order. A call without an
// end must not be marked as stopped for good.
test("a call runs on although it was loaded before the news that the agent works", () => {
  const { show, work } = openWorking();
  show(userText("Go"), toolStart("a", "znv_bash", { command: "npm test" }));
  work(true);
  expect(screen.queryByRole("img", { name: "Stopped" })).toBeNull();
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
  // The agent is reported as working before the message arrives. For that moment the finished turn
  // is the last one shown, yet its list must not be taken for one still growing.
  work(true);
  show(...first, userText("Two"));
  expect(text()).toMatch(/Done.*Edited 2 files.*Two/);
});
