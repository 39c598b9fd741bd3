/*
 * Pins the exact text of the signed messages and the rules for accepting messages. Two sample
 * identities, a client's and a machine's, are run through the message builders. Client messages
 * must match a schema in full, while a service's peer list tolerates bad optional fields.
 */
import { describe, expect, it } from "vitest";
import {
  buildHandshakeMessage,
  buildPeerIdentityMessage,
  buildPrincipalIdentityMessage,
  isClientSignalingMessage,
  type PeerIdentity,
  readServiceMessage,
  SIGNALING_HANDSHAKE_PRODUCT,
} from "./signalingProtocol";

/**
 * The capabilities are not in sorted order, which lets the test see that the signed text sorts
 * them.
 */
const phone: PeerIdentity = {
  peerKind: "client",
  clientDeviceId: "phone-1",
  protocolVersion: 4,
  capabilities: ["zoda-server-tunnel", "webrtc-data"],
};
/**
 * Has a client device id but no machine id, so the id line of its signed messages must stay empty.
 */
const machine: PeerIdentity = {
  peerKind: "machine",
  clientDeviceId: "not-a-machine-id",
  protocolVersion: 4,
  capabilities: ["webrtc-data"],
  keyExchangePublicKey: "exchange",
  principalSigningPublicKey: "signing",
  principalSignature: "signature",
};

describe("signed messages", () => {
  it("puts the handshake's tag, time and key on three lines", () => {
    expect(buildHandshakeMessage("key", 1700)).toBe(`${SIGNALING_HANDSHAKE_PRODUCT}\n1700\nkey`);
  });

  it("keeps a line for every field of a peer identity, even a missing one", () => {
    const handshake = { accountPublicKey: "key", timestampMs: 1700 };
    const lines = (identity: PeerIdentity) =>
      buildPeerIdentityMessage(handshake, "device", identity).split("\n").slice(1);
    // The three empty strings stand for the exchange key, signing key and principal signature that
    // this client lacks. Without those lines later fields would shift, and different identities
    // could yield the same text.
    expect(lines(phone)).toEqual(
      ["4", "1700", "key", "device", "client", "phone-1"].concat("", "", "", [
        "webrtc-data,zoda-server-tunnel",
      ]),
    );
    expect(lines(machine)).toEqual(
      ["4", "1700", "key", "device", "machine", ""].concat(
        ["exchange", "signing", "signature"],
        "webrtc-data",
      ),
    );
  });

  it("excludes the handshake and the signature itself from what a machine signs", () => {
    // Compared with the list above, the time, the account key and the principal signature are
    // gone, so the text does not change between connections.
    expect(buildPrincipalIdentityMessage("device", machine).split("\n").slice(1)).toEqual(
      ["4", "device", "machine", ""].concat("exchange", "signing", "webrtc-data"),
    );
  });
});

describe("client messages", () => {
  const hello = {
    type: "hello",
    protocolVersion: 4,
    deviceId: "phone-1",
    identitySignature: "signature",
    handshake: { accountPublicKey: "key", timestampMs: 1700, signature: "signature" },
    identity: phone,
  };
  const offer = { type: "offer", to: "b", from: "a", sdp: { type: "offer", sdp: "v=0" } };
  const candidate = {
    type: "candidate",
    to: "b",
    from: "a",
    candidate: { candidate: "candidate:1", sdpMid: null, sdpMLineIndex: null },
  };

  // The ticket hello passes with version 3 because it has a schema of its own, without handshake
  // or identity.
  it.each([
    ["a signed hello", hello],
    ["a ticket hello without handshake", { type: "hello", protocolVersion: 3, deviceId: "a" }],
    ["an offer", offer],
    ["a candidate without a line index", candidate],
    ["a bye to everybody", { type: "bye", from: "a" }],
  ])("accepts %s", (_name, message) => {
    expect(isClientSignalingMessage(message)).toBe(true);
  });

  // Version 5 matches neither hello schema, 33 capabilities are one over the limit of 32, and
  // 61,441 characters are one over the limit for a description.
  it.each([
    ["another protocol version", { ...hello, protocolVersion: 5 }],
    ["a signed hello without handshake", { ...hello, handshake: undefined }],
    ["33 capabilities", { ...hello, identity: { ...phone, capabilities: Array(33).fill("a") } }],
    ["an empty device id", { ...hello, deviceId: "" }],
    ["an offer that holds an answer", { ...offer, sdp: { type: "answer", sdp: "v=0" } }],
    ["an overlong description", { ...offer, sdp: { type: "offer", sdp: "v".repeat(61_441) } }],
    [
      "a negative line index",
      { ...candidate, candidate: { candidate: "candidate:1", sdpMLineIndex: -1 } },
    ],
    ["a service's message", { type: "welcome" }],
    ["no object", null],
  ])("rejects %s", (_name, message) => {
    expect(isClientSignalingMessage(message)).toBe(false);
  });
});

describe("service messages", () => {
  // These fields have no fallback, so one bad value discards the message; a single peer without a
  // device id discards the whole list.
  it.each([
    ["a peer list that is no list", { type: "peers" }],
    ["a peer without device id", { type: "peers", peers: [{ machineId: "m" }] }],
    ["an offer from nobody", { type: "offer", sdp: { type: "offer", sdp: "v=0" } }],
    ["an answer without description", { type: "answer", from: "b", sdp: "v=0" }],
    ["a candidate that is a text", { type: "candidate", from: "b", candidate: "candidate:1" }],
  ])("drops %s", (_name, message) => {
    expect(readServiceMessage(message)).toBeNull();
  });

  it("keeps a peer whose identity is partly invalid", () => {
    // The unknown kind and the capabilities that are no list fall back to undefined, which toEqual
    // treats as absent. The device id and machine id survive.
    const peers = [{ deviceId: "b", peerKind: "toaster", machineId: "m", capabilities: "all" }];
    expect(readServiceMessage({ type: "peers", peers })).toEqual({
      type: "peers",
      peers: [{ deviceId: "b", machineId: "m" }],
    });
  });
});
