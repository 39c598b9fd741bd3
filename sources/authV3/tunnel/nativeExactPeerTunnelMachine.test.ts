/*
 * Checks how `waitForMachineIdentity` polls a peer list for the paired machine, and which peers it
 * refuses. One set of keys is made before the tests; `advertise` signs a peer with them, and
 * single tests change a field, the signature or the signing keys to get a forged peer. Fake timers
 * stand in for the 20-second limit and the 100 ms pauses, so the tests step through them at once.
 */
import {
  buildPrincipalIdentityMessage,
  type PeerIdentity,
  type SignalingPeer,
} from "@zanvo/signaling";
import { encodeBase64Url, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import {
  cryptoReady,
  exchangeKeyPair,
  type KeyPair,
  randomBytes,
  sign,
  signingKeyPair,
} from "@zanvo/zoda/platform/crypto";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import {
  type PairedMachine,
  TUNNEL_CAPABILITIES,
  waitForMachineIdentity,
} from "./nativeExactPeerTunnelMachine";

let signingKeys: KeyPair;
let paired: PairedMachine;

// The crypto module has to be ready before keys are made, so they are created here and not at
// module level.
beforeAll(async () => {
  await cryptoReady();
  signingKeys = signingKeyPair(randomBytes(32));
  paired = {
    machineId: "mach",
    signingPublicKey: signingKeys.publicKey,
    exchangePublicKey: exchangeKeyPair().publicKey,
  };
});
beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/** Builds a peer advertisement that is validly signed by the given keys. */
function advertise(changes: Partial<PeerIdentity> = {}, keys = signingKeys): SignalingPeer {
  // The changes are merged before signing, so the signature covers them and the peer is refused
  // for the changed field itself, not for a bad signature.
  const identity = {
    peerKind: "machine",
    machineId: "mach",
    protocolVersion: 4,
    capabilities: TUNNEL_CAPABILITIES,
    keyExchangePublicKey: encodeBase64Url(paired.exchangePublicKey),
    principalSigningPublicKey: encodeBase64Url(keys.publicKey),
    ...changes,
  } as const;
  const signature = sign(
    encodeUtf8(buildPrincipalIdentityMessage("mach", identity)),
    keys.privateKey,
  );
  return { deviceId: "mach", principalSignature: encodeBase64Url(signature), ...identity };
}

const waitFor = (peers: () => SignalingPeer[], signal?: AbortSignal): Promise<void> =>
  waitForMachineIdentity({ getPeerInfo: peers }, paired, signal);

test("waits for the paired machine to appear", async () => {
  let peers: SignalingPeer[] = [{ deviceId: "other" }];
  const waiting = waitFor(() => peers);
  // The machine stays away for 15 of the 20 seconds; one more 100 ms interval then lets the loop
  // check again.
  await vi.advanceTimersByTimeAsync(15_000);
  peers = [...peers, advertise()];
  await vi.advanceTimersByTimeAsync(100);
  await waiting;
});

test("times out when the machine never appears", async () => {
  const waiting = waitFor(() => []);
  // The promise rejects while the timers advance, before the assertion below is attached. Without
  // this handler it would count as an unhandled rejection.
  waiting.catch(() => undefined);
  await vi.advanceTimersByTimeAsync(20_000);
  await expect(waiting).rejects.toThrow("The paired machine is offline");
});

test("a cancelled wait rejects with the abort reason", async () => {
  const controller = new AbortController();
  const waiting = waitFor(() => [], controller.signal);
  waiting.catch(() => undefined);
  // This stops halfway through a 100 ms pause, and the clock does not move again, so the abort
  // itself must end the pause.
  await vi.advanceTimersByTimeAsync(50);
  controller.abort();
  await expect(waiting).rejects.toMatchObject({ name: "AbortError" });
});

// Each peer keeps the device id "mach", so the lookup finds it and the first check throws instead
// of polling on. The "another text" case adds a capability after signing: all required ones are
// present, so only the signature can fail.
test.each<[string, () => SignalingPeer]>([
  ["another signing key", () => advertise({}, signingKeyPair(randomBytes(32)))],
  [
    "another exchange key",
    () => advertise({ keyExchangePublicKey: encodeBase64Url(exchangeKeyPair().publicKey) }),
  ],
  ["another id", () => advertise({ machineId: "mach2" })],
  ["another kind", () => advertise({ peerKind: "client" })],
  ["another version", () => advertise({ protocolVersion: 3 })],
  ["a capability too few", () => advertise({ capabilities: TUNNEL_CAPABILITIES.slice(1) })],
  [
    "the signature of another text",
    () => ({ ...advertise(), capabilities: [...TUNNEL_CAPABILITIES, "more"] }),
  ],
  ["no signature", () => ({ ...advertise(), principalSignature: undefined })],
  ["nothing but its id", () => ({ deviceId: "mach" })],
])("a peer with %s is not accepted as the machine", async (_, forge) => {
  await expect(waitFor(() => [forge()])).rejects.toThrow(
    "The selected signaling peer is not the paired Auth V3 machine.",
  );
});
