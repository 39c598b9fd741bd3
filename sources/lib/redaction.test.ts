/*
 * Runs `redactedFailure` on messages that hold URLs, random-looking keys and file paths, to pin
 * down the border between what is replaced and what stays readable.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { redactedFailure } from "./redaction";

test("a failure is logged without URLs and tokens", () => {
  const failure = new Error("Cannot open wss://code.example/hubs/control?access_token=secret now.");
  expect(redactedFailure(failure)).toBe("Cannot open [url redacted] now.");
  expect(redactedFailure(`token ${"a1".repeat(16)}`)).toBe("token [redacted]");
});

test.each([
  ["base64", 16],
  ["base64", 32],
  ["base64", 48],
  ["base64", 64],
  ["base64url", 32],
  ["base64url", 64],
] as const)("a key in %s of %i bytes leaves no trace", (encoding, length) => {
  for (let index = 0; index < 50; index += 1) {
    // Hashing the index gives varied keys that are the same in each run. A SHA-512 digest has 64
    // bytes, just enough for the longest case.
    const key = createHash("sha512").update(`${index}`).digest().subarray(0, length);
    expect(redactedFailure(`key: ${key.toString(encoding)}.`)).toBe("key: [redacted].");
  }
});

test.each([
  "Cannot read /home/ada/projects/zanvo/sources/lib/redaction.ts.",
  "Cannot read /Users/Ada/Documents/Zanvo2/src/App/index.",
  "Cannot open /usr/include/c++/bits/stdlib with mode=/etc/zanvo/modes/default=1.",
])("a file path stays readable: %s", (message) => {
  // The "=1" after the last path is no padding, so that run still counts as a path.
  expect(redactedFailure(message)).toBe(message);
});
