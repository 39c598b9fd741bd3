/*
 * Checks that a pairing offer turned into an app link reads back unchanged, and that foreign or
 * damaged links and values are refused. The cases share one valid offer and its link; the
 * rejection tables mostly alter a single part of them, so that the rest stays acceptable and the
 * altered part is what causes the refusal.
 */
import { expect, it } from "vitest";
import {
  isDevicePairingOobPayload,
  pairingPayloadToDeepLink,
  parseDevicePairingPayload,
} from "./devicePairingOffer";

/**
 * Space, tilde, ampersand and plus sign all change form in a query, so these values show that the
 * escaping is undone.
 */
const offer = {
  serverUrl: "https://zanvo.test/a b~",
  serverIdentity: "srv & co",
  protocolVersion: 3,
  pairingId: "pairing",
  claimSecret: "secret+",
} as const;
const link = pairingPayloadToDeepLink(offer);

it("an offer survives a round trip through a link", () => {
  expect(link).toBe(
    "zanvocode:///pair/device?serverUrl=https%3A%2F%2Fzanvo.test%2Fa+b%7E&serverIdentity=srv+%26+co&protocolVersion=3&pairingId=pairing&claimSecret=secret%2B",
  );
  expect(parseDevicePairingPayload(` ${link}\n`)).toEqual(offer);
});

it("strips trailing slashes from the server URL", () => {
  const slashes = pairingPayloadToDeepLink({ ...offer, serverUrl: "HTTP://zanvo.test//" });
  expect(parseDevicePairingPayload(slashes)?.serverUrl).toBe("HTTP://zanvo.test");
});

it("rejects an overlong link without parsing it, which would stall the phone", () => {
  // The final x means that the slashes are not trailing: a backtracking pattern for trailing
  // slashes could start again at each of the 200,000.
  const serverUrl = `https://zanvo.test${"/".repeat(200_000)}x`;
  expect(parseDevicePairingPayload(pairingPayloadToDeepLink({ ...offer, serverUrl }))).toBeNull();
});

it.each([
  ["no link", "pair me"],
  ["another scheme", link.replace("zanvocode", "https")],
  ["two slashes, which make a host of the path", link.replace(":///", "://")],
  ["another path", link.replace("/pair/device", "/pair/machine")],
  ["an access token", `${link}&accessToken=`],
  ["an account secret", `${link}&accountSecret=x`],
  ["another protocol", link.replace("Version=3", "Version=4")],
  ["a missing secret", link.replace("claimSecret", "secret")],
  ["a server that is no web address", link.replace("https", "ftp")],
])("rejects %s", (_name, text) => {
  expect(parseDevicePairingPayload(text)).toBeNull();
});

// The guard accepts only the number 3. The parser converts the query's text to a number before it
// calls the guard.
it.each([
  ["a version in text", { ...offer, protocolVersion: "3" }],
  ["a blank secret", { ...offer, claimSecret: "  " }],
  ["a list", [offer]],
])("finds no offer in %s", (_name, value) => {
  expect(isDevicePairingOobPayload(value)).toBe(false);
});
