/*
 * Feeds sample records through the readers, the list functions, the replay queue and the
 * sanitizers, all in memory and without a server. The first half covers what a single record may
 * contain and which actions survive reading. Then come merging, deduping and grouping of whole
 * lists, where the order of the result is part of the expectation. The last tests cover how the
 * queue treats repeated and failed commands, and what a producer's view must not reveal.
 */
import { expect, test } from "vitest";
import { approval, approvalEnvelope, notice } from "../testing/sampleNotifications";
import {
  applyRemoteNotificationSnapshot,
  dedupeNotifications,
  filterNotificationsByApplication,
  groupNotifications,
  reconcileLocalWithRemote,
} from "./itemLists";
import { normalizeItem, parseSuiteNotificationItem } from "./itemReader";
import type { ActionableNotification } from "./itemTypes";
import { createNotificationActionReplayQueue } from "./replayQueue";
import { assertSafeNotificationActionInvoke, redactNotificationActionTokens } from "./sanitizers";

/**
 * Reads the sample approval "n" with some of its fields replaced.
 */
const parse = (fields: Record<string, unknown>) =>
  parseSuiteNotificationItem(approvalEnvelope("n", fields));

// The null state matters beside the unknown one: a record that has no state at all is read as
// "unread", but null is refused.
test.each([{ id: " " }, { state: null }, { state: "archived" }, { sourceApplicationId: 5 }])(
  "skips a server record with %j",
  (fields) => {
    expect(parse(fields)).toBeNull();
  },
);

// The emoji takes two UTF-16 units, which makes the body 2001 long. A cut at 2000 would split it
// in half, so the 1999 letters before it are all that may remain.
test("bounds a server record and drops what the server may not set", () => {
  const item = parse({
    title: " ",
    body: `${"x".repeat(1999)}😀`,
    readAt: 5,
    localOnly: true,
    url: "https://a",
    deepLink: "javascript:x",
    expiresAt: -1,
    taskVersion: 2.5,
    actions: [],
  });
  // The strict comparison also fails on a key that is present but undefined, so it proves that
  // `readAt`, `localOnly`, `url` and the two bad numbers are gone entirely.
  expect(item).toStrictEqual({
    id: "n",
    title: "Approval needed",
    body: "x".repeat(1999),
    severity: "info",
    state: "unread",
    groupKey: "id:n",
    deepLink: null,
    occurredAt: 0,
    visibility: "responder",
    actions: [],
    sourceApplicationId: "app.zanvo-workflow-runtime",
    sourceLabel: "app.zanvo-workflow-runtime",
    category: "human-task",
    resourceKind: "human-task",
  });
  // The lenient reader keeps the record that the strict one skips, but in a state that cannot be
  // answered.
  expect(normalizeItem({ state: "archived" }).state).toBe("expired");
});

test.each([
  ["title", 300],
  ["body", 2000],
])("a question whose %s is cut after %i characters cannot be answered", (name, limit) => {
  // Text of exactly the limit keeps both actions; one more character removes them.
  expect(parse({ [name]: "x".repeat(limit) })?.actions).toHaveLength(2);
  expect(parse({ [name]: "x".repeat(limit + 1) })?.actions).toEqual([]);
});

test("keeps only host-known actions with a sound token, out of the first sixteen", () => {
  const action = (id: string, fields = {}) => ({
    id,
    kind: "human-task-respond",
    commandToken: "ntcmd_1",
    ...fields,
  });
  // Three faulty actions and twelve nulls fill fifteen places. "last" is the sixteenth and still
  // read, while "beyond" is the seventeenth and never looked at, although it is sound.
  const actions = [
    action("kindless", { kind: undefined }),
    action("token", { commandToken: "ntcmd_1\n" }),
    action("blank", { choiceId: " " }),
    ...Array(12).fill(null),
    action("last"),
    action("beyond"),
  ];
  expect(parse({ actions })?.actions.map(({ id }) => id)).toEqual(["last"]);
  // In the producer's view the action "token" survives despite its trailing line break, because
  // tokens are not checked there. The missing kind and the blank choice id still disqualify the
  // other two.
  expect(
    parseSuiteNotificationItem(approvalEnvelope("n", { actions }), { redactTokens: true })?.actions,
  ).toMatchObject([
    { id: "token", commandToken: "" },
    { id: "last", commandToken: "" },
  ]);
});

// Rows with two bad fields fix the order of the checks: the device is reported before the callback
// address, and the token before the link.
test.each([
  [{ deviceId: "d", callbackUrl: "x" }, "device_bound_notification"],
  [{ zoda: "x" }, "unsafe_notification_action"],
  [{ code: "x" }, "unsafe_notification_action"],
  [{ kind: "open" }, "unknown_notification_action"],
  [{ commandToken: "https://a", deepLink: "x" }, "unknown_command"],
  [{ deepLink: "x" }, "invalid_deep_link"],
])("refuses an invocation with %j", (fields, zoda) => {
  expect(() => assertSafeNotificationActionInvoke({ commandToken: "ntcmd_1", ...fields })).toThrow(
    expect.objectContaining({ zoda }),
  );
});

test("a listing never undoes a read or terminal state and removes only local-only items", () => {
  // Each of "a" to "d" meets one remote counterpart below. The last two have none and differ only
  // in `localOnly`.
  const local = [
    notice("a", { state: "read" }),
    notice("b", { state: "dismissed" }),
    notice("c"),
    notice("d"),
    notice("kept"),
    notice("local", { localOnly: true }),
  ];
  const remote = [
    notice("a"),
    notice("b"),
    notice("c", { state: "read" }),
    notice("d", { state: "resolved" }),
  ];
  // The order counts too: listed items first, then the unlisted one that stays.
  expect(
    applyRemoteNotificationSnapshot(local, remote).map(({ id, state }) => `${id} ${state}`),
  ).toEqual(["a read", "b dismissed", "c read", "d resolved", "kept unread"]);
});

test("a settled item that names no actions and no choice keeps the local ones", () => {
  const local = { ...approval("a"), resolvedChoiceId: "approve" };
  // Taking the two fields out leaves the keys missing from `settled`, which is what makes the
  // merge fall back to the local values.
  const { actions, resolvedChoiceId, ...settled } = notice("a", { state: "resolved" });
  expect(reconcileLocalWithRemote(local, settled as ActionableNotification)).toMatchObject({
    state: "resolved",
    resolvedChoiceId: "approve",
    actions: [{ id: "approve" }, { id: "reject" }],
  });
});

test.each([filterNotificationsByApplication, dedupeNotifications, groupNotifications])(
  "%o takes what is no list for an empty one",
  (call) => {
    // An object in place of the list must not throw.
    expect(call({} as [])).toEqual([]);
  },
);

test("an item without a time is older than any other", () => {
  const items = [{ id: "timed", occurredAt: 1 }, { id: "untimed" }] as ActionableNotification[];
  // The missing time counts as 0 and sorts before 1.
  expect(dedupeNotifications(items).map(({ id }) => id)).toEqual(["untimed", "timed"]);
});

test("groups hold the newest item of each producer's key", () => {
  // All three share key and correlation, so only account and time set them apart. "new" replaces
  // "old" within account "a"; "foreign" belongs to "b" and survives, second because 2 is older
  // than 3.
  const item = (id: string, occurredAt: number, accountId: string) =>
    notice(id, { occurredAt, accountId, idempotencyKey: "key", correlationId: "run" });
  expect(
    groupNotifications([item("new", 3, "a"), item("old", 1, "a"), item("foreign", 2, "b")]),
  ).toMatchObject([
    { groupKey: "corr:run", latest: { id: "new" }, members: [{ id: "new" }, { id: "foreign" }] },
  ]);
});

test("the queue keeps one command per key, and an empty key matches nothing", async () => {
  const queue = createNotificationActionReplayQueue();
  const enqueue = (token: string, idempotencyKey: string) =>
    queue.enqueue({ commandToken: `ntcmd_${token}`, idempotencyKey }).reused;
  // Only the second call repeats a key that is already queued. The two empty keys must not be
  // taken for each other, or the command "c" would be lost.
  expect([enqueue("a", "key"), enqueue("a", "key"), enqueue("b", ""), enqueue("c", "")]).toEqual([
    false,
    true,
    false,
    false,
  ]);
  // The handler accepts "a" and "c", which leave the queue, and refuses "b", which stays in it.
  await queue.replay(async ({ commandToken }) => ({
    ok: commandToken !== "ntcmd_b",
    reused: false,
    reason: "x",
  }));
  expect(queue.list()).toMatchObject([{ commandToken: "ntcmd_b" }]);
});

// An error that carries a status sends the failed command to the back, so it cannot block the
// others. A failed connection says nothing about the command, and the order stays.
test.each([
  [new Error("suite_notification_400"), ["b", "a"]],
  [new TypeError("Load failed"), ["a", "b"]],
])("after the send failure %s the queue's order is %j", async (failure, order) => {
  const queue = createNotificationActionReplayQueue();
  for (const idempotencyKey of ["a", "b"])
    queue.enqueue({ commandToken: "ntcmd_1", idempotencyKey });
  // The caller must get the very same error object, and the replay ends with it: had "b" been
  // tried and moved as well, the order would be "a", "b" again in the first row.
  await expect(queue.replay(() => Promise.reject(failure))).rejects.toBe(failure);
  expect(queue.list().map(({ idempotencyKey }) => idempotencyKey)).toEqual(order);
});

test("a producer's view holds neither tokens nor forbidden fields", () => {
  // The extra field stands for one that no view may contain.
  const view = redactNotificationActionTokens(approvalEnvelope("n", { accessToken: "hunter2" }));
  expect(view.actions).toHaveLength(2);
  // Searching the serialised view finds a leak at any depth, not only in the fields known here.
  expect(JSON.stringify(view)).not.toMatch(/ntcmd_|hunter2/);
});

test("a record from inside the client also loses a link that is not allowlisted", () => {
  // The allowlist applies in the lenient reader too, not just to records from the server.
  expect(normalizeItem({ deepLink: "javascript:x" }).deepLink).toBeNull();
});
