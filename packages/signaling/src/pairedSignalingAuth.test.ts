/*
 * Checks the base64url decoder, the URL for ICE servers and the validation of the response. Only
 * the last test goes through the fetching function, with a stub in place of the network; the
 * others call the helpers directly.
 */
import { describe, expect, it } from "vitest";
import { decodeBase64Url } from "./base64url";
import {
  fetchPairedIceServers,
  pairedIceServersUrl,
  parsePairedIceServers,
} from "./pairedSignalingAuth";

const handshake = { accountPublicKey: "key", timestampMs: 1700, signature: "signed" };
const relay = { urls: ["turn:relay.test"], username: "user", credential: "secret" };

it("decodes unpadded base64url and rejects an invalid length", () => {
  // The first four characters hold 24 bits: 255, 255 and 191. The last two hold 12, of which 8
  // form the zero byte.
  expect(decodeBase64Url("__-_AA")).toEqual(new Uint8Array([255, 255, 191, 0]));
  // B sets only the lowest of the four leftover bits, which the decoder discards, so the bytes are
  // the same.
  expect(decodeBase64Url("__-_AB")).toEqual(new Uint8Array([255, 255, 191, 0]));
  // Five characters leave one over, whose 6 bits cannot fill a byte.
  expect(() => decodeBase64Url("AAAAA")).toThrow("invalid base64url length");
  expect(() => decodeBase64Url("A*AA")).toThrow();
});

describe("the ICE servers URL", () => {
  it("uses the signaling endpoint's host and carries only the handshake", () => {
    expect(pairedIceServersUrl("wss://signaling.test:8443/connect?room=1#x", handshake)).toBe(
      "https://signaling.test:8443/ice-servers?apk=key&ts=1700&sig=signed",
    );
  });

  // The first parses as a URL but its scheme is not an accepted one; the second does not parse at
  // all.
  it.each(["ftp://signaling.test", "signaling"])("rejects %s", (endpoint) => {
    expect(() => pairedIceServersUrl(endpoint, handshake)).toThrow(
      "WebRTC signaling endpoint is invalid.",
    );
  });
});

describe("the ICE servers response", () => {
  it("omits empty credentials", () => {
    // The empty name and the numeric credential are both dropped, which is valid for a STUN
    // server.
    const stun = { urls: "stun:stun.test", username: "", credential: 7 };
    expect(parsePairedIceServers({ iceServers: [stun, relay] })).toEqual([
      { urls: "stun:stun.test" },
      relay,
    ]);
  });

  // 17 entries and 513 characters are each one over the limit.
  it.each([
    ["an empty list", [], "WebRTC ICE configuration is invalid."],
    ["17 entries", Array(17).fill(relay), "WebRTC ICE configuration is invalid."],
    ["a web address", [{ urls: "http://a.test" }], "WebRTC ICE configuration is invalid."],
    ["a blank in an address", [{ urls: "stun:a b" }], "WebRTC ICE configuration is invalid."],
    ["no relay", [{ urls: "stun:a" }], "WebRTC ICE configuration contains no TURN relay."],
    ["a relay without secret", [{ urls: "turn:a" }], "WebRTC TURN credentials are invalid."],
    [
      "an overlong user name",
      [{ ...relay, username: "u".repeat(513) }],
      "WebRTC TURN credentials are invalid.",
    ],
  ])("rejects %s", (_name, iceServers, sentence) => {
    expect(() => parsePairedIceServers({ iceServers })).toThrow(sentence);
  });

  it("reports the status of a failed request", async () => {
    const unavailable = async () => new Response(null, { status: 503 });
    await expect(
      fetchPairedIceServers("wss://signaling.test/connect", handshake, unavailable),
    ).rejects.toThrow("WebRTC ICE configuration is unavailable (503).");
  });
});
