/*
 * Runs the sync client against a test server and checks which turn markers survive a load, which
 * are looked up, and what the metadata reader reports. Most cases append a question, a start and a
 * receipt, alter one of them, load the session and compare the seqs that the transcript kept.
 * Replies queued for PAGE or LOOKUP replace the server's own, which is how a test hides a row from
 * the page or forges a looked-up one. Time moves only where a test advances it, because the lookup
 * limits depend on the clock.
 */
import { describe, expect, test } from "vitest";
import {
  advance,
  agentEvent,
  agentText,
  LOOKUP,
  PAGE,
  SESSION,
  startTestSyncClient,
  userText,
} from "../testing/testSyncClient";

/**
 * Both ids belong to message msg_1. A marker verifies only under the local id computed from the
 * message it names, so a changed message id in these tests needs a changed local id as well.
 */
const START_ID = "daemon:code-turn-start:bXNnXzE";
const RECEIPT_ID = "daemon:code-turn-receipt:bXNnXzE";
const BINDING = {
  accountId: "acct_1",
  sessionId: SESSION,
  acceptedMessageId: "msg_1",
  turnId: "turn_1",
};

/**
 * The payload fields are spread last, so they can replace the schema version or add a key. The
 * message id of the event is separate from the one in the binding, which lets a case make the two
 * disagree.
 */
const start = (binding: object = BINDING, payload: object = {}, acceptedMessageId = "msg_1") =>
  agentEvent({
    t: "turn-start",
    acceptedMessageId,
    zodaTurnBinding: { schemaVersion: 1, binding, ...payload },
  });
/**
 * Only the event's status varies while the outcome inside the receipt stays "completed", so any
 * other status yields a receipt that contradicts its event.
 */
const receipt = (status = "completed", binding: object = BINDING) =>
  agentEvent({
    t: "turn-end",
    status,
    zodaTurnReceipt: { schemaVersion: 1, binding, executionOutcome: "completed" },
  });

const withEnvelope = (record: ReturnType<typeof agentEvent>, fields: object) => ({
  ...record,
  content: { ...record.content, ...fields },
});

/**
 * The question gets seq 1, the start seq 2 and the receipt seq 3; without a start, the receipt
 * would move up to seq 2. The seqs are read when keptSeqs is called, so one session can be checked
 * after several loads.
 */
async function sessionWith(startRecord?: object, receiptRecord?: object, fields = {}) {
  const test = await startTestSyncClient(fields);
  test.server.append(SESSION, userText("question"));
  if (startRecord) test.server.append(SESSION, startRecord, START_ID);
  if (receiptRecord) test.server.append(SESSION, receiptRecord, RECEIPT_ID);
  const keptSeqs = () => test.transcript()?.conversationMessagePositions?.map(({ seq }) => seq);
  return { ...test, keptSeqs };
}

describe("recovery", () => {
  // The last column holds the seqs that remain. A faulty receipt costs only itself, leaving 1 and
  // 2, whereas a faulty start leaves just 1, because a receipt is verified against the binding of
  // a verified start.
  test.each([
    ["sound markers", start(), receipt(), [1, 2, 3]],
    ["a receipt that contradicts its status", start(), receipt("cancelled"), [1, 2]],
    ["a receipt with an extra key", start(), receipt("completed", { ...BINDING, x: "y" }), [1, 2]],
    ["a start of another turn", start({ ...BINDING, turnId: "turn_2" }), receipt(), [1]],
    ["a start of another account", start({ ...BINDING, accountId: "acct_2" }), receipt(), [1]],
    [
      "a start of another message",
      start({ ...BINDING, acceptedMessageId: "msg_9" }),
      receipt(),
      [1],
    ],
    ["a start of a later schema", start(BINDING, { schemaVersion: 2 }), receipt(), [1]],
    ["a start with an extra key", start(BINDING, { x: 1 }), receipt(), [1]],
    ["a start that no agent wrote", withEnvelope(start(), { role: "user" }), receipt(), [1]],
    ...Object.keys(BINDING).map((field): [string, object, object, number[]] => [
      `a receipt with another ${field}`,
      start(),
      receipt("completed", { ...BINDING, [field]: "other" }),
      [1, 2],
    ]),
    ["a receipt in another turn", start(), withEnvelope(receipt(), { turn: "turn_2" }), [1, 2]],
  ])("of %s keeps only what verifies", async (_name, startRecord, receiptRecord, seqs) => {
    const { client, server, keptSeqs } = await sessionWith(startRecord, receiptRecord);
    await client.loadMessages(SESSION);
    expect(keptSeqs()).toEqual(seqs);
    // A marker that is present but does not verify is not a missing one, so its local id is not
    // looked up.
    expect(server.received(LOOKUP)).toEqual([]);
  });

  // These cases turn on order and local ids rather than on payloads. For example, a receipt at seq
  // 2 is dropped when its start has seq 3, while the start itself stays because it follows the
  // question at seq 1.
  test.each<[string, [object, string | null][], number[]]>([
    [
      "a start before its message",
      [
        [
          start({ ...BINDING, acceptedMessageId: "msg_2" }, {}, "msg_2"),
          "daemon:code-turn-start:bXNnXzI",
        ],
        [userText("q"), null],
      ],
      [2],
    ],
    [
      "a receipt before its start",
      [
        [userText("q"), null],
        [receipt(), RECEIPT_ID],
        [start(), START_ID],
      ],
      [1, 3],
    ],
    [
      "a second start",
      [
        [userText("q"), null],
        [start(), START_ID],
        [start(), START_ID],
      ],
      [1, 2],
    ],
    [
      "a start under another message's local id",
      [
        [userText("q"), null],
        [start(), `${START_ID}x`],
      ],
      [1],
    ],
    [
      "a receipt under an ordinary local id",
      [
        [userText("q"), null],
        [start(), START_ID],
        [receipt(), "local"],
      ],
      [1, 2],
    ],
    [
      "a start for an agent's row",
      [
        [agentEvent({ t: "text", text: "a" }), null],
        [start(), START_ID],
      ],
      [1],
    ],
  ])("drops %s", async (_name, rows, seqs) => {
    const { client, server, transcript } = await startTestSyncClient();
    for (const [record, localId] of rows) server.append(SESSION, record, localId);
    await client.loadMessages(SESSION);
    expect(transcript()?.conversationMessagePositions?.map(({ seq }) => seq)).toEqual(seqs);
  });

  // An empty account id gives no identity, so recovery skips verification and filters out each row
  // that looks like a marker, even the sound ones.
  test("drops every marker when no account is known to verify it against", async () => {
    const { client, owner, keptSeqs } = await sessionWith(start(), receipt());
    owner.accountId = "";
    await client.start();
    await client.loadMessages(SESSION);
    expect(keptSeqs()).toEqual([1]);
  });

  test("shows a receipt that only a lookup finds, though no page brought a row", async () => {
    const { client, server, keptSeqs } = await sessionWith(start());
    await client.loadMessages(SESSION);
    server.append(SESSION, receipt(), RECEIPT_ID);
    // The first load already used one attempt for the receipt, so the next is due only after the
    // full 30 seconds.
    await advance(30_000);
    server.next(PAGE, () => ({ messages: [], hasMore: false }));
    await client.loadMessages(SESSION, { force: true });
    expect(keptSeqs()).toEqual([1, 2, 3]);
  });

  // The two cases stop at different steps. A start with seq 1 is merged in but does not come after
  // its message, so it is dropped as unverified; one with id msg_1 is not merged at all, since a
  // row with that id is already there.
  test.each([
    ["its message's seq", { seq: 1 }],
    ["its message's id", { id: "msg_1" }],
  ])("adds no looked-up start that has %s", async (_name, fields) => {
    const { client, server, keptSeqs } = await sessionWith(start());
    const [question, marker] = server.session(SESSION).messages;
    server.next(PAGE, () => ({ messages: [question], hasMore: false }));
    server.next(LOOKUP, () => ({ message: { ...marker, ...fields } }));
    await client.loadMessages(SESSION);
    expect(keptSeqs()).toEqual([1]);
  });

  test("keeps the markers that a fork copied, though they name the source session", async () => {
    const copied = { ...BINDING, sessionId: "sess_source" };
    // With the fence at 3, all three rows count as copied: the markers are exempt from the check,
    // and the question asks for no start row.
    const fields = { copiedHistoryFence: 3 };
    const { client, keptSeqs } = await sessionWith(
      start(copied),
      receipt("completed", copied),
      fields,
    );
    await client.loadMessages(SESSION);
    expect(keptSeqs()).toEqual([1, 2, 3]);
  });

  test("fetches markers that the page lacked, and does not double them later", async () => {
    const { client, server, keptSeqs, transcript, session } = await sessionWith(start(), receipt());
    // The page brings only the question, so the start and then the receipt come from lookups. The
    // second load gets the full page, and the same rows must not appear twice.
    server.next(PAGE, () => ({
      messages: server.session(SESSION).messages.slice(0, 1),
      hasMore: false,
    }));
    await client.loadMessages(SESSION);
    expect(session()?.turnInFlight).toBe(false);
    await client.loadMessages(SESSION, { force: true });
    expect(keptSeqs()).toEqual([1, 2, 3]);
    expect(transcript()?.reducerState?.zodaSessionTurnReceipts).toEqual([
      { schemaVersion: 1, binding: BINDING, executionOutcome: "completed" },
    ]);
  });

  test("shows no turn as ended without the answer that was written during the load", async () => {
    const { client, server, texts, session } = await sessionWith(start());
    server.append(SESSION, agentText("answer"));
    server.append(SESSION, receipt(), RECEIPT_ID);
    const { messages } = server.session(SESSION);
    // The page ends at seq 1 and the lookups bring seqs 2 and 4, which leaves the answer at seq 3
    // in the gap. A turn shown as ended must not lack it.
    server.next(PAGE, () => ({ messages: messages.slice(0, 1), hasMore: false }));
    await client.loadMessages(SESSION);
    expect(session()?.turnInFlight).toBe(false);
    expect(texts()).toEqual(["question", "answer"]);
  });

  test("asks for a missing marker at most three times, 30 s apart, and survives failures", async () => {
    const { client, server, texts } = await sessionWith();
    server.refuseNext(LOOKUP, 500);
    const lookups = [];
    // The loads happen at 0, 29,999, 30,000, 60,000 and 90,000 ms. The second comes 1 ms too early
    // and the last meets the limit of three; the refused first request counts as an attempt.
    for (const wait of [0, 29_999, 1, 30_000, 30_000]) {
      await advance(wait);
      await client.loadMessages(SESSION, { force: true });
      lookups.push(server.received(LOOKUP).length);
    }
    expect(lookups).toEqual([1, 1, 2, 3, 3]);
    expect(texts()).toEqual(["question"]);
  });
});

describe("turn metadata", () => {
  // The receipt is reported as not read unless the start verified, and the stored outcome is known
  // only when both did. A marker that names something else is a conflict; one without the expected
  // shape is malformed.
  test.each([
    [start(), receipt(), "verified", "verified", "completed"],
    [undefined, undefined, "absent", "not-read", "unknown"],
    [start(), undefined, "verified", "absent", "unknown"],
    [start(), receipt("failed"), "verified", "conflict", "unknown"],
    [start(), userText("no marker"), "verified", "malformed", "unknown"],
    [start({ ...BINDING, sessionId: "sess_2" }), receipt(), "conflict", "not-read", "unknown"],
    [start({}), receipt(), "malformed", "not-read", "unknown"],
  ])("case %#", async (startRecord, receiptRecord, startState, terminalState, storedOutcome) => {
    const { client } = await sessionWith(startRecord, receiptRecord);
    expect(await client.readZodaTurnMetadata(SESSION, "msg_1")).toMatchObject({
      status: "read",
      start: { state: startState },
      terminal: { state: terminalState },
      storedOutcome,
    });
  });

  // Each case changes one field of the genuine receipt row. Seq 2 is the start's own seq, so that
  // receipt no longer comes after its start and conflicts with it.
  test.each([
    [{ localId: START_ID }, "malformed"],
    [{ createdAt: "yesterday" }, "malformed"],
    [{ padding: "x".repeat(131_072) }, "malformed"],
    [{ seq: 2 }, "conflict"],
  ])("a receipt row that the server altered is not verified (%#)", async (fields, state) => {
    const { client, server } = await sessionWith(start(), receipt());
    const message = { ...server.session(SESSION).messages[2], ...fields };
    // The pattern matches the path of the receipt lookup alone, so the start is still served
    // unaltered.
    server.next(/turn-receipt/, () => ({ message }));
    expect(await client.readZodaTurnMetadata(SESSION, "msg_1")).toMatchObject({
      terminal: { state },
      storedOutcome: "unknown",
    });
  });

  test("names the reason when it cannot be read", async () => {
    const { client, server, owner } = await sessionWith(start(), receipt());
    const reasonOf = async (sessionId: string, messageId = "msg_1", signal?: AbortSignal) =>
      (await client.readZodaTurnMetadata(sessionId, messageId, { signal })).unavailableReason;
    expect(await reasonOf(SESSION, "msg-1")).toBe("invalid-identifiers");
    expect(await reasonOf("sess_2")).toBe("no-cached-session-context");
    expect(await reasonOf(SESSION, "msg_1", AbortSignal.abort())).toBe("aborted");
    // The three reasons above are settled without a single request.
    expect(server.requests).toEqual([]);

    server.refuseNext(/turn-receipt/, 500);
    expect(await client.readZodaTurnMetadata(SESSION, "msg_1")).toMatchObject({
      status: "unavailable",
      unavailableReason: "request-failed",
      start: { state: "verified" },
      terminal: { state: "unavailable" },
    });

    server.holdNext(LOOKUP);
    const slow = reasonOf(SESSION);
    await advance(20_000);
    expect(await slow).toBe("timed-out");

    // The call is not awaited until the account has changed, so the switch happens while it is
    // under way.
    const overtaken = reasonOf(SESSION);
    owner.accountId = "acct_2";
    expect(await overtaken).toBe("identity-changed");
  });
});
