/*
 * Turns an encrypted stream event into the session's streaming text in the client state. The
 * payload is decrypted and validated first, then compared with the session and with the entry
 * already shown; whatever fails a check is dropped without an error. The session and the current
 * entry are read after decryption, because either may change while it runs.
 */
import {
  asRecord,
  isFiniteNumber,
  nullableString,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { timestampOr } from "@zanvo/zoda/lib/time";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { StreamingTextEntry } from "@zanvo/zoda/records/storeSnapshot";
import type { SyncClientCore } from "../clientCore";

/** Decrypts the text that an agent is writing and keeps it in order. */
export async function handleStreamUpdate(
  core: SyncClientCore,
  event: UnknownRecord,
): Promise<void> {
  const sessionId = nullableString(event.id);
  const ciphertext = nullableString(event.c);
  const key = sessionId && core.sessionKey(sessionId);
  if (!key || !ciphertext) return;
  const isCurrent = core.watchSession(sessionId);
  const entry = readEntry(await key.decryptRaw(ciphertext), timestampOr(event.t, Date.now()));

  const session = core.session(sessionId);
  if (!entry || !isCurrent() || !session || !hasOpenTurn(session)) return;
  if (session.thinking && entry.updatedAt < session.thinkingAt) return;
  const current = core.streamingText(sessionId);
  if (current && !follows(entry, current)) return;

  // An entry without a turn counts as part of the current one and may inherit its model. An entry
  // of another turn skips that step and falls back to the session's activeTurnModel.
  const isSameTurn = !entry.turn || entry.turn === current?.turn;
  const model = entry.model ?? (isSameTurn ? current?.model : null) ?? session.activeTurnModel;
  core.state.applyStreamingText(sessionId, { ...entry, model: model ?? null });
}

function readEntry(payload: unknown, updatedAt: number): StreamingTextEntry | null {
  // The default covers only a missing `thinking`; null is not a boolean and rejects the entry.
  const { text, seq, thinking = false, model, providerId, turn } = asRecord(payload);
  if (typeof text !== "string" || typeof thinking !== "boolean") return null;
  if (!isFiniteNumber(seq) || seq < 0) return null;
  return {
    text,
    thinking,
    model: nullableString(model),
    providerId: nullableString(providerId),
    turn: nullableString(turn),
    seq,
    updatedAt,
  };
}

/** A new turn may count its `seq` from the start again, so across turns the time decides. */
function follows(entry: StreamingTextEntry, current: StreamingTextEntry): boolean {
  // With turn A at seq 40, an entry of turn B with seq 1 is accepted if it is not older, while a
  // second seq 40 of turn A is dropped. If either turn is missing, seq decides.
  const isOtherTurn = entry.turn && current.turn && entry.turn !== current.turn;
  return isOtherTurn ? entry.updatedAt >= current.updatedAt : entry.seq > current.seq;
}
