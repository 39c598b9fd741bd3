/*
 * Pins down that ß upper-cases to SS before the ten-character cut.
 */
import { expect, test } from "vitest";
import { normalizePairingCode } from "./pairingCode";

test("a typed cloud code keeps ten upper-case letters and digits", () => {
  expect(normalizePairingCode("ab-cd 12ß34_56789")).toBe("ABCD12SS34");
});
