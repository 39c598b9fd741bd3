/*
 * Authenticates a phone's hello, derives a pair of session keys from it, and then decrypts and
 * encrypts tunnel frames with those keys. A hello goes through checks of its binding and its MAC,
 * after which a new session replaces the old one and an authenticated answer goes out. Until that
 * has happened, frames are refused in both directions. The two directions share one session
 * variable, which holds a key and a counter for each of them. Incoming messages are JSON, while
 * outgoing frames have a binary layout.
 */
import {
  createHash,
  createHmac,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  randomBytes,
  timingSafeEqual,
} from "node:crypto";
import { openAead, sealAead } from "@zanvo/zoda/platform/crypto";
import * as v from "valibot";

/**
 * Each label ties a hash, key or MAC to one use, so that equal inputs under two labels give
 * unrelated results. They are hashed byte for byte: the phone's end must use identical strings.
 */
const TUNNEL_BINDING_TAG = "zanvo-protected-tunnel-binding-v3";
const TUNNEL_CLIENT_KEY_TAG = "zanvo-protected-tunnel-client-to-machine-key-v3";
const TUNNEL_FRAME_TAG = "zanvo-protected-tunnel-frame-v3";
const TUNNEL_HANDSHAKE_KEY_TAG = "zanvo-protected-tunnel-handshake-key-v3";
const TUNNEL_HANDSHAKE_TAG = "zanvo-protected-tunnel-handshake-v3";
const TUNNEL_MACHINE_KEY_TAG = "zanvo-protected-tunnel-machine-to-client-key-v3";

/**
 * The computer's end of the protected tunnel. Key derivation and checks are deliberately
 * reimplemented here: a bug shared by both ends would not show in any test.
 */
const PROTOCOL_VERSION = 3;
const SUITE = "xchacha20-poly1305-hkdf-sha256-v1";
const CAPABILITIES = ["webrtc-data", "zoda-server-tunnel", SUITE];

/**
 * The binding is strict because bindingText covers only the fields listed here: an extra one would
 * go unauthenticated, yet be echoed in the answer.
 */
const helloSchema = v.object({
  type: v.literal("auth-v3-channel-hello"),
  protocolVersion: v.literal(PROTOCOL_VERSION),
  suite: v.literal(SUITE),
  binding: v.strictObject({
    serverIdentity: v.string(),
    roomId: v.string(),
    clientDeviceId: v.string(),
    machineId: v.string(),
    clientTicketId: v.string(),
    machineTicketId: v.string(),
    expiresAtMs: v.number(),
    capabilities: v.array(v.string()),
  }),
  features: v.array(v.string()),
  nonce: v.string(),
  mac: v.string(),
});

const frameSchema = v.object({
  type: v.literal("auth-v3-channel-frame"),
  protocolVersion: v.literal(PROTOCOL_VERSION),
  direction: v.literal("client-to-machine"),
  sequence: v.number(),
  streamId: v.string(),
  nonce: v.string(),
  ciphertext: v.string(),
});

type Hello = v.InferOutput<typeof helloSchema>;

export interface ExchangeKeyPair {
  /** Both unpadded base64url, of 32 bytes. */
  readonly publicKey: string;
  readonly privateKey: string;
}

export function createExchangeKeyPair(): ExchangeKeyPair {
  // In the JWK of an X25519 key, x is the public half and d the private half, both already in
  // base64url. The defaults only satisfy the types, in which every JWK field is optional.
  const { x = "", d = "" } = generateKeyPairSync("x25519").privateKey.export({ format: "jwk" });
  return { publicKey: x, privateKey: d };
}

export interface ComputerChannelOptions {
  readonly roomId: string;
  readonly machineId: string;
  readonly exchangeKeys: ExchangeKeyPair;
  readonly clientDeviceId: string;
  /** The key that the phone currently advertises, in base64url. */
  readonly clientExchangePublicKey: () => string;
  /** Sends one whole message to the phone; throws if it is unreachable. */
  readonly send: (message: Uint8Array) => void;
  readonly onFrame: (tunnelFrame: Uint8Array) => void;
}

export interface ComputerChannel {
  /** Handles one whole message from the phone. Throws, changing nothing, if it is invalid. */
  receive(message: Uint8Array): void;
  send(tunnelFrame: Uint8Array, exchangeId: string): void;
}

/**
 * A valid hello replaces this object as a whole, so the counters restart at 0 only together with
 * new keys.
 */
interface Session {
  readonly bindingHash: string;
  readonly sendKey: Uint8Array;
  readonly receiveKey: Uint8Array;
  /** Sequence numbers of the latest frames. */
  sent: number;
  received: number;
}

export function createComputerChannel(options: ComputerChannelOptions): ComputerChannel {
  let session: Session | null = null;

  function welcome(hello: Hello): void {
    const { binding } = hello;
    // The ids must match this channel exactly. The phone may list more capabilities than
    // CAPABILITIES, in any order, but none may be missing.
    const isOurs =
      binding.roomId === options.roomId &&
      binding.machineId === options.machineId &&
      binding.clientDeviceId === options.clientDeviceId &&
      binding.expiresAtMs > Date.now() &&
      CAPABILITIES.every((capability) => binding.capabilities.includes(capability));
    if (!isOurs) throw new Error("The hello is for another tunnel.");

    const bindingHash = hashOf(bindingText(binding));
    // The phone's key is looked up again for each hello, so a changed key counts from the next
    // hello on, while a running session keeps its derived keys.
    const secret = agree(options.exchangeKeys, options.clientExchangePublicKey());
    const handshakeKey = derive(secret, bindingHash, TUNNEL_HANDSHAKE_KEY_TAG);
    const clientNonce = Buffer.from(hello.nonce, "base64");
    const expected = authenticate(handshakeKey, "hello", bindingHash, [clientNonce]);
    const presented = Buffer.from(hello.mac, "base64");
    // timingSafeEqual throws on buffers of different lengths, so the lengths are compared first.
    if (presented.length !== expected.length || !timingSafeEqual(presented, expected)) {
      throw new Error("The hello is not authenticated.");
    }

    const nonce = randomBytes(32);
    // Both nonces go into the salt of the session keys, so each hello yields new keys even if the
    // binding and the exchange keys are the same as before.
    const transcript = hashOf(Buffer.concat([bindingHash, clientNonce, nonce]));
    // This is assigned only after every check has passed: a refused hello leaves the earlier
    // session usable.
    session = {
      bindingHash: bindingHash.toString("base64"),
      sendKey: derive(secret, transcript, TUNNEL_MACHINE_KEY_TAG),
      receiveKey: derive(secret, transcript, TUNNEL_CLIENT_KEY_TAG),
      sent: 0,
      received: 0,
    };
    // Covering the phone's nonce as well as our own shows the phone that this answer belongs to
    // its hello.
    const mac = authenticate(handshakeKey, "welcome", bindingHash, [clientNonce, nonce]);
    const answer = {
      type: "auth-v3-channel-welcome",
      protocolVersion: PROTOCOL_VERSION,
      suite: SUITE,
      binding,
      features: ["bin1"],
      nonce: nonce.toString("base64"),
      mac: mac.toString("base64"),
    };
    options.send(Buffer.from(JSON.stringify(answer)));
  }

  return {
    receive(message) {
      const fields: unknown = JSON.parse(Buffer.from(message).toString());
      if (v.is(helloSchema, fields)) {
        welcome(fields);
        return;
      }
      // Whatever is not a valid hello must be a frame, so a malformed hello also ends here, with
      // an error about the frame schema.
      const frame = v.parse(frameSchema, fields);
      if (!session) throw new Error("A frame came before the hello.");
      // Numbers start at 1 and may not skip or repeat: after frame 4, only 5 is accepted. A lost
      // frame therefore blocks the later ones until a new hello.
      if (frame.sequence !== session.received + 1) throw new Error("A frame is out of sequence.");
      const plaintext = openAead(
        Buffer.from(frame.ciphertext, "base64"),
        frameText(session.bindingHash, "client-to-machine", frame.sequence, frame.streamId),
        Buffer.from(frame.nonce, "base64"),
        session.receiveKey,
      );
      if (!plaintext) throw new Error("A frame is not authenticated.");
      // The counter moves after authentication, so a forged frame cannot use up a number, and
      // before the callback, so a frame whose handler throws is not accepted twice.
      session.received = frame.sequence;
      options.onFrame(plaintext);
    },

    send(tunnelFrame, exchangeId) {
      if (!session) throw new Error("There is no session to send in.");
      const sequence = session.sent + 1;
      const nonce = randomBytes(24);
      const ciphertext = sealAead(
        tunnelFrame,
        frameText(session.bindingHash, "machine-to-client", sequence, exchangeId),
        nonce,
        session.sendKey,
      );
      const id = Buffer.from(exchangeId);
      // The header is one byte, the sequence in bytes 1 to 8 and the id's length in bytes 9 and
      // 10. With the id "ab", the id starts at byte 11, the 24-byte nonce at 13 and the ciphertext
      // at 37.
      const header = Buffer.alloc(11);
      header.writeUInt8(1, 0);
      header.writeBigUInt64BE(BigInt(sequence), 1);
      header.writeUInt16BE(id.length, 9);
      options.send(Buffer.concat([header, id, nonce, ciphertext]));
      // If sending throws, the number stays unused and the next frame takes it, so the phone sees
      // no gap.
      session.sent = sequence;
    },
  };
}

/**
 * The order of the lines is part of the protocol. Capabilities are sorted in a copy, so their
 * order does not affect the hash and the answer still echoes the binding as it came.
 */
function bindingText(binding: Hello["binding"]): string {
  return [
    TUNNEL_BINDING_TAG,
    "3",
    SUITE,
    binding.serverIdentity.trim(),
    binding.roomId.trim(),
    binding.clientDeviceId.trim(),
    binding.machineId.trim(),
    binding.clientTicketId.trim(),
    binding.machineTicketId.trim(),
    String(binding.expiresAtMs),
    binding.capabilities.toSorted().join(","),
  ].join("\n");
}

/**
 * Builds the associated data that ties a ciphertext to its session, direction, position and
 * exchange. The id is encoded, "1" becoming "MQ==", so that a line break in it cannot pass for
 * another field.
 */
function frameText(bindingHash: string, direction: string, sequence: number, id: string): string {
  const encodedId = Buffer.from(id).toString("base64");
  return `${TUNNEL_FRAME_TAG}\n${bindingHash}\n${direction}\n${sequence}\n${encodedId}`;
}

/**
 * The kind keeps a hello's MAC from serving as a welcome's. Base64 contains no comma, so the
 * joined nonces stay distinct.
 */
function authenticate(
  key: Buffer,
  kind: "hello" | "welcome",
  bindingHash: Buffer,
  nonces: readonly Buffer[],
): Buffer {
  const encodedNonces = nonces.map((nonce) => nonce.toString("base64")).join(",");
  return createHmac("sha256", key)
    .update(`${TUNNEL_HANDSHAKE_TAG}\n${kind}\n${bindingHash.toString("base64")}\n${encodedNonces}`)
    .digest();
}

function hashOf(content: string | Buffer): Buffer {
  return createHash("sha256").update(content).digest();
}

function derive(secret: Buffer, salt: Buffer, label: string): Buffer {
  return Buffer.from(hkdfSync("sha256", secret, salt, label, 32));
}

/**
 * Node needs the public x in a private JWK too, hence the whole pair. A malformed key throws,
 * which rejects the hello.
 */
function agree({ publicKey, privateKey }: ExchangeKeyPair, theirPublicKey: string): Buffer {
  const curve = { kty: "OKP", crv: "X25519" };
  return diffieHellman({
    privateKey: createPrivateKey({
      key: { ...curve, x: publicKey, d: privateKey },
      format: "jwk",
    }),
    publicKey: createPublicKey({ key: { ...curve, x: theirPublicKey }, format: "jwk" }),
  });
}
