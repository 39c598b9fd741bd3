/** Projects one agent-side event into at most one store message. */
import { asRecord, lookUp, nullableString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { timestampOr } from "@zanvo/zoda/lib/time";
import type {
  ProviderStatusPatch,
  SessionEnvelope,
  StoreMessage,
  StoreMessageKind,
} from "@zanvo/zoda/records/storeMessage";
import { type Draft, nonEmptyString, setIfPresent } from "./fieldReaders";
import { stripHiddenContent } from "./hiddenContent";
import {
  formatProviderStatusFallback,
  normalizeProviderStatusPatch,
  readProviderFailurePatch,
} from "./providerStatus";
import {
  isLegacyUserSteeringEcho,
  readServiceActor,
  readSessionServicePresentation,
  sessionServiceMessageKind,
} from "./serviceNotices";
import { normalizeWireStatus, TURN_END_STOP_TEXTS } from "./sessionEnvelope";
import { readSessionLimit } from "./sessionLimit";
import { readAttachment, readToolEnd, readToolStart, type ToolEvent } from "./toolEvents";

/**
 * For an envelope, only seq and the fallback time are taken from here; the message id is the
 * envelope's own.
 */
export type MessageBase = Pick<StoreMessage, "id" | "seq" | "createdAt">;

/** A fresh message, on which the whole-transcript pass still stamps fields. */
export type DraftMessage = Draft<StoreMessage>;

interface Source {
  readonly envelope: SessionEnvelope;
  readonly meta: unknown;
  readonly seq: number | null;
  readonly createdAt: number;
}

/**
 * Null means that the event adds no message, either because its type has no case below or because
 * its handler rejected the fields. The record itself contributes nothing but its meta.
 */
export function normalizeSessionEnvelopeMessage(
  record: UnknownRecord,
  envelope: SessionEnvelope,
  base: MessageBase,
): DraftMessage | null {
  const { id, ev: event } = envelope;
  // The time is settled once, so that the tool readers and the message start from the same value.
  const createdAt = timestampOr(envelope.time, base.createdAt);
  const source: Source = { envelope, meta: record.meta, seq: base.seq, createdAt };
  switch (event.t) {
    case "text":
      return textMessage(source);
    case "service":
      return serviceMessage(source);
    case "tool-call-start":
      return toolMessage(source, readToolStart(event, id, createdAt));
    case "tool-call-end":
      return toolMessage(source, readToolEnd(event, id, createdAt));
    case "file":
      return toolMessage(source, readAttachment(event, id, createdAt));
    case "provider-status":
      return providerMessage(source, normalizeProviderStatusPatch(event));
    case "turn-end":
      return turnEndMessage(source);
    default:
      return null;
  }
}

/**
 * Builds the fields that all kinds share; the callers then add or overwrite their own. `content`
 * and `sessionEnvelope` point into the envelope that was passed in, not at copies, so changing
 * them would change the source.
 */
function agentMessage(source: Source, kind: StoreMessageKind, text: string): DraftMessage {
  const { envelope } = source;
  const model = nullableString(envelope.model);
  const message: DraftMessage = {
    id: envelope.id,
    seq: source.seq,
    createdAt: source.createdAt,
    kind,
    role: "agent",
    text,
    content: envelope.ev,
    agent: nullableString(envelope.agent),
    turn: nullableString(envelope.turn),
    turnModel: model,
    model,
    meta: asRecord(source.meta),
    sessionEnvelope: envelope,
  };
  // Unlike `agent` and `turn`, which are set to null, a missing or empty provider id leaves the
  // field out.
  const providerId = nonEmptyString(envelope.providerId);
  if (providerId !== null) message.providerId = providerId;
  return message;
}

function textMessage(source: Source): DraftMessage | null {
  const { role, ev } = source.envelope;
  const { text, thinking } = ev;
  if (typeof text !== "string") return null;
  // A missing or null `thinking` counts as false. Any other value that is not a boolean, such as
  // "yes", drops the agent's whole message.
  if (role === "agent" && typeof (thinking ?? false) !== "boolean") return null;
  if (role === "user") {
    // A user's text is kept verbatim, without the stripping that agent text gets. The role and
    // content of the shared base are replaced, so the content has the plain text form instead of
    // the raw event.
    return { ...agentMessage(source, "user-text", text), role, content: { type: "text", text } };
  }
  // Every role but "user" arrives here and is stored under the role "agent" that the base sets.
  const message = agentMessage(source, "agent-text", stripHiddenContent(text));
  message.isThinking = thinking === true;
  return message;
}

function serviceMessage(source: Source): DraftMessage | null {
  const { role, ev: event } = source.envelope;
  const serviceText = event.text;
  if (role !== "agent" || typeof serviceText !== "string") return null;
  if (isLegacyUserSteeringEcho(serviceText)) return null;

  const presentation = readSessionServicePresentation(event.presentation);
  // A summary takes the place of the full wording in `text` and `displayText`; the full wording
  // stays available in `serviceText`.
  const text = nullableString(event.summary) ?? serviceText;
  const message = agentMessage(source, sessionServiceMessageKind(presentation), text);
  if (presentation === "milestone") message.role = "system";
  message.displayText = text;
  message.serviceText = serviceText;
  message.servicePresentation = presentation;
  setIfPresent(message, "serviceZoda", nonEmptyString(event.zoda));
  setIfPresent(message, "serviceReason", nonEmptyString(event.reason));
  setIfPresent(message, "serviceSummary", nonEmptyString(event.summary));
  setIfPresent(message, "serviceLimit", readSessionLimit(event.limit));
  // Replaces the provider id that the base took from the envelope, but only if the event names
  // one; otherwise the envelope's stays.
  setIfPresent(message, "providerId", nonEmptyString(event.providerId));
  setIfPresent(message, "integrationAccountId", nonEmptyString(event.integrationAccountId));
  setIfPresent(message, "actor", readServiceActor(event.actor));
  return message;
}

function toolMessage(source: Source, { text, tool }: ToolEvent): DraftMessage {
  const message = agentMessage(source, "tool-call", text);
  message.tool = tool;
  return message;
}

/**
 * Shared by provider-status events and by failed turns, so both carry the patch in
 * `providerStatus` and a text made from it.
 */
function providerMessage(source: Source, patch: ProviderStatusPatch | null): DraftMessage | null {
  if (!patch) return null;
  const message = agentMessage(source, "agent-event", formatProviderStatusFallback(patch));
  message.providerStatus = patch;
  return message;
}

/**
 * A failed turn is first read as a provider failure. If that yields no patch, or the turn ended in
 * another way, the status is looked up among the stop texts, and a status without an entry there
 * adds no message.
 */
function turnEndMessage(source: Source): DraftMessage | null {
  const event = source.envelope.ev;
  const status = normalizeWireStatus(event.status) ?? "";
  const failure = status === "failed" ? readProviderFailurePatch(event, source.meta) : null;
  if (failure) return providerMessage(source, failure);
  const text = lookUp(TURN_END_STOP_TEXTS, status);
  return text === undefined ? null : agentMessage(source, "agent-error", text);
}
