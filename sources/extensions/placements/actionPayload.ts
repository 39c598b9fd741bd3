/** Guards the payload that goes to an extension: plain, bounded JSON without authority or secrets. */
import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { utf8ByteLength } from "./placementActions";
import { EXTENSION_UI_PLACEMENT_BUDGETS } from "./placementRegistry";

const MAX_DEPTH = 12;
const MAX_LIST_LENGTH = 512;
const MAX_RECORD_ENTRIES = 128;
const MAX_BYTES = EXTENSION_UI_PLACEMENT_BUDGETS.actionPayloadBytes;

const REFUSED_KEY =
  /password|secret|token|authorization|cookie|accountId|applicationId|packageDigest|grant|entitlement|trustTier/i;
/** With the `u` flag a well-formed pair is one code point, and does not match. */
const LONE_SURROGATE = /[\uD800-\uDFFF]/u;

type Refusal = "too_deep" | "too_large" | "invalid" | "authority_or_secret";

interface Walk {
  /** The containers from the payload down to the current value. */
  readonly path: object[];
  valuesSeen: number;
}

/** Returns a copy, or throws an error whose message is an "extension_action_payload_…" code. */
export function normalizeActionPayload(payload: UnknownRecord): UnknownRecord {
  const copy = copyRecord(payload, { path: [], valuesSeen: 0 });
  if (utf8ByteLength(JSON.stringify(copy)) > MAX_BYTES) refuse("too_large");
  return copy;
}

export function isPlainRecord(value: unknown): value is UnknownRecord {
  return isRecord(value) && [Object.prototype, null].includes(Object.getPrototypeOf(value));
}

function copyValue(value: unknown, walk: Walk): unknown {
  if (walk.path.length > MAX_DEPTH) refuse("too_deep");
  // Shared containers are copied each time they occur, which could take exponential time. Every
  // value takes at least one byte, so a walk this long cannot fit anyway.
  walk.valuesSeen += 1;
  if (walk.valuesSeen > MAX_BYTES) refuse("too_large");

  if (value === null || typeof value === "boolean" || Number.isFinite(value)) return value;
  if (typeof value === "string") return encodable(value);
  return Array.isArray(value) ? copyList(value, walk) : copyRecord(value, walk);
}

function copyList(list: readonly unknown[], walk: Walk): unknown[] {
  if (list.length > MAX_LIST_LENGTH) refuse("too_large");
  return inside(list, walk, () => Array.from(list, (item) => copyValue(item, walk)));
}

function copyRecord(record: unknown, walk: Walk): UnknownRecord {
  if (!isPlainRecord(record)) refuse("invalid");
  return inside(record, walk, () => {
    const entries = Object.entries(record);
    if (entries.length > MAX_RECORD_ENTRIES) refuse("too_large");
    // `fromEntries` makes "__proto__" an ordinary key, where an assignment would set the prototype.
    return Object.fromEntries(
      entries.map(([key, value]) => {
        if (REFUSED_KEY.test(key)) refuse("authority_or_secret");
        return [encodable(key), copyValue(value, walk)];
      }),
    );
  });
}

function inside<Copy>(container: object, { path }: Walk, copyMembers: () => Copy): Copy {
  if (path.includes(container)) refuse("invalid");
  path.push(container);
  const copy = copyMembers();
  path.pop();
  return copy;
}

function encodable(text: string): string {
  return LONE_SURROGATE.test(text) ? refuse("invalid") : text;
}

function refuse(refusal: Refusal): never {
  throw new Error(`extension_action_payload_${refusal}`);
}
