/** Checks that a schema stays within the bounded subset. */
import { asRecord, isRecord, stringifyJson } from "@zanvo/zoda/lib/records";
import { exceedsBytes, isContainer } from "../jsonValues";
import { findKeywordProblem, SECRET_KEYWORDS } from "./keywordCheck";
import {
  ALLOWED_SCHEMA_KEYWORDS,
  type ConfigurationCheckResult,
  type ConfigurationRefusal,
  escapePointer,
  MAX_CONFIGURATION_BYTES,
  MAX_CONFIGURATION_DEPTH,
  refusal,
} from "./subset";
import { hasValidDefault } from "./valueCheck";

/**
 * The pointer is empty at the root. Depth counts steps from schema node to schema node, not levels
 * of JSON: a property's node is one deeper than its parent, although its pointer grows by two
 * segments.
 */
interface Place {
  readonly node: unknown;
  readonly pointer: string;
  readonly depth: number;
}

/** Only the properties of a configuration's root may be secret. */
type Role = "configuration-root" | "top-level-property" | "other";

export function validateConfigurationSchema(schema: unknown): ConfigurationCheckResult {
  if (!isRecord(schema))
    return refusal("not_object", "/", "configuration schema must be an object");
  return validateBoundedSchema(schema, "configuration-root") ?? { ok: true };
}

/** For the schema of one value: any root type, no secrets and no conditions. */
export function validateConfigurationValueSchema(schema: unknown): ConfigurationCheckResult {
  // The role "other" at the root makes a secret keyword a refusal at any level, even on the root's
  // own properties. Conditions are searched for last, when the depth of the schema is known to be
  // bounded.
  return (
    validateBoundedSchema(schema, "other") ?? search(rootOf(schema), findCondition) ?? { ok: true }
  );
}

/**
 * Returns null when the schema is acceptable. The text is needed only to prove that the schema can
 * be serialized and to measure it; the later passes walk the object itself.
 */
function validateBoundedSchema(schema: unknown, role: Role): ConfigurationRefusal | null {
  const text = stringifyJson(schema);
  if (text === undefined) {
    return refusal("invalid_schema", "/", "configuration schema must be serializable JSON");
  }
  if (exceedsBytes(text, MAX_CONFIGURATION_BYTES)) {
    return refusal("schema_too_large", "/", "configuration schema exceeds the bounded size");
  }
  // The depth search comes first because it bounds the recursion of the other two passes.
  const root = rootOf(schema);
  // Each pass runs only if the one before found nothing, so a schema that is both too deep and
  // uses an unsupported keyword is reported as too deep.
  return (
    search(root, findExcessDepth) ?? search(root, findUnsupported) ?? validateSchemaNode(root, role)
  );
}

function rootOf(node: unknown): Place {
  return { node, pointer: "", depth: 0 };
}

/**
 * The name is escaped for the pointer: a property "a/b" of the root is at `/properties/a~1b`. Its
 * node is passed on even when it is not an object, so that the node check can refuse it there.
 */
function propertyPlaces({ node, pointer, depth }: Place): Place[] {
  return Object.entries(asRecord(asRecord(node).properties)).map(([name, property]) => ({
    node: property,
    pointer: `${pointer}/properties/${escapePointer(name)}`,
    depth: depth + 1,
  }));
}

/**
 * Leaves out absent keywords but keeps one that is present with null, which the node check then
 * refuses.
 */
function keywordPlaces({ node, pointer, depth }: Place, ...keywords: string[]): Place[] {
  return keywords
    .map((keyword) => ({
      node: asRecord(node)[keyword],
      pointer: `${pointer}/${keyword}`,
      depth: depth + 1,
    }))
    .filter((child) => child.node !== undefined);
}

type Check = (place: Place) => ConfigurationRefusal | null;

/**
 * Stops at the first refusal, so the order of the places decides which one is reported.
 */
function firstRefusal(places: readonly Place[], check: Check): ConfigurationRefusal | null {
  for (const place of places) {
    const found = check(place);
    if (found) return found;
  }
  return null;
}

/** The first refusal in pre-order. */
function search(place: Place, check: Check): ConfigurationRefusal | null {
  const found = check(place);
  if (found) return found;
  // Arrays are entered as well as objects. That is how `items: [{}]` gets refused as an
  // unsupported keyword at `items/0`. Scalars are left for the node check.
  const subschemas = keywordPlaces(place, "items", "if", "then").filter(({ node }) =>
    isContainer(node),
  );
  return firstRefusal([...propertyPlaces(place), ...subschemas], (child) => search(child, check));
}

/**
 * A node at depth 16 passes and one at 17 is refused. The search visits a node before its
 * children, so it goes no deeper than the first node beyond the limit.
 */
function findExcessDepth({ pointer, depth }: Place): ConfigurationRefusal | null {
  if (depth <= MAX_CONFIGURATION_DEPTH) return null;
  return refusal("schema_too_deep", pointer, "configuration schema exceeds the bounded depth");
}

/**
 * For an array the keys are its indexes, and as "0" is not an allowed keyword, any array with
 * elements in the place of a schema is refused.
 */
function findUnsupported({ node, pointer }: Place): ConfigurationRefusal | null {
  const keywords = isContainer(node) ? Object.keys(node) : [];
  const keyword = keywords.find(
    (name) => !ALLOWED_SCHEMA_KEYWORDS.has(name) && !name.startsWith("x-"),
  );
  if (keyword === undefined) return null;
  return refusal(
    "unsupported_keyword",
    `${pointer}/${keyword}`,
    "configuration schema uses a keyword outside the bounded schema vocabulary",
  );
}

/**
 * A `then` without an `if` counts as a condition too.
 */
function findCondition(place: Place): ConfigurationRefusal | null {
  if (keywordPlaces(place, "if", "then").length === 0) return null;
  return refusal("unsupported_value_condition", `${place.pointer}/if`);
}

/**
 * Checks the node itself, then its subschemas, and its default last. The default is validated
 * against the subschemas as well, so they must have passed first; otherwise a pattern that does
 * not compile could throw during that validation.
 */
function validateSchemaNode(place: Place, role: Role): ConfigurationRefusal | null {
  const { node, pointer, depth } = place;
  if (!isRecord(node))
    return refusal("invalid_schema", pointer || "/", "schema nodes must be objects");
  // Presence is enough: `x-secret: false` on a nested node is refused too.
  if (role !== "top-level-property" && SECRET_KEYWORDS.some((keyword) => keyword in node)) {
    return refusal(
      "nested_secret_declaration",
      pointer || "/",
      "secrets can only be declared on top-level configuration properties",
    );
  }
  const isRoot = role === "configuration-root";
  const problem = findKeywordProblem(node, isRoot);
  if (problem) return refusal("invalid_schema", `${pointer}/${problem[0]}`, problem[1]);

  const checkOther: Check = (child) => validateSchemaNode(child, "other");
  // Only direct properties of a configuration root get the role that allows secrets. Properties
  // inside `if`, `then` or `items` have a parent with the role "other", so they never do.
  const checkProperty: Check = (child) =>
    validateSchemaNode(child, isRoot ? "top-level-property" : "other");
  const inChild =
    firstRefusal(keywordPlaces(place, "if", "then"), checkOther) ??
    firstRefusal(propertyPlaces(place), checkProperty) ??
    firstRefusal(keywordPlaces(place, "items"), checkOther);
  if (inChild) return inChild;

  // The value walk starts at the node's own depth, so a default on a node at depth 10 can nest
  // only 6 levels further.
  if (hasValidDefault(node, depth)) return null;
  return refusal("invalid_schema", `${pointer}/default`, "default must satisfy its schema");
}
