/** The binary and JSON wire formats of the protected tunnel's encrypted frames. */
import { viewBytes } from "@zanvo/zoda/host/multiDevice/messageBytes";
import {
  BINARY_CHUNK_MARKER,
  isTunnelFrameKind,
  parseFrame,
} from "@zanvo/zoda/host/multiDevice/tunnelFrames";
import { decodeBase64, decodeUtf8, encodeBase64, wipe } from "@zanvo/zoda/lib/bytes";
import { isBoundedText, isRecord, parseJson, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { AEAD_NONCE_BYTES, AEAD_TAG_BYTES } from "@zanvo/zoda/platform/crypto";
import { PROTECTED_TUNNEL_VERSION } from "./protectedTunnelChannelKeys";

/** The first byte of a binary protected frame. JSON never starts with this byte. */
export const BINARY_FRAME_MARKER = 1;
export const PROTECTED_FRAME_TYPE = "auth-v3-channel-frame";

const BINARY_HEADER_BYTES = 11;
const MAX_EXCHANGE_ID_LENGTH = 200;

/** An encrypted tunnel frame, with the fields that its encryption authenticates. */
export interface ProtectedFrame {
  /** Counts the frames of one direction from 1. */
  readonly sequence: number;
  /** The exchange id of the tunnel frame inside. */
  readonly streamId: string;
  readonly nonce: Uint8Array;
  readonly ciphertext: Uint8Array;
}

/**
 * Parses a binary frame, or returns null if the marker is absent. Layout: marker (1 byte), sequence
 * (8), stream id length (2), stream id, nonce, ciphertext.
 */
export function asBinaryFrame(message: unknown): ProtectedFrame | null {
  const bytes = viewBytes(message);
  if (bytes?.[0] !== BINARY_FRAME_MARKER) return null;
  if (bytes.length < BINARY_HEADER_BYTES + AEAD_NONCE_BYTES + AEAD_TAG_BYTES) {
    throw new Error("The daemon sent a truncated binary protected frame.");
  }
  const header = new DataView(bytes.buffer, bytes.byteOffset, BINARY_HEADER_BYTES);
  const nonceOffset = BINARY_HEADER_BYTES + header.getUint16(9);
  const ciphertextOffset = nonceOffset + AEAD_NONCE_BYTES;
  if (nonceOffset === BINARY_HEADER_BYTES || bytes.length < ciphertextOffset + AEAD_TAG_BYTES) {
    throw new Error("The daemon sent a malformed binary protected frame.");
  }
  return {
    sequence: header.getUint32(1) * 2 ** 32 + header.getUint32(5),
    streamId: decodeUtf8(bytes.subarray(BINARY_HEADER_BYTES, nonceOffset)) ?? "",
    nonce: bytes.slice(nonceOffset, ciphertextOffset),
    ciphertext: bytes.slice(ciphertextOffset),
  };
}

export function readJsonFrame(fields: UnknownRecord): ProtectedFrame {
  if (
    fields.protocolVersion !== PROTECTED_TUNNEL_VERSION ||
    fields.direction !== "machine-to-client"
  ) {
    throw new Error("The daemon sent an incorrectly bound protected frame.");
  }
  return {
    sequence: typeof fields.sequence === "number" ? fields.sequence : -1,
    streamId: requireExchangeId(fields.streamId),
    nonce: readKeyMaterial(fields.nonce, AEAD_NONCE_BYTES),
    ciphertext: readBase64(fields.ciphertext),
  };
}

export function writeJsonFrame({ sequence, streamId, nonce, ciphertext }: ProtectedFrame): string {
  return JSON.stringify({
    type: PROTECTED_FRAME_TYPE,
    protocolVersion: PROTECTED_TUNNEL_VERSION,
    direction: "client-to-machine",
    sequence,
    streamId,
    nonce: encodeBase64(nonce),
    ciphertext: encodeBase64(ciphertext),
  });
}

/** Returns a tunnel frame's exchange id. Throws unless the bytes are exactly one valid frame. */
export function exchangeIdOf(tunnelFrame: Uint8Array): string {
  if (tunnelFrame[0] === BINARY_CHUNK_MARKER) {
    const chunk = parseFrame(tunnelFrame);
    if (!chunk) throw new Error("Protected tunnel payload must be a valid tunnel frame.");
    return requireExchangeId(chunk.id);
  }
  const fields = parseJson(decodeUtf8(tunnelFrame) ?? "");
  if (!isRecord(fields)) {
    throw new Error("Protected tunnel payload must be a valid tunnel frame.");
  }
  if (!isTunnelFrameKind(fields.t)) {
    throw new Error("Protected tunnel payload has an unknown frame type.");
  }
  return requireExchangeId(fields.id);
}

export function requireExchangeId(id: unknown): string {
  if (!isBoundedText(id, MAX_EXCHANGE_ID_LENGTH)) {
    throw new Error("Protected tunnel frame has an invalid exchange id.");
  }
  return id;
}

export function readKeyMaterial(text: unknown, length: number): Uint8Array {
  const bytes = readBase64(text);
  if (bytes.length === length) return bytes;
  wipe(bytes);
  throw new Error("Protected tunnel contains invalid key material.");
}

function readBase64(text: unknown): Uint8Array {
  const bytes = typeof text === "string" && text !== "" ? decodeBase64(text) : null;
  if (!bytes) throw new Error("Protected tunnel contains invalid base64.");
  return bytes;
}
