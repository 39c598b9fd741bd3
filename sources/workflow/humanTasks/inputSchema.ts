/** Checks the schema of a value that a person types: bounded, and never asking for a credential. */
import { isOneOf, isRecord } from "@zanvo/zoda/lib/records";
import { validateConfigurationValueSchema } from "../configuration/schemaCheck";
import { MAX_CONFIGURATION_DEPTH, propertiesOf, type SchemaNode } from "../configuration/subset";
import { type Findings, finding } from "./diagnostics";
import { looksLikeSecretName, validateSecretObject } from "./secrets";

const ORDINARY_WIDGETS = ["string", "multiline", "number", "integer", "boolean", "enum"];

export function* validateInputSchema(
  schema: SchemaNode,
  valueKind: string,
  path: string,
): Findings {
  const bounded = validateConfigurationValueSchema(schema);
  if (!bounded.ok) {
    yield finding(
      "invalid_human_input_schema",
      "Input must use the shared bounded JSON Schema subset.",
      path + bounded.pointer,
    );
  }
  if (schema.type !== (valueKind === "enum" ? "string" : valueKind)) {
    yield finding(
      "human_input_type_mismatch",
      "The input schema type must match the choice value kind.",
      path,
    );
  }
  yield* validateSecretObject(schema, path);
  yield* rejectInputAuthority(schema, path, []);
}

function* rejectInputAuthority(
  schema: unknown,
  path: string,
  ancestors: readonly unknown[],
): Findings {
  // The bounded check has already refused a schema that is cyclic or deeper than this.
  if (!isRecord(schema) || ancestors.includes(schema) || ancestors.length > MAX_CONFIGURATION_DEPTH)
    return;

  if (Object.hasOwn(schema, "x-zanvo")) {
    yield finding(
      "unsupported_human_input_widget",
      "Human input cannot declare semantic authority selectors.",
      path,
    );
  }
  const ui = schema["x-ui"];
  if (isRecord(ui) && ui.widget && !isOneOf(ORDINARY_WIDGETS, ui.widget)) {
    yield finding(
      "unsupported_human_input_widget",
      "Human input supports ordinary value fields, without resource or credential selectors.",
      path,
    );
  }
  if (
    [schema["x-secret"], schema["x-oauth"]].some((flag) => flag !== undefined && flag !== false)
  ) {
    yield finding(
      "secret_in_human_task",
      "Human input cannot declare credentials or authority selectors.",
      path,
    );
  }

  const lineage = [...ancestors, schema];
  for (const [name, property] of propertiesOf(schema)) {
    if (looksLikeSecretName(name)) {
      yield finding("secret_in_human_task", "Human input cannot declare secret fields.", path);
    }
    yield* rejectInputAuthority(property, `${path}/properties/${name}`, lineage);
  }
  yield* rejectInputAuthority(schema.items, `${path}/items`, lineage);
}
