import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { viewBytes } from "./messageBytes";
import { cancellation, openExchange, type TunnelExchange } from "./tunnelExchange";
import { chunkBody, parseFrame, serializeFrame, type TunnelFrame } from "./tunnelFrames";

/** Carries whole messages in both directions, in order. */
export interface TunnelMessageChannel {
  send(message: Uint8Array): void;
  onData(listener: (message: ArrayBuffer | ArrayBufferView) => void): () => void;
  /** Fires when the link breaks, and with it whatever is under way. */
  onLost?(listener: () => void): () => void;
  /** Resolves when the send buffer has room; returns null if it already has. */
  drained?(): Promise<void> | null;
}

/** An HTTP client that multiplexes any number of requests over a tunnel. */
export interface TunnelClient {
  fetch(path: string, init?: RequestInit): Promise<Response>;
  /** The response body stays open and carries the events. */
  openEventStream(path: string, init?: RequestInit): Promise<Response>;
  /** Rejects all open and future requests with `error`. */
  dispose(error: Error): void;
}

/**
 * Shared by all clients, and seeded with the time so that it also grows across reloads. A late
 * frame for an earlier client therefore cannot match an exchange of a later one.
 */
let lastExchange = Date.now();

export function createTunnelClient(channel: TunnelMessageChannel): TunnelClient {
  const exchanges = new Map<string, TunnelExchange>();
  let disposal: Error | undefined;

  const stopListening = [
    channel.onData((message) => {
      const frame = parseFrame(message);
      if (frame) exchanges.get(frame.id)?.receive(frame);
    }),
    channel.onLost?.(() => {
      for (const exchange of [...exchanges.values()]) exchange.linkLost();
    }),
  ];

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
      // The channel is gone, so there is no machine to notify.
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
      for (const stop of stopListening) stop?.();
      for (const exchange of [...exchanges.values()]) exchange.fail(error);
    },
  };
}

/** Copies the body, because the caller may change or wipe its bytes before they are sent. */
function readBody(body: RequestInit["body"]): Uint8Array | null {
  if (body === null || body === undefined) return null;
  if (typeof body === "string") return encodeUtf8(body);
  const bytes = viewBytes(body);
  if (!bytes) throw new TypeError("The machine tunnel takes only text or bytes as a request body.");
  return bytes.slice();
}
