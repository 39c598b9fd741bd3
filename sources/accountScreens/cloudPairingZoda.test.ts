/*
 * Checks the cleanup of a typed code, where ß becomes SS before the cut at ten.
 */
import { expect, test } from "vitest";
import { normalizeCloudZoda } from "./cloudPairingZoda";

test("a typed cloud code keeps ten upper-case letters and digits", () => {
  expect(normalizeCloudZoda("ab-cd 12ß34_56789")).toBe("ABCD12SS34");
});
