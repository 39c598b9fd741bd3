/** Decides whether values written for one version of a schema still fit the next. */
import { stringifyJson } from "@zanvo/zoda/lib/records";
import { validateConfigurationSchema } from "./schemaCheck";
import { isSecretProperty, propertiesOf, requiredNamesOf, type SchemaNode } from "./subset";

/**
 * When the two schemas are not compatible, `zoda` holds the reason: the refusal of an invalid
 * schema, or "incompatible_schema".
 */
export interface ConfigurationSchemaDiff {
  readonly compatible: boolean;
  readonly zoda?: string;
  readonly added: readonly string[];
  readonly removed: readonly string[];
  readonly changed: readonly string[];
  readonly secretAdded: readonly string[];
  readonly secretRemoved: readonly string[];
  readonly scopeChanged: false;
}

export function diffConfigurationSchema(previous: unknown, next: unknown): ConfigurationSchemaDiff {
  // If both schemas are invalid, the refusal of the previous one is reported. The comparison of
  // two empty schemas below then supplies empty lists, so callers can read them in every case.
  const invalid = [previous, next].map(validateConfigurationSchema).find((result) => !result.ok);
  if (invalid) return { compatible: false, zoda: invalid.zoda, ...compareProperties({}, {}) };

  const changes = compareProperties(previous, next);
  // Added properties do no harm by themselves; they break compatibility only when they are
  // required and have no default.
  const isCompatible =
    changes.removed.length === 0 && changes.changed.length === 0 && !requiresMore(previous, next);
  return isCompatible
    ? { compatible: true, ...changes }
    : { compatible: false, zoda: "incompatible_schema", ...changes };
}

/**
 * The lists can overlap. A property that turns from plain to secret is in both `changed` and
 * `secretAdded`, and a new secret one is in both `added` and `secretAdded`.
 */
function compareProperties(
  previous: unknown,
  next: unknown,
): Omit<ConfigurationSchemaDiff, "compatible" | "zoda"> {
  const before = propertiesOf(previous);
  const after = propertiesOf(next);
  const oldNames = [...before.keys()];
  const added = [...after.keys()].filter((name) => !before.has(name));
  const wasSecret = (name: string) => isSecretProperty(before.get(name));
  const isSecret = (name: string) => isSecretProperty(after.get(name));
  return {
    added,
    removed: oldNames.filter((name) => !after.has(name)),
    changed: oldNames.filter(
      (name) => after.has(name) && differ(before.get(name), after.get(name)),
    ),
    secretAdded: [...added, ...oldNames].filter((name) => isSecret(name) && !wasSecret(name)),
    secretRemoved: oldNames.filter((name) => wasSecret(name) && !isSecret(name)),
    scopeChanged: false,
  };
}

/**
 * Covers names that are newly required, whether the property is new or was optional before. A
 * newly required `region` without a default makes old values unfit, while one with the default
 * "eu" does not, because the default fills the gap. Dropping a requirement is fine.
 */
function requiresMore(previous: unknown, next: unknown): boolean {
  const wasRequired = new Set(requiredNamesOf(previous));
  const properties = propertiesOf(next);
  return requiredNamesOf(next).some(
    (name) => !wasRequired.has(name) && properties.get(name)?.default === undefined,
  );
}

/**
 * A node that cannot be written as text counts as different, so doubt leads to "incompatible" and
 * not to a false match.
 */
function differ(before: SchemaNode | undefined, after: SchemaNode | undefined): boolean {
  const signature = fieldSignature(before);
  return signature === undefined || signature !== fieldSignature(after);
}

/** Presentation hints do not affect which values fit. */
function fieldSignature(node: SchemaNode | undefined): string | undefined {
  // The replacer leaves the member out at any depth, so a new hint on a nested node is no change
  // either.
  return stringifyJson(node, (key, value) => (key === "x-ui" ? undefined : value));
}
