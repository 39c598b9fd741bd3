/** Who wrote a revision, and how. It is trusted only when it agrees with the record that carries it. */
import { positiveCount } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import { hasOwner, type ProjectOwner } from "./scope";
import { identifier, instantOf, strictTimestamp } from "./valueSchemas";

/**
 * Accepts an interaction only when its own shape is exact and its contents agree with the record
 * around it; any mismatch gives null, not an error. A reader for whole records maps the record's
 * members to the expected values and hands them to the parser. The key count is the eleven common
 * entries plus `origin`, `actorBasis` and `principalKind`.
 */
const KEY_COUNT = 14;
const MAXIMUM_JSON_LENGTH = 8192;

/**
 * Adding or removing an entry here means changing `KEY_COUNT` too, or valid interactions stop
 * matching.
 */
const commonEntries = {
  schemaVersion: v.literal(1),
  principalId: identifier,
  applicationId: v.nullable(identifier),
  accountId: identifier,
  projectId: identifier,
  recordKind: identifier,
  recordId: identifier,
  revision: positiveCount,
  predecessorRevision: v.nullable(positiveCount),
  revisionRecordId: identifier,
  occurredAtUtc: strictTimestamp,
};

/**
 * The origin selects the branch and fixes the actor basis. A null predecessor counts as 0, so
 * revision 1 with null passes, 3 after 1 passes, and 3 after 3 fails.
 */
const interactionSchema = v.pipe(
  v.variant("origin", [
    v.object({
      ...commonEntries,
      origin: v.literal("authenticated_client_record_request"),
      actorBasis: v.literal("authenticated_client_route"),
      principalKind: v.literal("client"),
    }),
    v.object({
      ...commonEntries,
      origin: v.literal("maintenance_route"),
      actorBasis: v.literal("authenticated_maintenance_route"),
      principalKind: identifier,
    }),
  ]),
  v.check(({ revision, predecessorRevision }) => (predecessorRevision ?? 0) < revision),
);

export type ProjectIntelligenceInteraction = v.InferOutput<typeof interactionSchema>;

/**
 * Compared with strict equality. The time is left out because it is compared as an instant further
 * down.
 */
const MATCHED_KEYS = [
  "accountId",
  "projectId",
  "recordKind",
  "recordId",
  "revision",
  "predecessorRevision",
  "principalId",
  "revisionRecordId",
] as const;

/** The members may be anything: a malformed one equals nothing that a valid interaction holds. */
export type InteractionExpectation = Readonly<
  Record<
    (typeof MATCHED_KEYS)[number] | "requestedAccountId" | "requestedProjectId" | "occurredAtUtc",
    unknown
  >
>;

export function parseProjectIntelligenceInteraction(
  value: unknown,
  expected: InteractionExpectation,
): ProjectIntelligenceInteraction | null {
  // The object schemas ignore unknown keys, so the count is what refuses an extra member.
  if (!v.is(interactionSchema, value) || Object.keys(value).length !== KEY_COUNT) return null;
  // The length is in characters of the serialized value. The expected time is validated before
  // `instantOf` reads it, and two spellings of the same instant agree.
  const agrees =
    JSON.stringify(value).length <= MAXIMUM_JSON_LENGTH &&
    value.accountId === expected.requestedAccountId &&
    value.projectId === expected.requestedProjectId &&
    MATCHED_KEYS.every((key) => value[key] === expected[key]) &&
    v.is(strictTimestamp, expected.occurredAtUtc) &&
    instantOf(value.occurredAtUtc) === instantOf(expected.occurredAtUtc);
  return agrees ? value : null;
}

interface InteractionCarrier extends ProjectOwner {
  readonly scope?: ProjectOwner | null;
  readonly recordKind: string;
  readonly recordId: string;
  readonly revision: number;
  readonly predecessorRevision: number | null;
  readonly createdBy: string;
  readonly createdAtUtc: string;
  readonly revisionRecordId?: unknown;
  readonly interaction?: unknown;
}

export function readProjectIntelligenceRecordInteraction(
  record: InteractionCarrier | null | undefined,
): ProjectIntelligenceInteraction | null {
  // The record's scope must have the same owner as the record itself; without a scope there is no
  // interaction to report.
  if (!record?.scope || !hasOwner(record.scope, record)) return null;
  // The spread supplies the members whose names already match, and the lines after it map the
  // rest: the creator stands for the principal and the creation time for the occurrence. A record
  // without a `revisionRecordId` cannot match, since a valid interaction holds one.
  return parseProjectIntelligenceInteraction(record.interaction, {
    ...record,
    requestedAccountId: record.accountId,
    requestedProjectId: record.projectId,
    principalId: record.createdBy,
    revisionRecordId: record.revisionRecordId,
    occurredAtUtc: record.createdAtUtc,
  });
}
