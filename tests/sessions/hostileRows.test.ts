/** No row's content may keep a transcript from loading, and no id may reach another endpoint. */
import { buildInvocations } from "@zanvo/zoda/projection/turns/invocations";
import { seededRandom } from "@zanvo/zoda/testing/seededRandom";
import { expect, test, vi } from "vitest";
import {
  createClient,
  eventually,
  openClient,
  openPlatform,
  PATIENCE_MS,
} from "./testing/testClient";

vi.setConfig({ testTimeout: 2 * PATIENCE_MS });

const words = (text: string): string[] => text.trim().split(/\s+/);
/**
 * Real kinds, and "constructor", which a lookup in a plain object finds on the prototype although
 * nobody has put it there.
 */
const EVENT_KINDS =
  words(`text service tool-call-start tool-call-end file provider-status turn-start turn-end
  usage command-runtime notification start constructor`);
const EVENT_FIELDS =
  words(`text thinking presentation zoda summary limit actor call name args title description
  expiresAt result isError permissions ref url size image status providerStatus providerFailure retryAfter retryAt
  resetAt limits severity model promptTokens completionTokens contextWindow loopActive loopCount loopRound goalText
  category requestId targetOs acceptedMessageId zodaTurnBinding zodaTurnReceipt`);
const RECORD_FIELDS = words(
  "kind text tool turn seq createdAt localId pendingSend pendingReconciliation meta content",
);
/**
 * Values at the edges of what parsers accept: names found on prototypes, a lone surrogate,
 * "1e400", which becomes Infinity as a number, and 8.64e15 + 1, one millisecond past the last
 * valid Date. Real states and types are mixed in, so that some rows get past the first checks.
 */
const SCALARS: readonly unknown[] = [
  ...words(`constructor __proto__ toString .. 1e400 9999999999999h +275760-09-14T00:00:00Z \ud800 failed cancelled
    error warning turn.stopped turn.failed tool-call user-text zoda_permission zoda_plan_review znv_ask zoda:plan:1`),
  ...["", true, false, 0, -1, 0.5, 8.64e15 + 1, 1e308, -1e308, 2 ** 53],
];

const userText = (text: string) => ({ role: "user", content: { type: "text", text } });

/**
 * The same seed gives the same records, so a failing seed can be run again.
 */
function hostileRecords(seed: number, count: number): object[] {
  const random = seededRandom(seed);
  const value = (depth: number): unknown => {
    // From depth 2 on only 0 to 5 can come up, which means a scalar or null, so the nesting ends.
    // Above that, 6 to 9 also allow arrays and objects: an object at depth 0 can hold one at depth
    // 1, whose values are then plain.
    const shape = random.below(depth > 1 ? 6 : 10);
    if (shape < 5) return random.pick(SCALARS);
    if (shape === 5) return null;
    if (shape === 6) return [value(depth + 1)];
    // An object like this throws when it is turned into text.
    if (shape === 7) return { toString: 1, valueOf: 1 };
    return fields([...EVENT_FIELDS, "id", "state", "input", "permission"], depth + 1);
  };
  // Each name is kept with a chance of 0.4, so required fields are often absent and the others
  // have values of any type.
  const fields = (names: readonly string[], depth = 0) =>
    Object.fromEntries(names.filter(() => random.next() < 0.4).map((name) => [name, value(depth)]));

  return Array.from({ length: count }, (_, index) => {
    // About one record in five is malformed in its outer shape. The others have a sound frame
    // around a malformed event, so that they get as far as the code that reads events.
    if (random.next() < 0.2) {
      return {
        ...fields(RECORD_FIELDS),
        role: random.pick(["user", "agent", "session", "constructor"]),
      };
    }
    const ev = { ...fields(EVENT_FIELDS), t: random.pick(EVENT_KINDS) };
    const envelope = fields(["time", "turn", "agent", "model", "providerId"]);
    // The fixed fields come after the spread and win over it. Each event has its own id, so rows
    // are not taken for repetitions of each other.
    return { role: "session", content: { ...envelope, id: `event_${index}`, role: "agent", ev } };
  });
}

async function sessionOfNewAccount() {
  const platform = await openPlatform();
  const account = await platform.createAccount();
  return { platform, account, id: await account.startSession() };
}

test("rows that do not decrypt leave the others readable, and refuse a fork", async () => {
  const { platform, account, id } = await sessionOfNewAccount();
  const other = await account.startSession();
  await account.appendRecords(other, [userText("of another session")]);
  await account.appendRecords(id, [userText("before")]);
  // This ciphertext is well formed, but belongs to another session, so it fails only at decryption
  // and not at decoding.
  const underAnotherKey = account.sessions.get(other).messages[0]?.content.c ?? "";
  for (const ciphertext of ["not base64!", "", "AAAA", underAnotherKey])
    account.sessions.get(id).append(ciphertext);
  await account.appendRecords(id, [{ role: "agent", text: "after" }]);

  const client = await openClient(platform, account);
  await client.show(id);
  // Each unreadable row keeps its place as a message without text, so the four of them stand
  // between the readable ones.
  expect(client.texts(id)).toEqual(["before", null, null, null, null, "after"]);
  // The first two rows would be copied, and the second is the first of those that do not decrypt.
  // The fork is refused as a whole instead of leaving a gap.
  const fork = client.sessions.forkConversation(id, { operationId: "op", messageSeq: 2 });
  await expect(fork).rejects.toThrow("cannot be decrypted");
});

test.each([1, 2, 3])("a transcript of malformed records loads, seed %i", async (seed) => {
  const { platform, account, id } = await sessionOfNewAccount();
  const records = hostileRecords(seed, 1500);
  await account.appendRecords(id, records);
  const client = await openClient(platform, account);
  await client.show(id);
  // How many messages malformed records give is not known beforehand, so the count is taken here
  // and must then grow by exactly one.
  const shown = client.messages(id).length;

  await account.appendRecords(id, [userText("still here")]);
  await eventually(() => expect(client.texts(id).at(-1)).toBe("still here"));
  expect(client.messages(id)).toHaveLength(shown + 1);
  expect(buildInvocations(client.messages(id)).at(-1)?.text).toBe("still here");
  expect(client.errors).toEqual([]);
});

test("sessions that end in malformed records are all listed", async () => {
  const { account } = await sessionOfNewAccount();
  // Each session ends in records of another seed. Together with the one that sessionOfNewAccount
  // has started, that makes 61.
  for (let seed = 1; seed <= 60; seed += 1) {
    await account.appendRecords(await account.startSession(), hostileRecords(seed, 10));
  }
  const client = createClient(account);
  await client.open();
  expect(client.state().sessions.size).toBe(61);
});

test("a page with malformed rows loads the rest", async () => {
  const { platform, account, id } = await sessionOfNewAccount();
  await account.appendRecords(id, [userText("sound")]);
  // One sound row is followed by one with nothing but a seq, one whose fields have the wrong
  // types, and one with the largest seq that a number holds exactly. Three messages are expected
  // from the four rows, two of them without text.
  const messages = [
    ...account.sessions.get(id).messages,
    { seq: 2 },
    { seq: 3, id: "constructor", content: 5, createdAt: "never", localId: {} },
    { seq: 2 ** 53 - 1, id: "__proto__", content: { t: "plain" }, createdAt: 1e308 },
  ];
  const client = await openClient(platform, account);
  // Replaces only the page that starts at the beginning; other requests go to the platform. It
  // must be in place before the session is shown, because that loads the page.
  platform.interceptRequests((request, proceed) =>
    request.url.includes("after_seq=0") ? Response.json({ messages, hasMore: false }) : proceed(),
  );
  await client.show(id);
  expect(client.texts(id)).toEqual(["sound", null, null]);
});

test("malformed events and events about unknown ids change nothing", async () => {
  const { platform, account, id } = await sessionOfNewAccount();
  const client = await openClient(platform, account);
  const before = client.state();
  const send = (type: string, payload: unknown) =>
    platform.hub.send(account.accountId, { type, payload });
  for (const odd of ["constructor", "__proto__", "..", 7, null, {}]) {
    send("sync.update", odd);
    send("sync.update", { body: { t: "delete-session", sid: odd } });
    send("sync.update", { body: { t: "message-queue", sid: odd } });
    send("sync.update", {
      body: { t: "update-session", id, metadata: { version: odd, value: odd } },
    });
    for (const type of ["activity", "machine-activity", "stream", "notification", "constructor"]) {
      // The first event has an odd id and otherwise plausible fields; the second names the real
      // session and has odd values.
      send(type, { type, id: odd, active: true, c: odd, scope: "account", k: odd });
      send(type, { type, id, active: odd, c: odd });
    }
  }
  const changes = vi.fn();
  client.host.store.subscribe(changes);
  // A sound change sent after the malformed ones. Once it shows, a count of exactly one means that
  // nothing else altered the store.
  account.sessions.get(id).setArchived(true);
  await eventually(() => expect(client.session(id)?.archived).toBe(true));
  expect(changes).toHaveBeenCalledTimes(1);
  // Compares identity: the metadata must not even have been replaced by an equal copy.
  expect(client.session(id)?.metadata).toBe(before.sessions.get(id)?.metadata);
  expect(client.errors).toEqual([]);
});

// The dots would be resolved away as path segments, and encodeURIComponent leaves them as they
// are. The next two are names that plain objects inherit, and the last contains a path separator
// and the start of a query.
test.each(["..", ".", "constructor", "__proto__", "a/../b?c"])(
  "calls with the id %s are refused",
  async (odd) => {
    const { platform, account, id } = await sessionOfNewAccount();
    const { sessions, state } = await openClient(platform, account);
    // Requests made while opening are left out, so that only those caused by the calls below are
    // examined.
    const requestsBefore = platform.requests.length;
    // Each call has to reject. deleteSession reports failure in its result instead, so that result
    // is turned into a rejection to be counted like the others.
    const outcomes = await Promise.allSettled([
      sessions.refreshSession(odd),
      sessions.sendMessage(odd, "hello"),
      sessions.queueMessage(odd, "hello"),
      sessions.deleteQueuedMessage(id, odd, 1),
      sessions.sendQueuedMessageNow(id, odd),
      sessions.archiveSession(odd),
      sessions.abortSession(odd),
      sessions.allowPermission(odd, odd),
      sessions.forkConversation(odd, { operationId: odd, messageSeq: 1 }),
      sessions.deleteSession(odd).then(({ success }) => (success ? null : Promise.reject())),
    ]);
    expect(outcomes.filter(({ status }) => status === "fulfilled")).toEqual([]);
    expect([...state().sessions.keys()]).toEqual([id]);
    // A request may be sent as long as it names the id in encoded form, such as a%2F..%2Fb%3Fc for
    // the last one. Any other request to a sessions path means that the id has changed the
    // address.
    const strays = platform.requests
      .slice(requestsBefore)
      .filter(({ path }) => /sessions/.test(path) && !path.includes(`/${encodeURIComponent(odd)}`));
    expect(strays).toEqual([]);
  },
);
