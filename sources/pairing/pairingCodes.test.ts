/*
 * Checks the two pairing codes against an independent reimplementation. `symbolsOf` hashes with
 * Node's crypto and integer arithmetic, while the expected hash inputs are written out by hand, so
 * a change to the item order, separators, length prefixes or alphabet fails here.
 */
import { createHash } from "node:crypto";
import { CLOUD_PAIRING_TAG, PAIRING_TRANSCRIPT_TAG } from "@zanvo/zoda/authV3/crypto/contextTags";
import { expect, it } from "vitest";
import { deriveCloudPairingZoda, derivePairingTranscriptZoda } from "./pairingCodes";

const offer = {
  serverUrl: "https://zanvo.test",
  serverIdentity: "srv",
  protocolVersion: 3,
  pairingId: "ab",
  claimSecret: "c",
} as const;
const claimant = {
  signingPublicKey: "signing",
  keyExchangePublicKey: "exchange",
  product: "zanvo-code",
  label: "Zanvo Zoda Android · 1a2b3c4d",
  platform: "android",
};

/** Encodes the first 50 bits of the hash, five bits per symbol. */
function symbolsOf(text: string): string {
  // The shift drops the low 14 of the 64 bits read, which leaves the leading 50.
  let bits = createHash("sha256").update(text).digest().readBigUInt64BE() >> 14n;
  let symbols = "";
  for (let index = 0; index < 10; index += 1) {
    // Symbols are taken from the low end, so each one goes in front of those before it.
    symbols = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789".charAt(Number(bits & 31n)) + symbols;
    bits >>= 5n;
  }
  return symbols;
}

it("hashes every item with its length in bytes", () => {
  // Lengths count UTF-8 bytes: the label below has 29 characters but is prefixed with 30, because
  // "·" takes two bytes.
  const offerText = "18:https://zanvo.test|3:srv|1:3|2:ab|1:c";
  expect(deriveCloudPairingZoda(offer)).toBe(symbolsOf(`33:${CLOUD_PAIRING_TAG}|${offerText}`));
  const symbols = symbolsOf(
    `34:${PAIRING_TRANSCRIPT_TAG}|${offerText}|7:signing|8:exchange|10:zanvo-code|30:Zanvo Zoda Android · 1a2b3c4d|7:android`,
  );
  expect(derivePairingTranscriptZoda(offer, claimant)).toBe(
    `${symbols.slice(0, 5)}-${symbols.slice(5)}`,
  );
});

it("changes with the offer and with the claimant", () => {
  // In the third entry "ab" and "c" become "a" and "bc". Joined they read the same, so only the
  // length prefixes and separators keep the codes apart.
  const codes = [
    derivePairingTranscriptZoda(offer, claimant),
    derivePairingTranscriptZoda({ ...offer, serverUrl: "https://zanvo.test/" }, claimant),
    derivePairingTranscriptZoda({ ...offer, pairingId: "a", claimSecret: "bc" }, claimant),
    derivePairingTranscriptZoda(offer, { ...claimant, keyExchangePublicKey: "other" }),
    derivePairingTranscriptZoda(offer, { ...claimant, platform: "web" }),
  ];
  expect(new Set(codes).size).toBe(codes.length);
});
