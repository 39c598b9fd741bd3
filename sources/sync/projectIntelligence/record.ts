/** One revision of one record in a project's knowledge base. */
import { jsonObject, wholeNumber } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import {
  type ProjectIntelligenceInteraction,
  readProjectIntelligenceRecordInteraction,
} from "./projectIntelligenceInteraction";
import { hasOwner, type ProjectOwner } from "./scope";
import { identifier } from "./valueSchemas";

export const recordSchema = v.object({
  accountId: v.string(),
  projectId: v.string(),
  /** Such as "work_item", "feature" or "publication_manifest". */
  recordKind: v.string(),
  recordId: v.string(),
  revision: wholeNumber,
  predecessorRevision: v.nullable(wholeNumber),
  scope: v.looseObject({ accountId: v.string(), projectId: v.string() }),
  payload: jsonObject,
  isCurrent: v.boolean(),
  createdAtUtc: v.string(),
  createdBy: v.string(),
  revisionRecordId: v.optional(v.unknown()),
  interaction: v.optional(v.unknown()),
  authoredChecklist: v.optional(v.unknown()),
});

/** A record as the server sent it: its provenance is not verified. */
export type ReceivedRecord = v.InferOutput<typeof recordSchema>;

export interface ProjectIntelligenceRecord extends ReceivedRecord {
  revisionRecordId?: string;
  interaction: ProjectIntelligenceInteraction | null;
}

/** Tests the shape only; `isCurrent` may be false. */
export function isCurrentRecord(value: unknown): value is ReceivedRecord {
  return v.is(recordSchema, value);
}

export function isRecordOf(record: ReceivedRecord, owner: ProjectOwner, kind: string): boolean {
  return record.recordKind === kind && hasOwner(record, owner) && hasOwner(record.scope, owner);
}

/** Replaces whatever provenance the server sent by the verified one, or by null. */
export function normalizeCurrentRecordInteraction(
  received: ReceivedRecord,
): ProjectIntelligenceRecord {
  const { revisionRecordId, ...others } = received;
  const record = { ...others, ...(v.is(identifier, revisionRecordId) && { revisionRecordId }) };
  return { ...record, interaction: readProjectIntelligenceRecordInteraction(record) };
}
