/** Chooses the message that stands for a session in a list. */
import { asRecord, isFilledText } from "@zanvo/zoda/lib/records";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import { toStoreMessage } from "../messages/rowMessage";
import { readSessionEnvelope, type TranscriptRows } from "../messages/sessionEnvelope";
import { rowContentRole } from "./contentRoles";
import {
  isGenericTurnEndText,
  SENSITIVE_VALUE_MASK,
  safeSessionPreviewText,
  sessionLimitPreview,
} from "./previewText";
import { containsSensitiveValue } from "./sensitiveValues";
import { computeTurnState } from "./turnState";

/** How many of its last rows a session record carries. */
export const SESSION_PREVIEW_TAIL_LIMIT = 8;
export const PREVIEW_LOOKBACK_WINDOWS = [64, 128, 256] as const;
export const SESSION_PREVIEW_NO_MESSAGES = "No messages yet";

const MEANINGLESS_LABELS = ["", "Tool completed", "Tool failed", "tool"];

export interface SessionPreview {
  readonly lastMessagePreview: string | null;
  /** Absent when the rows do not tell; the session then keeps the value that it has. */
  readonly lastTurnStopped?: boolean;
}

export interface SessionPreviewParts {
  readonly text: string | null;
  readonly tool: string | null;
}

/** What was found up to a row. */
export interface SearchedRows extends SessionPreviewParts {
  readonly upToSeq: number;
}

/** Lets a search go no further back than the one before it. */
export interface PreviewSearch {
  /** Replaced by each search, and null after one that could not read older rows. */
  searched: SearchedRows | null;
}

const NO_ROWS: SearchedRows = { text: null, tool: null, upToSeq: 0 };

/** The newest text, and the newest tool call after it. */
export function deriveSessionPreviewParts(rows: TranscriptRows): SessionPreviewParts {
  // A generic "the agent stopped" gives way to a specific notice directly before it.
  let genericText: string | null = null;
  let labelledTool: string | null = null;
  let namedTool: string | null = null;

  for (let index = rows.length - 1; index >= 0; index -= 1) {
    const row = rows[index];
    const message = row && toStoreMessage(row);
    if (!message || message.isThinking) continue;
    const isStatus = isStatusMessage(message);
    if (genericText !== null) {
      if (!isStatus || !message.serviceZoda) break;
    } else if (isStatus && isGenericTurnEndText(message.text)) {
      genericText = safeSessionPreviewText(message.text);
      continue;
    }

    if (isStatus || message.kind === "user-text" || message.kind === "agent-text") {
      const { serviceLimit } = message;
      const text = serviceLimit
        ? sessionLimitPreview(serviceLimit)
        : safeSessionPreviewText(message.text);
      if (text) return { text, tool: labelledTool ?? namedTool };
    } else if (message.kind === "tool-call" && labelledTool === null) {
      const name = message.tool?.name;
      const label = toolLabel(message);
      if (label !== name && !MEANINGLESS_LABELS.includes(label)) {
        labelledTool = safeSessionPreviewText(label) ?? namedTool;
      } else if (name !== "tool") {
        namedTool ??= safeSessionPreviewText(name);
      }
    }
  }
  return { text: genericText, tool: labelledTool ?? namedTool };
}

/** Undefined when the rows above the fence show no turn boundary and no user input. */
export function previewTurnStopped(rows: TranscriptRows, fence = 0): boolean | undefined {
  const ownRows = rows.filter((row) => row && row.seq > fence);
  if (computeTurnState(ownRows).stopped) return true;
  return hasTurnMarker(ownRows) ? false : undefined;
}

/** The preview of a transcript that is known whole. */
export function deriveLastMessagePreview(rows: TranscriptRows): string | null {
  const { text, tool } = deriveSessionPreviewParts(rows);
  return text ?? tool ?? placeholderPreview(rows);
}

/** The preview from the last rows of a session record, with older rows read only if they hold no text. */
export async function resolveSessionPreview<WireRow extends { readonly seq: number }>(
  tail: readonly WireRow[],
  decrypt: (rows: readonly WireRow[]) => Promise<TranscriptRows>,
  readRange: (afterSeq: number, upToSeq: number) => Promise<readonly WireRow[]>,
  fence = 0,
  search: PreviewSearch = { searched: null },
): Promise<SessionPreview> {
  const [oldest] = tail;
  if (!oldest) return { lastMessagePreview: null };
  const rows = await decrypt(tail);
  const { text, tool } = deriveSessionPreviewParts(rows);

  let searched: SearchedRows | null = { text, tool, upToSeq: tail.at(-1)?.seq ?? 0 };
  let lastMessagePreview = text;
  if (text === null && tail.length < SESSION_PREVIEW_TAIL_LIMIT) {
    lastMessagePreview = tool ?? placeholderPreview(rows);
  } else if (text === null) {
    const older = await lookBack(
      oldest.seq - 1,
      search.searched ?? NO_ROWS,
      async (afterSeq, upToSeq) => decrypt(await readRange(afterSeq, upToSeq)),
    );
    lastMessagePreview = older.text ?? tool ?? older.tool;
    searched = older.isComplete
      ? { ...searched, text: older.text, tool: tool ?? older.tool }
      : null;
  }
  search.searched = searched;
  const lastTurnStopped = previewTurnStopped(rows, fence);
  return { lastMessagePreview, ...(lastTurnStopped === undefined ? {} : { lastTurnStopped }) };
}

async function lookBack(
  fromSeq: number,
  known: SearchedRows,
  read: (afterSeq: number, upToSeq: number) => Promise<TranscriptRows>,
): Promise<SessionPreviewParts & { readonly isComplete: boolean }> {
  let tool: string | null = null;
  let cursor = fromSeq;
  for (const size of PREVIEW_LOOKBACK_WINDOWS) {
    if (cursor <= known.upToSeq) break;
    const afterSeq = Math.max(known.upToSeq, cursor - size);
    // A preview is not worth failing the session list for.
    const rows = await read(afterSeq, cursor).catch(() => null);
    if (!rows) return { text: known.text, tool: tool ?? known.tool, isComplete: false };
    const parts = deriveSessionPreviewParts(rows);
    if (parts.text !== null) return { ...parts, isComplete: true };
    tool ??= parts.tool;
    cursor = afterSeq;
  }
  return { text: known.text, tool: tool ?? known.tool, isComplete: true };
}

function isStatusMessage({ kind, providerStatus, serviceZoda }: StoreMessage): boolean {
  return (
    kind === "agent-error" ||
    (kind === "agent-event" && providerStatus !== undefined) ||
    serviceZoda === "turn.stopped"
  );
}

function toolLabel({ text, tool }: StoreMessage): string {
  if (text && text !== tool?.name) return text;
  const { command, cmd, description, title } = asRecord(tool?.input);
  const subject = [command, cmd, description, title].find(isFilledText);
  if (subject === undefined) return text ?? "";
  // "TOKEN=… curl" is detected only at the start of a line, so the prefix would get it past the mask.
  return containsSensitiveValue(subject) ? SENSITIVE_VALUE_MASK : `Running ${subject}`;
}

function placeholderPreview(rows: TranscriptRows): string | null {
  return rows.length > 0 && !hasTurnMarker(rows) ? SESSION_PREVIEW_NO_MESSAGES : null;
}

function hasTurnMarker(rows: TranscriptRows): boolean {
  return rows.some((row) => {
    if (!row) return false;
    const envelope = readSessionEnvelope(row.content);
    const kind = envelope?.ev.t;
    return kind === "turn-start" || kind === "turn-end" || rowContentRole(row, envelope) === "user";
  });
}
