/*
 * Checks the plaintext form of a pairing bundle, before any sealing. Machines made by one helper
 * go through the builder, and the resulting JSON is either compared directly or handed to the
 * parser. The cases cover the round trip, the choice of machine and the input that the builder or
 * the parser refuses.
 */
import { decodeUtf8, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { describe, expect, it } from "vitest";
import {
  buildDevicePairingBundle,
  type PairableMachine,
  pairedMachineIdentityFromBundle,
  parseDevicePairingBundle,
} from "./devicePairingBundle";

const key = new Uint8Array(32).fill(1);

/**
 * The signing key is padded with spaces to exercise trimming. The metadata argument is spread
 * last, so a case can replace a key.
 */
function machine(id: string, active: boolean, metadata: object = {}): PairableMachine {
  const keys = { signingPublicKey: ` signing-${id} `, keyExchangePublicKey: "exchange" };
  return { id, active, metadata: { ...keys, ...metadata } };
}

function build(machines: PairableMachine[], machineId?: string): string {
  const byId = new Map(machines.map((entry) => [entry.id, entry]));
  return decodeUtf8(buildDevicePairingBundle(key, byId, machineId)) ?? "";
}

it("carries the account's key and one machine to the new device", () => {
  const text = build([
    machine("m1", true, { displayName: "  Studio   Mac  ", hostInstanceId: " host " }),
  ]);
  // Comparing the exact text also pins the field order and the cleanup: "  Studio   Mac  " becomes
  // "Studio Mac".
  expect(text).toBe(
    '{"format":"zanvo-device-pairing-bundle-v1","accountContentKey":"AQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQE=","machineId":"m1","machineSigningPublicKey":"signing-m1","machineExchangePublicKey":"exchange","machineDisplayName":"Studio Mac","hostInstanceId":"host"}',
  );
  const bundle = parseDevicePairingBundle(encodeUtf8(text));
  expect(bundle).toEqual(JSON.parse(text));
  expect(pairedMachineIdentityFromBundle(bundle)).toEqual({
    machineId: "m1",
    displayName: "Studio Mac",
    hostInstanceId: "host",
  });
});

describe("the machine of the bundle", () => {
  // A key of one space trims to nothing, so this machine is dropped before active machines are
  // preferred.
  const keyless = machine("keyless", true, { keyExchangePublicKey: " " });
  const idle = machine("idle", false);
  const active = machine("active", true);

  // In the second case only the idle machine remains after that filter, so it is chosen although
  // inactive.
  it.each([
    ["the only active one", [idle, active], undefined, "active"],
    ["an inactive one, where the active one has no keys", [keyless, idle], undefined, "idle"],
    ["the one asked for", [idle, active], "idle", "idle"],
  ])("is %s", (_name, machines, machineId, chosen) => {
    expect(JSON.parse(build(machines, machineId)).machineId).toBe(chosen);
  });

  it.each([
    ["nothing to choose", [keyless], undefined, "Pairing requires exactly one selected machine."],
    ["two active ones", [active, machine("other", true)], undefined, "Stop duplicate machines"],
    ["a machine without keys", [keyless, active], "keyless", "is missing its pairing keys."],
  ])("throws with %s", (_name, machines, machineId, sentence) => {
    expect(() => build(machines, machineId)).toThrow(sentence);
  });
});

it("rejects an account key of the wrong length", () => {
  // The view has 31 bytes. The length is checked before the machines, so the empty record does not
  // affect the result.
  expect(() => buildDevicePairingBundle(key.subarray(1), {})).toThrow(
    "The account content key is invalid.",
  );
});

it.each([
  ["another format", { format: "zanvo-device-pairing-bundle-v2" }],
  ["a blank key", { machineExchangePublicKey: "  " }],
])("rejects a bundle with %s", (_name, change) => {
  // The change is spread last, so it spoils one field of an otherwise valid bundle.
  const bundle = { ...JSON.parse(build([machine("m1", true)])), ...change };
  expect(() => parseDevicePairingBundle(encodeUtf8(JSON.stringify(bundle)))).toThrow(
    "The sealed pairing bundle is invalid.",
  );
});
