/*
 * Exercises the notification contract through its public entry point: which deep links pass, how a
 * connections callback is read, what document validation reports, and how the in-memory stores
 * deliver, list, render and answer a task. The store tests start from one helper that creates a
 * task for a single user, delivers it and returns ready-made arguments, which each test then
 * varies by spreading. Time is passed in as plain numbers, so expiry is tested without waiting.
 * Tokens are taken from the delivered notification, since they exist only after delivery.
 */
import { expect, test, vi } from "vitest";
import {
  createInMemoryHumanTaskStore,
  createInMemoryNotificationActionStore,
  flowRunDeepLink,
  isAllowlistedDeepLink,
  parseConnectionsCallbackDeepLink,
  validateNotificationActionDocument,
} from "./notificationActionContract";

const SESSION = "/sessions/sess_a/notifications/approval";
/**
 * Exactly 32 characters, the shortest state shown to pass; a row below cuts it to 31 and expects
 * refusal.
 */
const state = "s".repeat(32);

// Most rows differ from an acceptable link in one detail, such as a trailing line break, a dot
// segment, a user name before the host, or an identifier of 513 characters. The query name matters
// as a whole: mytoken passes while Token is refused.
test.each([
  [flowRunDeepLink("wdef_a1", "wrun_b2"), true],
  ["zanvocode:///flow/runs/wdef_a1/wrun_b2\n", false],
  ["/flow/runs/wdef_a1/wrun_b2", false],
  [`zanvocode://${SESSION}/requests/zoda%3Abash%3A1/workflow-runs/wrun_1`, true],
  [`zanvocode:/${SESSION}`, false],
  [`${SESSION}/requests/a%3ab`, false],
  [`${SESSION}/requests/a..b`, false],
  [`${SESSION}/requests/.`, false],
  [`zanvocode://connections/callback?code=a&state=${state}`, true],
  [`zanvocode://connections/callback?code=a&state=${state.slice(1)}`, false],
  [`${SESSION}/requests/${"a".repeat(513)}`, false],
  ["ZANVO-code:/project/p1?mytoken=1", true],
  ["zanvo://host/launch/x", true],
  ["zanvo://launch", false],
  ["zanvo:///launch", false],
  ["zanvo:/launchpad", false],
  ["zanvo:/launch/\nx", false],
  ["zanvo:/settings?Token=1", false],
  ["zanvo://user@host/launch", false],
  ["https://example.com/launch", false],
])("%j is allowlisted: %s", (link, expected) => {
  expect(isAllowlistedDeepLink(link)).toBe(expected);
});

// A value may arrive as code or as zoda and is returned as zoda. Giving both, repeating one,
// mixing it with an error, adding an unknown name, or sending a blank or multi-line value makes
// the whole callback null.
test.each([
  ["code=abc", { state, zoda: "abc" }],
  ["zoda=abc", { state, zoda: "abc" }],
  [
    "error=denied&error_description=not+now",
    { state, error: "denied", errorDescription: "not now" },
  ],
  ["code=abc&zoda=abc", null],
  ["code=a&code=b", null],
  ["code=a&error=denied", null],
  ["code=a&error_description=", null],
  ["code=a&next=b", null],
  ["code=%20", null],
  ["error=denied&error_description=a%0Ab", null],
])("reads the connections callback %s", (query, expected) => {
  expect(
    parseConnectionsCallbackDeepLink(`zanvocode://connections/callback?state=${state}&${query}`),
  ).toEqual(expected);
});

// The order expected is not that of the document's fields: authorizationTicket is reported before
// deviceId although it was written after it. One field can give two findings, as deviceId does,
// while the null url gives none.
test("a document's findings come in a fixed order", () => {
  const document = {
    deviceId: "d",
    authorizationTicket: "t",
    url: null,
    deepLink: "https://a",
    actions: [1, { kind: "open", commandToken: "", token: "DATA:x" }],
    expiresAt: 1.5,
  };
  expect(
    validateNotificationActionDocument(document).map(({ zoda, path }) => `${zoda} ${path}`),
  ).toEqual([
    "device_bound_notification /deviceId",
    "unsafe_notification_action /authorizationTicket",
    "unsafe_notification_action /deviceId",
    "client_claimed_authority /authorized",
    "invalid_deep_link /deepLink",
    "unsafe_notification_action /actions/0",
    "unknown_notification_action /actions/1/kind",
    "unsafe_notification_action /actions/1/commandToken",
    "invalid_notification_expiration /expiresAt",
  ]);
});

/**
 * Builds new stores on each call, so tests share no state. The task is created at 0 with a timeout
 * of 100: calls made at 1 are in time, and a render at 100 finds it expired.
 */
function deliverTask() {
  const tasks = createInMemoryHumanTaskStore();
  const node = {
    prompt: "Ship it?",
    timeoutMs: 100,
    authorized: { accountId: "acct", userIds: ["ann"] },
  };
  const task = tasks.create({
    instanceId: "i",
    runId: "r",
    attemptId: "a",
    nodeId: "n",
    node,
    now: 0,
  });
  const store = createInMemoryNotificationActionStore();
  const delivery = {
    task,
    producer: { applicationId: "app.flow", principalId: "engine" },
    idempotencyKey: "once",
    now: 0,
  };
  const notification = store.deliver(delivery);
  // The principal is ann, the one user whom the task authorizes.
  const caller = { tasks, principal: { accountId: "acct", userId: "ann" }, now: 1 };
  // A new task has version 1, so this answer is current until something changes the task.
  const call = {
    ...caller,
    commandToken: notification.actions[0]?.commandToken ?? "",
    expectedVersion: 1,
    idempotencyKey: "key",
  };
  return { tasks, task, store, delivery, notification, caller, call };
}

test("a task is delivered once and answered once by its token", () => {
  const { store, delivery, notification, call } = deliverTask();
  // The same idempotency key yields an equal notification, tokens included, instead of a second
  // one.
  expect(store.deliver(delivery)).toEqual(notification);
  expect(() => store.respond({ ...call, commandToken: "ntcmd_guess" })).toThrow(
    "Notification action command was not found.",
  );
  expect(store.respond(call)).toMatchObject({
    ok: true,
    notification: { state: "resolved", resolvedChoiceId: "approve", taskVersion: 2 },
  });
  // Repeating the call with its own key returns the earlier success, marked as reused. A different
  // key on the answered task is a replay instead.
  expect(store.respond(call)).toMatchObject({ ok: true, reused: true });
  expect(store.respond({ ...call, idempotencyKey: "other" }).reason).toBe("replay");
});

test("what a task leaves out is null in its notification", () => {
  const { store, task, delivery } = deliverTask();
  // Takes both fields out of the task, so they are absent rather than null when it is delivered.
  const { assignment, resolvedAt, ...pending } = task;
  // Each delivery needs its own key, or the store would hand back the notification delivered
  // before.
  const deliver = (idempotencyKey: string, fields: object) =>
    store.deliver({ ...delivery, idempotencyKey, task: { ...pending, ...fields } as typeof task });
  expect(deliver("open", {})).toMatchObject({ assignment: null, resolvedAt: null });
  expect(deliver("assigned", { assignment: { roleId: "ops" } }).recipient).toEqual({
    userId: null,
    roleId: "ops",
    appId: null,
  });
});

test("only a responder is listed the tokens, and a listing follows the task", () => {
  const { store, tasks, task, notification, caller } = deliverTask();
  // The spread comes after accountId, so a case can also name a different account.
  const tokensFor = (principal: object) =>
    store
      .list({ ...caller, principal: { accountId: "acct", ...principal } })
      .map(({ actions }) => actions[0]?.commandToken);
  expect(tokensFor({ userId: "ann" })).toEqual([notification.actions[0]?.commandToken]);
  // The producing application sees the notification, but with a blank token.
  expect(tokensFor({ appId: "app.flow" })).toEqual([""]);
  expect(tokensFor({ userId: "eve" })).toEqual([]);
  // A matching user and application count for nothing in another account.
  expect(tokensFor({ accountId: "other", userId: "ann", appId: "app.flow" })).toEqual([]);

  // The limit is inclusive: created at 0 with a timeout of 100, the task has expired at exactly
  // 100.
  expect(store.render({ ...caller, notificationId: notification.id, now: 100 }).state).toBe(
    "expired",
  );
  tasks.cancel({ taskId: task.id, now: 101 });
  // The caller's time is still 1, so the new state comes from the cancelled task and not from the
  // clock.
  expect(store.list(caller)).toMatchObject([{ state: "dismissed" }]);
});

// Each row puts a value into the task that its type or the store does not expect; listing must
// neither throw nor show it to a stranger.
test.each([
  { status: "paused" },
  { authorization: { accountId: "acct", userIds: ["ann"] } },
  { choices: null },
  { choices: [null] },
])("a task changed to %j keeps its notification unread and readable", (fields) => {
  const { store, task, delivery, notification, caller } = deliverTask();
  const changed = { ...task, ...fields, version: 2 } as typeof task;
  // A hand-written result, which lets the changed task reach the store without passing through the
  // task store.
  const human = { ok: true, reused: false, resumed: false, reason: "ok", task: changed };
  store.apply({ notificationId: notification.id, human, now: 1 });
  // The new key adds a second notification, which is why two states are expected below.
  store.deliver({ ...delivery, task: changed, idempotencyKey: "again" });

  // This store is empty, so the listing finds no task to follow and has to rely on what the
  // notifications hold.
  const tasks = createInMemoryHumanTaskStore();
  const states = store.list({ ...caller, tasks }).map(({ state }) => state);
  expect(states).toEqual(["unread", "unread"]);
  const stranger = { accountId: "acct", userId: "eve", roleIds: ["r"] };
  expect(store.list({ ...caller, tasks, principal: stranger })).toEqual([]);
});

test("a caller who may not answer gets no token back, and another account no task", () => {
  const { store, call } = deliverTask();
  // Shares ann's idempotency key, so the repeat after her answer shows that her stored result is
  // not handed to someone else.
  const stranger = { ...call, principal: { accountId: "acct", userId: "eve" } };
  const foreign = store.respond({ ...call, principal: { accountId: "other", userId: "ann" } });
  const refused = store.respond(stranger);
  store.respond(call);
  const repeated = store.respond(stranger);

  expect([foreign, refused]).toMatchObject([
    { reason: "wrong-account", task: null },
    { reason: "wrong-user" },
  ]);
  // Searching the serialized results finds a token at any depth, including inside a nested task or
  // notification.
  expect(JSON.stringify([foreign, refused, repeated])).not.toContain("ntcmd_");
});

// The key "once" is the same in all three deliveries; only the account or the application differs.
test("another account or application that reuses the key gets its own notification", () => {
  const { store, task, delivery, notification } = deliverTask();
  const authorization = { ...task.authorization, accountId: "other" };
  const producer = { ...delivery.producer, applicationId: "app.other" };
  expect(store.deliver({ ...delivery, task: { ...task, authorization } }).id).not.toBe(
    notification.id,
  );
  expect(store.deliver({ ...delivery, producer }).id).not.toBe(notification.id);
});

test("nothing is rendered for another account's producer, or for a user who is not the assignee", () => {
  const { store, task, notification, caller } = deliverTask();
  const view = { ...caller, notificationId: notification.id };
  expect(() =>
    store.render({ ...view, principal: { accountId: "other", appId: "app.flow" } }),
  ).toThrow("Notification belongs to another account.");
  // Ann is among the authorized users, but the assignment to bob takes precedence and shuts her
  // out.
  const assignment = { userId: "bob", roleId: null, appId: null, assignedAt: 0 };
  const tasks = { respond: vi.fn(), get: () => ({ ...task, assignment }) };
  expect(() => store.render({ ...view, tasks })).toThrow("Caller is not authorized");
});

test("a link that is not allowlisted is not delivered", () => {
  const { store, delivery } = deliverTask();
  expect(() => store.deliver({ ...delivery, deepLink: "https://evil.example" })).toThrow(
    "Deep links must be allowlisted",
  );
});

test("replacing a notification voids its tokens", () => {
  const { store, delivery, notification, call } = deliverTask();
  // Reusing the id under a new key replaces the notification instead of returning it.
  store.deliver({ ...delivery, id: notification.id, idempotencyKey: "again" });
  expect(store.bind(call.commandToken)).toBeNull();
});
