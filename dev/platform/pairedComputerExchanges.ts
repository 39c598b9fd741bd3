import {
  BINARY_CHUNK_MARKER,
  parseFrame,
  serializeFrame,
  type TunnelFrame,
} from "@zanvo/zoda/host/multiDevice/tunnelFrames";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { answer, type Service } from "./serve";

/**
 * With the headers of the chunk, of the seal and of the data channel's fragment it just fills one
 * fragment; a few more bytes would cost a second one for every chunk.
 */
const CHUNK_BYTES = 32_768 - 128;

export interface ExchangesOptions {
  readonly services: readonly Service[];
  /** The tunnel carries paths alone; the services know themselves by this origin. */
  readonly serverUrl: string;
  readonly send: (tunnelFrame: Uint8Array, exchangeId: string) => void;
  /** Settles once there is room for more. */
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

/** Answers the phone's requests through the services of the local platform. */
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
      // What is left of a body has no reader any more.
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
      // It fails only when the phone has left, whom there is nothing to tell.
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

/** Body bytes go without base64 in this direction. */
function binaryChunk(id: string, seq: number, data: Uint8Array): Uint8Array {
  const encodedId = Buffer.from(id);
  const header = Buffer.alloc(8);
  header.writeUInt8(BINARY_CHUNK_MARKER, 0);
  header.writeUInt32BE(seq, 2);
  header.writeUInt16BE(encodedId.length, 6);
  return Buffer.concat([header, encodedId, data]);
}
