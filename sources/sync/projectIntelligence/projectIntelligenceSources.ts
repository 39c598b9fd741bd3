/** Where a written fact came from. A source must not carry the members of another kind. */
import { filledTextUpTo, positiveCount, textUpTo } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";

/**
 * Describes five kinds of source as schemas and derives both the types and the guards from them.
 * Each kind starts from a shared set of members that must be absent and then overrides the ones it
 * owns, so a mixture of kinds fits no schema. Maintenance accepts message, workflow and user
 * sources; the general union adds imported and authored ones.
 */
export const MAX_SOURCE_IDENTITY_LENGTH = 200;
export const MAX_IMPORTED_SOURCE_ID_LENGTH = 200;

const sourceIdentity = filledTextUpTo(MAX_SOURCE_IDENTITY_LENGTH);
/**
 * Passes when the member is missing or null; any other value refuses the source.
 */
const absent = v.optional(v.null());
const absentOrEmpty = v.nullish(v.literal(""));

/**
 * Must be spread first in each schema, because later entries of the same name replace these. A
 * message source that carries a `findingId` therefore fails, while a workflow source requires one.
 */
const withoutOtherKinds = {
  workflow: absent,
  findingId: absent,
  findingRevision: absent,
  import: absent,
  authored: absent,
};

/**
 * The only kind whose `kind` may be missing: an untagged source is read as a message and needs
 * both ids.
 */
const messageSource = v.object({
  ...withoutOtherKinds,
  kind: v.optional(v.literal("message")),
  sessionId: sourceIdentity,
  messageId: sourceIdentity,
});

/**
 * Here `sessionId` and `messageId` must be present as the given literal; null or a missing member
 * fails, unlike in an imported source.
 */
const workflowSource = v.object({
  ...withoutOtherKinds,
  kind: v.literal("workflow"),
  sessionId: v.literal(""),
  messageId: v.literal(""),
  workflow: v.object({
    definitionId: sourceIdentity,
    instanceId: sourceIdentity,
    runId: sourceIdentity,
    versionId: sourceIdentity,
    workspaceId: sourceIdentity,
  }),
  findingId: sourceIdentity,
  findingRevision: positiveCount,
});

/**
 * A user source may name a session but no message, and it remains valid without a `userId`.
 */
const userSource = v.object({
  ...withoutOtherKinds,
  kind: v.literal("user"),
  sessionId: v.nullish(textUpTo(MAX_SOURCE_IDENTITY_LENGTH)),
  messageId: absentOrEmpty,
  userId: v.nullish(sourceIdentity),
});

const importedSource = v.object({
  ...withoutOtherKinds,
  kind: v.literal("imported"),
  sessionId: absentOrEmpty,
  messageId: absentOrEmpty,
  import: v.object({
    sourceId: filledTextUpTo(MAX_IMPORTED_SOURCE_ID_LENGTH),
    revision: positiveCount,
  }),
});

export const authoredSourceSchema = v.object({
  ...withoutOtherKinds,
  kind: v.literal("authored"),
  sessionId: absentOrEmpty,
  messageId: absentOrEmpty,
  authored: v.object({ sourceId: sourceIdentity, revision: positiveCount }),
});

export const maintenanceSourceSchema = v.union([messageSource, workflowSource, userSource]);
/**
 * Spreading the options makes a kind added to the maintenance union part of this one as well. The
 * `kind` literals keep the members apart, so a value fits at most one.
 */
export const sourceSchema = v.union([
  ...maintenanceSourceSchema.options,
  importedSource,
  authoredSourceSchema,
]);

export type ProjectIntelligenceSource = v.InferOutput<typeof sourceSchema>;
export type ProjectIntelligenceMaintenanceSource = v.InferOutput<typeof maintenanceSourceSchema>;
export type ProjectIntelligenceMessageSource = v.InferOutput<typeof messageSource>;
export type ProjectIntelligenceUserSource = v.InferOutput<typeof userSource>;
export type ImportReference = v.InferOutput<typeof importedSource>["import"];

export function isProjectIntelligenceSource(value: unknown): value is ProjectIntelligenceSource {
  return v.is(sourceSchema, value);
}

export function isProjectIntelligenceMaintenanceSource(
  value: unknown,
): value is ProjectIntelligenceMaintenanceSource {
  return v.is(maintenanceSourceSchema, value);
}

export function isProjectIntelligenceMessageSource(
  value: unknown,
): value is ProjectIntelligenceMessageSource {
  return v.is(messageSource, value);
}

export function isProjectIntelligenceUserSource(
  value: unknown,
): value is ProjectIntelligenceUserSource {
  return v.is(userSource, value);
}

/**
 * Null covers both another kind of source and a malformed imported one.
 */
export function getImportReference(value: unknown): ImportReference | null {
  return v.is(importedSource, value) ? value.import : null;
}
