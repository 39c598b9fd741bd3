/*
 * Checks the texts, colours and clock choice behind message headers and footers, along with the
 * emblem helpers and the press tracker. Most cases are tables of boundary values fed straight to
 * plain functions, without rendering anything. The age tests share one fixed moment and pass it
 * in, so the real clock does not affect them. The clock test replaces the browser languages and
 * the time zone, which the hook below restores after each test.
 */
import { afterEach, expect, test, vi } from "vitest";
import {
  getAgentZodaRoleMeta,
  getDefaultAgentZodaRoleMeta,
  normalizeAgentZodaAgentId,
} from "./agentRoles";
import { formatMessageTimestamp, getAgentMessageFooterParts } from "./footerParts";
import { formatTokens } from "./formatTokens";
import { formatLocalDateTime, formatLocalTime } from "./localTime";
import { PressTracker } from "./pressTracker";
import {
  providerEmblemMonogram,
  providerEmblemTint,
  providerEmblemTintFill,
} from "./providerEmblem";

afterEach(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});

/**
 * Month 5 is June. Noon in midyear keeps seven days back within 2030, while 200 days back falls in
 * December 2029 and so needs the year.
 */
const now = new Date(2030, 5, 20, 12).getTime();
const [MINUTE, HOUR, DAY] = [60_000, 3_600_000, 86_400_000];

// The rows sit on each side of the unit changes. The first is a time four minutes ahead, within
// the five minutes of skew that still read as "just now".
test.each([
  [-4 * MINUTE, "just now"],
  [MINUTE - 1, "just now"],
  [HOUR - 1, "59 min ago"],
  [HOUR, "1 hr ago"],
  [DAY - 1, "23 hrs ago"],
  [DAY, "1 day ago"],
  [7 * DAY - 1, "6 days ago"],
])("an age of %i ms reads %s", (age, label) => {
  expect(formatMessageTimestamp(now - age, now)).toBe(label);
});

test.each([
  [-6 * MINUTE, false],
  [7 * DAY, false],
  [200 * DAY, true],
])("an age of %i ms gives the date, with the year: %s", (age, withYear) => {
  // The expected text comes from the same formatter, so this checks the choice of format and year
  // under whatever locale runs the test.
  expect(formatMessageTimestamp(now - age, now)).toBe(
    formatLocalDateTime(new Date(now - age), withYear),
  );
});

// The last value exceeds the range of Date and becomes NaN. The token count is valid, which shows
// that it is dropped together with the time.
test.each([0, -1, Number.NaN, now * 1e6])("the time %d gives no footer parts", (timestamp) => {
  expect(Object.values(getAgentMessageFooterParts({ timestamp, footerTokens: 5 }))).toEqual([
    null,
    null,
    null,
  ]);
});

test("token counts", () => {
  // Rounding does not move a value to the next unit: 999.6 stays below the "k" branch and reads
  // "1000", and 999,999 reads "1000k".
  expect([999.6, 1234, 9999, 45_600, 999_999, 2_500_000, 0, "5"].map(formatTokens)).toEqual([
    "1000",
    "1.2k",
    "10.0k",
    "46k",
    "1000k",
    "2.5M",
    null,
    null,
  ]);
});

test.each([
  [["en-US"], "America/New_York", /^12:05\s\D/],
  [["en-US"], "Europe/Berlin", /^00:05$/],
  [["en-US", "de-DE"], "America/New_York", /^00:05$/],
  [["not a locale", "en-US"], "Pacific/Honolulu", /^12:05\s\D/],
])("the clock for %j in %s", (languages, zone, expected) => {
  vi.stubGlobal("navigator", { languages });
  vi.stubEnv("TZ", zone);
  // The date is built after the zone is stubbed, so that five past midnight is local to that zone.
  expect(formatLocalTime(new Date(2030, 0, 1, 0, 5))).toMatch(expected);
});

test.each([
  ["agent_root", null],
  ["agent_coder_12", { name: "Coder 12", avatarId: "zanvo-code-coder-12", color: "#B9E37D" }],
  ["coder_0", { color: "#B9E37D" }],
  [`agent_manager_${"aF".repeat(8)}`, { name: "Manager", avatarId: "zanvo-code-manager" }],
  [`agent_x_${"a".repeat(15)}`, { name: `X A${"a".repeat(14)}` }],
  ["agent_data_analyst", { name: "Data Analyst", avatarId: "zanvo-code-data_analyst" }],
])("the role of %s", (id, meta) => {
  // toMatchObject needs an object, so the result is wrapped to let the null of the root agent be
  // compared as well.
  expect({ meta: getAgentZodaRoleMeta(id) }).toMatchObject({ meta });
});

test("only the root agent takes the brand", () => {
  const brand = { label: " Acme ", accentColor: "red" };
  expect(getDefaultAgentZodaRoleMeta(" ", brand)).toEqual({
    name: "Acme",
    avatarId: "zanvo-code-root",
    color: "red",
  });
  expect(getDefaultAgentZodaRoleMeta("coder_3", brand).name).toBe("Coder 3");
  expect(normalizeAgentZodaAgentId("agent_data.analyst")).toBe("zanvo-code-data-analyst");
});

test("an emblem's tint, wash and monogram", () => {
  expect(providerEmblemTint({ accentColor: "#abc" })).toBe(providerEmblemTint({}));
  // Short hex is widened, an existing alpha is replaced by 0.16, and a colour name comes back
  // unchanged.
  expect(
    ["#7DB7FF", "#f00", "RGBA(1,2 , 3, 1)", "red"].map((color) => providerEmblemTintFill(color)),
  ).toEqual(["rgba(125, 183, 255, 0.16)", "rgba(255, 0, 0, 0.16)", "rgba(1, 2, 3, 0.16)", "red"]);
  // The second argument wins when given; otherwise the letter comes from the part after the slash.
  expect([
    providerEmblemMonogram("a/b", " c"),
    providerEmblemMonogram("a/b"),
    providerEmblemMonogram(),
  ]).toEqual(["C", "B", "•"]);
});

// Eight pixels is the last distance that still counts as still. The third row does not move at
// all, so the second finger alone ends the hold.
test.each([
  ["8 px", { pageX: 8, pageY: 0 }, true],
  ["9 px", { touches: [{ pageX: 0, pageY: 9 }] }, false],
  ["a second finger", { pageX: 0, pageY: 0, touches: [{}, {}] }, false],
])("a press after a move by %s", (_, move, isHeldStill) => {
  const press = new PressTracker();
  press.start({ pageX: 0, pageY: 0 });
  press.move(move);
  expect(press.isHeldStill).toBe(isHeldStill);
});
