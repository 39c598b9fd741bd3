/*
 * Checks how loose provider reports become status patches, how durations become instants and which
 * sentence describes a status without a message. The tables call the readers directly, while the
 * last test sends whole events through `buildStoreMessages`. Expected instants count from times
 * fixed in the data, so they do not depend on the clock.
 */
import { expect, it } from "vitest";
import { event, transcript } from "../testing/transcriptRows";
import { instantFromDuration } from "./providerLimits";
import { formatProviderStatusFallback, normalizeProviderStatusPatch } from "./providerStatus";
import { buildStoreMessages } from "./storeMessages";

// The blank severity beats the derived "info" and is then dropped, which leaves nothing. In the
// "outer" case the filled `status` replaces the report around it, so no provider id survives.
it.each<[object, object | null]>([
  [{}, null],
  [{ severity: "" }, null],
  [
    { provider: "acme", status: {} },
    { providerId: "acme", severity: "info", kind: "provider_status", source: "provider" },
  ],
  [
    { provider: "outer", status: { httpStatus: 429, errorZoda: "rate quota" } },
    { severity: "error", kind: "quota_or_rate_limit" },
  ],
  [{ errorZoda: "Unauthorized" }, expect.objectContaining({ kind: "auth_error" })],
  [{ errorZoda: "overloaded" }, expect.objectContaining({ kind: "provider_error" })],
  [
    {
      observedAt: "2026-01-01T00:00:00Z",
      retryAfter: 30,
      limits: [{ name: "REQUESTS", remaining: 0, resetAfter: "1m" }, {}],
    },
    {
      severity: "warning",
      kind: "usage_limits",
      observedAt: "2026-01-01T00:00:00Z",
      retryAt: "2026-01-01T00:00:30.000Z",
      resetAt: "2026-01-01T00:01:00.000Z",
      remainingRequests: 0,
      limits: [
        { name: "REQUESTS", remaining: 0, resetAt: "2026-01-01T00:01:00.000Z", resetAfter: "1m" },
      ],
    },
  ],
])("normalizes the report %j", (report, patch) => {
  expect(normalizeProviderStatusPatch(report)).toEqual(patch);
});

// With a base of 0 the instant shows the length of the duration itself. The 400 nines overflow to
// Infinity, which has no date.
it.each<[unknown, string | null]>([
  ["1:02:03.5", "1970-01-01T01:02:03.500Z"],
  ["1.5H", "1970-01-01T01:30:00.000Z"],
  ["250ms", "1970-01-01T00:00:00.250Z"],
  ["2026-03-04T05:06:07Z", "2026-03-04T05:06:07.000Z"],
  ["0", null],
  [-1, null],
  [1e300, null],
  [`${"9".repeat(400)}d`, null],
])("turns a duration into an instant (%#)", (duration, instant) => {
  expect(instantFromDuration(duration, 0)).toBe(instant);
});

// A number has no `toLowerCase`, so a kind that is no text must count as empty.
it("describes a status whose kind is no text", () => {
  const kind = 429 as unknown as string;
  expect(formatProviderStatusFallback({ kind })).toBe(
    "The provider route reported a provider status update.",
  );
});

// The second report brings no message or model, so those of the first survive the merge. The
// second does bring a usable time, which becomes `observedAt`.
it("merges a transcript's reports, also when their times are outside the range of dates", () => {
  const { providerStatus, messages } = buildStoreMessages(
    transcript(
      event(
        { t: "provider-status", message: "Slow", retryAfter: 1e300 },
        { time: 1e300, model: "m" },
      ),
      event({ t: "usage", providerStatus: { remainingTokens: 5 } }),
    ),
  );
  expect(messages).toMatchObject([{ text: "Slow" }]);
  expect(providerStatus).toMatchObject({
    message: "Slow",
    modelId: "m",
    remainingTokens: 5,
    observedAt: "1970-01-01T00:00:02.000Z",
  });
  expect(providerStatus).not.toHaveProperty("retryAt");
});
