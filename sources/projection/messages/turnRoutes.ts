/** The route of a turn (its model and reasoning effort), stamped on the user message that opened it. */
import { trimmedOrNull } from "@zanvo/zoda/lib/records";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import { type Draft, setIfPresent } from "./fieldReaders";

/** The first of the two that names a model, and not merely "let the server choose". */
export function acceptedOutboundModel(requested: unknown, fallback: unknown): string | null {
  for (const candidate of [requested, fallback]) {
    const model = typeof candidate === "string" ? candidate.trim() : "";
    if (model !== "" && model !== "auto" && model !== "default") return model;
  }
  return null;
}

/** A turn that reports two different values ends up with none. */
export function recordTurnValue(
  values: Map<string, string>,
  conflicted: Set<string>,
  turn: string,
  value: string,
): void {
  if (conflicted.has(turn)) return;
  if ((values.get(turn) ?? value) === value) {
    values.set(turn, value);
  } else {
    values.delete(turn);
    conflicted.add(turn);
  }
}

/** A user message without a turn of its own takes the turn of the next message that has one. */
export function stampUserTurnRoutes(
  messages: readonly Draft<StoreMessage>[],
  models: ReadonlyMap<string, string>,
  efforts: ReadonlyMap<string, string>,
): void {
  let pending: Draft<StoreMessage> | null = null;
  for (const message of messages) {
    if (message.kind === "user-text") pending = message;
    const turn = pending && trimmedTurn(message);
    if (!pending || turn === null) continue;
    setIfPresent(pending, "turnModel", models.get(turn));
    setIfPresent(pending, "turnReasoningEffort", efforts.get(turn));
    pending = null;
  }
}

export function trimmedTurn(message: StoreMessage): string | null {
  return trimmedOrNull(message.turn);
}
