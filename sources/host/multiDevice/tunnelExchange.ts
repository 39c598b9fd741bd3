import { abortError, isAbortError, onAbort } from "@zanvo/zoda/lib/abort";
import { decodeBase64, type TunnelChunkFrame, type TunnelFrame } from "./tunnelFrames";
import { hasNoBody, TunnelResponse } from "./tunnelResponse";

export const MACHINE_STOPPED_ANSWERING = "The machine stopped answering.";
export const TUNNEL_CLOSED = "Tunnel transport closed.";

type Bytes = Uint8Array<ArrayBuffer>;

/**
 * The tunnel never retransmits, so a lost frame would leave its exchange waiting forever. An
 * exchange that is idle for this long fails.
 */
const IDLE_LIMIT_MS = 60_000;
/** Longer, because events may be rare; servers do send occasional keep-alives. */
const EVENT_STREAM_IDLE_LIMIT_MS = 300_000;

/** Limits how many out-of-order chunks are buffered. */
const MAX_CHUNKS_AHEAD = 1024;

const INVALID_RESPONSE = "The machine sent an invalid answer.";

/** One request in flight through the tunnel, and the response assembled from its frames. */
export interface TunnelExchange {
  readonly response: Promise<Response>;
  readonly isOver: boolean;
  /** Call after sending a request frame, to restart the idle timer. */
  frameSent(): void;
  receive(frame: TunnelFrame): void;
  /** Fails an exchange that waits for data. An open event stream goes on over the next link. */
  linkLost(): void;
  fail(error: Error): void;
}

export interface TunnelExchangeOptions {
  readonly method: string;
  /** Must not be aborted yet. */
  readonly signal?: AbortSignal | null | undefined;
  /** Called when the exchange ends. `abandoned` means that the machine does not know yet. */
  readonly onOver: (abandoned: boolean) => void;
}

export function openExchange({ method, signal, onOver }: TunnelExchangeOptions): TunnelExchange {
  let resolve: (response: Response) => void;
  let reject: (error: Error) => void;
  const response = new Promise<Response>((...settle) => {
    [resolve, reject] = settle;
  });
  let body: ReadableStreamDefaultController<Bytes>;
  const bodyStream = new ReadableStream<Bytes>({
    start: (controller) => {
      body = controller;
    },
    cancel: () => end(true),
  });

  let hasHead = false;
  let isOver = false;
  let nextSeq = 0;
  const earlyChunks = new Map<number, { readonly bytes: Bytes; readonly end: boolean }>();

  let isEventStream = false;
  let idleTimer: ReturnType<typeof setTimeout>;
  restartIdleTimer();
  const stopListening = onAbort(signal, () => abandon(cancellation(signal?.reason)));

  function restartIdleTimer(): void {
    clearTimeout(idleTimer);
    if (isOver) return;
    idleTimer = setTimeout(
      () => abandon(new Error(MACHINE_STOPPED_ANSWERING)),
      isEventStream ? EVENT_STREAM_IDLE_LIMIT_MS : IDLE_LIMIT_MS,
    );
  }

  function end(abandoned: boolean): void {
    if (isOver) return;
    isOver = true;
    clearTimeout(idleTimer);
    stopListening();
    earlyChunks.clear();
    onOver(abandoned);
  }

  function fail(error: Error, abandoned = false): void {
    if (isOver) return;
    end(abandoned);
    reject(error);
    body.error(error);
  }

  function abandon(error: Error): void {
    fail(error, true);
  }

  function complete(): void {
    if (!hasHead || earlyChunks.size > 0) {
      fail(new Error("The machine's answer is incomplete."));
      return;
    }
    end(false);
    body.close();
  }

  function handleHead({ status, headers }: Extract<TunnelFrame, { t: "res" }>): void {
    if (hasHead || status < 200 || status > 599) throw new Error(INVALID_RESPONSE);
    const responseHeaders = new Headers(headers);
    hasHead = true;
    isEventStream = /^text\/event-stream\b/i.test(responseHeaders.get("content-type") ?? "");
    const isEmpty = hasNoBody(status, method);
    const tunnelResponse = new TunnelResponse(status, responseHeaders, isEmpty ? null : bodyStream);
    resolve(tunnelResponse as unknown as Response);
    if (isEmpty) complete();
  }

  function handleChunk({ seq, data, dataB64, end: isLast }: TunnelChunkFrame): void {
    const isExpected = Number.isInteger(seq) && seq >= nextSeq && seq <= nextSeq + MAX_CHUNKS_AHEAD;
    if (!isExpected || earlyChunks.has(seq)) throw new Error(INVALID_RESPONSE);
    earlyChunks.set(seq, { bytes: data ? new Uint8Array(data) : readBytes(dataB64), end: isLast });
    for (let chunk = earlyChunks.get(nextSeq); chunk; chunk = earlyChunks.get(nextSeq)) {
      earlyChunks.delete(nextSeq);
      nextSeq += 1;
      body.enqueue(chunk.bytes);
      if (chunk.end) {
        complete();
        return;
      }
    }
  }

  function handleFrame(frame: TunnelFrame): void {
    switch (frame.t) {
      case "res":
        handleHead(frame);
        break;
      case "chunk":
        handleChunk(frame);
        break;
      case "sse":
        body.enqueue(readBytes(frame.dataB64));
        break;
      case "end":
        complete();
        break;
      case "cancel":
        fail(new Error("The machine cancelled the request."));
        break;
      case "err":
        fail(new Error(frame.message));
        break;
    }
  }

  return {
    response,
    get isOver() {
      return isOver;
    },
    frameSent: restartIdleTimer,
    receive(frame) {
      if (isOver) return;
      try {
        handleFrame(frame);
      } catch (error) {
        abandon(error as Error);
      }
      restartIdleTimer();
    },
    linkLost() {
      if (!isEventStream) fail(new Error(TUNNEL_CLOSED));
    },
    fail,
  };
}

function readBytes(text: string): Bytes {
  const bytes = decodeBase64(text);
  if (!bytes) throw new Error(INVALID_RESPONSE);
  return bytes;
}

/**
 * Converts an abort reason to an AbortError: callers distinguish a cancelled request from a broken
 * tunnel by the error's name alone.
 */
export function cancellation(reason: unknown): Error {
  if (isAbortError(reason)) return reason as Error;
  return abortError(reason instanceof Error ? reason.message : undefined);
}
