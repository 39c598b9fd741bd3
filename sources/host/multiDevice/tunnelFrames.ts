import {
  decodeUtf8,
  encodeBase64,
  encodeUtf8,
  decodeBase64 as readBase64,
} from "@zanvo/zoda/lib/bytes";
import { isRecord, lookUp, parseJson, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { viewBytes } from "./messageBytes";

export { encodeBase64 };

/** The most body bytes that one chunk frame carries. */
export const MAX_BODY_CHUNK_BYTES = 32_768;
/** First byte of a chunk frame in its binary form. No JSON text begins with it. */
export const BINARY_CHUNK_MARKER = 2;
/** Label of the WebRTC data channel that carries the tunnel. */
export const TUNNEL_CHANNEL_LABEL = "zanvo-p2p";

export type TunnelHeaders = Readonly<Record<string, string>>;

/** One piece of a body. The bytes stand in `dataB64`, or in `data` when the frame came in binary form. */
export interface TunnelChunkFrame {
  readonly t: "chunk";
  readonly id: string;
  readonly seq: number;
  readonly dataB64: string;
  readonly end: boolean;
  /** A view on the received message: copy it to keep it. */
  readonly data?: Uint8Array<ArrayBuffer>;
}

/** One message of the HTTP tunnel. All frames of one request, answer or event stream share an `id`. */
export type TunnelFrame =
  | {
      readonly t: "req";
      readonly id: string;
      readonly method: string;
      readonly path: string;
      readonly headers: TunnelHeaders;
      /** Chunk frames with the request's body follow. */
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

/** Null for anything that is no frame. Missing and mistyped fields take their defaults. */
export function parseFrame(message: unknown): TunnelFrame | null {
  const bytes = viewBytes(message);
  if (bytes?.[0] === BINARY_CHUNK_MARKER) return parseBinaryChunk(bytes);
  const text = bytes ? decodeUtf8(bytes) : message;
  const fields = typeof text === "string" ? parseJson(text) : null;
  return isRecord(fields) ? readFrame(fields) : null;
}

/** An empty body is one empty chunk. */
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

/** Standard base64. An absent text stands for no bytes, a malformed one gives null. */
export function decodeBase64(text: string | null | undefined): Uint8Array<ArrayBuffer> | null {
  return readBase64(text ?? "");
}

/** Offsets: 0 marker, 1 flags with "end" in bit 0, 2 seq, 6 length of the id, 8 id, then the data. Big-endian. */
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
