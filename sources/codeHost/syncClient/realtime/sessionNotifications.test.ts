/*
 * Runs a test client against a scripted server and counts what reaches the host's mocked
 * notification sinks. Notifications come in two ways: as transcript rows that loadMessages reads,
 * and as sealed events pushed through the hub. Forced loads bring the same rows again, so the
 * exact call counts show that nothing is handed on twice.
 */
import { expect, test } from "vitest";
import { seal } from "../testing/scriptedServer";
import { agentEvent, SESSION, startTestSyncClient } from "../testing/testSyncClient";

const notice = (title: string, fields: object = {}) =>
  agentEvent({ t: "notification", category: "session.done", title, ...fields });

test("however long the history, it is handed on once, and only what comes later is live", async () => {
  const { client, server, deps } = await startTestSyncClient();
  // 600 is more than the 500 keys kept for the account. If a session's keys were trimmed like
  // that, the forced loads below would deliver old rows again.
  for (let index = 0; index < 600; index += 1) server.append(SESSION, notice("old"));
  await client.loadMessages(SESSION);
  expect(deps.deliverSessionNotification).toHaveBeenCalledTimes(600);
  for (const title of ["new", "newer"]) {
    server.append(SESSION, notice(title));
    await client.loadMessages(SESSION, { force: true });
  }
  const delivered = deps.deliverSessionNotification.mock.calls.map(
    ([, notification]) => notification,
  );
  expect(delivered.slice(600)).toMatchObject([{ title: "new" }, { title: "newer" }]);
  // The 600 old ones carry historyOnly: true, and the two later ones lack the field.
  expect(delivered.filter(({ historyOnly }) => !historyOnly)).toHaveLength(2);
});

test("a resolved approval is dismissed once and never delivered, not even by a late event", async () => {
  const { client, server, hub, deps } = await startTestSyncClient();
  const gate = { call: "zoda:bash:1", name: "zoda_permission" };
  // The request id equals the call id of the gate, which is how the end of that call settles this
  // approval.
  const fields = { category: "session.awaitingApproval", requestId: gate.call };
  const approval = notice("Approve?", fields);
  server.append(SESSION, agentEvent({ t: "tool-call-start", ...gate, args: {} }));
  server.append(SESSION, approval);
  server.append(
    SESSION,
    agentEvent({ t: "tool-call-end", ...gate, permissions: { result: "approved" } }),
  );
  await client.loadMessages(SESSION);
  server.append(SESSION, agentEvent({ t: "usage" }));
  await client.loadMessages(SESSION, { force: true });
  // The row's own content id makes the event the same notification as the one dismissed.
  // Dismissing also marks it as delivered, so the event is dropped.
  const c = seal({ id: approval.content.id, title: "Approve?", ...fields });
  await hub.ephemeral({ type: "notification", id: SESSION, c });
  expect(deps.dismissSessionNotification).toHaveBeenCalledTimes(1);
  expect(deps.deliverSessionNotification).not.toHaveBeenCalled();
});

test("realtime notifications are delivered once per collapse id, and a failing sink is reported", async () => {
  const { server, hub, deps } = await startTestSyncClient();
  const failure = new Error("No permission.");
  deps.deliverAccountNotification.mockRejectedValueOnce(failure);
  const k = server.session(SESSION).row.dataEncryptionKey;
  // The ids are equal, so the keys are n1:a, n1:a and n1:b: two deliveries for the account and two
  // for the session. The unknown session has no key, and its events are dropped.
  for (const collapseId of ["a", "a", "b"]) {
    const c = seal({ id: "n1", category: "news", title: "News", collapseId });
    await hub.ephemeral({ type: "notification", scope: "account", k, c });
    await hub.ephemeral({ type: "notification", id: SESSION, c });
    await hub.ephemeral({ type: "notification", id: "sess_unknown", c });
  }
  expect(deps.deliverAccountNotification).toHaveBeenCalledTimes(2);
  expect(deps.deliverSessionNotification).toHaveBeenCalledTimes(2);
  expect(deps.onError.mock.calls).toEqual([["Failed to deliver account notification.", failure]]);
});

test("an approval that is still open is delivered, and not dismissed", async () => {
  const { client, server, deps } = await startTestSyncClient();
  // This load comes before the approval exists, so only the forced load below can bring it.
  await client.loadMessages(SESSION);
  const fields = { category: "session.awaitingApproval", requestId: "zoda:bash:1" };
  server.append(SESSION, notice("Approve?", fields));
  await client.loadMessages(SESSION, { force: true });
  expect(deps.deliverSessionNotification).toHaveBeenCalledTimes(1);
  expect(deps.dismissSessionNotification).not.toHaveBeenCalled();
});
