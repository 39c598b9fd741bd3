/** Small readers that the projection applies to the loosely typed fields of agent events. */
import { isFilledText, isFiniteNumber, type UnknownRecord } from "@zanvo/zoda/lib/records";

/** A record that is still being built, before it is handed out as read-only. */
export type Draft<Value> = { -readonly [Field in keyof Value]: Value[Field] };

/** Any text but the empty one; whitespace counts as text. */
export function nonEmptyString(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}

/** A text that is more than whitespace, untrimmed. */
export function nonBlankString(value: unknown): string | null {
  return isFilledText(value) ? value : null;
}

/** A safe integer from 0 to `maximum`. */
export function countOrNull(value: unknown, maximum = Number.MAX_SAFE_INTEGER): number | null {
  return typeof value === "number" && Number.isInteger(value) && value >= 0 && value <= maximum
    ? value
    : null;
}

/** Sets an optional field, and leaves it out when there is no value. */
export function setIfPresent<Target, Field extends keyof Target>(
  target: Target,
  field: Field,
  value: Target[Field] | null | undefined,
): void {
  if (value !== null && value !== undefined) target[field] = value;
}

export function copyBoolean<Field extends string>(
  source: UnknownRecord,
  target: { [Name in NoInfer<Field>]?: boolean },
  field: Field,
): void {
  const value = source[field];
  if (typeof value === "boolean") target[field] = value;
}

export function copyFiniteNumber<Field extends string>(
  source: UnknownRecord,
  target: { [Name in NoInfer<Field>]?: number },
  field: Field,
): void {
  const value = source[field];
  if (isFiniteNumber(value)) target[field] = value;
}

export function copyString<Field extends string>(
  source: UnknownRecord,
  target: { [Name in NoInfer<Field>]?: string },
  field: Field,
): void {
  const value = source[field];
  if (typeof value === "string") target[field] = value;
}
