/*
 * Gives the phone an encrypted message channel over a peer mesh. Creating a client checks the
 * binding, derives the handshake keys and sends a hello once the machine is connected; a verified
 * welcome then yields one traffic key per direction. Outgoing frames are numbered, sealed and sent
 * as JSON text, while incoming ones, binary or JSON, are opened, matched to their exchange id and
 * passed to listeners in sequence order. The functions share the state inside
 * `createProtectedTunnelClient`, and the handshake state leaves "pending" only once. Closing stops
 * the listeners and wipes the keys.
 */
import type { PeerMesh, ReportError } from "@zanvo/zoda/host/multiDevice/peerMesh";
import type { TunnelMessageChannel } from "@zanvo/zoda/host/multiDevice/tunnelClient";
import { decodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";
import { createLog } from "@zanvo/zoda/lib/log";
import { isRecord, parseJson, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { createListeners } from "@zanvo/zoda/lib/store";
import {
  AEAD_NONCE_BYTES,
  cryptoReady,
  openAead,
  randomBytes,
  sealAead,
} from "@zanvo/zoda/platform/crypto";
import { HANDSHAKE_TIMED_OUT } from "./handshakeRetry";
import { ProtectedFrameReceiveWindow } from "./tunnel/protectedFrameReceiveWindow";
import {
  asBinaryFrame,
  exchangeIdOf,
  PROTECTED_FRAME_TYPE,
  type ProtectedFrame,
  readJsonFrame,
  requireExchangeId,
  writeJsonFrame,
} from "./tunnel/protectedTunnelChannelFrames";
import {
  deriveHandshakeKeys,
  HANDSHAKE_NONCE_BYTES,
  readWelcome,
  type TrafficKeys,
  writeHello,
} from "./tunnel/protectedTunnelChannelHandshake";
import {
  frameContext,
  isUsableBinding,
  type ProtectedTunnelBinding,
} from "./tunnel/protectedTunnelChannelKeys";

export { CLIENT_TUNNEL_FEATURES } from "./tunnel/protectedTunnelChannelHandshake";
export { asBinaryFrame, type ProtectedTunnelBinding };

/**
 * Counts from the creation of the client, so it includes the time spent waiting for the machine to
 * connect.
 */
const HANDSHAKE_LIMIT_MS = 20_000;

const featureLog = createLog("tunnel-features");

export interface ProtectedTunnelClientOptions {
  /**
   * `onPeerLost` and `drained` may be missing from a mesh; the returned client then uses
   * fallbacks.
   */
  readonly peerMesh: Pick<
    PeerMesh,
    "onPeer" | "onPeerLost" | "onMessage" | "send" | "drained" | "getConnectedPeers"
  >;
  readonly machineDeviceId: string;
  readonly binding: ProtectedTunnelBinding;
  /** The caller keeps ownership of both keys and must wipe them. */
  readonly clientExchangePrivateKey: Uint8Array;
  readonly machineExchangePublicKey: Uint8Array;
  readonly onError?: ReportError | undefined;
  readonly timeoutMs?: number;
}

/** The phone's end of an encrypted channel that only the paired machine can read and write. */
export interface ProtectedTunnelClient extends TunnelMessageChannel {
  /** Settles with the outcome of the handshake. */
  readonly authenticated: Promise<void>;
  readonly isAuthenticated: boolean;
  close(): void;
}

/**
 * Starts a handshake in which both ends prove, with their exchange keys, that they are the parties
 * named in the binding. After it, every tunnel frame is encrypted and numbered, with one key per
 * direction.
 */
export async function createProtectedTunnelClient(
  options: ProtectedTunnelClientOptions,
): Promise<ProtectedTunnelClient> {
  await cryptoReady();
  const { peerMesh, machineDeviceId, binding, onError: report = () => undefined } = options;
  // Both checks come before any key is derived, so a rejected binding leaves no secrets to wipe.
  if (!isUsableBinding(binding)) {
    throw new Error("Invalid or expired Auth V3 protected tunnel binding.");
  }
  if (machineDeviceId !== binding.machineId) {
    throw new Error("The selected WebRTC machine does not match the protected tunnel binding.");
  }
  const handshakeKeys = await deriveHandshakeKeys(
    binding,
    options.clientExchangePrivateKey,
    options.machineExchangePublicKey,
  );

  // `trafficKeys` is set exactly while this is "authenticated". Closing is possible from every
  // state and is final.
  let outcome: "pending" | "failed" | "authenticated" | "closed" = "pending";
  let clientNonce: Uint8Array | null = null;
  let trafficKeys: TrafficKeys | null = null;
  let lastSentSequence = 0;
  const receiveWindow = new ProtectedFrameReceiveWindow();
  const dataListeners = createListeners<[Uint8Array]>();

  let settleHandshake: (failure?: Error) => void = () => undefined;
  const authenticated = new Promise<void>((resolve, reject) => {
    settleHandshake = (failure) => (failure ? reject(failure) : resolve());
  });
  // Avoid an unhandled rejection when the caller closes the channel without awaiting this.
  authenticated.catch(() => undefined);

  // The first outcome wins: a timeout or error that comes after authentication or failure changes
  // nothing.
  function failHandshake(error: Error): void {
    if (outcome !== "pending") return;
    outcome = "failed";
    clearTimeout(timer);
    settleHandshake(error);
  }

  async function sendHello(): Promise<void> {
    if (clientNonce || outcome !== "pending") return;
    // Set before the first await, so a second announcement of the peer returns early instead of
    // sending another hello.
    clientNonce = randomBytes(HANDSHAKE_NONCE_BYTES);
    const hello = await writeHello(binding, handshakeKeys, clientNonce);
    // The channel may have timed out or closed while the hello was being written.
    if (outcome !== "pending") return;
    // If the hello could not be sent, allow a new one when the peer is next announced.
    if (peerMesh.send(machineDeviceId, hello) === false) clientNonce = null;
  }

  async function handleWelcome(welcome: UnknownRecord, sentNonce: Uint8Array): Promise<void> {
    const keys = await readWelcome(binding, handshakeKeys, sentNonce, welcome);
    // The handshake may have finished, failed or been closed while we awaited.
    if (outcome !== "pending") {
      wipe(keys?.send, keys?.receive);
      return;
    }
    // A failed MAC does not end the handshake, so one forged message cannot block the machine's
    // real welcome, which may still arrive within the time limit.
    if (!keys) {
      report(
        "Ignored an unauthenticated daemon protected-channel acknowledgement.",
        new Error("The daemon protected-channel acknowledgement is not authenticated."),
      );
      return;
    }
    outcome = "authenticated";
    trafficKeys = keys;
    clearTimeout(timer);
    featureLog.info(describeFeatures(welcome.features));
    settleHandshake();
  }

  function handleFrame(frame: ProtectedFrame, key: Uint8Array): void {
    const { sequence, nonce, ciphertext } = frame;
    try {
      const streamId = requireExchangeId(frame.streamId);
      // The context is rebuilt from this client's own binding hash and the expected direction, so
      // a frame from another tunnel, a reflected one or a renumbered one fails to open.
      const context = frameContext(
        handshakeKeys.bindingHash,
        "machine-to-client",
        sequence,
        streamId,
      );
      const plaintext = openAead(ciphertext, context, nonce, key);
      if (!plaintext) throw new Error("The daemon protected frame is not authenticated.");
      // May yield none or several: if frame 2 arrives first it is held, and frame 1 then releases
      // both.
      for (const next of release(plaintext, streamId, sequence)) {
        // A listener may close the channel in the middle of this loop; the remaining plaintexts
        // are then wiped instead of delivered.
        if (outcome === "closed") wipe(next);
        else dataListeners.emit(next);
      }
    } finally {
      wipe(nonce, ciphertext);
    }
  }

  /** Checks the exchange id and returns the plaintexts that are now deliverable in order. */
  function release(plaintext: Uint8Array, streamId: string, sequence: number): Uint8Array[] {
    try {
      if (exchangeIdOf(plaintext) !== streamId) {
        throw new Error("The daemon protected frame does not match its exchange id.");
      }
      // Once accepted, the plaintext belongs to the window. If this throws, as for a replay, it is
      // wiped below.
      return receiveWindow.accept(sequence, plaintext);
    } catch (error) {
      wipe(plaintext);
      throw error;
    }
  }

  function handleMessage(message: Uint8Array): void {
    const binaryFrame = asBinaryFrame(message);
    if (binaryFrame) {
      if (trafficKeys) handleFrame(binaryFrame, trafficKeys.receive);
      return;
    }
    const fields = parseJson(decodeUtf8(message) ?? "");
    if (!isRecord(fields)) return;
    if (fields.type === PROTECTED_FRAME_TYPE && trafficKeys) {
      handleFrame(readJsonFrame(fields), trafficKeys.receive);
    } else if (fields.type === "auth-v3-channel-welcome" && clientNonce && !trafficKeys) {
      // Runs asynchronously, so its errors would escape the try block around `handleMessage` and
      // need their own handler.
      handleWelcome(fields, clientNonce).catch(failHandshake);
    }
  }

  function send(frame: Uint8Array): void {
    // Tested first because closing also clears the keys, and the next line would then give the
    // wrong reason.
    if (outcome === "closed") throw new Error("Protected tunnel is closed.");
    if (!trafficKeys) throw new Error("Protected tunnel handshake is incomplete.");
    const streamId = exchangeIdOf(frame);
    const sequence = lastSentSequence + 1;
    const nonce = randomBytes(AEAD_NONCE_BYTES);
    const context = frameContext(
      handshakeKeys.bindingHash,
      "client-to-machine",
      sequence,
      streamId,
    );
    const ciphertext = sealAead(frame, context, nonce, trafficKeys.send);
    const message = writeJsonFrame({ sequence, streamId, nonce, ciphertext });
    wipe(nonce, ciphertext);
    // The machine expects consecutive sequence numbers, so advance only after a successful send.
    if (peerMesh.send(machineDeviceId, message) === false) {
      throw new Error("The machine is not connected.");
    }
    lastSentSequence = sequence;
  }

  function close(): void {
    if (outcome === "closed") return;
    // Must run before the state becomes "closed", since it acts only while pending. Otherwise
    // `authenticated` would never settle and the timer would keep running.
    failHandshake(new Error("Protected tunnel is closed."));
    outcome = "closed";
    for (const stop of stopListening) stop();
    wipe(clientNonce, ...Object.values(handshakeKeys), trafficKeys?.send, trafficKeys?.receive);
    trafficKeys = null;
    receiveWindow.clear(wipe);
  }

  // Created before the listeners, because a failure they trigger clears this timer.
  const timer = setTimeout(
    () => failHandshake(new Error(HANDSHAKE_TIMED_OUT)),
    options.timeoutMs ?? HANDSHAKE_LIMIT_MS,
  );
  const stopListening = [
    peerMesh.onPeer((deviceId) => {
      if (deviceId === machineDeviceId) void sendHello().catch(failHandshake);
    }),
    peerMesh.onMessage((deviceId, message) => {
      if (deviceId !== machineDeviceId) return;
      try {
        handleMessage(message);
      } catch (error) {
        // After authentication a bad frame is dropped and the channel goes on; before it, the
        // error ends the handshake.
        if (trafficKeys) report("Protected tunnel rejected a daemon frame.", error);
        else failHandshake(error as Error);
      }
    }),
  ];
  // Checked after subscribing, so a machine that connects at any moment is noticed. If both paths
  // fire, the nonce guard still allows one hello.
  if (peerMesh.getConnectedPeers().includes(machineDeviceId)) void sendHello().catch(failHandshake);

  return {
    authenticated,
    get isAuthenticated() {
      return trafficKeys !== null;
    },
    onData: dataListeners.subscribe,
    onLost: (listener) =>
      peerMesh.onPeerLost?.((deviceId) => {
        if (deviceId === machineDeviceId) listener();
      }) ?? (() => undefined),
    send,
    drained: () => peerMesh.drained?.(machineDeviceId) ?? null,
    close,
  };
}

/**
 * The value is untyped, so anything but strings is skipped: ["bin1", 5] gives "bin1", and a
 * missing or empty list gives "none".
 */
function describeFeatures(features: unknown): string {
  const names = Array.isArray(features)
    ? features.filter((feature) => typeof feature === "string")
    : [];
  return names.join(",") || "none";
}
