/** Requests pages of current records. First pages asked for in one turn share one request. */
import type { RequestIdentity } from "@zanvo/zoda/host/http";
import { delay } from "@zanvo/zoda/lib/abort";
import { asRecord, ownValue } from "@zanvo/zoda/lib/records";
import { projectIntelligencePath } from "@zanvo/zoda/server/apiPaths";
import { requestJsonForIdentity } from "@zanvo/zoda/server/requests";

export const RECORD_PAGE_SIZE = 200;

interface KindReadBatch {
  /** In the order first asked for. The set is complete once the request is sent. */
  readonly kinds: Set<string>;
  readonly response: Promise<unknown>;
}

const openBatches = new Map<string, KindReadBatch>();

export function recordPagePath(projectId: string, kind: string, cursor?: string): string {
  const query = new URLSearchParams({ kind, limit: String(RECORD_PAGE_SIZE) });
  if (cursor !== undefined) query.set("afterRecordId", cursor);
  return projectIntelligencePath(projectId, "records", query);
}

/** Each caller gets its own copy of the page, or undefined when the response lacks its kind. */
export async function readFirstKindPage(
  identity: RequestIdentity,
  projectId: string,
  kind: string,
): Promise<unknown> {
  const batch = openBatch(identity, projectId);
  batch.kinds.add(kind);
  const response = await batch.response;
  return structuredClone(
    batch.kinds.size === 1 ? response : ownValue(asRecord(asRecord(response).kinds), kind),
  );
}

function openBatch(identity: RequestIdentity, projectId: string): KindReadBatch {
  const key = JSON.stringify([identity.accountId, identity.serverUrl, projectId]);
  const open = openBatches.get(key);
  if (open) return open;
  const kinds = new Set<string>();
  const response = delay(0).then(() => {
    openBatches.delete(key);
    return flushKindReads(identity, projectId, [...kinds]);
  });
  const batch = { kinds, response };
  openBatches.set(key, batch);
  return batch;
}

function flushKindReads(
  identity: RequestIdentity,
  projectId: string,
  kinds: readonly string[],
): Promise<unknown> {
  const list = kinds.join(",");
  // A single kind uses the ordinary page path, so that it can share an unbatched request in flight.
  if (kinds.length === 1) return requestJsonForIdentity(identity, recordPagePath(projectId, list));
  const query = new URLSearchParams({ kinds: list, limit: String(RECORD_PAGE_SIZE) });
  return requestJsonForIdentity(
    identity,
    projectIntelligencePath(projectId, "records-by-kind", query),
  );
}
