/** Checks the form of one schema node's own keywords, in the order in which problems are reported. */
import { asRecord, isFiniteNumber, isOneOf, isRecord } from "@zanvo/zoda/lib/records";
import { isIntegerBetween, isNonEmptyText } from "../jsonValues";
import { isOAuthProperty, isSecretProperty, type SchemaNode } from "./subset";

/**
 * A node's type must be one string from this list, so a JSON Schema array of types such as
 * `["string"]` is refused.
 */
const TYPES = ["object", "array", "string", "number", "integer", "boolean"];
const MAX_PROPERTIES = 256;
const MAX_ENUM_VALUES = 64;
const MAX_ITEMS = 64;
const MAX_STRING_LENGTH = 8192;
const MAX_PATTERN_LENGTH = 256;

/**
 * The schema check shares this list and refuses either keyword on any node that is not a top-level
 * property. Here each keyword only gets the rule that its value is a boolean.
 */
export const SECRET_KEYWORDS = ["x-secret", "x-oauth"];

/** The pointer relative to the node, and the message. */
export type KeywordProblem = readonly [at: string, message: string];
/**
 * Returns null both when the node passes and when the rule does not apply to it.
 */
type Rule = (node: SchemaNode, isConfigurationRoot: boolean) => KeywordProblem | null;

/**
 * The first failing rule decides what is reported, and later rules lean on earlier ones:
 * `properties` is known to be an object before its members are counted, and `pattern` is known to
 * be a short string before it is compiled. The array is built while the module loads, so the
 * constants it reads must stay above it, whereas the rule functions are hoisted and can stand
 * below.
 */
const RULES: readonly Rule[] = [
  checkRootType,
  form("type", (type) => isOneOf(TYPES, type), "schema type is outside the bounded vocabulary"),
  ...SECRET_KEYWORDS.map(booleanKeyword),
  checkSecretDefault,
  form("properties", isRecord, "properties must be an object"),
  form(
    "properties",
    (properties) => Object.keys(asRecord(properties)).length <= MAX_PROPERTIES,
    "properties exceed the bounded count",
  ),
  form(
    "required",
    (names) =>
      Array.isArray(names) && names.length <= MAX_PROPERTIES && names.every(isNonEmptyText),
    "required must be a bounded array of names",
  ),
  checkRequiredAreDeclared,
  form(
    "enum",
    (values) => Array.isArray(values) && values.length <= MAX_ENUM_VALUES,
    "enum must contain at most 64 values",
  ),
  form("minimum", isFiniteNumber, "minimum must be a finite number"),
  form("maximum", isFiniteNumber, "maximum must be a finite number"),
  ordered("minimum", "maximum"),
  checkArrayBounds,
  countUpTo("minItems", MAX_ITEMS),
  countUpTo("maxItems", MAX_ITEMS),
  countUpTo("minLength", MAX_STRING_LENGTH),
  countUpTo("maxLength", MAX_STRING_LENGTH),
  ordered("minLength", "maxLength"),
  form(
    "pattern",
    (pattern) => typeof pattern === "string" && pattern.length <= MAX_PATTERN_LENGTH,
    "patterns must be strings of at most 256 characters",
  ),
  form("pattern", compiles, "pattern is not a valid regular expression"),
  form(
    "format",
    (format) => format === "uri" || format === "email",
    "format is outside the bounded vocabulary",
  ),
  booleanKeyword("additionalProperties"),
];

/**
 * Looks at this node only and reports at most one problem; the caller walks the subschemas and
 * turns the relative pointer into a full one.
 */
export function findKeywordProblem(
  node: SchemaNode,
  isConfigurationRoot: boolean,
): KeywordProblem | null {
  for (const rule of RULES) {
    const problem = rule(node, isConfigurationRoot);
    if (problem) return problem;
  }
  return null;
}

/** A rule on an optional keyword. */
function form(keyword: string, isValid: (value: unknown) => boolean, message: string): Rule {
  // Only undefined counts as absent. A keyword that is present with null goes through `isValid`
  // like any other value.
  return (node) =>
    node[keyword] === undefined || isValid(node[keyword]) ? null : [keyword, message];
}

function booleanKeyword(keyword: string): Rule {
  return form(keyword, (value) => typeof value === "boolean", `${keyword} must be boolean`);
}

/**
 * Both ends are allowed: for `maxItems`, 0 and 64 pass and 65 is refused.
 */
function countUpTo(keyword: string, limit: number): Rule {
  return form(
    keyword,
    (value) => isIntegerBetween(value, 0, limit),
    `${keyword} must be from 0 through ${limit}`,
  );
}

function ordered(lower: string, upper: string): Rule {
  // Compares only when both bounds are numbers, since either may be left out, and equal bounds
  // pass. The blame falls on the upper one: minimum 2 with maximum 1 gives a problem at `maximum`.
  return ({ [lower]: low, [upper]: high }) =>
    isFiniteNumber(low) && isFiniteNumber(high) && low > high
      ? [upper, `${upper} must not be less than ${lower}`]
      : null;
}

/**
 * A root without a type is accepted.
 */
function checkRootType({ type }: SchemaNode, isConfigurationRoot: boolean): KeywordProblem | null {
  if (!isConfigurationRoot || type === undefined || type === "object") return null;
  return ["type", "configuration root type must be object"];
}

function checkSecretDefault(node: SchemaNode): KeywordProblem | null {
  // Any default counts, even an empty string. A property with `x-secret: false` may still declare
  // one, because only true makes it secret.
  if (node.default === undefined || !(isSecretProperty(node) || isOAuthProperty(node))) return null;
  return ["default", "secret properties cannot declare defaults"];
}

function checkRequiredAreDeclared(
  node: SchemaNode,
  isConfigurationRoot: boolean,
): KeywordProblem | null {
  // A nested node with neither an object type nor `properties` is exempt, so a branch such as
  // `then: { required: ["mode"] }` passes without declaring `mode` itself.
  const describesObject =
    isConfigurationRoot || node.type === "object" || node.properties !== undefined;
  if (!describesObject || !Array.isArray(node.required)) return null;
  // Own members only: with `in`, a required name such as "constructor" would be found on the
  // prototype although no property declares it. The position goes into the pointer, as in
  // `required/0`.
  const index = node.required.findIndex((name) => !Object.hasOwn(asRecord(node.properties), name));
  return index < 0 ? null : [`required/${index}`, "required names must exist in properties"];
}

/**
 * Unlike other nodes, an array must state `maxItems`; this is what gives every accepted array an
 * upper length.
 */
function checkArrayBounds({ type, items, minItems, maxItems }: SchemaNode): KeywordProblem | null {
  if (type !== "array") return null;
  if (!isRecord(items)) return ["items", "array schemas require an item schema"];
  // `maxItems` has to be proved a valid count first, because it then serves as the upper limit for
  // `minItems`. With minItems 3 and maxItems 2, the problem is reported at `minItems`.
  if (!isIntegerBetween(maxItems, 0, MAX_ITEMS)) {
    return ["maxItems", "array schemas require maxItems from 0 through 64"];
  }
  if (minItems !== undefined && !isIntegerBetween(minItems, 0, maxItems)) {
    return ["minItems", "minItems must be within maxItems"];
  }
  return null;
}

/**
 * The constructor throws on bad syntax such as "(". The value check builds its expression in the
 * same way, without flags, so a pattern accepted here also compiles there.
 */
function compiles(pattern: unknown): boolean {
  try {
    new RegExp(String(pattern));
    return true;
  } catch {
    return false;
  }
}
