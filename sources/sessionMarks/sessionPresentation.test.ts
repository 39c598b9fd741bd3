/*
 * Checks the rules behind session and project marks with tables of inputs and expected results,
 * without rendering anything. A session's colour starts from a hash of its key and then gives way
 * to sessions created shortly before it, or to the others in a list. The hash is therefore tested
 * without installing a store, and the avoidance with one set up through the test host.
 */
import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { afterEach, expect, test } from "vitest";
import { activityAge, formatNotificationAge, formatSidebarNotificationBadgeCount } from "./ages";
import { projectChipTint, projectColor, projectInitials } from "./projectIdentity";
import { deriveSessionActivityStatus, type MarkedSession } from "./sessionActivity";
import {
  distinctSessionAccents,
  SESSION_ACCENT_PALETTE,
  sessionColours,
  sessionMarkColor,
} from "./sessionColors";
import { desktopSessionIdentityMetrics, getSessionIdentity, sessionTitle } from "./sessionIdentity";

// Sessions left in a store could shift the colours that another test expects.
afterEach(() => clearDefaultZanvoZodaHost());

// A warning loses to thinking but beats turnInFlight, while awaiting beats both. A requests record
// counts as awaiting only when it has an entry.
test.each<[MarkedSession, string]>([
  [{}, "idle"],
  [{ thinking: true, agentState: { requests: { r1: {} } } }, "awaiting"],
  [{ thinking: true, attention: "awaiting" }, "awaiting"],
  [{ thinking: true, attention: "error" }, "error"],
  [{ thinking: true, attention: "warning" }, "running"],
  [{ turnInFlight: true, attention: "warning" }, "warning"],
  [{ turnInFlight: true, attention: "awaiting" }, "awaiting"],
  [{ turnInFlight: true, agentState: { requests: {} } }, "running"],
])("the status of %j is %s", (session, status) => {
  expect(deriveSessionActivityStatus(session)).toBe(status);
});

test("a key's own colour matches the hash computed in exact arithmetic", () => {
  const keys = [
    "",
    "a",
    "b",
    "😀x",
    ...Array.from({ length: 200 }, (_, n) => `session-${n * 7919}`),
  ];
  // The product of a 32-bit hash and this factor can pass 2^53, where ordinary numbers lose low
  // bits; BigInt keeps them.
  const exact = (key: string) => {
    // Spreading the key yields code points, so an emoji is one step and adds only its high
    // surrogate.
    const add = (sum: bigint, character: string) => sum * 31n + BigInt(character.charCodeAt(0));
    // Cutting to 32 bits once at the end gives the same result as wrapping after each step.
    const hash = BigInt.asUintN(32, [...key].reduce(add, 0n));
    return SESSION_ACCENT_PALETTE[
      Number((BigInt.asUintN(32, (hash ^ (hash >> 15n)) * 739982445n) >> 8n) % 9n)
    ];
  };
  expect(keys.map(sessionMarkColor)).toEqual(keys.map(exact));
  // For "a", 97 × 739982445 modulo 2^32 is 3058820429; shifted right by 8 that is 11948517, which
  // is 0 modulo 9 and picks the first colour.
  expect(["a", "b", "c"].map(sessionMarkColor)).toEqual(["#22D3EE", "#D6A06B", "#3B82F6"]);
});

test("a session avoids the colours of the three sessions created before it", () => {
  // All of these except b hash to the same colour. l, m and y must each move on, but ah gets it
  // back because the three before it are m, y and b.
  const ids = ["a", "l", "m", "y", "b", "ah"];
  const { store } = setTestHost();
  // The rows are applied newest first, so the result has to follow createdAt and not the order of
  // arrival.
  store
    .getSnapshot()
    .applySessions(ids.map((id, index) => ({ id, createdAt: index + 1 })).reverse());
  expect(ids.map(sessionMarkColor)).toEqual([
    "#22D3EE",
    "#22C55E",
    "#C084FC",
    "#F472B6",
    "#D6A06B",
    "#22D3EE",
  ]);
  const { sessions } = store.getSnapshot();
  // Compares identity: asking again for the same sessions must return the same object.
  expect(sessionColours(sessions)).toBe(sessionColours(sessions));
  expect(sessionColours(Object.fromEntries(sessions))).toEqual(sessionColours(sessions));
});

test("a list gets distinct colours until the palette is used up", () => {
  const candidates = Array.from({ length: 300 }, (_, n) => `s${n}`);
  // Ten IDs that all want entry 7 receive 7, 8 and 0 to 6; the tenth starts again at 7.
  const alike = candidates.filter((id) => sessionMarkColor(id) === "#3B82F6").slice(0, 10);
  expect([...distinctSessionAccents(alike).values()]).toEqual([
    ...SESSION_ACCENT_PALETTE.slice(7),
    ...SESSION_ACCENT_PALETTE.slice(0, 8),
  ]);
});

// A filled title stays as it is, spaces included. Otherwise the summary, the last folder of cwd
// and the first eight characters of the ID follow in turn.
test.each([
  [{ title: "Title ", summary: { text: "Summary" } }, "Title "],
  [{ title: "Title (fork) (fork)" }, "Title (fork) (fork)"],
  [{ title: "", summary: { text: "Summary" } }, "Summary"],
  [{ title: { not: "text" }, zodaConfig: { cwd: "C:\\work\\app\\" } }, "app"],
  [{ zodaConfig: { cwd: "/" } }, "01234567"],
])("a session with metadata %j is titled %s", (metadata, title) => {
  expect(sessionTitle({ id: "0123456789", metadata })).toBe(title);
});

// An orchestrator that is not text, such as 7, gives way to the fallback.
test.each([
  ["group", "chat", "group"],
  ["magentic", undefined, "magentic"],
  [7, "chat", "chat"],
  ["solo", undefined, "single-agent"],
])("orchestrator %s with fallback %s is of kind %s", (orchestrator, fallback, kind) => {
  expect(getSessionIdentity({ metadata: { zodaConfig: { orchestrator } } }, fallback).kind).toBe(
    kind,
  );
});

test.each([
  [3, { columnWidth: 16, totalHeight: 31, ringSize: 11, sealSize: 10 }],
  [19.5, { columnWidth: 20, totalHeight: 31, ringSize: 11, sealSize: 11 }],
  [32, { columnWidth: 32, totalHeight: 47, ringSize: 18, sealSize: 18 }],
])("identity metrics of a column of %d", (width, metrics) => {
  expect(desktopSessionIdentityMetrics(width)).toMatchObject(metrics);
});

// The age is passed as the current time against a time of 0, so a negative one lies in the future.
// Minutes are rounded from 45 seconds on: 0.75 becomes 1m and 59.5 becomes 60m, not 1h. At 14 days
// the local date takes over.
test.each([
  [-5000, "now", "now"],
  [44_999, "now", "now"],
  [45_000, "1m", "1m ago"],
  [59.5 * 60_000, "60m", "60m ago"],
  [3 * 3_600_000, "3h", "3h ago"],
  [13.5 * 86_400_000, "14d", "14d ago"],
  [14 * 86_400_000, new Date(0).toLocaleDateString(), new Date(0).toLocaleDateString()],
])("an age of %d ms reads %s", (age, short, long) => {
  expect([formatNotificationAge(0, age), activityAge(0, age)]).toEqual([short, long]);
});

test("badge counts stop at 99", () => {
  expect([0, 99, 100].map(formatSidebarNotificationBadgeCount)).toEqual(["0", "99", "99+"]);
});

test("project initials and colours", () => {
  // Two words give their first letters and a single word its first two. The last title consists of
  // surrogate pairs, which a cut by UTF-16 units would split.
  const titles = ["Mobile App", "web-app beta", "api", "x", "--", "𐐨𐐩𐐪"];
  expect(titles.map(projectInitials)).toEqual(["MA", "WA", "AP", "X", "•", "𐐀𐐁"]);
  // U+1F601 is 1 modulo 8, while its high surrogate is 5.
  expect(["abc", "😁"].map(projectColor)).toEqual(["#C7992E", "#40BA8A"]);
  expect(projectChipTint("", "dark")).toMatchObject({
    text: "rgb(156, 196, 245)",
    badge: "#66A4F0",
  });
  expect(projectChipTint("", "light")).toMatchObject({
    text: "rgb(41, 66, 96)",
    icon: "rgb(46, 74, 108)",
  });
});
