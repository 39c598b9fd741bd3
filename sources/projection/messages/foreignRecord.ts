/** Passes a decrypted record of an unknown form through as a store message. */
import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { timestampOr } from "@zanvo/zoda/lib/time";
import * as v from "valibot";
import type { DraftMessage, MessageBase } from "./envelopeMessage";
import { stripHiddenContent } from "./hiddenContent";
import { looksLikeSessionEnvelope } from "./sessionEnvelope";
import { readSessionLimit } from "./sessionLimit";

const text = v.string();
/**
 * Valibot's number() already rejects NaN; finite() rejects the infinities as well.
 */
const number = v.pipe(v.number(), v.finite());
const flag = v.boolean();
/**
 * Wraps a plain test as a schema, so that hand-written checks can sit in the same map as the
 * others.
 */
const passes = (test: (value: unknown) => boolean) => v.custom(test);
const workflow = v.object({ command: text, label: text, detail: v.nullable(text) });

/**
 * `optional` lets a field be missing but not null, while `nullish` allows both. One bad field
 * fails the whole object: with expiresAt null the permission fails, then the tool around it, and
 * the message loses its `tool`.
 */
const permission = v.object({
  id: text,
  status: v.nullable(text),
  mode: v.nullish(text),
  allowedTools: v.optional(v.array(text)),
  decision: v.nullish(text),
  reason: v.nullish(text),
  expiresAt: v.optional(number),
  expiredAt: v.optional(number),
  tool: v.optional(text),
  description: v.optional(text),
});

/**
 * Keys that are not listed here do not fail the check, and they survive, because the schema only
 * tests the value and the original object is kept.
 */
const tool = v.object({
  id: text,
  name: text,
  state: text,
  createdAt: v.optional(number),
  completedAt: v.nullish(number),
  description: v.nullish(text),
  permission: v.optional(permission),
  exitNote: v.optional(text),
});

const providerStatus = v.object({
  providerId: v.optional(text),
  severity: v.optional(text),
  kind: v.optional(text),
  message: v.optional(text),
  limits: v.optional(v.array(v.object({ name: text }))),
});

/** The fields that screens read. One of the wrong type is dropped, so that screens can trust the type. */
const KNOWN_FIELDS = new Map<string, v.GenericSchema>([
  ...fields(text, "kind role localId providerId integrationAccountId turnReasoningEffort"),
  ...fields(text, "serviceText servicePresentation serviceZoda serviceReason serviceSummary"),
  ...fields(text, "retrySourceMessageId"),
  ...fields(v.nullable(text), "text displayText agent turn model turnModel"),
  ...fields(number, "updatedAt turnTokens workflowRound workflowRoundCount"),
  ...fields(flag, "isThinking turnTerminal userStopped closesTurn isAside historicalFork"),
  ...fields(flag, "workflowRail workflowRailEnd isStreaming isActivityPlaceholder"),
  ...fields(v.nullable(workflow), "workflowStart workflowCompletion"),
  ["meta", passes(isRecord)],
  ["sessionEnvelope", passes(looksLikeSessionEnvelope)],
  ["tool", tool],
  ["providerStatus", providerStatus],
  ["serviceLimit", passes((value) => readSessionLimit(value) !== null)],
  ["serviceDetails", v.array(v.unknown())],
  ["actor", v.object({ kind: text, id: v.nullable(text), name: v.nullable(text) })],
  // The store keeps messages with these marks across reloads, which would double a stored row.
  ...fields(v.never(), "pendingSend pendingSendReason pendingReconciliation"),
]);

/**
 * Fields with an unlisted name pass unchecked. The explicit fields come after the spread, so they
 * win over the kept ones: a record's own id and seq count only with the right type, otherwise
 * those of `base` are used. A null text passes as it is, a string is stripped of hidden content,
 * and a number is dropped.
 */
export function foreignRecordMessage(record: UnknownRecord, base: MessageBase): DraftMessage {
  const kept = Object.entries(record).filter(([name, value]) => {
    const schema = KNOWN_FIELDS.get(name);
    return schema === undefined || v.is(schema, value);
  });
  return {
    ...Object.fromEntries(kept),
    id: typeof record.id === "string" ? record.id : base.id,
    seq: typeof record.seq === "number" ? record.seq : base.seq,
    createdAt: timestampOr(record.createdAt, base.createdAt),
    ...(typeof record.text === "string" ? { text: stripHiddenContent(record.text) } : {}),
  };
}

/**
 * Gives each name the same schema: "a b" becomes two entries. Names must be parted by exactly one
 * space, or an empty name is registered. KNOWN_FIELDS calls this while the module loads, which
 * works because function declarations are hoisted.
 */
function fields(schema: v.GenericSchema, names: string): [string, v.GenericSchema][] {
  return names.split(" ").map((name) => [name, schema]);
}
