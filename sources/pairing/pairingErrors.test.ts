/*
 * Pins down which sentence a user sees for each kind of pairing failure. The tables feed
 * `pairingErrorMessage` raw errors, strings and response bodies, and the last cases cover bare
 * error codes and nested wrappers. The order of checks in the code under test matters, since some
 * texts match more than one pattern.
 */
import { expect, it } from "vitest";
import { pairingErrorMessage, shownPairingError } from "./pairingErrors";

/**
 * Repeated here in full because the module does not export them, so a change of wording has to be
 * made in both places.
 */
const unavailable = "This code isn’t available. Check it, or create a new code on your computer.";
const expired = "This pairing request expired. Create a new code on your computer and try again.";
const unreachable = "Couldn’t connect to the pairing service. Check your connection and try again.";
const incomplete = "Couldn’t complete pairing. Try again, or create a new code on your computer.";

it.each([
  ["a relay's JSON", 'Cloud pairing failed: {"message":"Mailbox not found"}', unavailable],
  ["a bare status", new Error("Cloud pairing failed: HTTP 404"), unavailable],
  ["an expired pairing", new Error("Device pairing expired before it was approved."), expired],
  ["a lost connection", new TypeError("Network request failed"), unreachable],
  ["a time-out", { error: "The operation timed out" }, unreachable],
  ["another status", "HTTP 500", incomplete],
  ["a status inside a text", "The relay said HTTP/1.1 502.", incomplete],
  ["a page", "<!doctype html><p>Oops</p>", incomplete],
  ["a script error", "TypeError: value is not a function", incomplete],
  ["a trace", "failed at claim (index.js:1)", incomplete],
  ["JSON without a reason", '{"ok":false}', incomplete],
  ["too much", "a".repeat(300), incomplete],
  ["nothing", undefined, incomplete],
])("turns %s into a user-facing message", (_name, error, sentence) => {
  expect(pairingErrorMessage(error)).toBe(sentence);
});

// The first sentence also matches the time-out pattern, so it survives only because the claim
// prefixes are tested before it. The last one mentions a pairing code but no failure word such as
// "expired", so it is not taken for an unavailable code.
it.each([
  "Timed out waiting for the paired desktop to finish sign-in. Keep Zanvo open on that computer, then pair again.",
  "Pairing stopped because the server identity or protocol does not match the Connect payload.",
  "Enter the cloud pairing code from the other device.",
])("passes through unchanged: %s", (sentence) => {
  expect(pairingErrorMessage(new Error(sentence))).toBe(sentence);
});

// `pairingErrorMessage` keeps the code so that callers can still tell refusals apart;
// `shownPairingError` swaps it for a sentence.
it("replaces a bare code only where it is shown", () => {
  const refusal = { error: "local_pairing_unavailable" };
  expect(pairingErrorMessage(refusal)).toBe("local_pairing_unavailable");
  expect(shownPairingError(refusal)).toBe(incomplete);
  expect(shownPairingError(new TypeError("Network request failed"))).toBe(unreachable);
});

// Three passes are needed: the outer prefix and its JSON, then the JSON string held in `error`,
// then the second prefix inside `detail`.
it("unwraps nested wrappers", () => {
  const inner = JSON.stringify({ detail: "device pairing failed: Ask the owner." });
  expect(pairingErrorMessage(`Device pairing failed : ${JSON.stringify({ error: inner })}`)).toBe(
    "Ask the owner.",
  );
});
