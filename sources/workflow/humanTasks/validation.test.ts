import { expect, test } from "vitest";
import { UNSERIALIZABLE_VALUES } from "../testing/hostileValues";
import type { HumanTaskDiagnostic } from "./diagnostics";
import { looksLikeSecret } from "./secrets";
import {
  validateHumanTaskControl,
  validateHumanTaskGraph,
  validateHumanTaskRecord,
} from "./validation";

const summary = (findings: HumanTaskDiagnostic[]) =>
  findings.map(({ zoda, path }) => `${zoda} ${path}`);
const choiceNode = (choice: object) => ({
  kind: "human-choice",
  prompt: "?",
  choices: [{ id: "a", value: 1 }, choice],
});

test.each([
  ["Update the task-list, risk-free", false],
  ["the bearer", false],
  ["sk-a1", true],
  ["keyghp_a1", true],
  ["myxoxb-1", true],
  ["1github_pat_a1", true],
  ["mysk_live_a1", true],
  ["BEARER  a.b", true],
  ["x-----BEGIN RSA PRIVATE KEY-----", true],
])("%j is credential-shaped: %s", (text, expected) => {
  expect(looksLikeSecret(text)).toBe(expected);
});

test("a graph's human-task nodes are validated, and the others passed over", () => {
  const nodes = [
    { kind: "human-choice" },
    null,
    { kind: "agent", token: "x" },
    { kind: "human-approval" },
  ];
  expect(summary(validateHumanTaskGraph({ nodes }))).toEqual([
    "missing_prompt /graph/nodes/0/prompt",
    "missing_choices /graph/nodes/0/choices",
  ]);
});

test.each([
  [{ prompt: "x".repeat(4001), deviceId: null }, ["invalid_prompt /prompt"]],
  [{ dbPassword: "x" }, ["secret_in_human_task /dbPassword"]],
  [{ prompt: "sk-a1" }, ["secret_in_human_task /prompt", "secret_in_human_task /prompt"]],
  [
    { "a/b": { pat: 1 }, socketId: "" },
    ["device_bound_human_task /socketId", "secret_in_human_task /a/b/pat"],
  ],
  [
    { assignment: { userId: "a b", authorized: { accountId: "acct" } } },
    [
      "missing_authorization /authorized",
      "invalid_assignment /assignment/userId",
      "missing_authorization /assignment/authorized",
    ],
  ],
  [
    { onTimeout: { port: "x" }, timeoutMs: 0 },
    ["unknown_timeout_route /timeoutRoute", "invalid_human_task_expiration /timeoutMs"],
  ],
  [
    { reminders: { maxCount: 51, channel: "email" } },
    ["invalid_reminders /reminders/maxCount", "unknown_reminder_channel /reminders/channel"],
  ],
  [
    { escalation: { afterMs: 0, roleIds: ["ok", "-"] } },
    ["invalid_escalation /escalation/afterMs", "invalid_authorization /escalation/roleIds/1"],
  ],
  [
    { choices: {}, assignment: "me", resultSchema: [], reminders: 1, escalation: true },
    [
      "invalid_human_choice /choices",
      "invalid_assignment /assignment",
      "invalid_result_schema /resultSchema",
      "invalid_reminders /reminders",
      "invalid_escalation /escalation",
    ],
  ],
  [
    { authorized: { accountId: "a b", userIds: "me", roleIds: ["admin"] }, expiresAt: -1 },
    [
      "invalid_authorization /authorized/accountId",
      "invalid_authorization /authorized/userIds",
      "invalid_human_task_expiration /expiresAt",
    ],
  ],
  [{ choices: [{ id: "approve", value: true }] }, ["invalid_approval_preset /choices"]],
  [choiceNode({ id: "b", value: 1.5 }), []],
  [
    choiceNode({ id: "b", valueKind: "enum", value: "red", enumValues: ["blue"] }),
    ["invalid_choice_value /choices/1/value"],
  ],
  [
    choiceNode({ id: "b", label: "sk-a1", value: true }),
    ["secret_in_human_task /choices/1", "secret_in_human_task /choices/1/label"],
  ],
  [choiceNode({ id: "b" }), ["invalid_choice_value /choices"]],
  [
    choiceNode({ id: "a", value: null }),
    ["duplicate_choice_id /choices/1/id", "invalid_choice_value /choices/1/value"],
  ],
  [
    choiceNode({ id: "b", valueKind: "secret-handle", value: "x" }),
    ["unknown_choice_value_kind /choices/1/valueKind"],
  ],
  [
    choiceNode({ id: "b", inputSchema: { type: "string", "x-oauth": false } }),
    ["invalid_human_input_schema /choices/1/inputSchema/"],
  ],
])("reports every problem of node %#", (node, expected) => {
  expect(summary(validateHumanTaskControl(node, ""))).toEqual(expected);
});

test("a record must agree with its status and hold no secret in its result", () => {
  const record = {
    taskKind: "poll",
    status: "pending",
    runState: "running",
    result: [{ cookie: 1 }],
  };
  expect(summary(validateHumanTaskRecord(record))).toEqual([
    "unknown_human_task_kind /taskKind",
    "invalid_human_task_run_state /runState",
    "secret_in_human_task /result/0/cookie",
  ]);
});

test.each(UNSERIALIZABLE_VALUES)("%s in a node gives a finding, not a failure", (_name, value) => {
  const node = {
    ...choiceNode({ id: "b", valueKind: "object", inputSchema: value }),
    resultSchema: value,
  };
  expect(validateHumanTaskControl(node, "").map(({ zoda }) => zoda)).toEqual([
    "invalid_human_input_schema",
  ]);
});
