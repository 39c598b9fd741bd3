/** Device pairing's computer side, run on the host of an open account instead of a stand-in. */
import { decodeBase64, encodeBase64 } from "@zanvo/zoda/lib/bytes";
import {
  approveDevicePairing,
  buildDevicePairingOobPayload,
  createDevicePairing,
  getDevicePairing,
} from "@zanvo/zoda/pairing/devicePairing";
import { openDevicePairingBundle } from "@zanvo/zoda/pairing/devicePairingBundle";
import { exchangeKeyPair } from "@zanvo/zoda/platform/crypto";
import { expect, onTestFinished, test } from "vitest";
import { bootstrapAccountHost } from "./accountHost";
import { openAccountContentKey } from "./contentKeySealing";

const serverUrl = "https://zanvo.example";
const accountId = "acct";
/**
 * A key of 32 equal bytes in base64. The same text has to come out of the bundle at the end, which
 * shows that the device received the account's key unchanged.
 */
const accountContentKey = encodeBase64(new Uint8Array(32).fill(7));
const pairing = { serverIdentity: "server", pairingId: "p1", claimSecret: "secret" };
/**
 * The active machine and the one that the bootstrap names are different on purpose: "desk" is
 * active, "laptop" is local. The id in the bundle therefore tells which rule chose the machine.
 */
const machines = ["desk", "laptop"].map((id) => ({
  id,
  active: id === "desk",
  metadata: { signingPublicKey: `${id}-signing`, keyExchangePublicKey: `${id}-exchange` },
}));

/** The server holds one pairing, which keeps the body of its approval. */
async function openAccount(): Promise<void> {
  // Empty until the approval is posted, so a read before that returns the bare pairing and a read
  // after it also returns the approved fields.
  let approval = {};
  async function respond(url: string, init?: RequestInit): Promise<Response> {
    if (url.includes("/machines")) return Response.json({ machines });
    if (url.endsWith("/v3/bootstrap")) {
      return Response.json({ authSchema: 3, accountId, localMachine: { machineId: "laptop" } });
    }
    if (url.endsWith("/v3/device-pairings/p1/approve")) approval = JSON.parse(String(init?.body));
    // Creating, reading and approving a pairing all end here, with the stored approval laid over
    // the pairing.
    return Response.json({ ...pairing, ...approval });
  }
  const { host, dispose } = bootstrapAccountHost(openAccountContentKey(accountContentKey), {
    serverUrl,
    fetchImpl: respond,
    authenticatedFetchForIdentity: (_identity, path, init) => respond(path, init),
  });
  // Each case opens its own account, so the host is unregistered before the next one registers
  // another.
  onTestFinished(dispose);
  // Fills in the part of the session that the pairing code needs here. In the running program
  // `createAuthV3Runtime` sets it.
  host.ui = { ...host.ui, accountSession: { accountId, serverUrl } };
  // The machines are loaded before the approval, which has to take the signing and exchange keys
  // of the chosen machine from somewhere.
  await host.machines.refreshMachines();
}

// Without remote capabilities the active machine "desk" is expected. With "terminal" it is
// "laptop", the machine that the bootstrap calls local, although it is not active.
test.each([
  { remoteCapabilities: [], machineId: "desk" },
  { remoteCapabilities: ["terminal"], machineId: "laptop" },
])(
  "a device approved with $remoteCapabilities gets the account's key and $machineId",
  async ({ remoteCapabilities, machineId }) => {
    await openAccount();
    const offer = await buildDevicePairingOobPayload(await createDevicePairing());
    expect(offer).toEqual({ ...pairing, serverUrl, protocolVersion: 3 });
    // The server has no approval yet, so nothing beyond the three pairing fields may appear.
    expect(await getDevicePairing("p1")).toEqual(pairing);

    // The test plays the device: it gives away the public half and keeps the private half to open
    // the bundle with.
    const device = exchangeKeyPair();
    await approveDevicePairing("p1", "CODE", encodeBase64(device.publicKey), remoteCapabilities);

    const { encryptedContentKey } = await getDevicePairing("p1");
    // Text that is not base64 becomes an empty envelope, so the test fails while opening the
    // bundle and not on a null.
    const envelope = decodeBase64(String(encryptedContentKey)) ?? new Uint8Array();
    const failures = { tooShort: "Truncated.", unreadable: "Unreadable." };
    expect(openDevicePairingBundle(envelope, device.privateKey, failures)).toMatchObject({
      accountContentKey,
      machineId,
      machineSigningPublicKey: `${machineId}-signing`,
      machineExchangePublicKey: `${machineId}-exchange`,
    });
  },
);
