/** Valid responses for tests; each builder takes the members that a test changes. */
export const IDENTITY = { accountId: "account-1", serverUrl: "https://code.example" };
/**
 * Has the account of IDENTITY, so requests built from both agree unless a test changes one.
 */
export const SCOPE = { accountId: "account-1", projectId: "p:1" };
export const TIME = "2025-05-01T10:00:00Z";
export const MESSAGE_SOURCE = { sessionId: "s1", messageId: "m1" };

/**
 * The changes are spread last and replace whole members, not parts of them: passing accountId
 * alters the outer one and leaves the one inside scope as it was.
 */
export function record(recordId: string, changes: object = {}) {
  return {
    ...SCOPE,
    recordKind: "feature",
    recordId,
    revision: 1,
    predecessorRevision: null,
    scope: SCOPE,
    payload: {},
    isCurrent: true,
    createdAtUtc: TIME,
    createdBy: "user-1",
    ...changes,
  };
}

export function interaction(changes: object = {}) {
  return {
    ...SCOPE,
    schemaVersion: 1,
    origin: "authenticated_client_record_request",
    actorBasis: "authenticated_client_route",
    principalId: "user-1",
    principalKind: "client",
    applicationId: null,
    recordKind: "feature",
    recordId: "a",
    revision: 1,
    predecessorRevision: null,
    revisionRecordId: "r1",
    occurredAtUtc: TIME,
    ...changes,
  };
}

/**
 * Matches ARCHIVE_REQUEST: same operation, source, work item and action, with revision 2 following
 * its expected revision 1.
 */
export function receipt(changes: object = {}) {
  return {
    operationId: "op1",
    status: "applied",
    zoda: "ok",
    revision: 2,
    replayed: false,
    source: MESSAGE_SOURCE,
    target: { workItemId: "w1", displayZoda: null, title: "Task", workKind: "task" },
    actionType: "work.archive",
    changedFields: [],
    undoAvailable: true,
    ...changes,
  };
}

/**
 * The const assertion keeps the action type as a literal rather than a plain string.
 */
export const ARCHIVE_REQUEST = {
  operationId: "op1",
  source: MESSAGE_SOURCE,
  expectedRevision: 1,
  action: { type: "work.archive", workItemId: "w1" },
} as const;

/** An object with the same value under each of the space-separated names. */
export function filled(names: string, value: unknown): object {
  // filled("a b", 0) gives { a: 0, b: 0 }. An object passed as the value is shared by all the
  // names, not copied.
  return Object.fromEntries(names.split(" ").map((name) => [name, value]));
}
