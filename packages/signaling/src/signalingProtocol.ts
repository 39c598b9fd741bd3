/** The wire format of the signaling service: constants, signed messages and message schemas. */
import { parseJson } from "@zanvo/zoda/lib/records";
import * as v from "valibot";

/** Protocol version of a handshake signed with the account's paired signaling key. */
export const SIGNALING_PROTOCOL_VERSION = 4;
/** Protocol version of a handshake authorized by a ticket from the account server. */
export const SIGNALING_TICKET_PROTOCOL_VERSION = 3;

export const SIGNALING_PATH = "/connect";
export const SIGNALING_TICKET_PATH = "/v3/connect";

export const HANDSHAKE_QUERY = { publicKey: "apk", timestamp: "ts", signature: "sig" } as const;
export const SIGNALING_TICKET_QUERY = { ticket: "ticket", proof: "proof" } as const;

export const SIGNALING_CLOSE = {
  NORMAL: 1000,
  PROTOCOL_ERROR: 1002,
  UNAUTHORIZED: 4401,
  REPLACED: 4409,
  TOO_MANY_CONNECTIONS: 4429,
  RATE_LIMITED: 4430,
  STALE: 4408,
} as const;

/** The first line of each signed message. All devices and the service must agree on these. */
export const SIGNALING_HANDSHAKE_PRODUCT = "zanvo-signaling-handshake-v4";
const PEER_IDENTITY_TAG = "zanvo-signaling-peer-identity-v4";
const PRINCIPAL_IDENTITY_TAG = "zanvo-signaling-principal-identity-v4";

/** Proof that a device holds the account's signaling key. Keys and signatures are base64url. */
export interface SignalingHandshake {
  readonly accountPublicKey: string;
  readonly timestampMs: number;
  readonly signature: string;
}

/** What a device announces about itself. Keys and signatures are base64url. */
export interface PeerIdentity {
  readonly peerKind: "client" | "machine";
  readonly clientDeviceId?: string | null | undefined;
  readonly machineId?: string | null | undefined;
  readonly protocolVersion: number;
  readonly capabilities: readonly string[];
  /** X25519 */
  readonly keyExchangePublicKey?: string | null | undefined;
  /** The machine's Ed25519 key, which a phone pins during pairing. */
  readonly principalSigningPublicKey?: string | null | undefined;
  readonly principalSignature?: string | null | undefined;
}

/** A device in the service's peer list. None of its announced fields is verified yet. */
export interface SignalingPeer extends Partial<PeerIdentity> {
  readonly deviceId: string;
  readonly joinedAt?: number | undefined;
}

export interface SignalingDescription<Type extends "offer" | "answer" = "offer" | "answer"> {
  readonly type: Type;
  readonly sdp: string;
}

export interface SignalingCandidate {
  readonly candidate: string;
  readonly sdpMid?: string | null | undefined;
  readonly sdpMLineIndex?: number | null | undefined;
  readonly usernameFragment?: string | null | undefined;
}

export function buildHandshakeMessage(accountPublicKey: string, timestampMs: number): string {
  return [SIGNALING_HANDSHAKE_PRODUCT, timestampMs, accountPublicKey].join("\n");
}

/**
 * The message that the account's signaling key signs in a hello, to protect the identity from
 * tampering.
 */
export function buildPeerIdentityMessage(
  handshake: Pick<SignalingHandshake, "accountPublicKey" | "timestampMs">,
  deviceId: string,
  identity: PeerIdentity,
): string {
  return [
    PEER_IDENTITY_TAG,
    SIGNALING_PROTOCOL_VERSION,
    handshake.timestampMs,
    handshake.accountPublicKey,
    deviceId,
    identity.peerKind,
    principalId(identity),
    identity.keyExchangePublicKey ?? "",
    identity.principalSigningPublicKey ?? "",
    identity.principalSignature ?? "",
    capabilityLine(identity),
  ].join("\n");
}

/**
 * The message that a machine signs with its own key. It excludes the handshake, so the signature
 * stays valid across connections.
 */
export function buildPrincipalIdentityMessage(
  deviceId: string,
  identity: Partial<PeerIdentity>,
): string {
  return [
    PRINCIPAL_IDENTITY_TAG,
    SIGNALING_PROTOCOL_VERSION,
    deviceId,
    identity.peerKind ?? "",
    principalId(identity),
    identity.keyExchangePublicKey ?? "",
    identity.principalSigningPublicKey ?? "",
    capabilityLine(identity),
  ].join("\n");
}

function principalId(identity: Partial<PeerIdentity>): string {
  return (identity.peerKind === "machine" ? identity.machineId : identity.clientDeviceId) ?? "";
}

/**
 * Sorts by code unit: a locale-dependent order would make other devices verify a different string.
 */
function capabilityLine(identity: Partial<PeerIdentity>): string {
  return [...(identity.capabilities ?? [])].sort().join(",");
}

const text = (maximum: number) => v.pipe(v.string(), v.minLength(1), v.maxLength(maximum));
const wholeNumber = v.pipe(v.number(), v.integer());
const address = { to: text(200), from: text(200) };

const ticketHelloSchema = v.object({
  type: v.literal("hello"),
  protocolVersion: v.literal(SIGNALING_TICKET_PROTOCOL_VERSION),
  deviceId: text(200),
});

const signedHelloSchema = v.object({
  type: v.literal("hello"),
  protocolVersion: v.literal(SIGNALING_PROTOCOL_VERSION),
  deviceId: text(200),
  identitySignature: text(200),
  handshake: v.object({
    accountPublicKey: text(100),
    timestampMs: v.pipe(v.number(), v.safeInteger()),
    signature: text(200),
  }),
  identity: v.object({
    peerKind: v.picklist(["client", "machine"]),
    protocolVersion: wholeNumber,
    capabilities: v.pipe(v.array(text(100)), v.maxLength(32), v.readonly()),
    clientDeviceId: v.nullish(text(200)),
    machineId: v.nullish(text(200)),
    keyExchangePublicKey: v.nullish(text(100)),
    principalSigningPublicKey: v.nullish(text(100)),
    principalSignature: v.nullish(text(200)),
  }),
});

const descriptionSchema = <Type extends "offer" | "answer">(type: Type) =>
  v.object({
    type: v.literal(type),
    ...address,
    sdp: v.object({ type: v.literal(type), sdp: text(61_440) }),
  });

const clientMessageSchema = v.union([
  ticketHelloSchema,
  signedHelloSchema,
  descriptionSchema("offer"),
  descriptionSchema("answer"),
  v.object({
    type: v.literal("candidate"),
    ...address,
    candidate: v.object({
      candidate: text(16_384),
      sdpMid: v.nullish(text(256)),
      sdpMLineIndex: v.nullish(v.pipe(wholeNumber, v.minValue(0))),
      usernameFragment: v.nullish(text(512)),
    }),
  }),
  v.object({ type: v.literal("bye"), from: text(200), to: v.optional(text(200)) }),
]);

export type ClientSignalingMessage = v.InferOutput<typeof clientMessageSchema>;

/** Treats a field of the wrong type as missing. */
const announced = <Schema extends v.GenericSchema>(schema: Schema) =>
  v.fallback(v.optional(schema), undefined);
const announcedText = v.fallback(v.nullish(v.string()), undefined);

const peerSchema = v.object({
  deviceId: v.string(),
  joinedAt: announced(v.number()),
  peerKind: announced(v.picklist(["client", "machine"])),
  clientDeviceId: announcedText,
  machineId: announcedText,
  protocolVersion: announced(v.number()),
  capabilities: announced(v.pipe(v.array(v.string()), v.readonly())),
  keyExchangePublicKey: announcedText,
  principalSigningPublicKey: announcedText,
  principalSignature: announcedText,
});

const serviceMessageSchema = v.variant("type", [
  v.object({ type: v.literal("welcome") }),
  v.object({ type: v.literal("peers"), peers: v.array(peerSchema) }),
  v.object({
    type: v.literal("offer"),
    from: v.string(),
    sdp: v.object({ type: v.literal("offer"), sdp: v.string() }),
  }),
  v.object({
    type: v.literal("answer"),
    from: v.string(),
    sdp: v.object({ type: v.literal("answer"), sdp: v.string() }),
  }),
  v.object({
    type: v.literal("candidate"),
    from: v.string(),
    candidate: v.object({
      candidate: v.string(),
      sdpMid: v.nullish(v.string()),
      sdpMLineIndex: v.nullish(v.number()),
      usernameFragment: v.nullish(v.string()),
    }),
  }),
  v.object({
    type: v.literal("error"),
    zoda: v.fallback(v.string(), ""),
    message: v.fallback(v.string(), ""),
    fatal: v.fallback(v.boolean(), false),
  }),
]);

export type ServiceSignalingMessage = v.InferOutput<typeof serviceMessageSchema>;

export type SignalingMessage = ClientSignalingMessage | ServiceSignalingMessage;

export function isSignalingMessage(value: unknown): value is { readonly type: string } {
  return v.is(v.looseObject({ type: v.string() }), value);
}

export function parseSignalingMessage(frame: string): { readonly type: string } | null {
  const value = parseJson(frame);
  return isSignalingMessage(value) ? value : null;
}

export function serializeSignalingMessage(message: SignalingMessage): string {
  return JSON.stringify(message);
}

/** Validates a client's message as the service does. */
export function isClientSignalingMessage(value: unknown): value is ClientSignalingMessage {
  return v.is(clientMessageSchema, value);
}

export function parseClientSignalingMessage(frame: string): ClientSignalingMessage | null {
  const value = parseJson(frame);
  return isClientSignalingMessage(value) ? value : null;
}

/** Returns null for a message type that clients do not handle, or for invalid fields. */
export function readServiceMessage(value: unknown): ServiceSignalingMessage | null {
  const result = v.safeParse(serviceMessageSchema, value);
  return result.success ? result.output : null;
}
