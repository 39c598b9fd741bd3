/** Reads a session's encrypted transcript rows page by page. */
import { linkAbort, raceWithSignal, throwIfAborted } from "@zanvo/zoda/lib/abort";
import { asRecord, isFilledText } from "@zanvo/zoda/lib/records";
import { sessionMessagesPath } from "@zanvo/zoda/server/apiPaths";
import type { JsonRequests } from "../clientCore";
import { toWireMessageRow, type WireMessageRow } from "./wireMessageRow";

export const MESSAGE_PAGE_LIMIT = 100;
export const MAX_MESSAGE_PAGE_LIMIT = 500;
export const TARGET_MESSAGE_PAGE_BYTES = 1_048_576;
export const MESSAGE_PAGE_TIMEOUT_MS = 15_000;
const ROW_OVERHEAD_BYTES = 128;

export type MessageRangeLoader = (
  sessionId: string,
  afterSeq: number,
  upToSeq: number,
) => Promise<WireMessageRow[]>;

interface MessagePage {
  readonly messages: readonly unknown[];
  readonly hasMore: boolean;
}

interface PageRequests extends JsonRequests {
  /** Once true, no further page is requested and the rows are incomplete. */
  isCancelled?(): boolean;
}

export function messagePagePath(sessionId: string, afterSeq: number, limit: number): string {
  return `${sessionMessagesPath(sessionId)}?after_seq=${afterSeq}&limit=${limit}`;
}

/** Every row above `afterSeq`; with `upToSeq`, up to and including the first row that reaches it. */
export async function fetchMessagesAfter(
  requests: PageRequests,
  sessionId: string,
  afterSeq: number,
  upToSeq?: number,
): Promise<WireMessageRow[]> {
  const rows: WireMessageRow[] = [];
  let cursor = afterSeq;
  let limit = MESSAGE_PAGE_LIMIT;
  for (;;) {
    const page = await fetchPage(requests, messagePagePath(sessionId, cursor, limit));
    let pageBytes = 0;
    for (const message of page.messages) {
      const record = asRecord(message);
      cursor = advanceCursor(cursor, record.seq);
      const row = toWireMessageRow(record);
      pageBytes += ROW_OVERHEAD_BYTES + (row.content.c?.length ?? 0);
      // Rows are cached and merged by id, so one without an id cannot be told from the next.
      if (isFilledText(row.id)) rows.push(row);
      if (upToSeq !== undefined && cursor >= upToSeq) return rows;
    }
    if (!page.hasMore || requests.isCancelled?.()) return rows;
    if (page.messages.length === 0) {
      throw new Error("Invalid session message response: hasMore without a message page.");
    }
    if (upToSeq === undefined && page.messages.length === limit) {
      const fitting = Math.floor((TARGET_MESSAGE_PAGE_BYTES * limit) / pageBytes);
      limit = Math.max(MESSAGE_PAGE_LIMIT, Math.min(MAX_MESSAGE_PAGE_LIMIT, fitting));
    }
  }
}

export function previewLoader(requests: JsonRequests): MessageRangeLoader {
  return (sessionId, afterSeq, upToSeq) =>
    fetchMessagesAfter(requests, sessionId, afterSeq, upToSeq);
}

function advanceCursor(cursor: number, seq: unknown): number {
  if (typeof seq === "number" && Number.isSafeInteger(seq) && seq > cursor) return seq;
  throw new Error("Invalid session message response: message sequence did not advance.");
}

async function fetchPage(requests: JsonRequests, path: string): Promise<MessagePage> {
  const { signal, release } = linkAbort([], {
    milliseconds: MESSAGE_PAGE_TIMEOUT_MS,
    reason: () => new Error("Zanvo backend did not respond. Check that it is running, then retry."),
  });
  const request = requests.fetchJson(path, { method: "GET", signal });
  const response = await raceWithSignal(request, signal).finally(() => {
    release();
    // A request that fails on the abort itself does not say that its time was up.
    throwIfAborted(signal);
  });
  const { messages, hasMore } = asRecord(response);
  if (!Array.isArray(messages) || typeof hasMore !== "boolean") {
    throw new Error("Invalid session message response: expected messages and hasMore.");
  }
  return { messages, hasMore };
}
