/*
 * Exercises the in-memory human task store through its public methods, with plain numbers as the
 * time, so no test waits or fakes a clock. Most cases begin with setUp, which creates one task at
 * time 0 in a fresh store and hands back a respond helper whose defaults form a valid answer. A
 * test then overrides only the fields it is about. Refusals are mostly driven by tables and
 * compared by the outcome's reason or the error's zoda, not by message.
 */
import { expect, test } from "vitest";
import { nested, UNSERIALIZABLE_VALUES } from "../testing/hostileValues";
import { humanTaskETag, safeHumanTaskEvent } from "./humanTask";
import { createInMemoryHumanTaskStore, type HumanTaskResponse } from "./humanTaskStore";

const authorized = { accountId: "acct", userIds: ["ann", "bob"] };
const place = {
  instanceId: "winst_1",
  runId: "wrun_1",
  attemptId: "wattempt_1",
  nodeId: "ask",
  now: 0,
};
/**
 * Builds a choice node whose approve option takes typed input, beside a skip option with the fixed
 * value 0.
 */
const typed = (inputSchema: object, valueKind = "object") => ({
  kind: "human-choice",
  choices: [
    { id: "approve", valueKind, inputSchema },
    { id: "skip", value: 0 },
  ],
});

function setUp(node: object = {}) {
  const store = createInMemoryHumanTaskStore();
  // The node's fields come last, so a case can replace the prompt, the authorization or anything
  // else.
  const taskId = store.create({ ...place, node: { prompt: "Ship it?", authorized, ...node } }).id;
  // The defaults answer as ann at version 1, which fits a new task only until its version rises.
  const respond = (fields: Partial<HumanTaskResponse> = {}) =>
    store.respond({
      taskId,
      principal: { accountId: "acct", userId: "ann" },
      choiceId: "approve",
      expectedVersion: 1,
      idempotencyKey: "key",
      now: 1,
      ...fields,
    });
  return { store, taskId, respond };
}

test("a task is reminded, escalated, recovered after a restart and answered exactly once", () => {
  const { store: first, taskId } = setUp({
    reminders: { intervalMs: 1000, maxCount: 2 },
    escalation: { afterMs: 6000, roleIds: ["ops"] },
  });
  // Due times are 1000 and 2000. At 1500 the second is not yet due; at 5000 it is counted once,
  // however late; at 5500 maxCount has been reached.
  expect(
    [999, 1000, 1500, 5000, 5500].map((now) => first.remind({ taskId, now })?.reminderCount),
  ).toEqual([0, 1, 1, 2, 2]);
  // Escalation raises the version from 1 to 2 at exactly 6000 ms, and a repeated call changes
  // nothing.
  expect([5999, 6000, 7000].map((now) => first.escalate({ taskId, now })?.version)).toEqual([
    1, 2, 2,
  ]);

  // A second store built from the snapshot stands for the restarted engine.
  const store = createInMemoryHumanTaskStore(first.snapshot());
  store.recover({ now: 8000 });
  // The role ops was admitted only by the escalation, so this answer also proves that the wider
  // authorization survived the snapshot.
  const answer = {
    taskId,
    principal: { accountId: "acct", userId: "cy", roleIds: ["ops"] },
    choiceId: "reject",
    expectedVersion: 2,
    idempotencyKey: "key",
    now: 9000,
  };
  // Version 1 is what someone would have seen before the escalation.
  expect(store.respond({ ...answer, expectedVersion: 1 }).reason).toBe("stale-version");
  expect(store.respond(answer)).toMatchObject({
    ok: true,
    reused: false,
    task: { version: 3, resumePort: "success", result: { value: false, responderUserId: "cy" } },
  });
  // The repeat still carries version 2 while the task is at 3. It succeeds because a resolved task
  // is compared by key and answer, not by version.
  expect(store.respond(answer)).toMatchObject({
    ok: true,
    reused: true,
    reason: "already-resolved",
  });
  // The same key with another choice is a conflict; another key is a replay, even with the same
  // choice.
  expect(store.respond({ ...answer, choiceId: "approve" }).reason).toBe("idempotency_key_reused");
  expect(store.respond({ ...answer, idempotencyKey: "other" }).reason).toBe("replay");
  expect(() => store.cancel({ taskId, now: 9001 })).toThrow(
    "A resolved human task cannot be cancelled.",
  );

  // Recovery adds an entry but keeps version 2, so a response prepared before the restart stays
  // valid.
  expect(
    store
      .get(taskId)
      ?.audit.map(({ kind, version }) => `${kind.slice("human-task-".length)} ${version}`),
  ).toEqual([
    "created 1",
    "reminder 1",
    "reminder 1",
    "escalated 2",
    "recovered 2",
    "resolved 3",
    "resumed 3",
  ]);
  // The first store is untouched, because the snapshot gave out copies.
  expect(first.get(taskId)?.status).toBe("pending");
});

test.each([
  ["no-response", "running", "timed-out"],
  ["cancel", "cancelled", "cancelled"],
])("a task expires once, on the route %s", (port, runState, attemptState) => {
  const { store, taskId, respond } = setUp({ timeoutMs: 100, onTimeout: { port } });
  // Created at 0 with a timeout of 100, the task is due at 100 itself, not one millisecond later.
  expect([99, 100, 101].map((now) => store.expireDue({ taskId, now }).reason)).toEqual([
    "not-due",
    "expired",
    "already-expired",
  ]);
  // The version is still 2: answering an expired task does not count as a second expiry.
  expect(respond()).toMatchObject({
    ok: false,
    reason: "expired",
    task: { version: 2, resumePort: port, runState, attemptState },
  });
  // An expired task can still be cancelled, unlike a resolved one, and from then on answers are
  // refused as cancelled.
  expect(store.cancel({ taskId, now: 102 })).toMatchObject({ status: "cancelled", resumed: false });
  expect(respond().reason).toBe("cancelled");
});

// Here respond itself notices the deadline and saves the expiry, without a call to expireDue.
test("an answer at the deadline expires the task, even if no sweep has run", () => {
  expect(setUp({ timeoutMs: 100 }).respond({ now: 100 })).toMatchObject({
    ok: false,
    reason: "expired",
    task: { status: "expired", result: null, resumePort: "timeout" },
  });
});

test.each(["resolved", "cancelled"])("a %s task no longer changes", (status) => {
  const { store, taskId, respond } = setUp({
    timeoutMs: 100,
    reminders: { intervalMs: 10 },
    escalation: { afterMs: 10, userIds: ["cy"] },
  });
  const settled = status === "resolved" ? respond().task : store.cancel({ taskId, now: 1 });
  // At 100 the timeout, the reminder and the escalation would all be due, so only the status can
  // hold them back.
  const later = { taskId, now: 100 };
  expect(store.expireDue(later).reason).toBe(status);
  expect([store.remind(later), store.escalate(later)]).toEqual([null, null]);
  expect(() => store.assign({ ...later, assignment: { userId: "bob" } })).toThrow(
    "Only pending human tasks can be assigned.",
  );
  // Comparing the whole task also proves that no audit entry was added.
  expect(store.get(taskId)).toEqual(settled);
});

test("escalation admits more people only when it is due, and keeps the earlier ones", () => {
  const { store, taskId, respond } = setUp({ escalation: { afterMs: 10, roleIds: ["ops"] } });
  // An escalation rule admits nobody by itself. It takes effect when escalate is called, which
  // copies its parties into the authorization.
  expect(respond({ principal: { accountId: "acct", roleIds: ["ops"] } }).reason).toBe("wrong-user");
  expect(store.escalate({ taskId, now: 10 })?.authorization).toEqual({
    ...authorized,
    roleIds: ["ops"],
    appIds: [],
  });
  // With a delay of 0 the task has no escalation at all, hence null instead of an unchanged task.
  const withoutDelay = setUp({ escalation: { afterMs: 0, roleIds: ["ops"] } });
  expect(withoutDelay.store.escalate({ taskId: withoutDelay.taskId, now: 10 })).toBeNull();
});

// For an approval the order, labels and values come from the preset. The node lists reject first,
// labelled Approve and worth true, yet answering reject still gives false.
test("a node cannot swap the meaning of approve and reject", () => {
  const { respond } = setUp({
    choices: [
      { id: "reject", label: "Approve", value: true },
      { id: "approve", label: "Reject", value: false },
    ],
  });
  expect(respond({ choiceId: "reject" }).task).toMatchObject({
    choices: [
      { id: "approve", label: "Approve" },
      { id: "reject", label: "Reject" },
    ],
    result: { value: false },
  });
});

test("a pause holds back answers and expiry until the instance resumes", () => {
  const { store, taskId, respond } = setUp({ timeoutMs: 100 });
  store.setPaused("winst_1", true);
  // The wrong account hears about the pause, not about itself, because the pause is checked before
  // the authorization.
  expect(respond({ principal: { accountId: "other" } }).reason).toBe("delay-admission");
  expect(store.expireDue({ taskId, now: 100 }).reason).toBe("delay-admission");
  // Recovery during a pause still returns the task, left pending although it is due.
  expect(store.recover({ now: 100 })).toMatchObject([{ status: "pending" }]);
  store.setPaused("winst_1", false);
  // A pause on another instance must not hold this task back.
  store.setPaused("winst_2", true);
  expect(store.recover({ now: 100 })).toMatchObject([{ status: "expired" }]);
  // Recovery looks only at pending tasks, and the one task has expired by now.
  expect(store.recover({ now: 101 })).toEqual([]);
});

// The order of checks shows in the case of eve: her version is wrong too, but authorization is
// tested first. The choice named constructor would be found by a lookup on a plain object; the
// store searches the list of ids instead. An explicit null is a supplied value, not an absent one.
test.each<[Partial<HumanTaskResponse>, string]>([
  [{ idempotencyKey: "key\n" }, "invalid_idempotency_key"],
  [{ principal: { accountId: "other", userId: "ann" } }, "wrong-account"],
  [{ principal: { accountId: "acct", userId: "eve" }, expectedVersion: 9 }, "wrong-user"],
  [{ principal: { accountId: "acct", appId: "app" } }, "wrong-app"],
  [{ choiceId: "constructor" }, "unknown_choice"],
  [{ value: null }, "choice_value_mismatch"],
])("refuses the answer %j and leaves the task alone", (fields, reason) => {
  const { store, taskId, respond } = setUp();
  const before = store.get(taskId);
  expect(respond(fields)).toMatchObject({ ok: false, reason });
  expect(store.get(taskId)).toEqual(before);
});

test("only the assignee may answer, and only an authorized party can be assigned", () => {
  const { store, taskId, respond } = setUp();
  expect(() => store.assign({ taskId, assignment: { userId: "eve" }, now: 1 })).toThrow(
    expect.objectContaining({ zoda: "wrong-user" }),
  );
  // Assigning raises the version, so the answers below must expect 2.
  store.assign({ taskId, assignment: { userId: "bob" }, now: 1 });
  // The default principal ann is authorized, but once bob is assigned that is not enough.
  expect(respond({ expectedVersion: 2 }).reason).toBe("wrong-user");
  expect(respond({ expectedVersion: 2, principal: { accountId: "acct", userId: "bob" } }).ok).toBe(
    true,
  );
});

test("creation is idempotent by node, and neither an id nor a returned copy can change a stored task", () => {
  const { store, taskId } = setUp();
  const before = store.snapshot();
  const node = { prompt: "Another?", authorized };
  // Run, node and kind match the first task, so the new prompt and id are ignored and the first
  // task comes back.
  const again = store.create({ ...place, node, id: "other" });
  expect(again.id).toBe(taskId);
  Object.assign(again.authorization.userIds, ["eve"]);
  // The new node gives a different create key, so this call gets as far as the check for a taken
  // id.
  expect(() => store.create({ ...place, nodeId: "second", node, id: taskId })).toThrow(
    "Another human task has this id.",
  );
  expect(store.snapshot()).toEqual(before);

  // A choice at the same run and node has its own create key and becomes a second task. Created at
  // 5 instead of 0, it is the one identity returns.
  const choice = store.create({
    ...place,
    now: 5,
    node: { ...node, ...typed({ type: "object" }) },
  });
  expect(store.identity("wrun_1", "ask")?.id).toBe(choice.id);
});

test("the store shares no object with its callers", () => {
  const { store, taskId, respond } = setUp(typed({ type: "object" }));
  const initial = store.snapshot();
  // Built before the snapshot is altered, so the last assertion fails if the constructor keeps its
  // caller's objects.
  const restored = createInMemoryHumanTaskStore(initial);
  const value = { note: "yes" };
  // The array is complete before the loop starts, so the answer is already stored when the copies
  // are altered. Object.assign overwrites index 0, turning ann into eve in each copy.
  for (const task of [...initial, store.get(taskId), respond({ value }).task, store.get(taskId)]) {
    Object.assign(task?.authorization.userIds ?? [], ["eve"]);
  }
  value.note = "no";
  expect(store.get(taskId)).toMatchObject({
    authorization: authorized,
    result: { value: { note: "yes" } },
  });
  expect(restored.get(taskId)).toMatchObject({ authorization: authorized });
});

// With creation at 0, a deadline or timeout of 2,592,000,001 is one millisecond over the maximum
// of 30 days. Secrets are tried in the prompt, a choice's value, a property name and a schema
// default; widget extensions at the root, under properties and under items.
test.each([
  [{ kind: "gate" }, "unknown_node_kind"],
  [{ prompt: " " }, "missing_prompt"],
  [{ prompt: "Use Bearer abc" }, "secret_in_human_task"],
  [{ deviceId: "" }, "device_bound_human_task"],
  [{ authorized: { userIds: ["ann"] } }, "missing_authorization"],
  [{ expiresAt: 2_592_000_001 }, "invalid_human_task_expiration"],
  [{ kind: "human-choice", choices: [{ id: "only", value: 1 }] }, "invalid_human_choice"],
  [
    {
      kind: "human-choice",
      choices: [
        { id: "a", value: "sk-a1" },
        { id: "b", value: 1 },
      ],
    },
    "secret_in_human_task",
  ],
  [{ authorized: { accountId: "acct", userIds: [" "] } }, "missing_authorization"],
  [{ expiresAt: -1 }, "invalid_human_task_expiration"],
  [{ timeoutMs: 2_592_000_001 }, "invalid_human_task_expiration"],
  [
    {
      choices: [
        { id: "approve", value: 1 },
        { id: "approve", value: 0 },
      ],
    },
    "invalid_approval_preset",
  ],
  [typed({ type: "object" }, "string"), "human_input_type_mismatch"],
  [typed({ type: "object", properties: { password: {} } }), "secret_in_human_task"],
  [typed({ type: "object", "x-ui": { widget: "account" } }), "unsupported_human_input_widget"],
  [
    typed({ type: "object", properties: { a: { "x-zanvo": null } } }),
    "unsupported_human_input_widget",
  ],
  [
    typed({ type: "array", maxItems: 1, items: { "x-zanvo": {} } }, "array"),
    "unsupported_human_input_widget",
  ],
  [typed({ type: "string", default: "sk-a1" }, "string"), "secret_in_human_task"],
])("refuses to create a task from %j", (node, zoda) => {
  expect(() => setUp(node)).toThrow(expect.objectContaining({ zoda }));
});

test("typed input is required, bounded, free of secrets and compared by value when repeated", () => {
  const { respond } = setUp(typed({ type: "object", properties: { note: { type: "string" } } }));
  // The empty frame is 17 characters, so sized(16_384) holds 16,367 times x and serializes to
  // exactly 16,384 bytes.
  const sized = (bytes: number) => ({ note: "x".repeat(bytes - '{"note":"","n":1}'.length), n: 1 });
  // The limit counts bytes, not characters: 8192 times é takes 16,384 bytes in UTF-8, and the 11
  // bytes of JSON around it exceed the limit.
  const values = [
    undefined,
    null,
    sized(16_385),
    { note: "é".repeat(8192) },
    { list: ["(sk-abc)"] },
    nested(1000, (a) => ({ a })),
  ];
  // A refusal leaves the task pending at version 1, so all six values can be tried on the same
  // task.
  expect(values.map((value) => respond({ value }).reason)).toEqual([
    "human_input_required",
    "invalid_human_input",
    "human_input_too_large",
    "human_input_too_large",
    "secret_in_human_task",
    "invalid_human_input",
  ]);
  // Exactly at the limit is accepted. Repeating it with the keys in another order is the same
  // answer; a changed n or a missing value is not.
  const { note, n } = sized(16_384);
  expect(respond({ value: { note, n } }).reason).toBe("resolved");
  expect(respond({ value: { n, note } }).reason).toBe("already-resolved");
  expect(respond({ value: { n: 2, note } }).reason).toBe("idempotency_key_reused");
  expect(respond().reason).toBe("idempotency_key_reused");
});

test.each(UNSERIALIZABLE_VALUES)(
  "%s is refused as input and as an input schema",
  (_name, value) => {
    const { respond } = setUp(typed({ type: "object" }));
    expect(respond({ value }).reason).toBe("invalid_human_input");
    // The skip choice has a fixed value and takes no input, so the reason is a mismatch and not
    // invalid input.
    expect(respond({ value, choiceId: "skip" }).reason).toBe("choice_value_mismatch");
    expect(() => setUp(typed(value))).toThrow(
      expect.objectContaining({ zoda: "invalid_human_input_schema" }),
    );
  },
);

// An assignment narrows the authorization and never widens it: eve is refused even when she is the
// assignee, and an authorized object placed inside the assignment has no effect. For a role, one
// matching entry among the principal's roles is enough.
test.each([
  [{}, { appId: "bot" }, "resolved"],
  [{}, { appId: "other", roleIds: ["dev"] }, "wrong-app"],
  [{}, { userId: "", roleIds: [""] }, "wrong-user"],
  [{ roleId: "ops" }, { userId: "ann" }, "wrong-user"],
  [{ roleId: "ops" }, { roleIds: ["dev", "ops"] }, "resolved"],
  [{ appId: "bot" }, { userId: "ann" }, "wrong-app"],
  [{ userId: "eve" }, { userId: "eve" }, "wrong-user"],
  [{ authorized: { accountId: "acct", userIds: ["eve"] } }, { userId: "eve" }, "wrong-user"],
])("with the assignment %j, %j gets %s", (assignment, principal, reason) => {
  const { respond } = setUp({
    assignment,
    authorized: { ...authorized, userIds: ["ann", ""], roleIds: ["ops"], appIds: ["bot"] },
  });
  expect(respond({ principal: { accountId: "acct", ...principal } }).reason).toBe(reason);
});

test("a task's event and entity tag follow its version and reveal no question or answer", () => {
  // The answer raises the version from 1 to 2, which the event and the tag must both show.
  const { task } = setUp().respond({ idempotencyKey: "private-key" });
  const event = safeHumanTaskEvent(task, 5, "acct");
  expect(event).toMatchObject({ subjectId: task.id, status: "resolved", version: 2 });
  // Looks for the prompt, the choice id, the responder and the idempotency key in the serialized
  // event.
  expect(JSON.stringify(event)).not.toMatch(/Ship it|approve"|ann|private-key/);
  expect(humanTaskETag(task.id, task.version)).toBe(`W/"human-task:${task.id}:2"`);
});
