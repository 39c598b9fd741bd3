/** Each operation is interrupted by an account switch before its first request, and during each one. */
import { deferred } from "@zanvo/zoda/testing/deferred";
import { afterAll, describe, expect, test, vi } from "vitest";
import { startTestPlatform, type TestAccount } from "../../dev/platform/testing/testPlatform";
import { createClient, eventually, PATIENCE_MS, type TestClient } from "./testing/testClient";

// One test prepares a new subject for each moment at which the switch can happen, so its limit is
// a multiple of PATIENCE_MS.
vi.setConfig({ testTimeout: 4 * PATIENCE_MS });

/**
 * Operations that write a text, a name, a title or a model mode write this word, so that one
 * search finds whatever reaches the second account.
 */
const SECRET = "marmalade";

const platform = await startTestPlatform();
afterAll(() => platform.close());
/**
 * Both accounts are shared by all tests here. The first one is emptied and refilled in each round,
 * while the second keeps the single session started below.
 */
const [first, second] = await Promise.all([platform.createAccount(), platform.createAccount()]);
const secondSessionId = await second.startSession();

interface Subject extends TestClient {
  readonly id: string;
  readonly queuedId: string;
  readonly account: TestAccount;
}

/**
 * The returned promise tells when the operation is over, not whether it succeeded: the test puts
 * it through allSettled, since a switch may well make it reject.
 */
const OPERATIONS: Record<string, (subject: Subject) => Promise<unknown>> = {
  hydrating: ({ host, account }) =>
    host.hydrateAccountBootstrap(account.bootstrap(), account.accountId),
  "listing machines": ({ host }) => host.machines.refreshMachines(),
  "listing workspaces": ({ host }) => host.workspaces.refreshWorkspaces(),
  "renaming a workspace": ({ host, account }) =>
    host.workspaces.updateWorkspace(account.workspaces.initial.id, { name: SECRET }),
  "listing sessions": ({ sessions }) => sessions.refreshSessions(),
  "refreshing a session twice": ({ sessions, id }) =>
    Promise.all([sessions.refreshSession(id), sessions.refreshSession(id)]),
  "loading a transcript": ({ sessions, id, state }) => {
    // This call gives no promise to wait for, so the load state is polled instead. An absent entry
    // passes too, because undefined is not "loading".
    sessions.onSessionVisible(id);
    return eventually(() =>
      expect(state().sessionMessages.get(id)?.loadState.status).not.toBe("loading"),
    );
  },
  sending: ({ sessions, id }) => sessions.sendMessage(id, `echo ${SECRET}`),
  "sending behind a settings change": ({ sessions, id }) =>
    Promise.all([
      sessions.patchSessionMetadata(id, { zodaConfig: { modelMode: SECRET } }),
      sessions.patchSessionMetadata(id, { title: SECRET }),
      sessions.sendMessage(id, `echo ${SECRET}`),
    ]),
  "reading the queue": ({ sessions, id }) => sessions.listQueuedMessages(id),
  queueing: ({ sessions, id }) => sessions.queueMessage(id, SECRET),
  "editing the queue": ({ sessions, id, queuedId }) =>
    sessions.updateQueuedMessage(id, queuedId, SECRET, { version: 1 }),
  "sending now": ({ sessions, id, queuedId }) => sessions.sendQueuedMessageNow(id, queuedId),
  forking: ({ sessions, id }) =>
    sessions.forkConversation(id, { operationId: "op", messageSeq: 2 }),
  "setting the permission mode": ({ sessions, id }) => sessions.setPermissionMode(id, "plan"),
  "answering a permission": ({ sessions, id }) => sessions.allowPermission(id, "zoda:bash:1"),
  "reading turn metadata": ({ sessions, id }) => sessions.readZodaTurnMetadata(id, "msg_1"),
  "reading served models": ({ sessions, id }) => sessions.refreshServedModels(id),
  stopping: ({ sessions, id }) => sessions.killSession(id),
  archiving: ({ sessions, id }) => sessions.archiveSession(id),
  deleting: ({ sessions, id }) => sessions.deleteSession(id),
  "reading a file": ({ sessions, id }) => sessions.readFile(id, "README.md"),
  "listing a machine's folder": ({ host, account }) =>
    host.machines.listDirectory(account.machine.id, "~"),
  "reading Git status": ({ sessions, id }) => sessions.getGitStatusFiles(id),
  "typing into a terminal": async ({ sessions, id }) => {
    // The terminal's id is needed for the write, so the requests run one after the other, and the
    // switch can also fall between opening and typing.
    const { terminalId } = await sessions.openTerminal(id);
    await sessions.writeTerminal(id, terminalId, SECRET);
  },
};

/** A client of the account with one session, whose transcript takes two pages. */
async function prepareSubject(account: TestAccount): Promise<Subject> {
  // Sessions left by earlier rounds go first, because the same account is prepared again for each
  // moment.
  for (const { id } of account.sessions.list()) {
    await account.machine.forgetSession(id);
    account.sessions.delete(id);
  }
  const id = await account.startSession();
  const record = { role: "user", content: { type: "text", text: SECRET } };
  await account.appendRecords(id, Array(101).fill(record));
  const client = createClient(account);
  await client.open();
  // Gives "editing the queue" and "sending now" a message to work on. Its text carries the secret
  // as well.
  const queued = await client.sessions.queueMessage(id, `echo ${SECRET}`);
  return { ...client, id, queuedId: queued.id, account };
}

/** Holds back the response to the first account's request of this number, and records the second's. */
function watchRequests(heldRequest: number) {
  // `reached` resolves once the platform has answered the chosen request, and `released` lets that
  // answer go on to the client.
  const [reached, released] = [deferred(), deferred()];
  const sentAsSecond: string[] = [];
  let count = 0;
  platform.interceptRequests(async (request, proceed) => {
    // The access token tells the accounts apart. The body is read from a clone, because a body can
    // be read only once and the request still has to proceed.
    if (request.headers.get("Authorization")?.includes(second.accessToken)) {
      sentAsSecond.push(`${request.method} ${request.url} ${await request.clone().text()}`);
      return proceed();
    }
    // Requests for realtime or events fail the first condition and so are not counted. Counting
    // starts at 1: with heldRequest 2 the first counted request passes, the second is held, and
    // later ones pass. With 0 nothing is held. The number is taken before the await, so that
    // concurrent requests keep the order in which they came.
    const isHeld = !/realtime|events/.test(request.url) && ++count === heldRequest;
    const response = await proceed();
    // The platform has handled the request by now, and only the client is still waiting. The
    // switch thus happens while an answer is on its way.
    if (isHeld) reached.resolve();
    if (isHeld) await released.promise;
    return response;
  });
  return { sentAsSecond, reached: reached.promise, release: released.resolve };
}

/**
 * Each switch returns the client that shows the second account, and the promise of its opening.
 * The promise is handed over unawaited, so that the caller can subscribe before the opening has
 * finished.
 */
const SWITCHES: Record<string, (from: TestClient, to: TestAccount) => [TestClient, Promise<void>]> =
  {
    "a new host": (from, to) => {
      from.close();
      const next = createClient(to);
      return [next, next.open()];
    },
    "the same host": (from, to) => [from, from.open(to)],
  };

describe.each(Object.entries(SWITCHES))("switching to %s", (_name, switchAccount) => {
  test.each(Object.entries(OPERATIONS))("while %s leaks nothing", async (_operation, operate) => {
    // Moment 0 switches right after the operation has started, and moment n while the answer to
    // its nth request is held. The loop ends after the first round in which the operation finishes
    // before its number is reached. An operation with two requests runs moments 0 to 3, and the
    // last one switches after everything is done.
    for (let moment = 0, isInterrupted = true; isInterrupted; moment += 1) {
      platform.interceptRequests();
      const subject = await prepareSubject(first);
      // Watching starts after the preparation, so that the numbers count from the operation's own
      // requests.
      const { sentAsSecond, reached, release } = watchRequests(moment);
      const operation = Promise.allSettled([operate(subject)]);
      if (moment > 0) {
        // Waiting for idle as well counts the requests that the client sends as a consequence,
        // after the operation itself has settled.
        const ended = operation.then(subject.idle).then(() => false);
        isInterrupted = await Promise.race([reached.then(() => true), ended]);
      }

      const [next, opened] = switchAccount(subject, second);
      // Every published state is kept, not just the last one, so that data of the first account is
      // found even if it shows only for a moment during the opening.
      const published: unknown[] = [];
      next.host.store.subscribe(() => published.push(next.state()));
      await opened;
      // The held answer arrives only now, when the second account is already open. This is the
      // late response that must not be applied to it. In rounds that hold nothing, the call has no
      // effect.
      release();
      await operation;
      // Late effects of the old account must have happened before anything is checked, or the
      // checks could pass too early.
      await Promise.all([subject.idle(), next.idle(), first.machine.settled()]);

      const ids = [subject.id, first.accountId, first.machine.id, first.workspaces.initial.id];
      // With the g flag, match returns each hit, so a failure lists what was found. Unlike test or
      // exec, it does not continue from the last position between calls.
      const traces = new RegExp([SECRET, ...ids].join("|"), "g");
      // JSON.stringify turns a Map into {}, which would hide the sessions and messages from the
      // search. The replacer writes out its entries instead.
      const shown = JSON.stringify(published, (_key, value) =>
        value instanceof Map ? [...value] : value,
      );
      const where = `switch at request ${moment}`;
      expect(shown.match(traces), where).toBeNull();
      expect(
        sentAsSecond.filter((request) => request.match(traces)),
        where,
      ).toEqual([]);
      // The second account must still work after the switch: it lists its own session and no
      // other.
      expect([...next.state().sessions.keys()], where).toEqual([secondSessionId]);
      // A connection that outlives the second account shows that the first one's sync was restarted.
      next.close();
      await eventually(() => expect(platform.hub.connectionCount(), where).toBe(0));
      // The client that was switched away from must also have let go of its sessions.
      expect(subject.state().sessions.size, where).toBe(0);
    }
  });
});
