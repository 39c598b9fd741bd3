/*
 * Checks that missing scopes keep their required order and that extra grants are ignored.
 */
import { expect, test } from "vitest";
import { formatScopeList, missingScopes } from "./clientScopes";

test("the missing scopes are named in the order in which they are required", () => {
  expect(formatScopeList(missingScopes(["c", "a", "b"], ["a", "other"]))).toBe("c, b");
});
