/** Checks and normalises a value against a schema node that has passed the schema check. */
import {
  asRecord,
  isFiniteNumber,
  isRecord,
  ownValue,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { isNonEmptyText, jsonEqual } from "../jsonValues";
import {
  type ConfigurationRefusal,
  effectiveValue,
  escapePointer,
  MAX_CONFIGURATION_BYTES,
  MAX_CONFIGURATION_DEPTH,
  propertiesOf,
  refusal,
  requiredNamesOf,
  type SchemaNode,
} from "./subset";

/**
 * For an array or object, `value` is a newly built copy with checked members, not the input
 * itself.
 */
export type FieldResult = { readonly ok: true; readonly value: unknown } | ConfigurationRefusal;

/**
 * One object is shared by the whole recursion, so `valuesSeen` counts values across all branches
 * and not per level.
 */
interface Walk {
  readonly fillsDefaults: boolean;
  valuesSeen: number;
}

/**
 * The given pointer is the prefix of any pointer in a refusal, and each call starts a new count.
 */
export function validateField(
  node: SchemaNode,
  value: unknown,
  pointer: string,
  depth = 0,
): FieldResult {
  return validateValue(node, value, pointer, depth, { fillsDefaults: true, valuesSeen: 0 });
}

/** For the schema check, which has already accepted the defaults of the nodes below this one. */
export function hasValidDefault(node: SchemaNode, depth: number): boolean {
  // Without a default there is nothing to check. Otherwise only the outcome matters, and the
  // normalised value is thrown away.
  if (node.default === undefined) return true;
  return validateValue(node, node.default, "", depth, { fillsDefaults: false, valuesSeen: 0 }).ok;
}

function validateValue(
  node: SchemaNode,
  value: unknown,
  pointer: string,
  depth: number,
  walk: Walk,
): FieldResult {
  // Nested array defaults multiply: a schema of 2 KB can fill in trillions of values. Every value
  // takes at least one byte, so a result this long could never be written as a configuration.
  walk.valuesSeen += 1;
  // The count includes containers and filled-in defaults; the 65,537th value is refused.
  if (walk.valuesSeen > MAX_CONFIGURATION_BYTES) return refusal("configuration_too_large", pointer);
  if (depth > MAX_CONFIGURATION_DEPTH) return refusal("configuration_too_deep", pointer);
  // Runs before the type check, so the value 5 for a string node with `enum: ["a"]` is an invalid
  // enum and not an invalid type.
  if (!isAllowedValue(node, value)) return refusal("invalid_enum", pointer);

  switch (node.type) {
    case "string":
      if (typeof value !== "string") return refusal("invalid_type", pointer);
      return hasFormat(node, value) ? { ok: true, value } : refusal("invalid_format", pointer);
    case "boolean":
      return typeof value === "boolean" ? { ok: true, value } : refusal("invalid_type", pointer);
    case "integer":
    case "number":
      if (!isFiniteNumber(value) || (node.type === "integer" && !Number.isInteger(value))) {
        return refusal("invalid_type", pointer);
      }
      return isWithin(value, node.minimum, node.maximum)
        ? { ok: true, value }
        : refusal("out_of_range", pointer);
    case "array":
      return Array.isArray(value)
        ? validateArray(node, value, pointer, depth, walk)
        : refusal("invalid_type", pointer);
    default:
      // A node without a type still describes an object if it has `properties`. With neither, any
      // value passes and is returned unchanged, without looking inside it.
      if (node.type !== "object" && node.properties === undefined) return { ok: true, value };
      return isRecord(value)
        ? validateObject(node, value, pointer, depth, walk)
        : refusal("invalid_type", pointer);
  }
}

/** The first member that a node with `additionalProperties: false` does not declare. */
export function findUnknownField(node: SchemaNode, values: UnknownRecord): string | undefined {
  // Only a literal false closes the node. Otherwise an undeclared member is no error, and
  // `validateObject` just leaves it out of the result.
  if (node.additionalProperties !== false) return undefined;
  const properties = propertiesOf(node);
  return Object.keys(values).find((name) => !properties.has(name));
}

/**
 * When both keywords are present, the value has to satisfy both. A `const` of null is a real
 * constraint, since only undefined means absent.
 */
function isAllowedValue(node: SchemaNode, value: unknown): boolean {
  if (Array.isArray(node.enum) && !node.enum.some((member) => jsonEqual(member, value)))
    return false;
  return node.const === undefined || jsonEqual(node.const, value);
}

/**
 * Both bounds are inclusive, and one that is not a finite number is ignored. The same test serves
 * numbers, text lengths and array lengths.
 */
function isWithin(value: number, minimum: unknown, maximum: unknown): boolean {
  return (
    !(isFiniteNumber(minimum) && value < minimum) && !(isFiniteNumber(maximum) && value > maximum)
  );
}

function hasFormat(node: SchemaNode, text: string): boolean {
  // The length is counted in UTF-16 units, so a single emoji such as "😀" has length 2 and fails a
  // `maxLength` of 1.
  if (!isWithin(text.length, node.minLength, node.maxLength)) return false;
  // The pattern may match anywhere in the text unless it has its own anchors: "ba" passes `a` but
  // fails `^a`.
  if (isNonEmptyText(node.pattern) && !new RegExp(node.pattern).test(text)) return false;
  if (node.format === "uri") return /^https?:\/\//.test(text);
  return node.format !== "email" || isEmailAddress(text);
}

/** The dot is found separately: one expression for both takes quadratic time on a run of dots. */
function isEmailAddress(text: string): boolean {
  const domain = /^[^@\s]+@([^@\s]+)$/.exec(text)?.[1] ?? "";
  return domain.slice(1, -1).includes(".");
}

function validateArray(
  node: SchemaNode,
  items: readonly unknown[],
  pointer: string,
  depth: number,
  walk: Walk,
): FieldResult {
  // The length is tested before any item is visited, so an overlong array is refused without
  // walking it.
  if (!isWithin(items.length, node.minItems, node.maxItems))
    return refusal("out_of_range", pointer);
  const validated: unknown[] = [];
  for (const [index, item] of items.entries()) {
    const result = validateValue(
      asRecord(node.items),
      item,
      `${pointer}/${index}`,
      depth + 1,
      walk,
    );
    if (!result.ok) return result;
    validated.push(result.value);
  }
  return { ok: true, value: validated };
}

function validateObject(
  node: SchemaNode,
  values: UnknownRecord,
  pointer: string,
  depth: number,
  walk: Walk,
): FieldResult {
  const properties = propertiesOf(node);
  const at = (name: string) => `${pointer}/${escapePointer(name)}`;

  // A default satisfies `required` even when defaults are not being filled in, and so does an
  // explicit null. Missing names are reported before any member's value is checked.
  const missing = requiredNamesOf(node).find(
    (name) => effectiveValue(values, name, properties.get(name)) === undefined,
  );
  if (missing !== undefined) return refusal("missing_required", at(missing));

  const validated = new Map<string, unknown>();
  // Walking the declared properties, and not the given members, puts the result in the schema's
  // order and drops whatever the schema does not declare.
  for (const [name, property] of properties) {
    const value = walk.fillsDefaults
      ? effectiveValue(values, name, property)
      : ownValue(values, name);
    if (value === undefined) continue;
    const result = validateValue(property, value, at(name), depth + 1, walk);
    if (!result.ok) return result;
    validated.set(name, result.value);
  }

  // Comes after the loop, so a bad value in a declared member is reported ahead of an undeclared
  // one.
  const unknown = findUnknownField(node, values);
  if (unknown !== undefined) return refusal("unknown_field", at(unknown));
  // Unlike an assignment, fromEntries keeps a member named "__proto__" as data.
  return { ok: true, value: Object.fromEntries(validated) };
}
