/** Validators of graphs, nodes and records. Each appends every problem it finds to a list. */
import {
  asArray,
  asRecord,
  isFilledText,
  isOneOf,
  isRecord,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { propertiesOf } from "../configuration/subset";
import { isContainer, isIntegerBetween, isPresent } from "../jsonValues";
import { findAuthorized, NOBODY_AUTHORIZED, namesNobody, readParties } from "./authorization";
import { CHOICES_REQUIRED, validateChoices } from "./choices";
import {
  FORBIDDEN_HUMAN_TASK_DEVICE_FIELDS,
  HUMAN_TASK_KINDS,
  HUMAN_TASK_NODE_KINDS,
  HUMAN_TASK_REMINDER_CHANNELS,
  HUMAN_TASK_RUN_STATE,
  HUMAN_TASK_STATUSES,
  HUMAN_TASK_TIMEOUT_ROUTES,
  isStableIdentifier,
  MAX_HUMAN_TASK_EXPIRATION_MS,
  MAX_HUMAN_TASK_PROMPT_LENGTH,
} from "./constants";
import { collect, type Findings, finding, type HumanTaskDiagnostic } from "./diagnostics";
import { TIMEOUT_OUT_OF_RANGE, taskKindFromNode } from "./node";
import { looksLikeSecret, looksLikeSecretName, validateSecretObject } from "./secrets";

const MAX_REMINDER_COUNT = 50;

export function validateHumanTaskGraph(
  graph: unknown,
  basePath = "/graph",
  diagnostics: HumanTaskDiagnostic[] = [],
): HumanTaskDiagnostic[] {
  for (const [index, node] of asArray(asRecord(graph).nodes).entries()) {
    if (isOneOf(HUMAN_TASK_NODE_KINDS, asRecord(node).kind)) {
      validateHumanTaskControl(node, `${basePath}/nodes/${index}`, diagnostics);
    }
  }
  return diagnostics;
}

export function validateHumanTaskControl(
  node: unknown,
  basePath: string,
  diagnostics: HumanTaskDiagnostic[] = [],
): HumanTaskDiagnostic[] {
  collect(validateNode(asRecord(node), basePath), diagnostics);
  return collect(validateSecretObject(node, basePath), diagnostics);
}

/** Says nothing about authority: it reads `authorized`, while stored tasks carry `authorization`. */
export function validateHumanTaskRecord(
  record: unknown,
  basePath = "",
  diagnostics: HumanTaskDiagnostic[] = [],
): HumanTaskDiagnostic[] {
  const findings = isRecord(record)
    ? validateRecord(record, basePath)
    : [finding("invalid_human_task", "A human task must be an object.", basePath)];
  return collect(findings, diagnostics);
}

function* validateNode(node: UnknownRecord, path: string): Findings {
  const taskKind = taskKindFromNode(node.kind);
  if (taskKind === "choice" && !isFilledText(node.prompt)) {
    yield finding("missing_prompt", "human-choice nodes require a prompt.", `${path}/prompt`);
  }
  yield* validatePrompt(node.prompt, `${path}/prompt`);
  if (isPresent(node.choices)) yield* validateChoices(node.choices, taskKind, `${path}/choices`);
  else if (taskKind === "choice")
    yield finding("missing_choices", CHOICES_REQUIRED, `${path}/choices`);

  yield* validateAuthorized(node, `${path}/authorized`);
  yield* validateAssignment(node.assignment, `${path}/assignment`);
  yield* validateTimeoutRoute(node.timeoutRoute ?? asRecord(node.onTimeout).port, path);
  if (isOutOfRange(node.timeoutMs, 1, MAX_HUMAN_TASK_EXPIRATION_MS)) {
    yield finding("invalid_human_task_expiration", TIMEOUT_OUT_OF_RANGE, `${path}/timeoutMs`);
  }
  yield* validateExpiresAt(node.expiresAt, path);
  yield* validateResultSchema(node.resultSchema, `${path}/resultSchema`);
  yield* validateReminders(node.reminders, `${path}/reminders`);
  yield* validateEscalation(node.escalation, `${path}/escalation`);
  yield* validateDeviceFields(node, path);
}

function* validateRecord(record: UnknownRecord, path: string): Findings {
  if (isUnknown(record.taskKind, HUMAN_TASK_KINDS)) {
    yield finding(
      "unknown_human_task_kind",
      "taskKind must be approval or choice.",
      `${path}/taskKind`,
    );
  }
  if (isUnknown(record.status, HUMAN_TASK_STATUSES)) {
    yield finding(
      "unknown_human_task_status",
      "status must be pending, resolved, expired, or cancelled.",
      `${path}/status`,
    );
  }
  yield* validatePrompt(record.prompt, `${path}/prompt`);
  if (isPresent(record.choices))
    yield* validateChoices(record.choices, record.taskKind, `${path}/choices`);
  yield* validateAssignment(record.assignment, `${path}/assignment`);
  if (isPresent(record.authorized)) yield* validateAuthorized(record, `${path}/authorized`);
  yield* validateExpiresAt(record.expiresAt, path);
  yield* validateTimeoutRoute(record.timeoutRoute, path);
  if (record.status === "pending" && isUnknown(record.runState, [HUMAN_TASK_RUN_STATE])) {
    yield finding(
      "invalid_human_task_run_state",
      "Pending human tasks put the run in awaiting-human-input.",
      `${path}/runState`,
    );
  }
  yield* validateDeviceFields(record, path);
  if (isContainer(record.result)) yield* validateSecretObject(record.result, `${path}/result`);
}

function isUnknown(value: unknown, known: readonly string[]): boolean {
  return isPresent(value) && !isOneOf(known, value);
}

function isOutOfRange(value: unknown, minimum: number, maximum?: number): boolean {
  return isPresent(value) && !isIntegerBetween(value, minimum, maximum);
}

function* validatePrompt(prompt: unknown, path: string): Findings {
  if (typeof prompt !== "string") return;
  if (prompt === "" || prompt.length > MAX_HUMAN_TASK_PROMPT_LENGTH) {
    yield finding("invalid_prompt", "prompt must be 1 to 4000 characters.", path);
  }
  if (looksLikeSecret(prompt)) {
    yield finding("secret_in_human_task", "Human-task prompts cannot carry secrets.", path);
  }
}

function* validateIdentifierLists(holder: UnknownRecord, path: string): Findings {
  for (const field of ["userIds", "roleIds", "appIds"]) {
    const ids = holder[field];
    if (isPresent(ids) && !Array.isArray(ids)) {
      yield finding(
        "invalid_authorization",
        `${field} must be an array of identifiers.`,
        `${path}/${field}`,
      );
    }
    for (const [index, id] of asArray(ids).entries()) {
      if (isStableIdentifier(id)) continue;
      yield finding(
        "invalid_authorization",
        `${field} entries must be stable identifiers.`,
        `${path}/${field}/${index}`,
      );
    }
  }
}

function* validateAuthorized(holder: UnknownRecord, path: string): Findings {
  const authorized = findAuthorized(holder);
  if (!authorized) return;
  if (isPresent(authorized.accountId) && !isStableIdentifier(authorized.accountId)) {
    yield finding(
      "invalid_authorization",
      "authorized.accountId must be a stable identifier.",
      `${path}/accountId`,
    );
  }
  yield* validateIdentifierLists(authorized, path);
  if (authorized.accountId && namesNobody(readParties(authorized))) {
    yield finding("missing_authorization", NOBODY_AUTHORIZED, path);
  }
}

function* validateAssignment(assignment: unknown, path: string): Findings {
  if (!isPresent(assignment)) return;
  if (!isRecord(assignment)) {
    yield finding("invalid_assignment", "assignment must be an object.", path);
    return;
  }
  for (const field of ["userId", "roleId", "appId"]) {
    if (isPresent(assignment[field]) && !isStableIdentifier(assignment[field])) {
      yield finding(
        "invalid_assignment",
        `assignment.${field} must be a stable identifier.`,
        `${path}/${field}`,
      );
    }
  }
  if (isPresent(assignment.authorized)) yield* validateAuthorized(assignment, `${path}/authorized`);
}

function* validateTimeoutRoute(route: unknown, holderPath: string): Findings {
  if (!isUnknown(route, HUMAN_TASK_TIMEOUT_ROUTES)) return;
  yield finding(
    "unknown_timeout_route",
    "timeout/no-response route must be timeout, no-response, or cancel.",
    `${holderPath}/timeoutRoute`,
  );
}

function* validateExpiresAt(expiresAt: unknown, holderPath: string): Findings {
  if (!isOutOfRange(expiresAt, 0)) return;
  yield finding(
    "invalid_human_task_expiration",
    "expiresAt must be a non-negative unix millisecond timestamp.",
    `${holderPath}/expiresAt`,
  );
}

function* validateResultSchema(schema: unknown, path: string): Findings {
  if (!isPresent(schema)) return;
  if (!isRecord(schema)) {
    yield finding("invalid_result_schema", "resultSchema must be an object.", path);
    return;
  }
  yield* validateSecretObject(schema, path);
  for (const name of [...propertiesOf(schema).keys()].filter(looksLikeSecretName)) {
    yield finding(
      "secret_in_human_task",
      "Human-task result schema cannot declare secret fields.",
      `${path}/properties/${name}`,
    );
  }
}

function* validateReminders(reminders: unknown, path: string): Findings {
  if (!isPresent(reminders)) return;
  if (!isRecord(reminders)) {
    yield finding("invalid_reminders", "reminders must be an object.", path);
    return;
  }
  if (isOutOfRange(reminders.intervalMs, 1)) {
    yield finding(
      "invalid_reminders",
      "reminders.intervalMs must be a positive duration.",
      `${path}/intervalMs`,
    );
  }
  if (isOutOfRange(reminders.maxCount, 1, MAX_REMINDER_COUNT)) {
    yield finding(
      "invalid_reminders",
      "reminders.maxCount must be between 1 and 50.",
      `${path}/maxCount`,
    );
  }
  if (isUnknown(reminders.channel, HUMAN_TASK_REMINDER_CHANNELS)) {
    yield finding(
      "unknown_reminder_channel",
      "reminders.channel must be none or notification.",
      `${path}/channel`,
    );
  }
}

function* validateEscalation(escalation: unknown, path: string): Findings {
  if (!isPresent(escalation)) return;
  if (!isRecord(escalation)) {
    yield finding("invalid_escalation", "escalation must be an object.", path);
    return;
  }
  if (isOutOfRange(escalation.afterMs, 1)) {
    yield finding(
      "invalid_escalation",
      "escalation.afterMs must be a positive duration.",
      `${path}/afterMs`,
    );
  }
  yield* validateIdentifierLists(escalation, path);
}

function* validateDeviceFields(holder: UnknownRecord, path: string): Findings {
  for (const field of FORBIDDEN_HUMAN_TASK_DEVICE_FIELDS) {
    if (!isPresent(holder[field])) continue;
    yield finding(
      "device_bound_human_task",
      `'${field}' cannot bind a human task to a connection or device.`,
      `${path}/${field}`,
    );
  }
}
