/*
 * Tests the read markers through their public functions: what makes a session unread, how markers
 * rise, how stored text loads and how the cap behaves. Each test works on a fresh account, checks
 * the markers in memory or in local storage, and counts commits through a subscribed listener
 * where repeated writes matter.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import {
  getSessionReadMarkers,
  isSessionUnread,
  markSessionRead,
  rememberSessionBaselines,
  subscribeSessionReadState,
} from "./readMarkers";

/** Markers are cached for the life of the process, so every test has its own account. */
let accountNumber = 0;
const account = () => `a.${accountNumber}`;
const storageKey = () => `zanvo-zoda.account.a%2E${accountNumber}.zanvo-code:session-read:v1`;
const markers = () => getSessionReadMarkers(account());

beforeEach(() => {
  accountNumber += 1;
});
// Without this, the `setItem` that throws would stay in place and break the later tests that fill
// the storage.
afterEach(() => vi.restoreAllMocks());

function countCommits() {
  const listener = vi.fn();
  onTestFinished(subscribeSessionReadState(listener));
  return listener;
}

// The last two ids are names that plain objects inherit, so they fail if a lookup does not stick
// to own properties.
test.each(["s1", "constructor", "__proto__"])(
  "only activity after the baseline makes %s unread",
  (id) => {
    const later = { id, updatedAt: 5, lastMessageAt: 9 };
    expect(isSessionUnread(later, markers(), null)).toBe(false);
    rememberSessionBaselines([{ id, updatedAt: 5 }], account());
    // The second call must leave the baseline at 5; raising it to 9 would hide the new activity.
    rememberSessionBaselines([later], account());
    expect(isSessionUnread(later, markers(), null)).toBe(true);
    expect(isSessionUnread(later, markers(), id)).toBe(false);
    markSessionRead(id, 9, account());
    expect(isSessionUnread(later, markers(), null)).toBe(false);
    expect(localStorage.getItem(storageKey())).toBe(`{"${id}":9}`);
    expect(getSessionReadMarkers("another")).toEqual({});
  },
);

test("a marker only rises, also when the storage is full", () => {
  vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new Error("full");
  });
  const commits = countCommits();
  // Only the first 5 commits: the second is equal, 4 is lower and NaN is not finite.
  for (const marker of [5, 5, 4, Number.NaN]) markSessionRead("s", marker, account());
  markSessionRead("s", 6, null);
  expect(markers()).toEqual({ s: 5 });
  expect(commits).toHaveBeenCalledOnce();
});

test.each([
  ['{"a":1,"b":"2","":3,"c":null}', { a: 1 }],
  ["[1]", {}],
  ["{", {}],
])("the stored text %s loads as %j", (text, loaded) => {
  localStorage.setItem(storageKey(), text);
  expect(markers()).toEqual(loaded);
});

test.each([
  ["distinct", (index: number) => index],
  ["equal", () => 7],
])("listing more than 1000 sessions with %s times commits once", (_, timeOf) => {
  const sessions = Array.from({ length: 1005 }, (_, n) => ({ id: `s${n}`, updatedAt: timeOf(n) }));
  const commits = countCommits();
  for (let call = 0; call < 5; call += 1) rememberSessionBaselines(sessions, account());
  expect(commits).toHaveBeenCalledOnce();
  // The cap forgets s0 to s4, which have the lowest times or, when all are equal, come first.
  // Later calls add them again and lose them again, so nothing changes and no commit follows.
  expect(Object.keys(markers())).toEqual(sessions.slice(5).map(({ id }) => id));
});
