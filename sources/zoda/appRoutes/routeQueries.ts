/** Form-encoded route queries. A query with an unexpected or repeated key is refused as a whole. */

import { isOneOf } from "@zanvo/zoda/lib/records";

export type RouteQuery = string | URLSearchParams;

export function readExactQuery<Key extends string>(
  query: RouteQuery,
  keys: readonly Key[],
): Partial<Record<Key, string>> | null {
  const values: Partial<Record<Key, string>> = {};
  for (const [key, value] of typeof query === "string" ? new URLSearchParams(query) : query) {
    if (!isOneOf(keys, key) || key in values) return null;
    values[key] = value;
  }
  return values;
}

/** The given values in their order; missing ones are left out. */
export function formQuery(values: Readonly<Record<string, string | null | undefined>>): string {
  const query = new URLSearchParams();
  for (const [key, value] of Object.entries(values)) {
    if (typeof value === "string") query.append(key, value);
  }
  return query.toString();
}

export function isAbsentOr(
  isValid: (value: string) => boolean,
  value: string | null | undefined,
): boolean {
  return value === undefined || value === null || isValid(value);
}
