/** The main road of a session, through real HTTP, the real hub and real encryption. */
import { buildInvocations } from "@zanvo/zoda/projection/turns/invocations";
import { expect, test, vi } from "vitest";
import {
  createClient,
  eventually,
  openClient,
  openPlatform,
  PATIENCE_MS,
  type TestClient,
} from "./testing/testClient";

vi.setConfig({ testTimeout: 2 * PATIENCE_MS });

/** Two clients of one account that show the same session. `actor` is the default host. */
async function sharedSession() {
  const platform = await openPlatform();
  const account = await platform.createAccount();
  const id = await account.startSession();
  const observer = await openClient(platform, account);
  const actor = await openClient(platform, account);
  const clients = [actor, observer];
  await Promise.all(clients.map((client) => client.show(id)));
  // Repeats the check until both clients pass in the same attempt; the first client that fails
  // ends that attempt.
  const bothSee = (check: (client: TestClient) => void) => eventually(() => clients.forEach(check));
  // Expects the outcomes of all turns so far, not just the latest. An array must match in length
  // too, so ["completed"] does not pass while there is no receipt or when there are two.
  const turnEnds = (outcomes: string[]) =>
    bothSee((client) => {
      expect(
        client.state().sessionMessages.get(id)?.reducerState?.zodaSessionTurnReceipts,
      ).toMatchObject(outcomes.map((executionOutcome) => ({ executionOutcome })));
      // A receipt alone is not enough: the session must no longer count as working, and the
      // streamed text must have been cleared.
      expect(client.session(id)).toMatchObject({ thinking: false, turnInFlight: false });
      expect(client.state().streamingText.size).toBe(0);
      expect(client.errors).toEqual([]);
    });
  return { platform, account, id, actor, observer, bothSee, turnEnds };
}

test("the bootstrap lists machines, workspaces and sessions, and they are decrypted", async () => {
  const platform = await openPlatform();
  const account = await platform.createAccount();
  const id = await account.startSession();
  // The record is stored before the client exists, so the preview must come from what the client
  // loads on opening. It is also expected without the Markdown asterisks.
  await account.appendRecords(id, [{ role: "user", content: { type: "text", text: "**Hello**" } }]);
  const client = createClient(account);
  await client.open();

  const { machines, workspaces, isDataReady } = client.state();
  expect(isDataReady).toBe(true);
  expect(machines.get(account.machine.id)?.metadata).toMatchObject({ host: expect.any(String) });
  expect([...workspaces.values()]).toMatchObject([{ cwd: account.machine.folder.root }]);
  expect(client.session(id)).toMatchObject({
    kind: "zoda",
    metadata: { flavor: "zanvo-code" },
    lastMessagePreview: "Hello",
  });
  // The explicit list calls have to agree with what the bootstrap has put into the state.
  expect(await client.host.machines.listMachines()).toMatchObject([{ id: account.machine.id }]);
  expect(await client.host.workspaces.listWorkspaces()).toHaveLength(1);
  expect(await client.sessions.listSessions()).toMatchObject([{ id }]);
});

test("a message is answered behind a permission, and the turn ends with receipt, usage and preview", async () => {
  const { id, actor, bothSee, turnEnds } = await sharedSession();
  await actor.sessions.sendMessage(id, "Cheer up the greeting");
  // Checked without waiting: the sender must see its own message as soon as the send has resolved.
  expect(actor.texts(id)[0]).toBe("Cheer up the greeting");
  // This message starts a turn that halts at a shell command. The turn stays in flight while it
  // waits, so `attention` is what tells waiting from working.
  await bothSee((client) => {
    expect(client.gates(id)).toMatchObject([
      { toolName: "znv_bash", toolInput: { command: "git status" } },
    ]);
    expect(client.session(id)).toMatchObject({ attention: "awaiting", turnInFlight: true });
    expect(client.notifications).toMatchObject([{ requestId: "zoda:bash:1" }]);
  });

  await actor.sessions.allowPermission(id, "zoda:bash:1");
  await turnEnds(["completed"]);
  await bothSee((client) => {
    // Invocations without a tool are dropped by the flatMap. The two that remain show that the
    // approved command ran and that the edit followed without a second permission.
    expect(buildInvocations(client.messages(id)).flatMap(({ tool }) => tool ?? [])).toMatchObject([
      { name: "znv_bash", state: "completed", permission: { status: "approved" } },
      { name: "znv_edit", state: "completed" },
    ]);
    expect(client.session(id)).toMatchObject({
      attention: null,
      metadata: { title: "Cheer up the greeting" },
      lastMessagePreview: expect.stringMatching(/^Done The greeting is now/),
      latestUsage: { outputTokens: expect.any(Number) },
    });
    // Exactly one user text on either client, so the sender does not show its own message twice.
    expect(client.messages(id).filter(({ kind }) => kind === "user-text")).toHaveLength(1);
    // The notification raised for the request has to be withdrawn once the request is answered, on
    // both devices.
    expect(client.dismissed).toMatchObject([{ requestId: "zoda:bash:1" }]);
  });
  expect(
    await actor.sessions.readZodaTurnMetadata(id, actor.messages(id)[0]?.id ?? ""),
  ).toMatchObject({
    start: { state: "verified" },
    storedOutcome: "completed",
  });
});

test("an allowed command no longer waits for the person, also while no events arrive", async () => {
  const { platform, id, actor, bothSee } = await sharedSession();
  await actor.sessions.sendMessage(id, "Cheer up the greeting");
  await bothSee((client) => expect(client.gates(id)).toHaveLength(1));
  // Events are cut off next. Waiting for idle first keeps work that is still under way from being
  // mixed up with the answer's effect.
  await actor.idle();
  // The interceptor never calls its deliver argument, so no event gets through. From here on the
  // actor can learn of the change only from its own requests and their responses.
  platform.interceptEvents(() => undefined);
  await actor.sessions.allowPermission(id, "zoda:bash:1");
  await eventually(() => {
    expect(actor.gates(id)).toEqual([]);
    expect(actor.session(id)?.attention).toBeNull();
  });
});

test("a denial reaches the agent with its reason, and cannot be taken back", async () => {
  const { id, actor, observer, bothSee, turnEnds } = await sharedSession();
  // The observer asks and the actor denies, so the denial has to take effect on a client that did
  // not send it.
  await observer.sessions.sendMessage(id, "Cheer up the greeting");
  await bothSee((client) => expect(client.gates(id)).toHaveLength(1));
  await actor.sessions.denyPermission(id, "zoda:bash:1", undefined, undefined, "denied", "Not now");
  // A denied command does not fail the turn: the agent takes note of it and finishes normally.
  await turnEnds(["completed"]);
  expect(observer.texts(id).at(-1)).toBe("You denied the command, so I changed nothing.");
  expect(buildInvocations(observer.messages(id)).map(({ text }) => text)).toContain(
    "Denied Bash: Not now",
  );
  // The request was settled by the denial, so a later approval must be rejected instead of
  // changing the result.
  await expect(actor.sessions.allowPermission(id, "zoda:bash:1")).rejects.toThrow(
    "no longer waiting",
  );
});

test("the answer streams; messages are queued, edited and deleted; a stop ends the turn", async () => {
  const { id, actor, observer, bothSee, turnEnds } = await sharedSession();
  const queues = [actor.watchQueue(id), observer.watchQueue(id)];
  // Both queues must hold the same texts in the same order. The clients watch on their own, so a
  // change made by one has to reach the other.
  const queuesHold = (texts: string[]) =>
    eventually(() =>
      expect(queues.map((queue) => queue().map(({ text }) => text))).toEqual([texts, texts]),
    );
  // This message keeps the turn open until it is stopped, so the messages below stay in the queue
  // instead of running at once.
  await actor.sessions.sendMessage(id, "wait");
  await bothSee((client) =>
    expect(client.state().streamingText.get(id)?.text).toBe("Working until you stop me."),
  );

  const first = await actor.sessions.queueMessage(id, "echo one");
  const second = await actor.sessions.queueMessage(id, "echo two");
  await actor.sessions.queueMessage(id, "echo three");
  await queuesHold(["echo one", "echo two", "echo three"]);
  // The edit raises the message's version, so the observer's delete, which still names the old
  // one, is a conflict and answers 409. The second message was not edited, so its first version
  // still deletes it. That leaves "echo edited" and "echo three".
  await actor.sessions.updateQueuedMessage(id, first.id, "echo edited", { version: first.version });
  await expect(
    observer.sessions.deleteQueuedMessage(id, first.id, first.version),
  ).rejects.toMatchObject({ status: 409 });
  await actor.sessions.deleteQueuedMessage(id, second.id, second.version);
  await queuesHold(["echo edited", "echo three"]);

  await actor.sessions.abortSession(id);
  await turnEnds(["cancelled"]);
  await bothSee((client) =>
    expect(client.session(id)).toMatchObject({ active: false, lastTurnStopped: true }),
  );

  // Only the first message is sent by hand. The other one follows by itself when that turn ends,
  // which makes two completed turns after the cancelled one and leaves the queue empty.
  await actor.sessions.sendQueuedMessageNow(id, first.id);
  await turnEnds(["cancelled", "completed", "completed"]);
  await queuesHold([]);
  await bothSee((client) =>
    expect(client.texts(id).slice(-6)).toEqual([
      ...["Working until you stop me.", "Turn stopped before finishing."],
      ...["echo edited", "edited", "echo three", "three"],
    ]),
  );
});

test("two clients' concurrent metadata patches both survive; archiving and deleting reach both", async () => {
  const { id, actor, observer, bothSee } = await sharedSession();
  // Neither client knows of the other's patch when it starts its own. Each sets a different field,
  // so a write that replaced the whole metadata would lose one of them; `flavor`, which neither
  // touches, has to remain too.
  await Promise.all([
    actor.sessions.patchSessionMetadata(id, { title: "Renamed" }),
    observer.sessions.patchSessionMetadata(id, { zodaConfig: { modelMode: "other" } }),
  ]);
  await bothSee((client) =>
    expect(client.session(id)?.metadata).toMatchObject({
      title: "Renamed",
      flavor: "zanvo-code",
      zodaConfig: { modelMode: "other" },
    }),
  );
  // Goes there and back, since restoring a session has to reach both clients just as archiving
  // does.
  for (const archived of [true, false]) {
    await actor.sessions.archiveSession(id, archived);
    await bothSee((client) => expect(client.session(id)?.archived).toBe(archived));
  }
  expect(await actor.sessions.deleteSession(id)).toEqual({ success: true });
  // The sum is zero only when both maps are empty, so the transcript must go together with the
  // session.
  await bothSee((client) =>
    expect(client.state().sessions.size + client.state().sessionMessages.size).toBe(0),
  );
});

test("a fork shows the copied history as inert, and goes on by itself", async () => {
  const { account, id, actor, observer, bothSee, turnEnds } = await sharedSession();
  await actor.sessions.sendMessage(id, "echo first");
  await turnEnds(["completed"]);
  // The number of stored rows serves as the seq of the last one, so the fork copies the whole
  // history.
  const messageSeq = account.sessions.get(id).messages.length;
  const { sessionId: forkId } = await actor.sessions.forkConversation(id, {
    operationId: "op",
    messageSeq,
  });
  // The observer did not ask for the fork, so it has to learn of the new session by itself before
  // it can show it.
  await eventually(() =>
    expect(observer.session(forkId)?.metadata?.title).toBe("echo first (fork)"),
  );

  await Promise.all([actor.show(forkId), observer.show(forkId)]);
  await observer.sessions.sendMessage(forkId, "echo second");
  // Copied messages carry the historicalFork mark, and those written in the fork do not. The
  // original must not receive the fork's second turn.
  await bothSee((client) => {
    expect(
      client.messages(forkId).map(({ text, historicalFork }) => [text, historicalFork]),
    ).toEqual([
      ["echo first", true],
      ["first", true],
      ["echo second", undefined],
      ["second", undefined],
    ]);
    expect(client.texts(id)).toEqual(["echo first", "first"]);
  });
});

test("the server neither receives nor stores a text, an answer or a title in clear", async () => {
  const { platform, account, id, actor, turnEnds } = await sharedSession();
  const received: string[] = [];
  // Collects what the server is sent from here on. URLs are decoded, because percent encoding
  // would hide a text from the search, and bodies come from a clone so that the request can still
  // proceed.
  platform.interceptRequests(async (request, proceed) => {
    received.push(decodeURIComponent(request.url), await request.clone().text());
    return proceed();
  });
  // The text sent and the text displayed differ, so that both are searched for. The steps below
  // put the same word into a title, the queue and an edit.
  await actor.sessions.sendMessage(id, "echo marmalade sent", { displayText: "marmalade shown" });
  await turnEnds(["completed"]);
  await actor.sessions.patchSessionMetadata(id, { title: "marmalade title" });
  const messageSeq = account.sessions.get(id).messages.length;
  await actor.sessions.forkConversation(id, { operationId: "op", messageSeq });
  const queued = await actor.sessions.queueMessage(id, "marmalade queued");
  await actor.sessions.updateQueuedMessage(id, queued.id, "marmalade edited", {
    version: queued.version,
  });
  // This turn adds what the agent's side writes: a tool call and a request for approval.
  await actor.sessions.sendMessage(id, "Cheer up the greeting");
  await eventually(() => expect(actor.gates(id)).toHaveLength(1));
  expect(actor.texts(id)).toEqual(expect.arrayContaining(["marmalade shown", "marmalade sent"]));

  const seen = [platform.everythingStored(), ...received].join("\n");
  // Makes sure that the search below has something to search: the collected text does contain the
  // ciphertext of a stored message. Otherwise finding nothing would prove nothing.
  expect(seen).toContain(account.sessions.get(id).messages[0]?.content.c);
  // Base64 alone would hide a text from this search, but not from the server.
  const decoded = seen
    .match(/[\w+/-]{16,}/g)
    ?.map((text) => Buffer.from(text, "base64").toString());
  expect(
    [seen, decoded].join().match(/marmalade|greeting|working tree|Approval needed/gi),
  ).toBeNull();
});
