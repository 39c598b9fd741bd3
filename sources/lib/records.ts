/** Helpers for reading untrusted values from servers, peers and storage. */
export type UnknownRecord = Readonly<Record<string, unknown>>;

/** True for an object that is neither null nor an array. */
export function isRecord(value: unknown): value is UnknownRecord {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** Reads an own property, never an inherited one such as "constructor". */
export function ownValue(record: object, key: string): unknown {
  return Object.hasOwn(record, key) ? (record as UnknownRecord)[key] : undefined;
}

/** Looks up a key in a table, ignoring inherited properties. */
export function lookUp<Value>(
  table: Readonly<Record<string, Value>>,
  key: string,
): Value | undefined {
  return Object.hasOwn(table, key) ? table[key] : undefined;
}

/** True for a string that is not blank. */
export function isFilledText(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

/** Returns the field trimmed; null if it is blank or not a string. */
export function textOf(record: UnknownRecord, name: string): string | null {
  return trimmedOrNull(record[name]);
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

export function isPositiveInteger(value: unknown): value is number {
  return typeof value === "number" && Number.isSafeInteger(value) && value > 0;
}

/** U+0000 to U+001F and U+007F. */
export function hasControlCharacters(text: string): boolean {
  for (let index = 0; index < text.length; index += 1) {
    const code = text.charCodeAt(index);
    if (code < 32 || code === 127) return true;
  }
  return false;
}

/** True for a string of `minimum` to `maximum` UTF-16 code units without control characters. */
export function isBoundedText(value: unknown, maximum: number, minimum = 1): value is string {
  return (
    typeof value === "string" &&
    value.length >= minimum &&
    value.length <= maximum &&
    !hasControlCharacters(value)
  );
}

/** Parses JSON, returning undefined instead of throwing. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Undefined for a value that JSON cannot hold. Parsed input can be nested too deeply to write back. */
export function stringifyJson(
  value: unknown,
  replacer?: (key: string, value: unknown) => unknown,
): string | undefined {
  try {
    return JSON.stringify(value, replacer);
  } catch {
    return undefined;
  }
}

/** The value if it is a record, else an empty one. */
export function asRecord(value: unknown): UnknownRecord {
  return isRecord(value) ? value : {};
}

export function recordOrNull(value: unknown): UnknownRecord | null {
  return isRecord(value) ? value : null;
}

/** Any string, blank ones included; null for other values. */
export function nullableString(value: unknown): string | null {
  return typeof value === "string" ? value : null;
}

/** The trimmed string; null if it is blank or not a string. */
export function trimmedOrNull(value: unknown): string | null {
  return isFilledText(value) ? value.trim() : null;
}

export function numberOr(value: unknown, fallback: number): number {
  return isFiniteNumber(value) ? value : fallback;
}

export function finiteNumberOrNull(value: unknown): number | null {
  return isFiniteNumber(value) ? value : null;
}

/** The value if it is an array, else an empty one. */
export function asArray<Item>(value: readonly Item[]): readonly Item[];
export function asArray(value: unknown): readonly unknown[];
export function asArray(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

export function isOneOf<const Option>(options: readonly Option[], value: unknown): value is Option {
  return (options as readonly unknown[]).includes(value);
}

/** Structural equality of acyclic JSON-like values. Key order does not matter. */
export function deepEqual(left: unknown, right: unknown): boolean {
  if (Object.is(left, right)) return true;
  if (Array.isArray(left)) {
    return (
      Array.isArray(right) &&
      left.length === right.length &&
      left.every((item, index) => deepEqual(item, right[index]))
    );
  }
  if (!isRecord(left) || !isRecord(right)) return false;
  const keys = Object.keys(left);
  return (
    keys.length === Object.keys(right).length &&
    keys.every((key) => Object.hasOwn(right, key) && deepEqual(left[key], right[key]))
  );
}

/** A copy without the fields that are `undefined`, so that spreading it erases nothing. */
export function definedFields<Fields extends object>(record: Fields): Fields {
  const defined = Object.entries(record).filter(([, value]) => value !== undefined);
  return Object.fromEntries(defined) as Fields;
}

/** The first of the values that is a string, even an empty one. */
export function firstString(...values: readonly unknown[]): string | undefined {
  return values.find((value) => typeof value === "string");
}
