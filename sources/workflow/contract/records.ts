/** The identity of the workflow contract, its stored record kinds and its event types. */
export const CONTRACT = "zanvo.workflow.vnext";
export const CONTRACT_VERSION = 1;
/**
 * An alias, so changing `CONTRACT` also changes the prefix that `EVENT_TYPES` is checked against,
 * and every event name there stops compiling until it is adapted.
 */
export const EVENT_NAMESPACE = CONTRACT;
/** Names the JSON schema of the contract's documents. The client never fetches it. */
export const SCHEMA_ID = "https://schemas.zanvo.invalid/workflow/vnext/v1.json";

/**
 * The source of the kind type below. A kind added here must also get an entry in
 * `FORBIDDEN_FIELDS` and in `ID_PREFIXES`, because both are typed as complete records over the
 * kinds.
 */
export const RECORD_KINDS = [
  "template",
  "definition",
  "draft",
  "published-version",
  "configured-instance",
  "run",
  "node-attempt",
  "human-task",
  "durable-wait",
  "log-record",
  "service-activation",
  "concurrency-lease",
  "snapshot",
] as const;
export type WorkflowVnextRecordKind = (typeof RECORD_KINDS)[number];

/**
 * A snapshot has no prefix of its own and is excluded from the check. `satisfies` enforces one
 * entry for each remaining kind and the shape "w…_", while `as const` keeps the exact strings as
 * types. Since the underscore occurs only at the end, no prefix is the beginning of another, and
 * an id can match at most one kind.
 */
export const ID_PREFIXES = {
  template: "wtpl_",
  definition: "wdef_",
  draft: "wdraft_",
  "published-version": "wver_",
  "configured-instance": "winst_",
  run: "wrun_",
  "node-attempt": "wattempt_",
  "human-task": "whtask_",
  "durable-wait": "wwait_",
  "log-record": "wlog_",
  "service-activation": "wsact_",
  "concurrency-lease": "wlease_",
} as const satisfies Record<Exclude<WorkflowVnextRecordKind, "snapshot">, `w${string}_`>;
/**
 * These have the same "w…_" shape as the accepted prefixes, so the shape alone does not tell them
 * apart; an id has to be compared with the actual strings.
 */
export const REJECTED_ID_PREFIXES = ["wf_", "wfrun_", "wrev_"] as const;

/** The fields that a record of each kind must not carry. */
export const FORBIDDEN_FIELDS: Readonly<Record<WorkflowVnextRecordKind, readonly string[]>> = {
  template: ["enabled", "deployedRevision", "triggerKind", "documentJson", "attemptCount", "runs"],
  definition: [
    "enabled",
    "deployedRevision",
    "triggerKind",
    "documentJson",
    "sourceText",
    "executionAuthJson",
    "attemptCount",
    "runs",
    "nodes",
    "edges",
    "tool",
  ],
  draft: ["enabled", "deployedRevision", "immutable", "contentHash", "versionNumber"],
  "published-version": [
    "enabled",
    "deployedRevision",
    "revision",
    "draft",
    "desiredState",
    "observedState",
  ],
  "configured-instance": [
    "nodes",
    "edges",
    "documentJson",
    "attemptCount",
    "contentHash",
    "immutable",
  ],
  run: [
    "desiredState",
    "observedState",
    "cursor",
    "checkpoint",
    "heartbeatExpiresAt",
    "activation",
    "attemptCount",
    "documentJson",
    "errorZoda",
    "errorMessage",
    "exception",
    "stack",
    "rawResponse",
    "secret",
  ],
  "node-attempt": [
    "attemptCount",
    "claimOwner",
    "claimLeaseExpiresAt",
    "desiredState",
    "cursor",
    "errorZoda",
    "errorMessage",
    "exception",
    "stack",
    "rawResponse",
    "secret",
  ],
  "human-task": ["kindGate", "gate", "onDeny", "attemptCount"],
  "durable-wait": ["sleeping", "wasmInvocationId", "threadId", "attemptCount"],
  "log-record": ["consoleText", "secret", "rawResponse"],
  "service-activation": ["finishedAt", "attemptCount", "nodes", "outputJson", "inputJson"],
  "concurrency-lease": ["attemptCount", "documentJson", "nodes"],
  snapshot: ["enabled", "deployedRevision", "documentJson"],
};

/**
 * The `satisfies` clause makes the compiler refuse a name outside the namespace. It does not
 * compare the middle part with `RECORD_KINDS`, and the words do differ: "version" stands here for
 * "published-version", "attempt" for "node-attempt".
 */
export const EVENT_TYPES = [
  "zanvo.workflow.vnext.template.updated",
  "zanvo.workflow.vnext.definition.updated",
  "zanvo.workflow.vnext.draft.updated",
  "zanvo.workflow.vnext.version.published",
  "zanvo.workflow.vnext.instance.updated",
  "zanvo.workflow.vnext.instance.lifecycle",
  "zanvo.workflow.vnext.run.updated",
  "zanvo.workflow.vnext.attempt.updated",
  "zanvo.workflow.vnext.human-task.updated",
  "zanvo.workflow.vnext.wait.updated",
  "zanvo.workflow.vnext.log.appended",
  "zanvo.workflow.vnext.service.updated",
  "zanvo.workflow.vnext.service.event-emitted",
  "zanvo.workflow.vnext.lease.updated",
] as const satisfies readonly `${typeof EVENT_NAMESPACE}.${string}`[];
/**
 * Neither name starts with the contract's namespace, so neither could be added to `EVENT_TYPES`
 * without a compile error.
 */
export const LEGACY_EVENT_TYPES_REJECTED = ["workflow.updated", "workflow-run.updated"] as const;
