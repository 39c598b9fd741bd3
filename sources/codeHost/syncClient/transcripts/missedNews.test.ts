/*
 * Checks which agent notifications a sync client announces after a spell in which no event reached
 * it. The tests put rows on a scripted server silently, then let the hub reconnect or load the
 * transcript, and compare the calls of the mocked `deliverSessionNotification`. Each test starts
 * with `openClient`, since rows appended after its `start` are the ones that count as news.
 */
import { expect, test } from "vitest";
import {
  advance,
  agentEvent,
  createTestSyncClient,
  PAGE,
  SESSION,
} from "../testing/testSyncClient";

const notice = (title: string, fields: object = {}) =>
  agentEvent({ t: "notification", category: "agent.contact", title, ...fields });

/** A client that has listed a session of an agent at work, and has been out of reach since. */
async function openClient() {
  const context = await createTestSyncClient();
  const { client, server, deps } = context;
  server.addSession(SESSION, { thinking: true });
  // Appended before the start, this row is history to the client. No expected list contains "old",
  // so announcing it would fail the tests.
  server.append(SESSION, notice("old"));
  await client.start();
  // Recomputed from all mock calls at each use, so a result lists everything announced so far, in
  // order, without the `historyOnly` deliveries.
  const announced = () =>
    deps.deliverSessionNotification.mock.calls.flatMap(([id, { title, historyOnly }]) =>
      historyOnly ? [] : [`${title} in ${id}`],
    );
  return { ...context, announced };
}

const BOTH = [`new in ${SESSION}`, "new in sess_new"];

test.each([
  ["waits", { thinking: false, attention: "awaiting" }, BOTH],
  ["has failed", { thinking: false, attention: "error" }, BOTH],
  ["works", { thinking: true }, BOTH],
  ["rests", { thinking: false }, []],
])("an agent that %s after an outage has told %j of it", async (_, state, expected) => {
  const { client, server, hub, announced } = await openClient();
  server.changeSession(SESSION, state);
  server.addSession("sess_new", state);
  for (const id of [SESSION, "sess_new"]) server.append(id, notice("new"));
  await hub.reconnect();
  expect(announced()).toEqual(expected);

  // Both transcripts now bring the same rows a second time, and so may the next reconnect. The
  // unchanged list shows that nothing is told twice.
  await client.loadMessages(SESSION);
  await client.loadMessages("sess_new");
  await hub.reconnect();
  expect(announced()).toEqual(expected);
});

test("a request that was answered during the outage calls nobody, one that is open does", async () => {
  const { server, hub, announced } = await openClient();
  for (const call of ["zoda:bash:1", "zoda:bash:2"]) {
    const request = { category: "session.awaitingApproval", requestId: call };
    server.append(SESSION, agentEvent({ t: "tool-call-start", call, name: "zoda_permission" }));
    server.append(SESSION, notice(call, request));
  }
  // Only the first call gets its end row, so its notification is out of date by the time the
  // client reads both.
  server.append(SESSION, agentEvent({ t: "tool-call-end", call: "zoda:bash:1" }));
  server.changeSession(SESSION, { attention: "awaiting" });
  await hub.reconnect();
  expect(announced()).toEqual([`zoda:bash:2 in ${SESSION}`]);
});

test("of many turns that ended during the outage, only the last success and failure call", async () => {
  const { server, hub, announced } = await openClient();
  for (const title of ["first", "second", "third"]) {
    server.append(SESSION, notice(`${title} done`, { category: "session.completed" }));
    server.append(SESSION, notice(`${title} failed`, { category: "session.failed" }));
  }
  await hub.reconnect();
  expect(announced()).toEqual([`third done in ${SESSION}`, `third failed in ${SESSION}`]);
});

test("whoever loads the transcript first, what is new in it is announced", async () => {
  const { client, server, announced } = await openClient();
  server.append(SESSION, notice("new"));
  await client.loadMessages(SESSION);
  expect(announced()).toEqual([`new in ${SESSION}`]);
});

test.each(["awaiting", null])("news with attention %j outlast a failed read", async (attention) => {
  const { server, hub, announced } = await openClient();
  server.append(SESSION, notice("new"));
  server.changeSession(SESSION, { attention });
  server.refuseNext(PAGE, 503);
  await hub.reconnect();
  expect(announced()).toEqual([]);
  // The refused read must not mark the row as read: the repeat within 2000 ms still has to find
  // it.
  await advance(2000);
  expect(announced()).toEqual([`new in ${SESSION}`]);
});
