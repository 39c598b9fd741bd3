/*
 * Pins down the edge cases of the small helpers for bytes, records, times and request paths. The
 * encoders are compared with Buffer, while the decoders and parsers must answer null to malformed
 * input. The path functions throw instead, so a refused value never reaches a request.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import {
  decodeAnyBase64,
  decodeBase64,
  decodeBase64Url,
  decodeHex,
  decodeUtf8,
  encodeBase64,
  encodeBase64Url,
  encodeHex,
  equalBytes,
} from "./bytes";
import { isBoundedText, lookUp, textOf } from "./records";
import { formatDate, parseIsoTime, timestampOr, toIsoTime } from "./time";
import { actionPath, pathSegment, verbatimPathSegment, withoutTrailingSlashes } from "./urlPath";

test("base64 matches the platform's encoding at every length", () => {
  for (let length = 0; length < 12; length += 1) {
    // The typed array keeps each value modulo 256, so the bytes run 250, 31, 68 and so on. Lengths
    // 0 to 11 cover the empty input and each remainder of a division by three, on which the
    // padding depends.
    const bytes = Uint8Array.from({ length }, (_, index) => 250 + index * 37);
    const standard = Buffer.from(bytes).toString("base64");
    const urlSafe = Buffer.from(bytes).toString("base64url");
    expect(encodeBase64(bytes)).toBe(standard);
    expect(encodeBase64Url(bytes)).toBe(urlSafe);
    for (const decoded of [
      decodeBase64(standard),
      decodeBase64Url(urlSafe),
      decodeAnyBase64(standard),
      decodeAnyBase64(urlSafe),
    ]) {
      expect(decoded).toEqual(bytes);
    }
  }
});

// "AB==" has the right shape, but two characters carry 12 bits for one byte, and the four left
// over from "B" (000001) are not zero.
test.each(["A", "AB", "AB=", "AB=A", "A===", "====", "AA\nA", "AAé=", "AB=="])(
  "standard base64 rejects %j",
  (text) => expect(decodeBase64(text)).toBeNull(),
);

// Padding and the characters "+" and "/" belong to the standard form only. "QR" fails for its
// leftover bits, as "R" is 010001; "QQ" would pass.
test.each(["A", "QQ==", "QQ+/", "QR", "Q Q"])("URL-safe base64 rejects %j", (text) =>
  expect(decodeBase64Url(text)).toBeNull(),
);

test("hex strings and invalid UTF-8", () => {
  expect(decodeHex("0aFF")).toEqual(Uint8Array.of(10, 255));
  expect(encodeHex(Uint8Array.of(10, 255))).toBe("0aff");
  expect([decodeHex("0"), decodeHex("0g")]).toEqual([null, null]);
  // 0xC3 opens a sequence of two bytes, but 0x28 is no continuation byte.
  expect(decodeUtf8(Uint8Array.of(0xc3, 0x28))).toBeNull();
  expect(equalBytes(Uint8Array.of(1, 2), Uint8Array.of(1, 3))).toBe(false);
});

test("lookups ignore inherited keys, and a blank string counts as missing", () => {
  // Each plain object inherits "constructor", so a bare property read would find a function here.
  expect(lookUp({ known: 1 }, "constructor")).toBeUndefined();
  const record = { name: " Zoda\n", blank: " ", count: 3 };
  expect(["name", "blank", "count", "missing"].map((name) => textOf(record, name))).toEqual([
    "Zoda",
    null,
    null,
    null,
  ]);
});

test.each([
  ["abc", true],
  ["", false],
  ["abcd", false],
  ["a\u007f", false],
  ["a\n", false],
  [3, false],
])("bounded text of at most 3: %j is %s", (value, expected) => {
  expect(isBoundedText(value, 3)).toBe(expected);
});

test("an id cannot escape its segment of a request path", () => {
  expect(pathSegment("a/b:c d")).toBe("a%2Fb%3Ac%20d");
  expect(verbatimPathSegment("env:1")).toBe("env:1");
  // Escaped dots are missing from this list because encodeURIComponent turns "%2e" into "%252e",
  // which is no dot segment any more.
  for (const id of [".", ".."]) expect(() => pathSegment(id)).toThrow("path");
  // ".\t." is caught as a control character, and ".. " only because the value is trimmed before
  // the comparison.
  for (const id of [".", "..", "%2e%2E", ".%2e", "a/b", "a\\b", "a?b", "a#b", ".\t.", ".. "]) {
    expect(() => verbatimPathSegment(id)).toThrow("path");
  }
});

test("an action may hold several words, but cannot climb or end the path", () => {
  for (const action of ["set-default", "Retry_2", "targets/v2/run"]) {
    expect(actionPath(action)).toBe(action);
  }
  // "a\n" is refused because "$" without the multiline flag matches at the very end only, not
  // before a final line break.
  for (const action of ["", "..", "../kv", "a//b", "/a", "a/", "a%2fb", "a?b", "a\n"]) {
    expect(() => actionPath(action)).toThrow("path");
  }
});

// An offset of +01:00 moves 10:00 back to 09:00 UTC, and ".5" means 500 milliseconds. A bare date
// has no time zone, so parseIsoTime gives null, although timestampOr accepts one.
test.each([
  ["2026-02-28T10:00:00Z", Date.UTC(2026, 1, 28, 10)],
  ["2026-02-28T10:00:00.5+01:00", Date.UTC(2026, 1, 28, 9, 0, 0, 500)],
  ["2026-02-30T10:00:00Z", null],
  ["2026-02-28T25:00:00Z", null],
  ["2026-02-28", null],
  [5, null],
])("the ISO time %s", (text, time) => expect(parseIsoTime(text)).toBe(time));

test("impossible dates are refused where the engine rolls them over", () => {
  // This parser rolls each field over, as Date.UTC does: 29 February 2026 becomes 1 March. A null
  // below therefore comes from the checks made before parsing, not from the engine.
  vi.spyOn(Date, "parse").mockImplementation((text) => {
    const [year = 0, month = 1, ...rest] = text.match(/\d+/g)?.map(Number) ?? [];
    return Date.UTC(year, month - 1, ...rest);
  });
  // Runs even when an expectation fails, so later tests get the real Date.parse back.
  onTestFinished(() => void vi.restoreAllMocks());
  expect(parseIsoTime("2026-12-31T23:59:59Z")).toBe(Date.UTC(2026, 11, 31, 23, 59, 59));
  expect(timestampOr("2026-12-31", null)).toBe(Date.UTC(2026, 11, 31));
  for (const text of [
    "2026-13-01T00:00:00Z",
    "2026-00-01T00:00:00Z",
    "2026-02-29T00:00:00Z",
    "2026-01-01T24:00:00Z",
    "2026-01-01T00:60:00Z",
    "2026-01-01T00:00:60Z",
    "2026-01-01T00:00:00+24:00",
  ]) {
    expect(parseIsoTime(text), text).toBeNull();
  }
  expect(timestampOr("2026-13-01", null)).toBeNull();
  // The hour is also checked behind a blank instead of "T".
  expect(timestampOr("2026-01-01 25:00", null)).toBeNull();
});

test("a time outside the range of Date is not formatted", () => {
  expect(toIsoTime(Number.NaN)).toBeNull();
  // Date ends at 8.64e15 milliseconds on either side of the epoch.
  expect(formatDate(9e15, { year: "numeric" }, "unknown")).toBe("unknown");
});

test("trailing slashes are trimmed, however many slashes stand before them", () => {
  expect(withoutTrailingSlashes("///")).toBe("");
  // A backtracking pattern such as /\/+$/ would run into the test's time limit here.
  const address = `https://a${"/".repeat(300_000)}b`;
  // Only the two slashes at the end go; the 300,000 before the "b" stay.
  expect(withoutTrailingSlashes(`${address}//`)).toHaveLength(address.length);
});
