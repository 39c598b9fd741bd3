/*
 * Checks the sentences that users see for failures, and how certain the wording is about whether
 * something was done.
 */
import { expect, test } from "vitest";
import { describeFailure, notDone } from "./describeFailure";

test.each([
  ["machine_offline", "The server answered “machine offline”."],
  ["forbidden", "The server answered “forbidden”."],
  ["HTTP 504", "The server answered “HTTP 504”."],
  ["<html><title>502 Bad Gateway</title></html>", "The server answered “502 Bad Gateway”."],
  ["cwd_not_found: The folder /a does not exist.", "The folder /a does not exist."],
  ["stop_pending", expect.stringMatching(/^The agent is still being stopped/)],
  [
    "connection timed out before welcome",
    expect.stringMatching(/^Your computer cannot be reached/),
  ],
  ["Too many requests", "Too many requests"],
])("the failure %j is put into words", (message, sentence) => {
  // Some rows hold a matcher instead of a string, which toEqual evaluates and toBe would not.
  expect(describeFailure(new Error(message))).toEqual(sentence);
});

// A 400 is a clear refusal. After a 504 the server may have acted although its answer was lost.
test.each([
  [400, "was not"],
  [504, "may not have been"],
])("after a response with the status %i, something %s done", (status, words) => {
  expect(notDone(Object.assign(new Error("No."), { status }))).toBe(words);
});
