/*
 * Runs failure texts, error objects and server addresses through the functions that decide what
 * the account gate tells the person. The tables pair each input with the expected kind, address or
 * verdict, and include near misses that must not match.
 */
import { shouldClearCloudPairingZoda } from "@zanvo/zoda/accountScreens/pairingCode";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { describe, expect, test } from "vitest";
import {
  describeAuthGateFailure,
  devTestPairingEnabled,
  displayServerUrl,
  isServerUnreachedError,
} from "./authGateFailure";

describe("a failure of the account gate", () => {
  // The last row fits two kinds, a failed fetch and a closed port. The server is checked first, so
  // it wins.
  test.each([
    [undefined, "account", "The account could not be opened."],
    [" Wrong PIN. ", "account", "Wrong PIN."],
    ["Account session RPC timed out: unlock", "account-connection", "stopped unexpectedly"],
    ["Account bootstrap failed: HTTP 502", "server-unavailable", "Could not connect"],
    [
      "TypeError: Failed to fetch. MessagePort is closed",
      "server-unavailable",
      "at http://127.0.0.1:13040. Make sure",
    ],
  ])("%j is of the kind %s", (text, kind, message) => {
    const failure = describeAuthGateFailure(text, "http://127.0.0.1:13040/");
    expect(failure.kind).toBe(kind);
    expect(failure.message).toContain(message);
    expect(failure.canRetry).toBe(kind !== "account");
  });

  // The second row loses its query, its fragment and both trailing slashes; the third keeps its
  // port. Text that does not parse is only trimmed.
  test.each([
    [" ", "the configured address"],
    ["https://zanvo.example/base//?token=1#x", "https://zanvo.example/base"],
    ["ws://zanvo.example:99/x?token=1", "ws://zanvo.example:99/x"],
    [" my server ", "my server"],
  ])("shows the server %j as %j", (serverUrl, shown) => {
    expect(displayServerUrl(serverUrl)).toBe(shown);
  });

  // A code in brackets is not enough: "Some other runtime stopped." carries the same one as the
  // fourth row and does not count.
  test.each([
    [new Error("connect ECONNREFUSED 127.0.0.1:13040"), true],
    [new DOMException("Gone.", "TimeoutError"), true],
    [new Error("Account session port was reset."), true],
    [new Error("The local machine runtime stopped. [daemon_crashed] "), true],
    [{ message: "The local machine runtime did not become ready. Retry this screen" }, true],
    [new Error("Some other runtime stopped. [daemon_crashed]"), false],
    [new Error("Account profile unlock failed."), false],
    [undefined, false],
  ])("%o means that the server was not reached: %s", (failure, isUnreached) => {
    expect(isServerUnreachedError(failure)).toBe(isUnreached);
  });
});

// Case does not matter, but "unexpired" must not pass for "expired".
test.each([
  [new Error("The pairing has Expired."), true],
  ["Cloud pairing failed: mailbox not found", true],
  [new Error("The code does not match the returned payload."), true],
  [new Error("The unexpired code stays."), false],
  [null, false],
])("after %o the typed code is cleared: %s", (failure, isCleared) => {
  expect(shouldClearCloudPairingZoda(failure)).toBe(isCleared);
});

test("pairing without a second device needs the build flag and a local server", () => {
  expect(devTestPairingEnabled("http://localhost:4000")).toBe(false);
  // The settings object is shared, so the flag stays on for the rest of the run of these tests.
  Object.assign(buildSettings, { devTestPairing: true });
  expect(devTestPairingEnabled("http://localhost:4000")).toBe(true);
  expect(devTestPairingEnabled("https://localhost:4000")).toBe(false);
  expect(devTestPairingEnabled("http://127.0.0.2")).toBe(false);
  expect(devTestPairingEnabled("localhost")).toBe(false);
});

test("a host and port without a scheme are shown as typed", () => {
  expect(displayServerUrl("localhost:13040")).toBe("localhost:13040");
});
