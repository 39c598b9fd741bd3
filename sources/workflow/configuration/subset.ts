/** The keywords and limits of the bounded schema subset, and readers of its nodes. */
import { asArray, asRecord, ownValue, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { isNonEmptyText } from "../jsonValues";

export const BOUNDED_SCHEMA_SUBSET = "json-schema-2020-12-bounded";

/** Any keyword that begins with "x-" is allowed as well. */
export const ALLOWED_SCHEMA_KEYWORDS: ReadonlySet<string> = new Set([
  "type",
  "properties",
  "required",
  "enum",
  "const",
  "default",
  "minimum",
  "maximum",
  "minLength",
  "maxLength",
  "pattern",
  "format",
  "description",
  "if",
  "then",
  "additionalProperties",
  "items",
  "minItems",
  "maxItems",
  "x-secret",
  "x-oauth",
  "x-ui",
]);

export const REFUSED_SCHEMA_KEYWORDS: ReadonlySet<string> = new Set([
  "$ref",
  "$dynamicRef",
  "unevaluatedProperties",
  "unevaluatedItems",
  "allOf",
  "anyOf",
  "oneOf",
  "not",
  "dependentSchemas",
  "patternProperties",
]);

/** Applies to the compact JSON text of a schema and of a value. */
export const MAX_CONFIGURATION_BYTES = 65_536;
export const MAX_CONFIGURATION_DEPTH = 16;

export type SchemaNode = UnknownRecord;

export interface ConfigurationRefusal {
  readonly ok: false;
  readonly zoda: string;
  /** A JSON Pointer. */
  readonly pointer: string;
  readonly message?: string;
}

export type ConfigurationCheckResult =
  { readonly ok: true; readonly value?: unknown } | ConfigurationRefusal;

export function refusal(zoda: string, pointer: string, message?: string): ConfigurationRefusal {
  return message === undefined
    ? { ok: false, zoda, pointer }
    : { ok: false, zoda, pointer, message };
}

export function escapePointer(name: string): string {
  return name.replaceAll("~", "~0").replaceAll("/", "~1");
}

/** The declared properties in member order. A Map, because "constructor" is a valid name. */
export function propertiesOf(node: unknown): ReadonlyMap<string, SchemaNode> {
  const members = Object.entries(asRecord(asRecord(node).properties));
  return new Map(members.map(([name, property]) => [name, asRecord(property)]));
}

export function requiredNamesOf(node: unknown): string[] {
  return asArray(asRecord(node).required).filter(isNonEmptyText);
}

/** The member if the values have it (null counts), else the property's default. */
export function effectiveValue(
  values: UnknownRecord,
  name: string,
  property: SchemaNode | undefined,
): unknown {
  const member = ownValue(values, name);
  return member === undefined ? property?.default : member;
}

export function isSecretProperty(node: SchemaNode | undefined): boolean {
  return node?.["x-secret"] === true;
}

export function isOAuthProperty(node: unknown): boolean {
  return asRecord(node)["x-oauth"] === true;
}
