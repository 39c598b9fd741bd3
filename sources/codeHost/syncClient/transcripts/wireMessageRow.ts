import type { DecryptedSessionMessage, EncryptedSessionMessage } from "@zanvo/sync";
import { asRecord, nullableString, numberOr, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { timestampOr } from "@zanvo/zoda/lib/time";
import type { SessionEncryption } from "../encryptionTypes";

/** One encrypted transcript row as the server sends it. */
export interface WireMessageRow extends EncryptedSessionMessage {
  readonly localId: string | null;
  /** `t` is "encrypted" when `c` is a ciphertext. */
  readonly content: { readonly t: string; readonly c?: string };
}

/**
 * Never throws: a missing id or content type reads as "", and the caller decides what that means. Other
 * fields are kept as they came.
 */
export function toWireMessageRow(row: UnknownRecord): WireMessageRow {
  const { t, c, ...others } = asRecord(row.content);
  return {
    ...row,
    id: nullableString(row.id) ?? "",
    seq: numberOr(row.seq, 0),
    localId: nullableString(row.localId),
    createdAt: timestampOr(row.createdAt, 0),
    content: { ...others, t: nullableString(t) ?? "", ...(typeof c === "string" && { c }) },
  };
}

export function ciphertextOf({ content }: WireMessageRow): string | null {
  return content.t === "encrypted" && content.c ? content.c : null;
}

/** Bypasses the cache by row id, so that the result depends on this very ciphertext. */
export async function decryptWireRow(
  key: SessionEncryption,
  row: WireMessageRow,
): Promise<DecryptedSessionMessage> {
  const { id, seq, localId, createdAt } = row;
  const ciphertext = ciphertextOf(row);
  const content = ciphertext && (await key.decryptRaw(ciphertext));
  return { id, seq, localId, content, createdAt };
}
