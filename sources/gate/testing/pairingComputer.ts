/*
 * Adds pairing and relay services to a test device and creates a second account on its server,
 * whose returned function makes a new pairing offer on each call.
 */
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import {
  createComputerAccount,
  createDevicePairings,
  offerDevicePairing,
} from "../../../dev/platform/devicePairings";
import { createPairingRelay } from "../../../dev/platform/pairingRelay";
import { SERVER_URL, type TestDevice } from "./testDevice";

const MACHINE = {
  id: "desk",
  active: true,
  metadata: { signingPublicKey: "a", keyExchangePublicKey: "b" },
};

/** Another computer with an open account on the device's server, which it offers for pairing. */
export async function pairingComputer(device: TestDevice, serverUrl = SERVER_URL) {
  // The device's fetch stub reads this same array at each request, so these services take part
  // from here on.
  device.services.push(createDevicePairings(device.accounts), createPairingRelay());
  const account = await createComputerAccount(serverUrl);
  return {
    account,
    offer: () =>
      offerDevicePairing(account, MACHINE, buildSettings.pairingRelayUrl, { direct: true }),
  };
}
