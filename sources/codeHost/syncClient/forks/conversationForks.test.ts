/*
 * Checks that a fork copies the encrypted history up to a chosen message and counts as done only
 * when the server's answer matches the request. The tests share a conversation of three rows,
 * script the server's next answer, and then compare the error or the request bodies. They cover
 * retries under one operation id, refusals before anything is sent, the limit on unconfirmed
 * forks, and a change of account.
 */
import { expect, test } from "vitest";
import { seal, unseal } from "../testing/scriptedServer";
import {
  advance,
  agentEvent,
  agentText,
  PAGE,
  SESSION,
  startTestSyncClient,
  userText,
} from "../testing/testSyncClient";

const FORK = /forks$/;
/**
 * Selects row 2, so the fork takes rows 1 and 2 and leaves out the third one that conversation()
 * appends.
 */
const ACTION = { operationId: "op", messageSeq: 2 };
/**
 * The answer that confirms ACTION: it names the same source row and counts two copied rows. Tests
 * spoil single fields of it.
 */
const RESULT = {
  sessionId: "sess_fork",
  created: true,
  sourceSessionId: SESSION,
  sourceMessageId: "msg_2",
  sourceSeq: 2,
  copiedHistoryFence: 2,
  historyCount: 2,
};

/**
 * `answer` becomes row 2. Passing undefined gives the default text, while null is appended as it
 * is and serves as a row that cannot be decrypted.
 */
async function conversation(answer: unknown = agentText("answer")) {
  const test = await startTestSyncClient();
  test.server.append(SESSION, userText("question"));
  test.server.append(SESSION, answer);
  test.server.append(SESSION, agentText("not copied"));
  test.server.addSession("sess_fork");
  return test;
}

test("a retry sends the same body, and a confirmed fork sends nothing more", async () => {
  const { client, server, session } = await conversation();
  server.refuseNext(FORK, 503);
  await expect(client.forkConversation(SESSION, ACTION)).rejects.toThrow("HTTP 503");
  // Two rows were sent, so a count of 1 leaves the fork unconfirmed and open to a retry.
  server.next(FORK, () => ({ ...RESULT, historyCount: 1 }));
  await expect(client.forkConversation(SESSION, ACTION)).rejects.toThrow("could not be verified");
  // An unconfirmed operation id stays bound to its first selection, so row 1 cannot be forked
  // under it.
  await expect(client.forkConversation(SESSION, { ...ACTION, messageSeq: 1 })).rejects.toThrow(
    "selection changed",
  );
  // One answer is scripted for three calls: the two concurrent ones share a request, and the last
  // gets the remembered result.
  server.next(FORK, () => RESULT);
  const shared = await Promise.all([1, 2].map(() => client.forkConversation(SESSION, ACTION)));
  expect([...shared, await client.forkConversation(SESSION, ACTION)]).toEqual([
    RESULT,
    RESULT,
    RESULT,
  ]);
  expect(session("sess_fork")).toBeDefined();

  // Six calls led to three requests: the refused one, the unverified one and the confirmed one.
  const [first, ...retries] = server.received(FORK);
  expect(retries).toEqual([first, first]);
  expect(unseal(first?.body.metadata)).toMatchObject({ title: "sess_1 (fork)" });
  expect(first?.body).toMatchObject({
    expectedMetadataVersion: 1,
    messages: [
      { sourceMessageId: "msg_1", contentCiphertext: seal(userText("question")) },
      { sourceSeq: 2 },
    ],
  });
});

// Each case alters either the action or row 2. Row 4 lies past the three that exist, and U+0085 is
// an operation id made of a single control character.
test.each([
  [{ operationId: "\u0085" }, undefined, "A persisted message is required."],
  [{ messageSeq: 2.5 }, undefined, "A persisted message is required."],
  [{ messageSeq: 4097 }, undefined, "too large to fork"],
  [{ messageSeq: 4 }, undefined, "history could not be read"],
  [{}, null, "cannot be decrypted"],
  [{}, agentEvent({ t: "unheard-of" }), "cannot be forked yet"],
  [{}, agentEvent({ t: "file", ref: "file_1", name: "a", size: 1 }), "need a code workspace"],
])("refused before any write, case %#", async (options, answer, message) => {
  const { client, server } = await conversation(answer);
  await expect(client.forkConversation(SESSION, { ...ACTION, ...options })).rejects.toThrow(
    message,
  );
  expect(server.received(FORK)).toEqual([]);
});

test("a running turn cannot be forked", async () => {
  const { client, server } = await conversation();
  // Set after the client has started, so the fork must learn of the turn from its refresh of the
  // session.
  server.changeSession(SESSION, { thinking: true });
  await expect(client.forkConversation(SESSION, ACTION)).rejects.toThrow(
    "Wait for the current turn",
  );
});

test("eight unconfirmed forks block a ninth", async () => {
  const { client } = await conversation();
  const fork = (operationId: string) =>
    client.forkConversation(SESSION, { ...ACTION, operationId });
  // No answer is scripted, so each of the eight ids ends unverified and keeps its place.
  for (const id of "12345678") await expect(fork(id)).rejects.toThrow("could not be verified");
  await expect(fork("9")).rejects.toThrow("Several forks are still unconfirmed.");
});

test("an account change during the request fails the fork and writes nothing", async () => {
  const { client, server, clearAccount, sessionIds } = await conversation();
  const release = server.holdNext(FORK);
  const fork = client.forkConversation(SESSION, ACTION);
  await advance();
  clearAccount();
  release();
  await expect(fork).rejects.toThrow("The active account changed. Reopen the conversation");
  // The fork's row must not be added to the store that was cleared for the next account.
  expect(sessionIds()).toEqual([]);
});

test.each([
  { sessionId: "fork" },
  { created: "yes" },
  { sourceSessionId: "sess_2" },
  { sourceMessageId: "msg_1" },
])("a response with %j confirms no fork", async (fields) => {
  const { client, server } = await conversation();
  server.next(FORK, () => ({ ...RESULT, ...fields }));
  await expect(client.forkConversation(SESSION, ACTION)).rejects.toThrow("could not be verified");
});

test.each([
  ["a gap", { seq: 3 }],
  ["a row in clear", { content: { t: "plain", c: "text" } }],
])("a history with %s is not forked", async (_name, fields) => {
  const { client, server } = await conversation();
  const [first, second] = server.session(SESSION).messages;
  // The page says that nothing follows, so a history with rows 1 and 3 cannot be completed by
  // reading on.
  const page = () => ({ messages: [first, { ...second, ...fields }], hasMore: false });
  // The refresh of the source session loads its transcript too.
  for (let count = 0; count < 2; count += 1) server.next(PAGE, page);
  await expect(client.forkConversation(SESSION, ACTION)).rejects.toThrow("could not be read");
});

test("generated files are listed in the fork of a code workspace", async () => {
  const file = agentEvent({ t: "file", ref: "file_1", name: "a", size: 1 });
  const { client, server } = await conversation(file);
  // The table above refuses the same file event in a session without a workspace.
  server.changeSession(SESSION, { kind: "zoda", workspaceId: "w" });
  server.next(FORK, () => RESULT);
  await client.forkConversation(SESSION, ACTION);
  expect(server.received(FORK)[0]?.body.artifacts).toMatchObject([{ ref: "file_1" }]);
});

test("confirmed forks make room for new ones, and are not remembered for the next account", async () => {
  const { client, server, clearAccount } = await conversation();
  const fork = (operationId: string) => {
    server.next(FORK, () => RESULT);
    return client.forkConversation(SESSION, { ...ACTION, operationId });
  };
  // Nine forks exceed the limit of eight, but each is confirmed before the next begins.
  for (const id of "123456789") await fork(id);
  clearAccount();
  // A result remembered from the first account would send nothing and leave the count at nine.
  await fork("9");
  expect(server.received(FORK)).toHaveLength(10);
});
