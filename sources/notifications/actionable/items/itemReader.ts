/** Turns server records, and records from inside the client, into `ActionableNotification`s. */
import {
  asArray,
  asRecord,
  definedFields,
  isFiniteNumber,
  isOneOf,
  isRecord,
  nullableString,
  trimmedOrNull,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { cutText } from "@zanvo/zoda/lib/text";
import { isIntegerBetween } from "@zanvo/zoda/workflow/jsonValues";
import {
  HOST_KNOWN_ACTION_KIND,
  isCommandToken,
  NOTIFICATION_RESOURCE_KIND,
  NOTIFICATION_STATES,
  type NotificationState,
} from "../contract/constants";
import { safeDeepLink } from "../contract/deepLinks";
import { notificationGroupKey } from "./itemLists";
import {
  type ActionableNotification,
  type ActionableNotificationAction,
  DEFAULT_APPLICATION_ID,
  NOTIFICATION_SEVERITIES,
  type NotificationVisibility,
} from "./itemTypes";
import { type SanitizedNotification, sanitizeNotificationForView } from "./sanitizers";

/**
 * Counted before the entries are checked, so broken ones use up places too.
 */
const MAX_ACTIONS = 16;
const MAX_ID_LENGTH = 200;
const MAX_CHOICE_ID_LENGTH = 128;
const MAX_TITLE_LENGTH = 300;
const MAX_BODY_LENGTH = 2000;

/** A notification as the server lists it, not yet checked. */
export type SuiteNotificationEnvelope = UnknownRecord;

type DisplayField =
  | "title"
  | "body"
  | "severity"
  | "category"
  | "sourceLabel"
  | "expiresAt"
  | "occurredAt"
  | "taskVersion"
  | "resolvedChoiceId"
  | "actions"
  | "visibility"
  | "consumerId";

/**
 * Values the client adds to a record. They take precedence over the record's own, except for
 * `occurredAt`, where the overlay only fills a gap. `parseSuiteNotificationItem` ignores the
 * overlay's actions.
 */
export interface NotificationOverlay extends Partial<Pick<ActionableNotification, DisplayField>> {
  readonly redactTokens?: boolean;
}

/** The strict reader of one server record; null for a record that must be skipped. */
export function parseSuiteNotificationItem(
  record: unknown,
  overlay: NotificationOverlay = {},
): ActionableNotification | null {
  if (!isRecord(record)) return null;
  const id = boundedText(record.id, MAX_ID_LENGTH);
  // The default covers only an absent state. An explicit null stays null and gets the record
  // skipped.
  const { state = "unread" } = record;
  if (!id || !isOneOf(NOTIFICATION_STATES, state) || !trimmedOrNull(record.sourceApplicationId))
    return null;

  // The raw actions are read, because the mapping would supply a kind that the server did not send.
  const mapped = mapSuiteEnvelopeToItem({ ...record, actions: [] }, overlay);
  // `mapped` holds only the fields that the mapping names, so a server record cannot set `readAt`
  // or `localOnly`. The consumer is taken from the overlay alone, whatever the record says.
  const fields = { ...mapped, id, actions: record.actions, consumerId: overlay.consumerId };
  return buildItem(fields, state, mapped.visibility, DEFAULT_APPLICATION_ID);
}

/** The lenient reader. An unknown state becomes "expired", so that the item cannot be answered. */
export function normalizeItem(
  value: unknown,
  currentApplicationId = DEFAULT_APPLICATION_ID,
): ActionableNotification {
  const record = asRecord(value);
  // Unlike in the strict reader, null also counts as "unread" here.
  const state = record.state ?? "unread";
  // Only a missing visibility or "responder" gives the responder's view. Any other value, null
  // included, falls back to the producer's view, which carries no tokens.
  const visibility =
    record.visibility === undefined || record.visibility === "responder" ? "responder" : "producer";
  return buildItem(
    record,
    isOneOf(NOTIFICATION_STATES, state) ? state : "expired",
    visibility,
    currentApplicationId,
  );
}

/** Sanitised, but not yet normalised. */
export function mapSuiteEnvelopeToItem(
  envelope: SuiteNotificationEnvelope,
  overlay: NotificationOverlay = {},
): SanitizedNotification {
  const {
    id,
    accountId,
    sourceApplicationId,
    sourcePrincipalId,
    correlationId,
    resourceKind,
    resourceId,
    idempotencyKey,
  } = envelope;
  // Texts use `||`, so an empty one falls through to the next source. The version uses `??`, so
  // that an overlay's 0 is kept.
  const item = {
    id,
    accountId,
    sourceApplicationId,
    sourcePrincipalId,
    correlationId,
    resourceKind,
    resourceId,
    idempotencyKey,
    title: overlay.title || envelope.title || defaultTitle(resourceKind),
    body: overlay.body || envelope.body,
    severity: overlay.severity || envelope.severity || "info",
    category: overlay.category || envelope.category || resourceKind,
    sourceLabel: overlay.sourceLabel || envelope.sourceLabel || sourceApplicationId,
    state: envelope.state || "unread",
    deepLink: safeDeepLink(envelope.deepLink),
    expiresAt: overlay.expiresAt ?? envelope.expiresAt ?? null,
    occurredAt: envelope.occurredAt || overlay.occurredAt || 0,
    taskVersion: overlay.taskVersion ?? envelope.taskVersion,
    resolvedChoiceId: overlay.resolvedChoiceId ?? envelope.resolvedChoiceId ?? null,
    actions: overlay.actions || envelope.actions,
    groupKey: notificationGroupKey(envelope),
  };
  // An explicit visibility outranks `redactTokens`.
  return sanitizeNotificationForView(
    item,
    overlay.visibility ?? (overlay.redactTokens ? "producer" : "responder"),
  );
}

/**
 * Both readers end here. State and visibility are passed in already decided, and the record's own
 * values for them are not read again.
 */
function buildItem(
  record: UnknownRecord,
  state: NotificationState,
  visibility: NotificationVisibility,
  defaultSource: string,
): ActionableNotification {
  // Blank or non-text fields become undefined, and longer ones are cut to the limit.
  const text = (name: string, limit = MAX_ID_LENGTH) => boundedText(record[name], limit);
  const id = nullableString(record.id) ?? "";
  // Nobody should answer a question whose end is missing.
  const isCut = isLonger(record.title, MAX_TITLE_LENGTH) || isLonger(record.body, MAX_BODY_LENGTH);
  // Collected first, because the default title and the group key are derived from these bounded
  // values and not from the raw record.
  const resource = {
    correlationId: text("correlationId"),
    resourceKind: text("resourceKind", 100),
    resourceId: text("resourceId"),
  };
  // Fields without a value are left out altogether instead of being present as undefined. If title
  // or body was cut, the list of actions is empty, though the item itself is still shown.
  return definedFields<ActionableNotification>({
    id,
    title: text("title", MAX_TITLE_LENGTH) ?? defaultTitle(resource.resourceKind),
    severity: isOneOf(NOTIFICATION_SEVERITIES, record.severity) ? record.severity : "info",
    sourceApplicationId: text("sourceApplicationId") ?? defaultSource,
    state,
    groupKey: text("groupKey", 300) ?? notificationGroupKey({ id, ...resource }),
    deepLink: safeDeepLink(record.deepLink),
    occurredAt: time(record.occurredAt) ?? 0,
    readAt: time(record.readAt) || undefined,
    visibility,
    actions: asArray(isCut ? [] : record.actions)
      .slice(0, MAX_ACTIONS)
      .flatMap((entry) => readAction(asRecord(entry), visibility) ?? []),
    consumerId: text("consumerId"),
    accountId: text("accountId"),
    body: text("body", MAX_BODY_LENGTH),
    category: text("category", 100),
    sourcePrincipalId: text("sourcePrincipalId"),
    sourceLabel: text("sourceLabel", 100),
    ...resource,
    idempotencyKey: text("idempotencyKey"),
    expiresAt: time(record.expiresAt),
    taskVersion: isIntegerBetween(record.taskVersion, 0) ? record.taskVersion : undefined,
    resolvedChoiceId: text("resolvedChoiceId", MAX_CHOICE_ID_LENGTH),
    localOnly: record.localOnly === true || undefined,
  });
}

function readAction(
  entry: UnknownRecord,
  visibility: NotificationVisibility,
): ActionableNotificationAction | null {
  // Id and choice id stand in for each other when one is missing. A blank one is not replaced: an
  // id "blank" with a choice id of one space drops the action.
  const choiceId = boundedText(entry.choiceId ?? entry.id, MAX_CHOICE_ID_LENGTH);
  const id = boundedText(entry.id ?? entry.choiceId, MAX_CHOICE_ID_LENGTH);
  if (entry.kind !== HOST_KNOWN_ACTION_KIND || !id || !choiceId) return null;

  let commandToken = "";
  // A responder's action with a malformed token is dropped, since pressing it could not work. For
  // the producer the token is neither checked nor copied, and the action stays visible.
  if (visibility === "responder") {
    if (!isCommandToken(entry.commandToken)) return null;
    commandToken = entry.commandToken;
  }
  // Without a label the choice id is shown.
  return {
    id,
    label: boundedText(entry.label, 120) ?? choiceId,
    kind: HOST_KNOWN_ACTION_KIND,
    choiceId,
    commandToken,
    valueKind: boundedText(entry.valueKind, 32) ?? "string",
    ...(entry.destructive === true && { destructive: true }),
  };
}

function defaultTitle(resourceKind: unknown): string {
  return resourceKind === NOTIFICATION_RESOURCE_KIND ? "Approval needed" : "Notification";
}

/**
 * Trimming comes before cutting, so surrounding blanks do not use up the limit. Text with nothing
 * left becomes undefined, which lets callers supply a default with `??`.
 */
function boundedText(value: unknown, limit: number): string | undefined {
  return cutText(trimmedOrNull(value) ?? "", limit) || undefined;
}

/**
 * Measured after trimming, like the cut itself, so the two agree on what is lost. A title of
 * exactly 300 is whole; one of 301 is cut.
 */
function isLonger(value: unknown, limit: number): boolean {
  return (trimmedOrNull(value)?.length ?? 0) > limit;
}

/**
 * Negative, infinite and non-numeric times count as missing. Zero is valid here, though `readAt`
 * drops it afterwards.
 */
function time(value: unknown): number | undefined {
  return isFiniteNumber(value) && value >= 0 ? value : undefined;
}
