/** Operations on JSON values that survive cyclic and very deep input. */
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { ownValue } from "@zanvo/zoda/lib/records";

/**
 * UTF-8 needs at least one byte for each UTF-16 unit, so a text with more units than the limit is
 * over it without being encoded. Encoding settles the rest: "é" with limit 1 has one unit but two
 * bytes, so the result is true.
 */
export function exceedsBytes(text: string, limit: number): boolean {
  return text.length > limit || encodeUtf8(text).length > limit;
}

export function isInteger(value: unknown): value is number {
  return Number.isInteger(value);
}

export function isIntegerBetween(
  value: unknown,
  minimum: number,
  maximum = Number.POSITIVE_INFINITY,
): value is number {
  return isInteger(value) && value >= minimum && value <= maximum;
}

export function isNonEmptyText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

/** Neither null nor absent. */
export function isPresent(value: unknown): boolean {
  return value !== undefined && value !== null;
}

/** An object or an array. */
export function isContainer(value: unknown): value is object {
  return typeof value === "object" && value !== null;
}

/** Member order does not matter, and 0 equals -0. */
export function jsonEqual(first: unknown, second: unknown): boolean {
  // An explicit stack replaces recursion, so very deep input cannot overflow the call stack.
  const pending: [unknown, unknown][] = [[first, second]];
  // Pairs of containers already taken up, keyed by the left one. Meeting a pair again means a
  // cycle or a shared member; skipping it lets the loop end, and a real difference still surfaces
  // through the first visit.
  const compared = new Map<object, Set<object>>();
  for (let pair = pending.pop(); pair; pair = pending.pop()) {
    const [left, right] = pair;
    if (left === right) continue;
    if (!isContainer(left) || !isContainer(right)) return false;
    if (Array.isArray(left) !== Array.isArray(right)) return false;

    const partners = compared.get(left) ?? new Set();
    if (partners.has(right)) continue;
    compared.set(left, partners.add(right));

    const members = Object.entries(left);
    // Equal counts plus every left name being found on the right prove that both have the same
    // names.
    if (members.length !== Object.keys(right).length) return false;
    for (const [name, member] of members) {
      if (!Object.hasOwn(right, name)) return false;
      pending.push([member, ownValue(right, name)]);
    }
  }
  return true;
}

/**
 * The budget falls by one per level, so cyclic input ends too; `levels` must be a whole number
 * from 0 up. With 1, `{a: {}}` is too deep and `{a: 1}` is not.
 */
export function isNestedDeeperThan(value: unknown, levels: number): boolean {
  if (!isContainer(value)) return false;
  return levels === 0 || Object.values(value).some((item) => isNestedDeeperThan(item, levels - 1));
}
