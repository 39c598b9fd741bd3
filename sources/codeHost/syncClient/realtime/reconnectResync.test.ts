/*
 * Checks what the client reads again after a reconnect and at a poll. The server's data is changed
 * without sending events, so anything new in the client must come from such a pass. A reconnect
 * reads the session list again, while a poll leaves a list that loaded well alone and looks at
 * open turns and queues. Many tests empty `server.requests` just before the event in order to
 * count only what it causes.
 */
import { expect, test, vi } from "vitest";
import { seal } from "../testing/scriptedServer";
import {
  advance,
  agentEvent,
  agentText,
  createTestSyncClient,
  LIST,
  PAGE,
  SESSION,
  startTestSyncClient,
  userText,
} from "../testing/testSyncClient";

test("a reconnect catches up on sessions, transcripts and queues whose events were missed", async () => {
  const { client, server, hub, session, sessionIds, texts } = await startTestSyncClient({
    active: false,
  });
  server.addSession("sess_deleted");
  await client.start();
  await client.loadMessages(SESSION);
  let queued: unknown;
  client.subscribeQueuedMessages(SESSION, (list) => {
    queued = list;
  });

  // From here on, sessions, title, transcript and queue change on the server alone, as if the
  // events had been lost with the connection.
  server.sessions.delete("sess_deleted");
  server.addSession("sess_new");
  server.changeSession(SESSION, { metadata: seal({ title: "renamed" }), metadataVersion: 2 });
  server.append(SESSION, agentText("missed"));
  server.enqueue(SESSION, seal(userText("later")));
  await hub.reconnect();
  expect(sessionIds()).toEqual([SESSION, "sess_new"]);
  expect(session()?.metadata).toEqual({ title: "renamed" });
  expect(texts()).toEqual(["missed"]);
  expect(queued).toMatchObject([{ text: "later" }]);
});

// A quiet turn of 5 minutes is read again and one of 11 minutes is not, so the limit lies between
// the two. A turn that is streaming needs no reload, because its text is arriving already.
test.each([
  { age: 5 * 60_000, streaming: false, reloads: 1 },
  { age: 11 * 60_000, streaming: false, reloads: 0 },
  { age: 5 * 60_000, streaming: true, reloads: 0 },
])("a poll reloads a turn aged $age ms, streaming $streaming, $reloads times", async (turn) => {
  const { client, server, hub } = await startTestSyncClient();
  server.append(SESSION, userText("question"));
  await client.loadMessages(SESSION);
  // Ages the turn by moving the clock alone; no timer fires that could reload it first.
  vi.setSystemTime(Date.now() + turn.age);
  if (turn.streaming)
    await hub.ephemeral({ type: "stream", id: SESSION, c: seal({ text: "x", seq: 1 }) });
  server.requests.length = 0;
  await hub.poll();
  expect(server.received(PAGE)).toHaveLength(turn.reloads);
  expect(server.received(LIST)).toEqual([]);
});

test("a poll reloads a turn whose agent has a slow clock", async () => {
  const { client, server, hub } = await startTestSyncClient();
  const { content, ...record } = agentText("I begin.");
  server.append(SESSION, agentEvent({ t: "turn-start" }));
  // The agent dates its row an hour back, far beyond the 11 minutes that count as too old above.
  // The reload must happen all the same, so the age cannot rest on the agent's clock.
  server.append(SESSION, { ...record, content: { ...content, time: Date.now() - 3_600_000 } });
  await client.loadMessages(SESSION);
  server.requests.length = 0;
  await hub.poll();
  expect(server.received(PAGE)).toHaveLength(1);
});

test.each([true, false])(
  "the error mark of a failed turn outlasts a reconnect, also with active %s",
  async (active) => {
    const { client, server, hub, store, session } = await startTestSyncClient({ active });
    server.append(SESSION, userText("question"));
    server.append(SESSION, agentEvent({ t: "turn-start" }));
    server.append(SESSION, agentEvent({ t: "turn-end", status: "failed" }));
    await client.loadMessages(SESSION);
    const marks: unknown[] = [];
    // Records the mark at every store change, so even a brief loss during the reconnect is caught.
    store.subscribe(() => marks.push(session()?.attention));
    await hub.reconnect();
    // Comparing sets also fails when nothing was recorded, so the reconnect must have changed the
    // store at least once.
    expect(new Set(marks)).toEqual(new Set(["error"]));
  },
);

test("reconnects during a pass fold into one more, also when that pass fails", async () => {
  const { client, server, hub, deps } = await startTestSyncClient();
  server.append(SESSION, userText("question"));
  await client.loadMessages(SESSION);
  // This page never arrives, which keeps the first pass busy while the next two events come in.
  server.next(PAGE, () => new Promise(() => undefined));
  await hub.poll();
  await hub.reconnect();
  // Coming after the reconnect, this poll must not weaken the pending pass: the single list
  // request further down shows that it still runs as a reconnect.
  await hub.poll();
  expect(server.received(LIST)).toEqual([]);
  // Enough time for the hanging read to be given up. Its error is reported, and then the one
  // folded pass runs.
  await advance(20_000);
  expect(server.received(LIST)).toHaveLength(1);
  expect(deps.onError.mock.calls).toEqual([
    ["Failed to resync after reconnect.", expect.any(Error)],
  ]);
});

test("a poll reads all that it should although the first reads fail", async () => {
  const { client, server, hub, texts } = await startTestSyncClient();
  server.addSession("sess_2");
  await client.start();
  for (const id of [SESSION, "sess_2"]) {
    server.append(id, userText("question"));
    await client.loadMessages(id);
    server.append(id, agentText("answer"));
  }
  const queues: unknown[] = [];
  client.subscribeQueuedMessages(SESSION, (list) => queues.push(list));
  server.enqueue(SESSION, seal(userText("later")));
  // Refuses a single page read. The other transcript and the queue must still be read in the same
  // pass.
  server.refuseNext(PAGE, 503);
  await hub.poll();
  expect(texts("sess_2")).toEqual(["question", "answer"]);
  expect(queues.at(-1)).toMatchObject([{ text: "later" }]);
});

// A poll normally leaves the list alone, but here none was ever loaded, so both events have to
// request it.
test.each(["reconnect", "poll"] as const)(
  "a session list that failed is requested again at the next %s",
  async (event) => {
    const { client, server, hub, store, sessionIds } = await createTestSyncClient();
    server.addSession(SESSION);
    server.refuseNext(LIST, 503);
    await expect(client.start()).rejects.toThrow("HTTP 503");
    await hub[event]();
    expect(store.getSnapshot().resourceStates.sessions.status).toBe("ready");
    expect(sessionIds()).toEqual([SESSION]);
  },
);

test("a reconnect during the first list does not rely on that list", async () => {
  const { client, server, hub, sessionIds } = await createTestSyncClient();
  const release = server.holdNext(LIST);
  const started = client.start();
  // Lets the first list request go out before the new session exists, so its reply cannot be
  // counted on to contain that session.
  await advance();
  server.addSession("sess_new");
  await hub.reconnect();
  release();
  await started;
  await advance();
  expect(sessionIds()).toEqual(["sess_new"]);
});

// The thinking state of `sess_2` comes from its row in the list; neither session costs a request
// of its own.
test("a reconnect costs one request for all the sessions that nobody has opened", async () => {
  const { server, hub, session } = await startTestSyncClient();
  server.addSession("sess_2", { thinking: true });
  await hub.reconnect();
  expect(session("sess_2")?.thinking).toBe(true);
  expect(server.requests.map(({ line }) => line)).toEqual(["GET /v1/sessions"]);
});

// The session is offline, so no running turn calls for a reload. Being shown, awaiting the user or
// a failed earlier reload is reason enough on a reconnect; merely being cached is not, and a poll
// does not reload even a shown one.
test.each([
  ["reconnect", "is shown", 1],
  ["reconnect", "awaits the user", 1],
  ["reconnect", "failed to reload", 1],
  ["reconnect", "is only cached", 0],
  ["poll", "is shown", 0],
] as const)(
  "a %s reloads an offline transcript that %s %i times",
  async (event, state, reloads) => {
    const { client, server, hub } = await startTestSyncClient({ active: false });
    await client.loadMessages(SESSION);
    if (state === "is shown") client.markSessionVisible(SESSION);
    if (state === "awaits the user")
      await hub.update({ t: "update-session", id: SESSION, attention: "awaiting" });
    if (state === "failed to reload") {
      // The refused read leaves a transcript that lacks what the event announced, and the
      // reconnect has to make up for it.
      server.refuseNext(PAGE, 403);
      await hub.update({ t: "new-message", sid: SESSION });
    }
    server.requests.length = 0;
    await hub[event]();
    expect(server.received(PAGE)).toHaveLength(reloads);
  },
);

// A reconnect does not trust a queue known as empty, since an entry may have been missed. A poll
// looks again only while the session is offline.
test.each([
  ["reconnect", true, 1],
  ["poll", false, 1],
  ["poll", true, 0],
] as const)(
  "a %s finds, for active %s, %i entries in a queue known as empty",
  async (event, active, count) => {
    const { client, server, hub } = await startTestSyncClient({ active });
    const lengths: number[] = [];
    client.subscribeQueuedMessages(SESSION, ({ length }) => lengths.push(length));
    // Reading the queue once is what makes it known as empty; the entry added next is not
    // announced by any event.
    await client.listQueuedMessages(SESSION);
    server.enqueue(SESSION, seal(userText("later")));
    await hub[event]();
    expect(lengths.at(-1)).toBe(count);
  },
);
