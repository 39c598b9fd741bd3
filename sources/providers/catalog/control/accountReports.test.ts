import { describe, expect, test } from "vitest";
import { parseProviderAccountStatus } from "./accountStatus";
import { parseProviderAccountUsageMonth } from "./usageMonth";

describe("account status", () => {
  const parse = (changes: object) =>
    parseProviderAccountStatus(
      {
        status: "ok",
        identity: { providerId: "acme", integrationAccountId: "i1" },
        fetchedAt: "now",
        source: { kind: "api", provider: "acme" },
        isStale: false,
        ...changes,
      },
      "i1",
    );

  test.each([
    { identity: { providerId: "acme", integrationAccountId: "i2" } },
    { limits: [null] },
    { money: {} },
    { isStale: null },
  ])("%j fails the response", (changes) => {
    expect(() => parse(changes)).toThrow("Provider account status response was invalid.");
  });

  test("optional members that break their rule are dropped one by one", () => {
    const status = parse({
      limits: [{ id: "", label: "Week", usedPercent: 150, used: 3, modelIds: ["a", 1] }],
      money: null,
      plan: [],
      detail: " two\n  lines ",
      error: { zoda: "quota", message: "Cookie : x" },
    });
    expect(status.limits).toEqual([{ id: "", label: "Week", used: 3, modelIds: ["a"] }]);
    expect([status.money, status.plan, status.detail, status.error]).toEqual([
      [],
      undefined,
      "two lines",
      { code: "quota" },
    ]);
  });

  test.each([
    "Bearer abc",
    "Authorization: Basic abc",
    "<HTML>",
    `key sk-${"a".repeat(8)}`,
    `AIza${"a".repeat(20)}`,
    "x".repeat(241),
  ])("the text %s is withheld", (text) => {
    const { detail, error } = parse({
      detail: text,
      error: { code: `Failed: ${text}`, message: text },
    });
    expect([detail, error]).toEqual([undefined, undefined]);
  });
});

describe("monthly usage", () => {
  const tokens = { promptTokens: null, completionTokens: 1, totalTokens: 1 };
  const usage = {
    integrationAccountId: "i1",
    coverage: "recorded-events-only",
    monthUtc: "2025-12",
    fromUnixMs: Date.UTC(2025, 11),
    toExclusiveUnixMs: Date.UTC(2026, 0),
    attributedCalls: 7,
    recordedSessions: 2,
    unallocatedUsageEvents: 0,
    ...tokens,
    models: [
      { model: null, calls: 3, ...tokens },
      { model: "a", calls: 4, ...tokens },
    ],
  };
  const lastMoment = usage.toExclusiveUnixMs - 1;

  test("holds until the month ends", () => {
    expect(parseProviderAccountUsageMonth(usage, "i1", lastMoment)).toEqual(usage);
    expect(() => parseProviderAccountUsageMonth(usage, "i1", lastMoment + 1)).toThrow(
      "does not match this account and month",
    );
  });

  test.each([
    [{ models: [{ model: 1 }] }, "Invalid recorded model usage."],
    [{ integrationAccountId: "i2" }, "Recorded usage does not match this account and month."],
    [{ models: [{ model: "a", calls: 7 }] }, "Invalid recorded account usage."],
    [{ attributedCalls: 8, totalTokens: -1 }, "Invalid recorded account usage coverage."],
    [{ recordedSessions: 8 }, "Invalid recorded account usage coverage."],
  ])("%j is refused", (changes, message) => {
    expect(() =>
      parseProviderAccountUsageMonth({ ...usage, ...changes }, "i1", lastMoment),
    ).toThrow(message);
  });
});
