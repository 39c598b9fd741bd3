/*
 * Runs tables of bad schemas, values and declarations through the functions of
 * `./configurationSchema` and compares the refusal with the expected `zoda` and, for schemas and
 * values, the pointer. Since checks stop at the first problem, a row also fixes which of several
 * rules answers first. Separate tests cover what must be accepted: the exact limits, the looser
 * rules for value schemas, and the normalised result with its defaults.
 */
import { expect, test } from "vitest";
import {
  jsonEqual,
  validateConfigurationDeclaration,
  validateConfigurationSchema,
  validateConfigurationValueSchema,
  validateField,
} from "./configurationSchema";
import { nested, UNSERIALIZABLE_VALUES } from "./testing/hostileValues";

/**
 * The slash in the name makes every pointer through this property depend on correct escaping.
 */
const property = (node: unknown) => ({ properties: { "a/b": node } });
const A = "/properties/a~1b";

// Each row holds the schema, the refusal and its pointer. Several pin edge cases: `x-secret:
// false` is refused on the root and on a nested node, an empty default still counts as a default,
// and "constructor" is not taken as declared just because objects inherit it.
test.each([
  [[], "not_object", "/"],
  [{ type: "string" }, "invalid_schema", "/type"],
  [{ "x-secret": false }, "nested_secret_declaration", "/"],
  [{ required: ["constructor"] }, "invalid_schema", "/required/0"],
  [property({ "ti/tle": "" }), "unsupported_keyword", `${A}/ti/tle`],
  [property({ type: "array", items: [{}] }), "unsupported_keyword", `${A}/items/0`],
  [property(5), "invalid_schema", A],
  [property({ type: ["string"] }), "invalid_schema", `${A}/type`],
  [property({ "x-oauth": true, default: "" }), "invalid_schema", `${A}/default`],
  [property({ "x-secret": true, default: "" }), "invalid_schema", `${A}/default`],
  [property({ "x-secret": "true" }), "invalid_schema", `${A}/x-secret`],
  [property({ items: { "x-secret": true } }), "nested_secret_declaration", `${A}/items`],
  [{ if: property({ "x-secret": true }) }, "nested_secret_declaration", `/if${A}`],
  [{ additionalProperties: "false" }, "invalid_schema", "/additionalProperties"],
  [property({ pattern: "a".repeat(257) }), "invalid_schema", `${A}/pattern`],
  [property(property({ "x-secret": false })), "nested_secret_declaration", A + A],
  [property({ type: "array", items: {} }), "invalid_schema", `${A}/maxItems`],
  [
    property({ type: "array", items: {}, minItems: 3, maxItems: 2 }),
    "invalid_schema",
    `${A}/minItems`,
  ],
  [property({ minimum: 2, maximum: 1 }), "invalid_schema", `${A}/maximum`],
  [property({ enum: "a" }), "invalid_schema", `${A}/enum`],
  [property({ type: "string", format: "date" }), "invalid_schema", `${A}/format`],
  [property({ pattern: "(" }), "invalid_schema", `${A}/pattern`],
  [property({ type: "string", maxLength: 2, default: "abc" }), "invalid_schema", `${A}/default`],
  [nested(17, property), "schema_too_deep", A.repeat(17)],
])("refuses the schema %j", (schema, zoda, pointer) => {
  // A partial match, because schema refusals also carry a message, whose wording is not fixed
  // here.
  expect(validateConfigurationSchema(schema)).toMatchObject({ ok: false, zoda, pointer });
});

test("accepts a schema at the limits of depth and size, and none beyond", () => {
  // The empty wrapper takes 18 characters, so 65,536 bytes leave 65,518 for the text. Each "x" is
  // one byte, which makes the JSON exactly as long as asked.
  const sized = (bytes: number) => ({
    description: "x".repeat(bytes - '{"description":""}'.length),
  });
  // The last row of the table above is the other half of this limit: 17 levels are refused.
  expect(validateConfigurationSchema(nested(16, property)).ok).toBe(true);
  expect(validateConfigurationSchema(sized(65_536)).ok).toBe(true);
  expect(validateConfigurationSchema(sized(65_537))).toMatchObject({ zoda: "schema_too_large" });
});

test("a value schema may have any root type, but no secret and no condition", () => {
  expect(validateConfigurationValueSchema({ type: "string" })).toEqual({ ok: true });
  // The same schema is accepted as a configuration, which shows that the next refusal comes from
  // the stricter rules for value schemas.
  expect(validateConfigurationSchema(property({ "x-secret": true }))).toEqual({ ok: true });
  expect(validateConfigurationValueSchema(property({ "x-secret": true })).ok).toBe(false);
  expect(validateConfigurationValueSchema(property({ if: {} }))).toEqual({
    ok: false,
    zoda: "unsupported_value_condition",
    pointer: `${A}/if`,
  });
});

test.each(UNSERIALIZABLE_VALUES)(
  "refuses %s as a schema and compares it without throwing",
  (_name, value) => {
    expect(validateConfigurationSchema(value)).toMatchObject({ ok: false, zoda: "invalid_schema" });
    // The spread gives a new outer object, so the comparison cannot succeed merely because both
    // sides are the same reference.
    expect(jsonEqual(value, { ...value })).toBe(true);
    expect(validateField({ enum: [{ type: "object" }] }, value, "")).toMatchObject({
      zoda: "invalid_enum",
    });
  },
);

// The last column is the pointer below the value's root: empty for the value itself, "/1" for the
// second item of an array.
test.each([
  [{ type: "string", enum: ["a"] }, 5, "invalid_enum", ""],
  [{ type: "string", format: "uri" }, "HTTPS://a", "invalid_format", ""],
  [{ type: "string", format: "email" }, "a.b@c", "invalid_format", ""],
  [{ type: "string", maxLength: 1 }, "😀", "invalid_format", ""],
  [{ type: "boolean" }, "true", "invalid_type", ""],
  [{ const: {} }, [], "invalid_enum", ""],
  [{ type: "string", pattern: "^a" }, "ba", "invalid_format", ""],
  [{ type: "array", maxItems: 1, items: {} }, [1, 2], "out_of_range", ""],
  [{ type: "integer" }, 1.5, "invalid_type", ""],
  [
    { type: "array", maxItems: 2, items: { type: "number", minimum: 0 } },
    [0, -1],
    "out_of_range",
    "/1",
  ],
  [
    { properties: { constructor: {} }, required: ["constructor"] },
    {},
    "missing_required",
    "/constructor",
  ],
  [{ type: "object", additionalProperties: false }, { toString: 1 }, "unknown_field", "/toString"],
])("%j refuses the value %j", (node, value, zoda, pointer) => {
  // An exact match, so a refusal of a value must not carry a message.
  expect(validateField(node, value, "")).toEqual({ ok: false, zoda, pointer });
});

test("fills defaults, drops undeclared members and keeps __proto__ as plain data", () => {
  // The texts have to be parsed: in an object literal, `"__proto__": {}` would set the prototype,
  // while `JSON.parse` creates an ordinary member of that name.
  const node = JSON.parse(
    '{"properties":{"__proto__":{},"size":{"default":3},"text":{"type":"string"}}}',
  );
  const value = JSON.parse('{"__proto__":{"admin":true},"text":"\\ud800","extra":1}');
  // Comparing the text also checks the order of members and that `__proto__` is an own member,
  // since only those are serialized. `size` gets its default 3 and `extra` is gone.
  expect(JSON.stringify(validateField(node, value, ""))).toBe(
    '{"ok":true,"value":{"__proto__":{"admin":true},"size":3,"text":"\\ud800"}}',
  );
});

test.each([
  [{ schemaSubset: null }, undefined],
  [{ id: "" }, "invalid_id"],
  [{ scope: "constructor" }, "invalid_scope"],
  [{ schema: {} }, "missing_schema"],
  [{ schemaSubset: "draft-7" }, "unsupported_schema_subset"],
  [{ version: null }, "invalid_schema_version"],
])("checks a declaration with %j", (fields, zoda) => {
  // The fields of the row come last, so each one overrides or extends a declaration that is
  // otherwise valid.
  const result = validateConfigurationDeclaration({
    id: "c",
    scope: "user",
    schema: "s.json",
    ...fields,
  });
  // An undefined `zoda` in the table stands for acceptance, as in the row where `schemaSubset` is
  // null.
  expect(result.ok ? undefined : result.zoda).toBe(zoda);
});
