/** Tells user input from agent output among the rows of a transcript. */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { asRecord, numberOr } from "@zanvo/zoda/lib/records";
import type { SessionEnvelope } from "@zanvo/zoda/records/storeMessage";

export type TurnContentRole = "user" | "agent";

const AGENT_EVENTS = new Set<unknown>(["service", "tool-call-start", "tool-call-end", "file"]);
const AGENT_ROLES = new Set<unknown>(["assistant", "agent", "tool"]);
const AGENT_KINDS = new Set<unknown>(["agent-text", "agent-event", "agent-error", "tool-call"]);

export function sessionEnvelopeTurnContentRole(envelope: SessionEnvelope): TurnContentRole | null {
  if (envelope.ev.t === "text") return envelope.role === "user" ? "user" : "agent";
  return AGENT_EVENTS.has(envelope.ev.t) ? "agent" : null;
}

export function rawTurnContentRole(record: unknown): TurnContentRole | null {
  const { role, kind } = asRecord(record);
  if (role === "user") return "user";
  if (AGENT_ROLES.has(role)) return "agent";
  if (kind === "user-text") return "user";
  return AGENT_KINDS.has(kind) ? "agent" : null;
}

/** `envelope` is the row's own, which every caller has read already. */
export function rowContentRole(
  row: DecryptedSessionMessage,
  envelope: SessionEnvelope | null,
): TurnContentRole | null {
  return envelope ? sessionEnvelopeTurnContentRole(envelope) : rawTurnContentRole(row.content);
}

export function rowSeq(row: DecryptedSessionMessage): number {
  return numberOr(row.seq, -1);
}
