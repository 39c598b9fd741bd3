import {
  decodeUtf8,
  encodeBase64,
  encodeUtf8,
  decodeBase64 as readBase64,
} from "@zanvo/zoda/lib/bytes";
import { isRecord, lookUp, parseJson, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { viewBytes } from "./messageBytes";

export { encodeBase64 };

/** The maximum number of body bytes in one chunk frame. */
export const MAX_BODY_CHUNK_BYTES = 32_768;
/** The first byte of a binary chunk frame. JSON never starts with this byte. */
export const BINARY_CHUNK_MARKER = 2;
/** Label of the WebRTC data channel that carries the tunnel. */
export const TUNNEL_CHANNEL_LABEL = "zanvo-p2p";

export type TunnelHeaders = Readonly<Record<string, string>>;

/** One piece of a body. The bytes are in `dataB64`, or in `data` for a binary frame. */
export interface TunnelChunkFrame {
  readonly t: "chunk";
  readonly id: string;
  readonly seq: number;
  readonly dataB64: string;
  readonly end: boolean;
  /** A view on the received message: copy it to keep it. */
  readonly data?: Uint8Array<ArrayBuffer>;
}

/** One message of the HTTP tunnel. All frames of a request and its response share an `id`. */
export type TunnelFrame =
  | {
      readonly t: "req";
      readonly id: string;
      readonly method: string;
      readonly path: string;
      readonly headers: TunnelHeaders;
      /** True when chunk frames with the request's body follow. */
      readonly hasBody: boolean;
    }
  | TunnelChunkFrame
  | {
      readonly t: "res";
      readonly id: string;
      readonly status: number;
      readonly headers: TunnelHeaders;
    }
  | { readonly t: "sse"; readonly id: string; readonly dataB64: string }
  | { readonly t: "end"; readonly id: string }
  | { readonly t: "cancel"; readonly id: string }
  | { readonly t: "err"; readonly id: string; readonly message: string };

const FRAME_KEYS: Readonly<Record<TunnelFrame["t"], readonly string[]>> = {
  req: ["t", "id", "method", "path", "headers", "hasBody"],
  chunk: ["t", "id", "seq", "dataB64", "end"],
  res: ["t", "id", "status", "headers"],
  sse: ["t", "id", "dataB64"],
  end: ["t", "id"],
  cancel: ["t", "id"],
  err: ["t", "id", "message"],
};

export function isTunnelFrameKind(kind: unknown): kind is TunnelFrame["t"] {
  return typeof kind === "string" && Object.hasOwn(FRAME_KEYS, kind);
}

export function serializeFrame(frame: TunnelFrame): Uint8Array<ArrayBuffer> {
  const keys = lookUp(FRAME_KEYS, frame.t);
  if (!keys) throw new Error(`Unknown tunnel frame: ${JSON.stringify(frame)}`);
  const fields = frame as unknown as UnknownRecord;
  return encodeUtf8(JSON.stringify(Object.fromEntries(keys.map((key) => [key, fields[key]]))));
}

/**
 * Returns null for anything that is not a frame. Missing and mistyped fields get their defaults.
 */
export function parseFrame(message: unknown): TunnelFrame | null {
  const bytes = viewBytes(message);
  if (bytes?.[0] === BINARY_CHUNK_MARKER) return parseBinaryChunk(bytes);
  const text = bytes ? decodeUtf8(bytes) : message;
  const fields = typeof text === "string" ? parseJson(text) : null;
  return isRecord(fields) ? readFrame(fields) : null;
}

/** An empty body yields one empty chunk. */
export function* chunkBody(id: string, body: Uint8Array): Generator<TunnelChunkFrame> {
  let seq = 0;
  let offset = 0;
  do {
    const piece = body.subarray(offset, offset + MAX_BODY_CHUNK_BYTES);
    offset += piece.length;
    yield { t: "chunk", id, seq, dataB64: encodeBase64(piece), end: offset === body.length };
    seq += 1;
  } while (offset < body.length);
}

/** Decodes standard base64. A missing string yields no bytes, a malformed one null. */
export function decodeBase64(text: string | null | undefined): Uint8Array<ArrayBuffer> | null {
  return readBase64(text ?? "");
}

/**
 * Layout, big-endian: marker (1 byte), flags with "end" in bit 0 (1), seq (4), id length (2), id,
 * data.
 */
function parseBinaryChunk(bytes: Uint8Array<ArrayBuffer>): TunnelFrame | null {
  if (bytes.length < 8) return null;
  const header = new DataView(bytes.buffer, bytes.byteOffset, 8);
  const dataOffset = 8 + header.getUint16(6);
  if (dataOffset === 8 || bytes.length < dataOffset) return null;
  const id = decodeUtf8(bytes.subarray(8, dataOffset));
  if (id === null) return null;
  return {
    t: "chunk",
    id,
    seq: header.getUint32(2),
    dataB64: "",
    end: (header.getUint8(1) & 1) === 1,
    data: bytes.subarray(dataOffset),
  };
}

function readFrame(fields: UnknownRecord): TunnelFrame | null {
  const id = readText(fields.id, "");
  switch (fields.t) {
    case "req":
      return {
        t: "req",
        id,
        method: readText(fields.method, "GET"),
        path: readText(fields.path, "/"),
        headers: readHeaders(fields.headers),
        hasBody: fields.hasBody === true,
      };
    case "chunk":
      return {
        t: "chunk",
        id,
        seq: readNumber(fields.seq),
        dataB64: readText(fields.dataB64, ""),
        end: fields.end === true,
      };
    case "res":
      return {
        t: "res",
        id,
        status: readNumber(fields.status),
        headers: readHeaders(fields.headers),
      };
    case "sse":
      return { t: "sse", id, dataB64: readText(fields.dataB64, "") };
    case "end":
    case "cancel":
      return { t: fields.t, id };
    case "err":
      return { t: "err", id, message: readText(fields.message, "") };
    default:
      return null;
  }
}

function readText(value: unknown, fallback: string): string {
  return typeof value === "string" ? value : fallback;
}

function readNumber(value: unknown): number {
  return typeof value === "number" ? value : 0;
}

function readHeaders(value: unknown): TunnelHeaders {
  if (!isRecord(value)) return {};
  return Object.fromEntries(
    Object.entries(value).filter(
      (entry): entry is [string, string] => typeof entry[1] === "string",
    ),
  );
}
