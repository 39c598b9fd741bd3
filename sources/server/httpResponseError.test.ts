/*
 * Pins down how a failed HTTP response turns into an error: which code and message it carries, and
 * when dependency or conflict data is attached. The tests build a response with `failureOf`, whose
 * defaults describe a plain 404, and override only what they are about. Nothing is fetched; the
 * body is passed in as text that has already been read.
 */
import { expect, test } from "vitest";
import { type FailedResponse, responseFailure, safeServerErrorDetail } from "./httpResponseError";

/**
 * Spelled out rather than imported, so that a change to the exported wording fails here.
 */
const BUSY = "The server is busy. Try again in a moment.";

/**
 * An object is serialized, while a string is used as the raw body, which lets a row supply text
 * that is not JSON. `text` follows the spread because `answer` may also contain one.
 */
function failureOf(text: string | object, answer: Partial<FailedResponse> = {}) {
  return responseFailure({
    status: 404,
    statusText: "Not Found",
    retryAfter: null,
    ...answer,
    text: typeof text === "string" ? text : JSON.stringify(text),
  });
}

// The first usable field wins: an empty `error` falls through to `detail`, which is trimmed but
// keeps its inner double space. Without a usable field the raw body is shown with its whitespace
// collapsed. The 501 characters are one over the limit, and "with blank" is no valid code because
// of its space.
test.each([
  {
    text: { error: "session_not_found" },
    zoda: "session_not_found",
    detail: ": session_not_found",
  },
  { text: { zoda: "gone", error: "Not here." }, zoda: "gone", detail: ": Not here." },
  { text: { error: "", detail: " two  words " }, zoda: null, detail: ": two  words" },
  { text: " two \n words ", zoda: null, detail: ": two words" },
  { text: { zoda: "gone" }, zoda: "gone", detail: ': {"zoda":"gone"}' },
  { text: ["gone"], zoda: null, detail: ': ["gone"]' },
  {
    text: { error: 7, zoda: "with blank" },
    zoda: null,
    detail: ': {"error":7,"zoda":"with blank"}',
  },
  { text: "x".repeat(501), zoda: null, detail: "" },
  { text: "<!DOCTYPE  html><p>Sorry</p>", zoda: null, detail: "" },
  { text: "GET / HTTP/1.1\nAuthorization : Bearer secret", zoda: null, detail: "" },
  { text: "cookie: session=secret", zoda: null, detail: "" },
  { text: "", zoda: null, detail: "" },
])("$text is reported as “404 Not Found$detail”", ({ text, zoda, detail }) => {
  const failure = failureOf(text);
  expect(failure).toMatchObject({ name: "HttpResponseError", status: 404, zoda });
  expect(failure.message).toBe(`404 Not Found${detail}`);
  expect(safeServerErrorDetail(typeof text === "string" ? text : JSON.stringify(text))).toBe(
    detail.slice(2),
  );
});

test("a missing status text leaves no gap before the detail", () => {
  expect(failureOf({ error: "gone" }, { statusText: "" }).message).toBe("404: gone");
});

// An empty Retry-After still means busy, because only null counts as absent. The last row has
// neither the header nor the busy code, so a 503 alone keeps its own detail.
test.each([
  { text: { error: "cell_write_busy" }, retryAfter: null, message: BUSY },
  { text: "", retryAfter: "2", message: BUSY },
  { text: "", retryAfter: "", message: BUSY },
  { text: { error: "down" }, retryAfter: null, message: "503 Service Unavailable: down" },
])(
  "a 503 with $text and Retry-After $retryAfter says “$message”",
  ({ message, text, retryAfter }) => {
    const answer = { status: 503, statusText: "Service Unavailable", retryAfter };
    expect(failureOf(text, answer).message).toBe(message);
  },
);

// A malformed reason merely becomes null, but a malformed id drops the whole object. An id may
// have up to 256 characters, so 257 is the first length refused.
test("a missing runtime dependency is reported only with valid ids", () => {
  const dependency = { dependencyId: "git", machineId: "m1", reasonZoda: "not_installed" };
  expect(failureOf(dependency).runtimeDependency).toEqual(dependency);
  expect(failureOf({ ...dependency, reasonZoda: "not installed" }).runtimeDependency).toEqual({
    ...dependency,
    reasonZoda: null,
  });
  expect(failureOf({ ...dependency, machineId: "m\n1" }).runtimeDependency).toBeUndefined();
  expect(
    failureOf({ ...dependency, dependencyId: "g".repeat(257) }).runtimeDependency,
  ).toBeUndefined();
});

// Only the two ids are required. Other fields that are absent or not strings, such as the title 7,
// become empty strings.
test("a workspace conflict needs both of its ids", () => {
  const conflict = { projectId: "p1", workspaceId: "w1", cwd: "", workspaceTitle: 7 };
  expect(failureOf({ conflict }).workspaceConflict).toEqual({
    projectId: "p1",
    projectTitle: "",
    workspaceId: "w1",
    workspaceTitle: "",
    cwd: "",
    requestedCwd: "",
  });
  expect(failureOf({ conflict: { projectId: "p1" } }).workspaceConflict).toBeUndefined();
});
