/** Reads the current revisions of a project's records. Nothing is cached. */
import {
  assertRequestIdentity,
  captureRequestIdentity,
  type RequestIdentity,
} from "@zanvo/zoda/host/http";
import { listUpTo, requireValid } from "@zanvo/zoda/lib/schemas";
import { projectIntelligenceRecordPath } from "@zanvo/zoda/server/apiPaths";
import { requestJsonForIdentity } from "@zanvo/zoda/server/requests";
import * as v from "valibot";
import { isNotFound, requestAs } from "./identityRequests";
import {
  isCurrentRecord,
  isRecordOf,
  normalizeCurrentRecordInteraction,
  type ProjectIntelligenceRecord,
} from "./record";
import { RECORD_PAGE_SIZE, readFirstKindPage, recordPagePath } from "./recordPages";

/**
 * Two independent bounds: one stops a server that keeps sending cursors, the other limits how many
 * records are held in memory.
 */
const MAXIMUM_PAGES = 26;
const MAXIMUM_RECORDS = 5000;
const INVALID_RESPONSE = "The project intelligence response was not valid.";

/**
 * Records stay unknown here because each is checked one by one in the loop, where the owner and
 * kind are at hand.
 */
const pageSchema = v.object({
  records: listUpTo(v.unknown(), RECORD_PAGE_SIZE),
  nextCursor: v.optional(v.unknown()),
});

/** Returns every current record of the kind, in server order, or throws: never a partial list. */
export async function fetchProjectIntelligenceCurrentRecords(
  projectId: string,
  kind: string,
  signal?: AbortSignal,
): Promise<ProjectIntelligenceRecord[]> {
  // Captured once and used for every page, then asserted again after each response, so pages
  // fetched for different accounts are not combined in one list.
  const identity = await captureRequestIdentity();
  const owner = { accountId: identity.accountId, projectId };
  // Keyed by record id to detect a duplicate even across pages. A Map keeps insertion order, which
  // is what preserves the server's order in the result.
  const inventory = new Map<string, ProjectIntelligenceRecord>();
  let cursor: string | undefined;

  for (let pageCount = 0; pageCount < MAXIMUM_PAGES; pageCount += 1) {
    // A batched read cannot be aborted, so a caller with a signal sends its own request.
    const response = await (cursor === undefined && !signal
      ? readFirstKindPage(identity, projectId, kind)
      : requestJsonForIdentity(identity, recordPagePath(projectId, kind, cursor), { signal }));
    await assertRequestIdentity(identity);
    const { records, nextCursor } = requireValid(pageSchema, response, INVALID_RESPONSE);

    // Reset for each page, so an empty page that still names a next cursor fails the cursor check
    // instead of repeating the previous request.
    let lastId: string | undefined;
    for (const record of records) {
      if (
        !isCurrentRecord(record) ||
        !isRecordOf(record, owner, kind) ||
        !record.isCurrent ||
        inventory.has(record.recordId)
      ) {
        throw new Error(
          "The project intelligence record page was malformed or outside the requested project.",
        );
      }
      lastId = record.recordId;
      inventory.set(lastId, normalizeCurrentRecordInteraction(record));
      // Tested after the insertion, so exactly 5000 records are allowed and the 5001st throws.
      if (inventory.size > MAXIMUM_RECORDS) {
        throw new Error(
          "This project exceeds the bounded record inventory. Narrow the scope before loading more records.",
        );
      }
    }

    if (nextCursor === undefined || nextCursor === null) return [...inventory.values()];
    // Ids never repeat, so a cursor that names this page's last record has also advanced.
    if (!lastId || nextCursor !== lastId)
      throw new Error("The project intelligence record cursor was invalid.");
    // The next request continues after this record, and having a cursor also rules out the batched
    // first-page read.
    cursor = lastId;
  }
  // Reached when the 26th page still names a next cursor. Returning the records gathered so far
  // would look like a complete list.
  throw new Error("The project intelligence inventory exceeded the page bound.");
}

/** Null when the server has no such record. */
export async function fetchProjectIntelligenceCurrentRecord(
  projectId: string,
  kind: string,
  recordId: string,
  signal?: AbortSignal,
  capturedIdentity?: RequestIdentity,
): Promise<ProjectIntelligenceRecord | null> {
  // A caller that already holds an identity can pass it, which keeps this read under the same
  // account as its other requests.
  const identity = capturedIdentity ?? (await captureRequestIdentity());
  let record: unknown;
  try {
    record = await requestAs(identity, projectIntelligenceRecordPath(projectId, kind, recordId), {
      signal,
    });
  } catch (error) {
    if (isNotFound(error)) return null;
    throw error;
  }
  const owner = { accountId: identity.accountId, projectId };
  // The id is compared as well as the owner and kind, so an answer about a different record of the
  // same project is refused.
  if (
    !isCurrentRecord(record) ||
    !isRecordOf(record, owner, kind) ||
    record.recordId !== recordId
  ) {
    throw new Error(INVALID_RESPONSE);
  }
  return normalizeCurrentRecordInteraction(record);
}
