import {
  BINARY_CHUNK_MARKER,
  parseFrame,
  serializeFrame,
  type TunnelFrame,
} from "@zanvo/zoda/host/multiDevice/tunnelFrames";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { answer, type Service } from "./serve";

/**
 * Together with the chunk, encryption and fragment headers, this just fills one data channel
 * fragment. A few more bytes would need a second fragment for every chunk.
 */
const CHUNK_BYTES = 32_768 - 128;

export interface ExchangesOptions {
  readonly services: readonly Service[];
  /** The tunnel carries only paths; this origin turns them into URLs for the services. */
  readonly serverUrl: string;
  readonly send: (tunnelFrame: Uint8Array, exchangeId: string) => void;
  /** Resolves once the send buffer has room again. */
  readonly drained: () => Promise<void>;
}

export interface Exchanges {
  receive(tunnelFrame: Uint8Array): void;
  close(): void;
}

interface Exchange {
  readonly abort: AbortController;
  readonly body: ReadableStreamDefaultController<Uint8Array> | undefined;
}

type RequestFrame = Extract<TunnelFrame, { t: "req" }>;

/** Handles the phone's tunnelled requests with the local platform's services. */
export function createExchanges(options: ExchangesOptions): Exchanges {
  const exchanges = new Map<string, Exchange>();
  const send = (frame: TunnelFrame): void => options.send(serializeFrame(frame), frame.id);

  async function open(frame: RequestFrame): Promise<void> {
    const { id } = frame;
    const abort = new AbortController();
    const body = frame.hasBody ? createBody() : undefined;
    exchanges.set(id, { abort, body: body?.controller });
    try {
      const request = new Request(options.serverUrl + frame.path, {
        method: frame.method,
        headers: frame.headers,
        signal: abort.signal,
        ...(body && { body: body.stream, duplex: "half" }),
      } as RequestInit);
      const response = await answer(options.services, request);
      if (!abort.signal.aborted) await respond(id, response, abort.signal);
    } catch (error) {
      if (!abort.signal.aborted) send({ t: "err", id, message: (error as Error).message });
    } finally {
      exchanges.delete(id);
      // Nothing will read the rest of the body.
      abort.abort();
    }
  }

  async function respond(id: string, response: Response, signal: AbortSignal): Promise<void> {
    const headers = Object.fromEntries(response.headers);
    send({ t: "res", id, status: response.status, headers });
    const isEventStream = headers["content-type"]?.startsWith("text/event-stream");
    const reader = response.body?.getReader();
    signal.addEventListener("abort", () => quietly(() => reader?.cancel()));
    let seq = 0;
    for (let read = await reader?.read(); read && !read.done; read = await reader?.read()) {
      if (isEventStream) {
        send({ t: "sse", id, dataB64: Buffer.from(read.value).toString("base64") });
        continue;
      }
      for (let offset = 0; offset < read.value.length; offset += CHUNK_BYTES) {
        await options.drained();
        if (signal.aborted) return;
        options.send(binaryChunk(id, seq, read.value.subarray(offset, offset + CHUNK_BYTES)), id);
        seq += 1;
      }
    }
    if (!signal.aborted) send({ t: "end", id });
  }

  return {
    receive(tunnelFrame) {
      const frame = parseFrame(tunnelFrame);
      const exchange = frame && exchanges.get(frame.id);
      // This rejects only if the phone has disconnected, so there is nobody to report it to.
      if (frame?.t === "req") quietly(() => open(frame));
      if (frame?.t === "cancel") exchange?.abort.abort();
      if (frame?.t === "chunk") {
        exchange?.body?.enqueue(Buffer.from(frame.dataB64, "base64"));
        if (frame.end) exchange?.body?.close();
      }
    },
    close() {
      for (const { abort } of exchanges.values()) abort.abort();
    },
  };
}

function createBody() {
  let controller!: ReadableStreamDefaultController<Uint8Array>;
  const stream = new ReadableStream<Uint8Array>({
    start: (started) => {
      controller = started;
    },
  });
  return { stream, controller };
}

/** In this direction, body bytes are sent as binary rather than base64. */
function binaryChunk(id: string, seq: number, data: Uint8Array): Uint8Array {
  const encodedId = Buffer.from(id);
  const header = Buffer.alloc(8);
  header.writeUInt8(BINARY_CHUNK_MARKER, 0);
  header.writeUInt32BE(seq, 2);
  header.writeUInt16BE(encodedId.length, 6);
  return Buffer.concat([header, encodedId, data]);
}
