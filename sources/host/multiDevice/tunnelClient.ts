import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { viewBytes } from "./messageBytes";
import { cancellation, openExchange, type TunnelExchange } from "./tunnelExchange";
import { chunkBody, parseFrame, serializeFrame, type TunnelFrame } from "./tunnelFrames";

/** Carries whole messages in both directions, in order. */
export interface TunnelMessageChannel {
  send(message: Uint8Array): void;
  onData(listener: (message: ArrayBuffer | ArrayBufferView) => void): () => void;
  /** Settles once little enough waits to be sent; null when that is so already. */
  drained?(): Promise<void> | null;
}

/** The HTTP end of a tunnel. It carries any number of requests at a time. */
export interface TunnelClient {
  fetch(path: string, init?: RequestInit): Promise<Response>;
  /** The events are the answer's body, which stays open. */
  openEventStream(path: string, init?: RequestInit): Promise<Response>;
  /** Fails whatever is open, and every later request, with the error. */
  dispose(error: Error): void;
}

/**
 * Counts on over all clients, and over a reload as it begins with the time: a late frame for an earlier
 * client finds no exchange of a later one.
 */
let lastExchange = Date.now();

export function createTunnelClient(channel: TunnelMessageChannel): TunnelClient {
  const exchanges = new Map<string, TunnelExchange>();
  let disposal: Error | undefined;

  const stopReceiving = channel.onData((message) => {
    const frame = parseFrame(message);
    if (frame) exchanges.get(frame.id)?.receive(frame);
  });

  async function fetch(path: string, init: RequestInit = {}): Promise<Response> {
    if (disposal) throw disposal;
    if (init.signal?.aborted) throw cancellation(init.signal.reason);
    const method = init.method ?? "GET";
    const body = readBody(init.body);
    const headers = Object.fromEntries(new Headers(init.headers));
    lastExchange += 1;
    const id = lastExchange.toString(36);

    const exchange = openExchange({
      method,
      signal: init.signal,
      onOver(abandoned) {
        exchanges.delete(id);
        if (abandoned) cancelAtMachine(id);
      },
    });
    exchanges.set(id, exchange);
    const head: TunnelFrame = { t: "req", id, method, path, headers, hasBody: body !== null };
    void sendRequest(exchange, head, body);
    return exchange.response;
  }

  async function sendRequest(
    exchange: TunnelExchange,
    head: TunnelFrame,
    body: Uint8Array | null,
  ): Promise<void> {
    try {
      channel.send(serializeFrame(head));
      if (!body) return;
      for (const chunk of chunkBody(head.id, body)) {
        const room = channel.drained?.();
        if (room) await room;
        if (exchange.isOver) return;
        channel.send(serializeFrame(chunk));
        exchange.frameSent();
      }
    } catch (error) {
      exchange.fail(error as Error);
    }
  }

  function cancelAtMachine(id: string): void {
    try {
      channel.send(serializeFrame({ t: "cancel", id }));
    } catch {
      // A channel that is gone has nobody at its end to tell.
    }
  }

  return {
    fetch,
    openEventStream(path, init) {
      const headers = new Headers(init?.headers);
      if (!headers.has("accept")) headers.set("accept", "text/event-stream");
      return fetch(path, { ...init, headers });
    },
    dispose(error) {
      if (disposal) return;
      disposal = error;
      stopReceiving();
      for (const exchange of [...exchanges.values()]) exchange.fail(error);
    },
  };
}

/** A copy, since the caller may change or wipe its bytes while they wait to be sent. */
function readBody(body: RequestInit["body"]): Uint8Array | null {
  if (body === null || body === undefined) return null;
  if (typeof body === "string") return encodeUtf8(body);
  const bytes = viewBytes(body);
  if (!bytes) throw new TypeError("The machine tunnel takes only text or bytes as a request body.");
  return bytes.slice();
}
