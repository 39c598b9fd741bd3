/** Valibot schemas for the values that most server responses are built from. */
import * as v from "valibot";
import { isFilledText, isRecord, type UnknownRecord } from "./records";

/** Passes the object on as it is, whatever its members. Unlike `v.object` it refuses arrays. */
export const jsonObject = v.custom<UnknownRecord>(isRecord);

export const nonEmptyText = v.pipe(v.string(), v.nonEmpty());
/** Has a character that is not white space. The value is not trimmed. */
export const filledText = v.custom<string>(isFilledText);
export const textList = v.array(v.string());

export const wholeNumber = v.pipe(v.number(), v.safeInteger());
export const count = v.pipe(wholeNumber, v.minValue(0));
export const positiveCount = v.pipe(wholeNumber, v.minValue(1));
export const finiteNumber = v.pipe(v.number(), v.finite());
export const nonNegativeNumber = v.pipe(finiteNumber, v.minValue(0));

export function textUpTo(maximum: number) {
  return v.pipe(v.string(), v.maxLength(maximum));
}

export function filledTextUpTo(maximum: number) {
  return v.pipe(filledText, v.maxLength(maximum));
}

/** Tests the length first, so that an oversized list is refused without visiting its items. */
export function listUpTo<Item extends v.GenericSchema>(item: Item, maximum: number) {
  return v.pipe(
    v.custom<v.InferInput<Item>[]>((value) => Array.isArray(value) && value.length <= maximum),
    v.array(item),
  );
}

/** Returns the value as received, unknown members included, or throws the message. */
export function requireValid<Schema extends v.GenericSchema>(
  schema: Schema,
  value: unknown,
  message: string,
): v.InferInput<Schema> {
  if (!v.is(schema, value)) throw new Error(message);
  return value;
}

export function isDistinct(values: readonly unknown[]): boolean {
  return new Set(values).size === values.length;
}
