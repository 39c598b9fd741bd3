/*
 * Covers the cleaning of a machine's identity, the shortening of ids and the two label lines built
 * from both. The label cases share one account and server, so `identityLabel` stays fixed while
 * the address, transport and machine decide `connectionLabel`.
 */
import { describe, expect, it } from "vitest";
import {
  describeAccountProfileIdentity,
  identityFingerprint,
  normalizePairedMachineIdentity,
} from "./pairingIdentity";

// A value that is not a string, such as the number 5, counts as blank and its key is left out. A
// blank machine id voids the whole identity.
it("drops the blank fields of a machine's identity", () => {
  expect(
    normalizePairedMachineIdentity({
      machineId: " mach-7 ",
      hostInstanceId: 5,
      displayName: "  Studio \n Mac  ",
    }),
  ).toEqual({ machineId: "mach-7", displayName: "Studio Mac" });
  expect(
    normalizePairedMachineIdentity({ machineId: "m", displayName: "a".repeat(100) })?.displayName,
  ).toHaveLength(80);
  expect(normalizePairedMachineIdentity({ machineId: "  " })).toBeNull();
  expect(normalizePairedMachineIdentity(null)).toBeNull();
});

// A prefix is cut only if it has 2 to 16 characters before the underscore: "m" is too short and
// "srv-prod-eu-west-1", with 18, too long. "ab_" stays whole because cutting would leave nothing.
it.each([
  ["acct_7f3c9a1b22", "7f3c9a1b"],
  ["_abc", "_abc"],
  ["m_1234567890", "m_123456"],
  ["ab_", "ab_"],
  ["srv-prod-eu-west-1_ab", "srv-prod"],
  ["  ", "unknown"],
  [undefined, "unknown"],
])("shortens the id %j to %s", (id, fingerprint) => {
  expect(identityFingerprint(id)).toBe(fingerprint);
});

describe("the label of a connection", () => {
  const profile = { serverIdentity: "srv_abcdefghij", accountId: "acct_1234567890" };
  // A known machine wins over the transport and the address, and its host instance id over its
  // machine id. A default port is absent from the parsed URL, so the label fills in 443 or 80.
  it.each([
    ["http://localhost:13040", "direct", null, "Local server :13040"],
    ["https://127.0.0.1", "auto", null, "Local server :443"],
    ["http://[::1]/", "direct", null, "Local server :80"],
    ["https://zanvo.test:8443/x", "direct", null, "zanvo.test:8443"],
    ["not a url", "direct", null, "not a url"],
    ["http://", "direct", null, "Server"],
    ["https://zanvo.test", "webrtc", null, "Paired machine"],
    ["", "webrtc", { machineId: "mach_1234567890" }, "Paired machine · Device 12345678"],
    [
      "",
      "direct",
      { machineId: "mach_1", hostInstanceId: "host_abcdefghij", displayName: "Studio" },
      "Studio · Device abcdefgh",
    ],
  ])("of %j over %s", (serverUrl, transportPreference, pairedMachine, connectionLabel) => {
    expect(
      describeAccountProfileIdentity({ ...profile, serverUrl, transportPreference, pairedMachine }),
    ).toEqual({ connectionLabel, identityLabel: "Account 12345678 · Server abcdefgh" });
  });
});
