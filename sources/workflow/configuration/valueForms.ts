/** The forms of configuration values that may be shown, stored or migrated: none holds a secret. */
import { asRecord, ownValue, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { validateConfigurationSchema } from "./schemaCheck";
import { effectiveValue, isSecretProperty, propertiesOf, type SchemaNode } from "./subset";

/**
 * Carries old values over by name and fills gaps with the new defaults. Secrets are left out, and
 * so are members that the next schema no longer declares. The values are not checked against the
 * next schema here.
 */
export function applyCompatibleConfigurationMigration(
  previousValues: unknown,
  nextSchema: unknown,
): UnknownRecord {
  return mapProperties(nextSchema, (name, property) =>
    isSecretProperty(property)
      ? undefined
      : effectiveValue(asRecord(previousValues), name, property),
  );
}

/**
 * The reference appears for every secret property, whether or not a value is set: `token` becomes
 * "secret-ref:token". Other properties show only what was given, without defaults.
 */
export function publicConfigurationValues(schema: unknown, values: unknown): UnknownRecord {
  return mapProperties(schema, (name, property) =>
    isSecretProperty(property) ? `secret-ref:${name}` : ownValue(asRecord(values), name),
  );
}

/** Undeclared members are left out too: one may be a secret whose declaration was removed. */
export function persistableConfigurationValues(values: unknown, schema: unknown): UnknownRecord {
  const properties = validProperties(schema);
  return Object.fromEntries(
    Object.entries(asRecord(values)).filter(
      ([name]) => properties.has(name) && !isSecretProperty(properties.get(name)),
    ),
  );
}

/**
 * With an invalid schema there is no telling which members are secret, so no property is returned
 * and all the forms come out empty.
 */
function validProperties(schema: unknown): ReadonlyMap<string, SchemaNode> {
  return validateConfigurationSchema(schema).ok ? propertiesOf(schema) : new Map();
}

function mapProperties(
  schema: unknown,
  valueFor: (name: string, property: SchemaNode) => unknown,
): UnknownRecord {
  const members = [...validProperties(schema)].map(
    ([name, property]) => [name, valueFor(name, property)] as const,
  );
  // Drops only undefined; null, false and 0 are real values and stay.
  return Object.fromEntries(members.filter(([, value]) => value !== undefined));
}
