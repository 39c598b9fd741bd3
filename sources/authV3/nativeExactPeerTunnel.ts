/** Opens the encrypted WebRTC tunnel from a phone to the computer that it is paired with. */
import {
  fetchPairedIceServers,
  type IceServer,
  preparePairedSignalingAuth,
  SIGNALING_PROTOCOL_VERSION,
  type SignalingSigner,
} from "@zanvo/signaling";
import {
  createPairedSignalingSigner,
  derivePairedSignalingKeypair,
} from "@zanvo/zoda/host/multiDevice/pairedSignalingKey";
import {
  createPeerMesh,
  type PeerMesh,
  type ReportError,
} from "@zanvo/zoda/host/multiDevice/peerMesh";
import {
  createTunnelTransportForChannel,
  type TunnelTransport,
} from "@zanvo/zoda/host/multiDevice/tunnelTransport";
import { raceWithSignal, throwIfAborted } from "@zanvo/zoda/lib/abort";
import { encodeBase64Url, wipe } from "@zanvo/zoda/lib/bytes";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { cryptoReady } from "@zanvo/zoda/platform/crypto";
import { installWebrtcGlobals } from "@zanvo/zoda/platform/webrtc";
import { STARTUP_CANCELLED, withHandshakeRetry } from "./handshakeRetry";
import { createProtectedTunnelClient } from "./protectedTunnelChannel";
import type { NativeAccountSessionAgent } from "./session/sessionAgent";
import {
  decodeKey,
  TUNNEL_CAPABILITIES,
  waitForMachineIdentity,
} from "./tunnel/nativeExactPeerTunnelMachine";
import type { ProtectedTunnelBinding } from "./tunnel/protectedTunnelChannelKeys";
import type { UnlockedAccountProfile } from "./vault/unlockedProfile";
import { deriveX25519PublicKey } from "./x25519";

/**
 * All four keys are checked against this length in `attemptTunnel`, before the first of them is
 * used.
 */
const KEY_BYTES = 32;
/** 1 January 2100, in effect never: a pairing lasts until one side ends it. */
const PAIRED_BINDING_EXPIRY_MS = 4_102_444_800_000;

/** Each key is 32 bytes long. */
interface TunnelKeys {
  /**
   * Needed only to derive the signaling key pair, so each attempt wipes its copy right after that
   * step.
   */
  readonly accountContentKey: Uint8Array;
  /**
   * Used twice in an attempt: its public half is announced to the mesh, and the private key itself
   * goes to the protected channel.
   */
  readonly clientExchangePrivateKey: Uint8Array;
  readonly machineSigningPublicKey: Uint8Array;
  readonly machineExchangePublicKey: Uint8Array;
}

interface TunnelEnds {
  readonly clientDeviceId: string;
  readonly machineId: string;
  readonly signalingEndpoint: string;
}

interface StartupOptions {
  /** Cancels the start-up only. To end an open tunnel, call its `close`. */
  readonly signal?: AbortSignal | undefined;
  /**
   * Also receives problems that the start-up survives, such as a handshake that is retried or
   * missing TURN credentials, so a call does not mean that the tunnel has failed.
   */
  readonly onError?: ReportError | undefined;
  /** Called with true when the machine falls silent, which can pass, and with false when it is heard again. */
  readonly onSilence?: ((isSilent: boolean) => void) | undefined;
}

/**
 * The tunnel takes ownership of the keys and wipes them: pass copies of any that are still needed.
 */
export interface PairedRawTunnelOptions extends TunnelKeys, TunnelEnds, StartupOptions {}

export interface PairedRawTunnel {
  /** Sends requests unchanged, without the account's authorization. */
  readonly transport: TunnelTransport;
  /**
   * Runs the cleanup of each part once; a second call finds nothing left to close.
   */
  close(): void;
}

export interface ExactPeerTunnelOptions extends StartupOptions {
  readonly profile: UnlockedAccountProfile;
  /** The agent of `profile`. Once the tunnel is open, all its requests go through it. */
  readonly agent: NativeAccountSessionAgent;
  /**
   * Must equal the machine id stored in the pairing of `profile`, otherwise the call throws before
   * it connects to anything.
   */
  readonly machineId: string;
}

export interface ExactPeerTunnel {
  /** `fetch` carries the account's authorization, the other operations do not. */
  readonly transport: TunnelTransport;
  close(): void;
}

/** Opens the tunnel for an unlocked phone profile. */
export async function createNativeExactPeerTunnel(
  options: ExactPeerTunnelOptions,
): Promise<ExactPeerTunnel> {
  const { profile, agent, machineId, signal, onError, onSilence } = options;
  profile.assertOpen();
  throwIfAborted(signal, STARTUP_CANCELLED);
  const { accountContentKey, keyExchangePrivateKey, pairedWebRtc: paired } = profile.secrets;
  // This check and the next come before any key is decoded, so a refused call leaves no decoded
  // key behind.
  if (!paired || profile.header.transportPreference !== "webrtc") {
    throw new Error(
      "This native profile is not paired for WebRTC. Pair it again from a desktop machine.",
    );
  }
  if (paired.machineId !== machineId) {
    throw new Error("The paired WebRTC machine identity does not match the selected machine.");
  }
  // The callee owns the decoded keys and wipes them on success and on failure, which is why
  // nothing here does.
  const { transport, close } = await createNativePairedRawTunnel({
    accountContentKey: decodeKey(accountContentKey),
    clientExchangePrivateKey: decodeKey(keyExchangePrivateKey),
    machineSigningPublicKey: decodeKey(paired.machineSigningPublicKey),
    machineExchangePublicKey: decodeKey(paired.machineExchangePublicKey),
    clientDeviceId: paired.clientDeviceId,
    machineId,
    signalingEndpoint: paired.signalingEndpoint,
    signal,
    onError,
    onSilence,
  });
  // The tunnel is already open, but the caller has no handle to it yet. If the agent refuses the
  // transport, only this block can close it.
  try {
    // biome-ignore lint/correctness/useHookAtTopLevel: a method of the agent, not a hook.
    agent.useTransport(transport.fetch);
  } catch (error) {
    close();
    throw error;
  }
  // The agent was given the raw `transport.fetch`. Giving it this wrapper would send its own
  // requests back into itself.
  const fetch: TunnelTransport["fetch"] = (input, init) => agent.authorizedFetch(input, init);
  return { transport: { ...transport, fetch }, close };
}

/** Opens the tunnel from raw keys, for a phone that has no profile yet. */
export async function createNativePairedRawTunnel(
  options: PairedRawTunnelOptions,
): Promise<PairedRawTunnel> {
  const { signal, onError: report = () => undefined } = options;
  try {
    // Every attempt wipes the keys it gets, so each one needs fresh copies. The `await` matters:
    // without it the `finally` would wipe the originals while a retry might still have to copy
    // them.
    return await withHandshakeRetry(
      () => attemptTunnel(copyKeys(options), options, report, signal),
      {
        signal,
        // A `retry` of 1 is reported as attempt 2.
        onRetry: (retry, error) =>
          report(`Retrying the machine tunnel handshake (attempt ${retry + 1}).`, error),
      },
    );
  } finally {
    wipeKeys(options);
  }
}

/**
 * Depends on its three arguments alone, with no clock or random part, so equal ids give an equal
 * binding. For the client "phone" and the machine "desk" the ticket ids are "paired-client:phone"
 * and "paired-machine:desk".
 */
export function pairedBinding(
  clientDeviceId: string,
  machineId: string,
  roomId: string,
): ProtectedTunnelBinding {
  return {
    serverIdentity: "zanvo-paired-webrtc-v1",
    roomId,
    clientDeviceId,
    machineId,
    clientTicketId: `paired-client:${clientDeviceId}`,
    machineTicketId: `paired-machine:${machineId}`,
    expiresAtMs: PAIRED_BINDING_EXPIRY_MS,
    capabilities: TUNNEL_CAPABILITIES,
  };
}

let hasWebrtcGlobals = false;

export function ensureWebrtcGlobals(): void {
  if (hasWebrtcGlobals) return;
  installWebrtcGlobals();
  // Set only after the installation has returned, so one that throws is tried again on the next
  // call.
  hasWebrtcGlobals = true;
}

/**
 * Makes one try, from the key check to an authenticated channel. It owns `keys`. Each part
 * registers its cleanup as soon as it exists, so `close` undoes just what was built, however far
 * the attempt got.
 */
async function attemptTunnel(
  keys: TunnelKeys,
  ends: TunnelEnds & Pick<StartupOptions, "onSilence">,
  report: ReportError,
  signal: AbortSignal | undefined,
): Promise<PairedRawTunnel> {
  /** Cleanup functions for the parts built so far, newest first. */
  const parts: (() => void)[] = [];
  const close = (): void => {
    // `splice(0)` empties the list before the first cleanup runs, so a repeated or nested call
    // does nothing. For an open tunnel the order is transport, channel, mesh, signaling key; the
    // mesh cleanup is only started here, not awaited.
    for (const closePart of parts.splice(0)) closePart();
  };
  try {
    ensureWebrtcGlobals();
    await cryptoReady();
    if (Object.values(keys).some((key) => key.length !== KEY_BYTES)) {
      throw new Error("The paired profile has invalid Auth V3 key material.");
    }
    const signalingKey = await derivePairedSignalingKeypair(keys.accountContentKey);
    // Left to `close` rather than the `finally` below, because the mesh signs with this key again
    // whenever it refreshes its ICE servers.
    parts.unshift(() => wipe(signalingKey.privateKey));
    wipe(keys.accountContentKey);

    const signer = {
      accountPublicKey: signalingKey.publicKey,
      sign: createPairedSignalingSigner(signalingKey.privateKey),
    };
    const joining = joinMesh(ends, signer, keys.clientExchangePrivateKey, report, signal);
    // Registered before the wait, on the promise and not on the mesh. A cancelled start-up leaves
    // the race at once while `joinMesh` may still go on to produce a mesh, which this then closes.
    parts.unshift(() => quietly(async () => (await joining).close()));
    const mesh = await raceWithSignal(joining, signal, STARTUP_CANCELLED);

    // The expected keys come from the pairing, and the channel is created only after this wait has
    // succeeded.
    await waitForMachineIdentity(
      mesh,
      {
        machineId: ends.machineId,
        signingPublicKey: keys.machineSigningPublicKey,
        exchangePublicKey: keys.machineExchangePublicKey,
      },
      signal,
    );
    const channel = await createProtectedTunnelClient({
      peerMesh: mesh,
      machineDeviceId: ends.machineId,
      binding: pairedBinding(
        ends.clientDeviceId,
        ends.machineId,
        encodeBase64Url(signalingKey.publicKey),
      ),
      clientExchangePrivateKey: keys.clientExchangePrivateKey,
      machineExchangePublicKey: keys.machineExchangePublicKey,
      onError: report,
    });
    // Must precede the wait for authentication, so that a failed or cancelled handshake still
    // closes the channel.
    parts.unshift(() => channel.close());
    await raceWithSignal(channel.authenticated, signal, STARTUP_CANCELLED);

    const transport = createTunnelTransportForChannel(channel);
    parts.unshift(() => transport.close());
    return { transport, close };
  } catch (error) {
    // Undoes this attempt before `withHandshakeRetry` sees the error and can start another.
    close();
    throw error;
  } finally {
    // Runs on success too, so nothing that outlives this function may read `keys` later.
    wipeKeys(keys);
  }
}

async function joinMesh(
  {
    clientDeviceId,
    machineId,
    signalingEndpoint,
    onSilence,
  }: TunnelEnds & Pick<StartupOptions, "onSilence">,
  signer: SignalingSigner,
  exchangePrivateKey: Uint8Array,
  report: ReportError,
  signal: AbortSignal | undefined,
): Promise<PeerMesh> {
  // The same handshake serves the first ICE request, and the whole object then goes to the mesh.
  const signalingAuth = await preparePairedSignalingAuth(signer);
  let iceServers: readonly IceServer[] | undefined;
  try {
    // This request is not given the signal, so a cancellation does not interrupt it and has to be
    // checked afterwards. That check stands outside the `try`, where the `catch` cannot swallow
    // it.
    iceServers = await fetchPairedIceServers(signalingEndpoint, signalingAuth.handshake);
  } catch (error) {
    report("TURN credentials unavailable; trying direct WebRTC", error);
  }
  // If the start-up was cancelled, its keys have already been wiped.
  throwIfAborted(signal, STARTUP_CANCELLED);
  return createPeerMesh({
    deviceId: clientDeviceId,
    baseUrl: signalingEndpoint,
    signalingAuth,
    iceServers,
    // Signs a new handshake for every refresh. A failure rejects to the mesh, unlike the first
    // fetch, which is reported and skipped.
    async refreshIceServers() {
      const { handshake } = await preparePairedSignalingAuth(signer);
      return fetchPairedIceServers(signalingEndpoint, handshake);
    },
    peerIdentity: {
      peerKind: "client",
      clientDeviceId,
      protocolVersion: SIGNALING_PROTOCOL_VERSION,
      capabilities: TUNNEL_CAPABILITIES,
      keyExchangePublicKey: encodeBase64Url(deriveX25519PublicKey(exchangePrivateKey)),
    },
    onError: report,
    onSilence: (deviceId, isSilent) => {
      // The mesh reports silence by device id; only the paired machine's matters to the caller.
      if (deviceId === machineId) onSilence?.(isSilent);
    },
    signal,
  });
}

/**
 * `slice` copies the bytes. With `subarray` the copies would share memory with the originals, and
 * the first attempt would wipe both.
 */
function copyKeys(keys: TunnelKeys): TunnelKeys {
  return {
    accountContentKey: keys.accountContentKey.slice(),
    clientExchangePrivateKey: keys.clientExchangePrivateKey.slice(),
    machineSigningPublicKey: keys.machineSigningPublicKey.slice(),
    machineExchangePublicKey: keys.machineExchangePublicKey.slice(),
  };
}

/**
 * Clears the arrays in place, so whoever else holds them loses the keys as well.
 */
function wipeKeys(keys: TunnelKeys): void {
  wipe(
    keys.accountContentKey,
    keys.clientExchangePrivateKey,
    keys.machineSigningPublicKey,
    keys.machineExchangePublicKey,
  );
}
