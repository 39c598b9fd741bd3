/*
 * Pins the rounding limits of the "last used" labels and the names generated from account ids. The
 * expected names depend on both the hash and the order of the suffixes, so changing either one
 * shows up here.
 */
import { afterEach, expect, test, vi } from "vitest";
import { accountDisplayName, accountLastUsedLabel, randomAccountName } from "./accountNames";

afterEach(() => vi.restoreAllMocks());

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

// Each unit is rounded from the one before it. 35 h 30 min is 2130 minutes, which rounds to 36
// hours; that is no longer below 36, and 36 / 24 = 1.5 rounds to 2 days. The negative age is a
// last use in the future, which counts as zero.
test.each([
  [-DAY, "Last used just now"],
  [29 * SECOND, "Last used just now"],
  [30 * SECOND, "Last used 1 min ago"],
  [59 * MINUTE + 30 * SECOND, "Last used 1 h ago"],
  [89 * MINUTE, "Last used 1 h ago"],
  [90 * MINUTE, "Last used 2 h ago"],
  [35 * HOUR + 30 * MINUTE, "Last used 2 days ago"],
  [59 * DAY, "Last used 59 days ago"],
])("an account used %i ms ago reads %j", (ago, label) => {
  const now = Date.UTC(2026, 4, 1);
  expect(accountLastUsedLabel(now - ago, now)).toBe(label);
});

test('shows a date for an old last use, and "Not used yet" for none', () => {
  // Sixty days is the first age that shows a date; the table above ends at 59.
  const lastUse = new Date(2026, 0, 31, 12).getTime();
  expect(accountLastUsedLabel(lastUse, lastUse + 60 * DAY)).toBe(
    `Last used ${new Date(lastUse).toLocaleDateString()}`,
  );
  expect([undefined, null, 0, Number.NaN].map((time) => accountLastUsedLabel(time))).toEqual(
    Array(4).fill("Not used yet"),
  );
});

// The default name is replaced only if it carries the fingerprint of the same id, as the second
// and third rows show. For "abc" the hash is 96354, and 96354 % 16 = 2 selects "saurus".
test.each([
  [" Ada ", "acct_7f3c9a1b22", "Ada"],
  ["Account 7f3c9a1b", "acct_7f3c9a1b22", "Zanvotron"],
  ["Account 7f3c9a1b", "acct_other", "Account 7f3c9a1b"],
  ["  ", "abc", "Zanvosaurus"],
  ["", "", "Zanvonaut"],
  ["", "acct_🦊fox", "Zanvopunk"],
])("the account %j with the id %j is called %j", (name, id, shown) => {
  expect(accountDisplayName(name, id)).toBe(shown);
});

test("a new account can get any of the names", () => {
  const random = vi.spyOn(Math, "random");
  const nameAt = (share: number) => {
    random.mockReturnValue(share);
    return randomAccountName();
  };
  // The two ends of the range: 0.99999 * 16 is just under 16 and rounds down to 15, the last
  // suffix.
  expect([0, 0.99999].map(nameAt)).toEqual(["Zanvonaut", "Zanvojet"]);
});
