import { expect, test } from "vitest";
import { redactedFailure } from "./redaction";

test("a failure is logged without URLs and tokens", () => {
  const failure = new Error("Cannot open wss://code.example/hubs/control?access_token=secret now.");
  expect(redactedFailure(failure)).toBe("Cannot open [url redacted] now.");
  expect(redactedFailure(`token ${"a1".repeat(16)}`)).toBe("token [redacted]");
});
