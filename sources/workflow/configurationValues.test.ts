/*
 * Runs the configuration evaluation, comparison, migration, binding and redaction functions
 * against small inline schemas. Bad input is expected to come back as data, so the assertions look
 * at `zoda`, `pointer`, `read` or `compatible` and never expect a throw. A recurring theme is that
 * the text of a secret may enter through a write but must not come out through a read, a public
 * form, a stored form or a diagnostic. The tests write to no shared state, so they can run in any
 * order.
 */
import { expect, test } from "vitest";
import {
  applyCompatibleConfigurationMigration,
  diffConfigurationSchema,
  evaluateConfigurationBinding,
  evaluateConfigurationValue,
  evaluateConfigurationVector,
  persistableConfigurationValues,
  publicConfigurationValues,
  sanitizeSemanticDiagnostics,
} from "./configurationValues";
import { nested, UNSERIALIZABLE_VALUES } from "./testing/hostileValues";

/**
 * Kept apart from `schema` so that the comparison tests can spread it and override or drop a
 * single property. `mode` has a default and turns up in results even when nothing was written;
 * `depth` has none and stays absent.
 */
const properties = {
  mode: { type: "string", default: "basic" },
  depth: { type: "integer" },
  key: { type: "string", "x-secret": true },
};
/**
 * `additionalProperties: false` is what makes an extra member such as `a` an `unknown_field`
 * further down.
 */
const schema = { properties, additionalProperties: false };

test("a missing value is reported at the root, a wrong one at the empty pointer", () => {
  // undefined means that no value was given, while null is a given value of the wrong type, so the
  // two must stay distinguishable.
  expect(evaluateConfigurationValue({ type: "string" }, undefined)).toEqual({
    ok: false,
    zoda: "missing_value",
    pointer: "/",
  });
  expect(evaluateConfigurationValue({ type: "string" }, null)).toEqual({
    ok: false,
    zoda: "invalid_type",
    pointer: "",
  });
});

test.each(UNSERIALIZABLE_VALUES)("refuses %s without throwing", (_name, value) => {
  // The empty schema constrains nothing, so this refusal can only come from the value itself. It
  // shares its `zoda` with values that really are too big.
  expect(evaluateConfigurationValue({}, value)).toMatchObject({ zoda: "configuration_too_large" });
  expect(evaluateConfigurationVector({ schema, write: value }).zoda).toBe(
    "configuration_too_large",
  );
  expect(diffConfigurationSchema(schema, value)).toMatchObject({
    compatible: false,
    zoda: "invalid_schema",
  });
});

// In UTF-8 "é" takes two bytes, so 32,768 characters make 65,536 bytes before the surrounding JSON
// is counted. A limit that counted characters would see only half of that.
test.each([
  [
    "a nested secret",
    { properties: { a: schema } },
    { a: { key: "hunter2" } },
    "nested_secret_declaration",
  ],
  ["a list", schema, [], "invalid_type"],
  ["too many bytes", schema, { mode: "é".repeat(32_768) }, "configuration_too_large"],
])("nothing is read back from a write with %s", (_name, schema, write, zoda) => {
  // The parameter shadows the shared `schema`. `read` must be empty and not merely partial,
  // because the refused write may hold a secret such as the nested "hunter2".
  const evaluation = evaluateConfigurationVector({ schema, write });
  expect([evaluation.zoda, evaluation.read]).toEqual([zoda, {}]);
});

test("no value passes a schema that is invalid", () => {
  // "(" opens a group that is never closed, so the pattern is no valid regular expression. The
  // value "a" is a string, which shows that the schema is judged before the value.
  expect(evaluateConfigurationValue({ type: "string", pattern: "(" }, "a")).toMatchObject({
    zoda: "invalid_schema",
  });
});

test("a written secret is normalised but reads back only as its status", () => {
  // `normalized` still carries the plain secret. `read` replaces it with a flag and the version
  // passed in `secretVersions`, here 3.
  expect(
    evaluateConfigurationVector({ schema, write: { key: "hunter2" }, secretVersions: { key: 3 } }),
  ).toEqual({
    ok: true,
    normalized: { mode: "basic", key: "hunter2" },
    read: { mode: "basic", key: { configured: true, version: 3 } },
    diagnostics: [],
  });
  expect(evaluateConfigurationVector({ schema, write: { key: "" } }).read.key).toEqual({
    configured: false,
    version: 0,
  });
  expect(evaluateConfigurationVector({ schema, read: { key: { value: "x" } } })).toMatchObject({
    ok: false,
    zoda: "secret_on_read",
  });
});

test("reports conditional members, then bad values, then the first undeclared member", () => {
  // `depth` becomes required only while `mode` is "advanced"; the base schema leaves it optional.
  const conditional = {
    ...schema,
    if: { properties: { mode: { const: "advanced" } } },
    // biome-ignore lint/suspicious/noThenProperty: "then" is a JSON Schema keyword.
    then: { required: ["depth"] },
  };
  // One write triggers all three kinds of problem: `depth` is absent, `key` is a number instead of
  // a string, and both `a` and `b` are undeclared, of which only `a` is reported.
  const write = { mode: "advanced", key: 5, a: 1, b: 2 };
  expect(evaluateConfigurationVector({ schema: conditional, write }).diagnostics).toEqual([
    { zoda: "missing_required", pointer: "/depth" },
    { zoda: "invalid_type", pointer: "/key" },
    { zoda: "unknown_field", pointer: "/a" },
  ]);
  // With nothing written, `mode` takes its default "basic", so the condition does not match and
  // `depth` is not required. Under JSON Schema rules an absent `mode` would satisfy the `if`, so
  // the default has to be filled in first.
  expect(evaluateConfigurationVector({ schema: conditional }).ok).toBe(true);
});

test("no secret and no undeclared member is shown, stored or migrated", () => {
  // `constructor` exists on every plain object through its prototype, so a lookup in `properties`
  // that ignored ownership would take it for a declared member.
  const values = { depth: 2, key: "hunter2", formerKey: "hunter3", constructor: "x" };
  expect(publicConfigurationValues(schema, values)).toEqual({ depth: 2, key: "secret-ref:key" });
  expect(persistableConfigurationValues(values, schema)).toEqual({ depth: 2 });
  expect(applyCompatibleConfigurationMigration(values, schema)).toEqual({
    mode: "basic",
    depth: 2,
  });
  expect(persistableConfigurationValues(values, { ...schema, title: "invalid" })).toEqual({});
});

// Each row is merged over the shared properties, and only the listed result fields are compared. A
// newly required member is compatible if it has a default, as `constructor` does, and incompatible
// without one, as with `depth`. Changing only `x-ui` does not count as a change, whereas adding or
// dropping `x-secret` on an existing field breaks compatibility.
test.each([
  [{ depth: { type: "integer", "x-ui": { order: 1 } } }, [], { compatible: true, changed: [] }],
  [{ constructor: { default: 1 } }, ["constructor"], { compatible: true, added: ["constructor"] }],
  [{}, ["depth"], { compatible: false, zoda: "incompatible_schema" }],
  [{ pin: { "x-secret": true } }, [], { compatible: true, secretAdded: ["pin"] }],
  [
    { depth: { type: "integer", "x-secret": true } },
    [],
    { compatible: false, changed: ["depth"], secretAdded: ["depth"] },
  ],
  [{ key: { type: "string" } }, [], { compatible: false, secretRemoved: ["key"] }],
])("compares a schema with %j and required %j", (changes, required, diff) => {
  expect(
    diffConfigurationSchema(schema, { properties: { ...properties, ...changes }, required }),
  ).toMatchObject(diff);
});

test("removing a secret is an incompatible change", () => {
  const { key: _removed, ...remaining } = properties;
  expect(diffConfigurationSchema(schema, { properties: remaining })).toMatchObject({
    compatible: false,
    removed: ["key"],
    secretRemoved: ["key"],
  });
});

test("a provider binds only to an account's configuration", () => {
  // Declaration and contribution always get the same scope here, so the workspace refusal comes
  // from the provider kind and not from a mismatch between the two.
  const bind = (scope: string) =>
    evaluateConfigurationBinding({
      declaration: { id: "c", scope, schema: "s" },
      contribution: { configuration: "c", kind: "storage-provider", scope },
    });
  expect(bind("account").ok).toBe(true);
  expect(bind("workspace")).toMatchObject({
    message: "configuration scope workspace is incompatible with contribution scope account",
  });
});

// An expected `zoda` of undefined means that the binding succeeds. The third and fourth rows
// differ only in `scope`, so it is the unknown scope that is refused, not the "session" context.
test.each([
  [undefined, "missing_contribution"],
  [{ configuration: "other" }, "dangling_configuration"],
  [{ configuration: "c", scope: "unknown", context: "session" }, "incompatible_scope"],
  [{ configuration: "c", scope: "project", context: "session" }, undefined],
  [{ configuration: "c" }, undefined],
])("binding %j to a project's configuration fails with %s", (contribution, zoda) => {
  const declaration = { id: "c", scope: "project", schema: "s" };
  expect(evaluateConfigurationBinding({ declaration, contribution })).toMatchObject(
    zoda ? { zoda } : { ok: true },
  );
});

test("semantic diagnostics cannot leak a secret or ask for more", () => {
  // The first eight entries must be dropped and the last four kept. Converting `{ toString: 1 }`
  // to a string throws a TypeError, so that entry also proves that malformed input is survived.
  const diagnostics = [
    { zoda: "Grant-Permission" },
    { zoda: "UNKNOWN_FIELD" },
    { zoda: "bad", pointer: "/constructor" },
    { zoda: "bad", message: "Needs a Capability." },
    { zoda: "bad", message: "Send an Additional field." },
    { zoda: "bad", pointer: ["/other"] },
    { zoda: { toString: 1 } },
    null,
    { zoda: " weak ", pointer: "/key/x", message: "hunter2 lacks permission" },
    { zoda: "unknown-field", pointer: " " },
    { zoda: "echo", message: "Rejected sk-a1" },
    { zoda: "dump", message: '{"value":"other"}' },
  ];
  // Codes are trimmed and a blank pointer becomes the root. A message is redacted if it quotes a
  // listed secret, but also if it merely resembles a key or a JSON dump, as in the last two
  // entries.
  expect(sanitizeSemanticDiagnostics(schema, diagnostics, ["", "hunter2"])).toEqual([
    { zoda: "weak", pointer: "/key/x", message: "[redacted]" },
    { zoda: "unknown-field", pointer: "/" },
    { zoda: "echo", pointer: "/", message: "[redacted]" },
    { zoda: "dump", pointer: "/", message: "[redacted]" },
  ]);
});

test("nested defaults cannot make a small schema take unbounded work", () => {
  // Each level multiplies the default items by 64: two levels give 64 × 64 = 4,096, eight give
  // 64^8, about 2.8 × 10^14.
  const multiplying = (levels: number) =>
    nested(levels, (items) => ({
      properties: { list: { type: "array", maxItems: 64, items, default: Array(64).fill({}) } },
    }));
  expect(evaluateConfigurationValue(multiplying(2), {}).ok).toBe(true);
  // An explicit empty list replaces the default, so nothing expands. This shows that the deep
  // schema itself is accepted and only its expansion is refused.
  expect(evaluateConfigurationValue(multiplying(8), { list: [] }).ok).toBe(true);
  expect(evaluateConfigurationValue(multiplying(8), {})).toMatchObject({
    zoda: "configuration_too_large",
  });
  expect(evaluateConfigurationVector({ schema: multiplying(8) }).zoda).toBe(
    "configuration_too_large",
  );
});
