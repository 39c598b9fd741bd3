/*
 * Checks how raw error texts map to the plain messages. The first table holds texts that must be
 * replaced, the second holds texts that must come back untouched.
 */
import { expect, test } from "vitest";
import {
  COMPUTER_UNREACHABLE_MESSAGE,
  NETWORK_FAILED_MESSAGE,
  PAIR_AGAIN_MESSAGE,
  PAIRING_FAILED_MESSAGE,
  plainErrorMessage,
  REQUEST_FAILED_MESSAGE,
  SIGNED_OUT_MESSAGE,
  UPDATE_FAILED_MESSAGE,
} from "./plainErrorMessage";

test.each([
  ["Pairing failed during connecting: HTTP 401", PAIRING_FAILED_MESSAGE],
  ["The paired computer returned an invalid mobile app part.", UPDATE_FAILED_MESSAGE],
  ["The Mobile UI channel is invalid.", UPDATE_FAILED_MESSAGE],
  ["Account bootstrap failed with HTTP 401.", SIGNED_OUT_MESSAGE],
  ["java.net.UnknownHostException: Unable to resolve host", NETWORK_FAILED_MESSAGE],
  ["connect ECONNRESET", NETWORK_FAILED_MESSAGE],
  ["Server discovery failed: HTTP 503", REQUEST_FAILED_MESSAGE],
  [
    "This native profile is not paired for WebRTC. Pair it again from a desktop machine.",
    PAIR_AGAIN_MESSAGE,
  ],
  ["The tunnel is closed.", COMPUTER_UNREACHABLE_MESSAGE],
  ["A peer-to-peer route was lost.", COMPUTER_UNREACHABLE_MESSAGE],
  ["The exact-machine check failed.", COMPUTER_UNREACHABLE_MESSAGE],
])("%j is replaced by a plain message", (text, message) => {
  expect(plainErrorMessage(text)).toBe(message);
});

// The first three come close to a pattern. The pairing rule is case-sensitive, "peers" fails the
// word boundary after "peer", and "HTTP 5030" has four digits where the rule takes exactly three.
// The last one is plain already.
test.each([
  "pairing failed during claim",
  "Two peers returned the device.",
  "The phone makes no exception for HTTP 5030.",
  "Too many unlock attempts. Try again in 4 seconds.",
])("%j stays as it is", (text) => {
  expect(plainErrorMessage(text)).toBe(text);
});
