/** Turns the server's encrypted session rows into the store's `Session` records. */
import {
  asRecord,
  isFilledText,
  isOneOf,
  isPositiveInteger,
  nullableString,
  numberOr,
  recordOrNull,
  textOf,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { SESSION_PREVIEW_TAIL_LIMIT } from "@zanvo/zoda/projection/turns/sessionPreview";
import type { Session } from "@zanvo/zoda/records/session";
import type { SessionAttention } from "@zanvo/zoda/records/storeMessage";
import {
  normalizeSession as normalizePlainSession,
  rowInClear,
} from "@zanvo/zoda/sessions/sessionRecord";
import type { Encryption, SessionEncryption } from "../encryptionTypes";
import type { MessageRangeLoader } from "../transcripts/messagePages";
import { toWireMessageRow, type WireMessageRow } from "../transcripts/wireMessageRow";
import { requiredString } from "../wireValues";

import { decryptPreview } from "./sessionPreviews";

/**
 * Bounds the work and memory that one row's fork map can cost.
 */
const MAX_FORK_MAP_ENTRIES = 16_384;
const MAX_ID_LENGTH = 200;
const SESSION_KINDS = ["chat", "plain-chat", "zoda", "workflow-run", "imported"] as const;
const SESSION_PURPOSES = ["project-triage", "project-planning"] as const;
/**
 * Any other value, such as "idle", reads as null, meaning that nothing asks for attention.
 */
const ATTENTIONS = ["awaiting", "error", "warning"] as const;

/** A session row before decryption. */
export interface SessionWire {
  readonly id: string;
  /** The session's data key, wrapped for the account. */
  readonly dataEncryptionKey: string | null;
  readonly metadata: string | null;
  readonly metadataVersion: number;
  readonly agentState: string | null;
  readonly agentStateVersion: number;
  readonly lastMessages: readonly WireMessageRow[];
  /**
   * The row as received, from which the remaining fields are normalized. Its metadata and agent
   * state are still ciphertext, so they must be replaced before it becomes a `Session`.
   */
  readonly raw: UnknownRecord;
}

/**
 * Only a missing id or malformed preview messages make this throw. Missing versions count as 0,
 * and missing ciphertexts as null.
 */
export function toSessionWire(row: unknown): SessionWire {
  const raw = asRecord(row);
  return {
    id: requiredString(raw, "id"),
    dataEncryptionKey: nullableString(raw.dataEncryptionKey),
    metadata: nullableString(raw.metadata),
    metadataVersion: numberOr(raw.metadataVersion, 0),
    agentState: nullableString(raw.agentState),
    agentStateVersion: numberOr(raw.agentStateVersion, 0),
    lastMessages: readSessionPreviewWireMessages(raw.lastMessages),
    raw,
  };
}

/** Reads the response to a request for one session. */
export function toRequestedSessionWire(response: unknown, sessionId: string): SessionWire {
  const row = recordOrNull(asRecord(response).session);
  if (!row) throw new Error("Malformed server response: expected an object at 'session'.");
  const wire = toSessionWire(row);
  // The id selects the decryption key and the store entry, so a row for another session must not
  // pass as the requested one.
  if (wire.id !== sessionId) {
    throw new Error(
      "Malformed server response: requested session id does not match the returned session.",
    );
  }
  return wire;
}

export function readSessionPreviewWireMessages(value: unknown): WireMessageRow[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) {
    throw new Error("Malformed server response: expected an array at 'lastMessages'.");
  }
  // Keeps the end of the list, where the newest messages are expected. Only the kept entries are
  // checked, but one malformed entry among them refuses the whole row, and with it the list that
  // `fetchList` is reading.
  return value.slice(-SESSION_PREVIEW_TAIL_LIMIT).map((entry) => {
    const row = asRecord(entry);
    requiredString(row, "id");
    requiredString(asRecord(row.content), "t");
    return toWireMessageRow(row);
  });
}

export async function decryptSessionWire(
  wire: SessionWire,
  encryption: Encryption,
  loadRange?: MessageRangeLoader,
): Promise<Session> {
  const key = encryption.getSessionEncryption(wire.id);
  // Without a key the session still appears, built from what the row says in clear, and no preview
  // is attempted.
  if (!key) return { ...normalizeSession(rowInClear(wire.raw)), lastMessagePreview: null };

  const agentState = await decryptAgentState(key, wire.agentStateVersion, wire.agentState);
  // Metadata is set to null first so that ciphertext cannot land in the record. The decrypted
  // fields are spread last and therefore win over the normalized ones, the permission mode
  // included.
  const session = {
    ...normalizeSession({ ...wire.raw, metadata: null, agentState }),
    ...(wire.metadata && (await decryptMetadata(key, wire.metadataVersion, wire.metadata))),
  };
  // The preview comes last because it needs the normalized fence; 0 stands for a session without
  // copied history.
  const preview = await decryptPreview(key, wire, session.copiedHistoryFence ?? 0, loadRange);
  return { ...session, ...preview };
}

/**
 * The metadata is null when it does not decrypt, text that is not base64 included; the session then
 * keeps its permission mode. The mode comes from here only: a server that could choose it would switch
 * off the permission requests.
 */
export async function decryptMetadata(
  key: SessionEncryption,
  version: number,
  ciphertext: string,
): Promise<Pick<Session, "metadata" | "metadataVersion" | "permissionMode">> {
  // The rejection handler covers failed decryption, and `recordOrNull` covers text that decrypts
  // to something other than an object.
  const metadata = await key.decryptMetadata(version, ciphertext).then(recordOrNull, () => null);
  // `permissionMode` is left out rather than set to undefined, because callers spread this result
  // and a present key would overwrite the mode they already hold.
  if (!metadata) return { metadata, metadataVersion: version };
  // The first field wins when both are set; the config is consulted only if the first yields no
  // text.
  const permissionMode =
    textOf(metadata, "currentOperatingModeZoda") ??
    textOf(asRecord(metadata.zodaConfig), "permissionMode");
  return { metadata, metadataVersion: version, permissionMode };
}

/** Empty when there is none or it does not decrypt. */
export function decryptAgentState(
  key: SessionEncryption,
  version: number,
  ciphertext: string | null,
): Promise<UnknownRecord> {
  // A failed decryption becomes an empty record, so one unreadable agent state does not fail the
  // whole row.
  return key.decryptAgentState(version, ciphertext).then(asRecord, () => ({}));
}

/** Reads a row whose metadata and agent state are already decrypted. */
export function normalizeSession(row: UnknownRecord): Session {
  // The fields below are spread over the plain normalization and replace its values.
  // `runnerAttached` is the exception: it is overridden only if `active` is a boolean, so a row
  // without `active` keeps what the plain normalization gave.
  const { active, workItemId } = row;
  return {
    ...normalizePlainSession(row),
    copiedHistoryFence: isPositiveInteger(row.copiedHistoryFence) ? row.copiedHistoryFence : 0,
    forkSourceSessionId: nullableString(row.forkSourceSessionId),
    forkMessageIdMap: normalizeForkMessageIdMap(row.forkMessageIdMap),
    sessionPurpose: isOneOf(SESSION_PURPOSES, row.sessionPurpose) ? row.sessionPurpose : null,
    workItemId: isFilledText(workItemId) && workItemId.length <= MAX_ID_LENGTH ? workItemId : null,
    ...(typeof active === "boolean" && { runnerAttached: active }),
    attention: normalizeAttention(row.attention),
    kind: normalizeSessionKind(row.kind),
  };
}

/**
 * Used for whole rows and for realtime patches alike, so both read the same value the same way.
 */
export function normalizeAttention(value: unknown): SessionAttention | null {
  return isOneOf(ATTENTIONS, value) ? value : null;
}

export function normalizeSessionKind(value: unknown) {
  return isOneOf(SESSION_KINDS, value) ? value : null;
}

/** From the id of a message in the source session to the id of its copy in this one. */
function normalizeForkMessageIdMap(value: unknown): Record<string, string> {
  const map: Record<string, string> = {};
  // The cut comes before the checks, so refused pairs use up the limit too. An entry beyond the
  // first 16,384 is dropped even if it is valid.
  for (const [sourceId, id] of Object.entries(asRecord(value)).slice(0, MAX_FORK_MAP_ENTRIES)) {
    // Both sides must pass. The required prefix also keeps names such as `constructor` or
    // `__proto__` from being written to this plain object.
    if (isMessageId(sourceId) && isMessageId(id)) map[sourceId] = id;
  }
  return map;
}

/**
 * The limit includes the prefix, which leaves 196 characters after `msg_`.
 */
function isMessageId(value: unknown): value is string {
  return typeof value === "string" && value.startsWith("msg_") && value.length <= MAX_ID_LENGTH;
}
