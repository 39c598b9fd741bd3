/** Evaluates written values against their schema. */
import {
  asRecord,
  isRecord,
  ownValue,
  stringifyJson,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { exceedsBytes, isInteger, jsonEqual } from "../jsonValues";
import { validateConfigurationSchema, validateConfigurationValueSchema } from "./schemaCheck";
import {
  type ConfigurationCheckResult,
  effectiveValue,
  escapePointer,
  isSecretProperty,
  MAX_CONFIGURATION_BYTES,
  propertiesOf,
  refusal,
  requiredNamesOf,
  type SchemaNode,
} from "./subset";
import { findUnknownField, validateField } from "./valueCheck";

export { evaluateConfigurationBinding } from "./declaration";

export interface ConfigurationVector {
  readonly schema: unknown;
  /** The written values by property name. */
  readonly write?: unknown;
  readonly secretVersions?: UnknownRecord;
  /** A read-back form from elsewhere, to be tested for secret values. */
  readonly read?: unknown;
  /** Has no effect: the read-back form that is built here never holds a secret's value. */
  readonly expectSecretOnRead?: boolean;
}

export interface ConfigurationDiagnostic {
  readonly zoda: string;
  readonly pointer: string;
  readonly message?: string;
}

export interface SecretFieldStatus {
  readonly configured: boolean;
  readonly version: number;
}

/**
 * `zoda` and `pointer` repeat the failure that decided the result and are absent when `ok` is
 * true. A failed evaluation can still carry the values that passed, so check `ok` before using
 * `normalized`.
 */
export interface ConfigurationEvaluation {
  readonly ok: boolean;
  readonly zoda?: string;
  readonly pointer?: string;
  /** Holds the written secrets: never show, log or store it. */
  readonly normalized: UnknownRecord;
  /** The values with a `SecretFieldStatus` in place of each secret. */
  readonly read: UnknownRecord;
  readonly diagnostics: readonly ConfigurationDiagnostic[];
}

/**
 * Checks a single value against a schema of its own. The size is tested before `validateField`
 * works through the value, and the empty pointer makes that call report paths from the root.
 */
export function evaluateConfigurationValue(
  schema: unknown,
  value: unknown,
): ConfigurationCheckResult {
  const checked = validateConfigurationValueSchema(schema);
  if (!checked.ok) return checked;
  if (value === undefined) return refusal("missing_value", "/");
  if (isTooLarge(value)) return refusal("configuration_too_large", "/");
  return validateField(asRecord(schema), value, "");
}

/**
 * A bad schema, a `write` of the wrong type or an oversized one ends the evaluation with empty
 * results. Past those checks, problems are collected, so one call can report several fields.
 */
export function evaluateConfigurationVector(vector: ConfigurationVector): ConfigurationEvaluation {
  const checked = validateConfigurationSchema(vector.schema);
  if (!checked.ok) return refusedEvaluation(checked.zoda, checked.pointer);
  // The default covers only an undefined `write`.
  const { write = {} } = vector;
  if (!isRecord(write)) return refusedEvaluation("invalid_type", "/write");
  if (isTooLarge(write)) return refusedEvaluation("configuration_too_large", "/");

  const schema = asRecord(vector.schema);
  const { normalized, diagnostics } = normalizeValues(schema, write);
  const read = readBackForm(schema, write, normalized, asRecord(vector.secretVersions));
  // An exposed secret outranks the field problems and is reported only as the overall failure, not
  // in `diagnostics`.
  const failure = exposesSecret(schema, asRecord(vector.read))
    ? { zoda: "secret_on_read", pointer: "/read" }
    : diagnostics[0];
  return { ok: failure === undefined, ...failure, normalized, read, diagnostics };
}

/**
 * A value without a JSON text has no size to measure and is treated as too large.
 */
function isTooLarge(value: unknown): boolean {
  const text = stringifyJson(value);
  return text === undefined || exceedsBytes(text, MAX_CONFIGURATION_BYTES);
}

function refusedEvaluation(zoda: string, pointer: string): ConfigurationEvaluation {
  return { ok: false, zoda, pointer, normalized: {}, read: {}, diagnostics: [{ zoda, pointer }] };
}

/**
 * Runs in three passes: missing required names, then invalid values, then an unknown field. This
 * order matters because the caller takes the first diagnostic as the overall failure. Values that
 * fail are left out of `normalized`.
 */
function normalizeValues(schema: SchemaNode, write: UnknownRecord) {
  const properties = propertiesOf(schema);
  const diagnostics: ConfigurationDiagnostic[] = [];
  // A raw slash in a name would read as another step of the JSON pointer, hence the escaping.
  const at = (name: string) => `/${escapePointer(name)}`;

  const conditional = conditionHolds(schema, write) ? requiredNamesOf(schema.then) : [];
  // The set keeps a name that is required both outright and by the condition from being reported
  // twice.
  for (const name of new Set([...requiredNamesOf(schema), ...conditional])) {
    if (effectiveValue(write, name, properties.get(name)) === undefined) {
      diagnostics.push({ zoda: "missing_required", pointer: at(name) });
    }
  }

  // Building the object from a map keeps a property named "__proto__" as plain data; assigning it
  // on an object literal would set the prototype instead.
  const normalized = new Map<string, unknown>();
  for (const [name, property] of properties) {
    const value = effectiveValue(write, name, property);
    // A required name without a value was already reported above, so skipping it avoids a second
    // diagnostic.
    if (value === undefined) continue;
    const result = validateField(property, value, at(name));
    if (result.ok) normalized.set(name, result.value);
    else diagnostics.push({ zoda: result.zoda, pointer: result.pointer });
  }

  const unknown = findUnknownField(schema, write);
  if (unknown !== undefined) diagnostics.push({ zoda: "unknown_field", pointer: at(unknown) });
  return { normalized: Object.fromEntries(normalized), diagnostics };
}

/**
 * With no conditions the answer is false; `every` alone would be true for an empty list and make
 * the `then` names required. If `mode` has the const "remote", the condition holds only while the
 * effective `mode` equals "remote". A condition without a const doesn't restrict anything.
 */
function conditionHolds(schema: SchemaNode, write: UnknownRecord): boolean {
  const properties = propertiesOf(schema);
  const conditions = [...propertiesOf(schema.if)];
  return (
    conditions.length > 0 &&
    conditions.every(
      ([name, condition]) =>
        condition.const === undefined ||
        jsonEqual(condition.const, effectiveValue(write, name, properties.get(name))),
    )
  );
}

function readBackForm(
  schema: SchemaNode,
  write: UnknownRecord,
  normalized: UnknownRecord,
  secretVersions: UnknownRecord,
): UnknownRecord {
  const read = new Map<string, unknown>();
  for (const [name, property] of propertiesOf(schema)) {
    // A secret's status comes from the raw write, so it appears even when the secret failed
    // validation. Other properties come from `normalized` and are absent after a failure.
    if (isSecretProperty(property)) {
      read.set(name, secretStatus(ownValue(write, name), ownValue(secretVersions, name)));
    } else if (Object.hasOwn(normalized, name)) {
      read.set(name, normalized[name]);
    }
  }
  return Object.fromEntries(read);
}

function secretStatus(written: unknown, version: unknown): SecretFieldStatus {
  if (written === undefined || written === "") return { configured: false, version: 0 };
  // A written secret without an integer version counts as version 1, which keeps it distinct from
  // the 0 of an unconfigured one.
  return { configured: true, version: isInteger(version) ? version : 1 };
}

/**
 * The presence of a `value` key is enough, whatever it holds: `{ configured: true, version: 2 }`
 * passes, while `{ value: null }` counts as exposed.
 */
function exposesSecret(schema: SchemaNode, read: UnknownRecord): boolean {
  return [...propertiesOf(schema)].some(
    ([name, property]) =>
      isSecretProperty(property) && Object.hasOwn(asRecord(ownValue(read, name)), "value"),
  );
}
