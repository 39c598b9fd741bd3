/*
 * Checks that a very long list of nodes does not exceed a limit on call arguments or stack depth.
 */
import { expect, test } from "vitest";
import { byPosition } from "./nodeParts";

test("an agent's text can have any number of nodes", () => {
  const nodes = Array.from({ length: 200_000 }, () => "");
  expect(() => byPosition(nodes, String)).not.toThrow();
});
