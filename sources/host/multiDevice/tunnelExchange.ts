import { abortError, isAbortError, onAbort } from "@zanvo/zoda/lib/abort";
import { decodeBase64, type TunnelChunkFrame, type TunnelFrame } from "./tunnelFrames";
import { hasNoBody, TunnelResponse } from "./tunnelResponse";

type Bytes = Uint8Array<ArrayBuffer>;

/**
 * Nothing in the tunnel is sent twice, so a frame that was lost would leave its exchange waiting for
 * ever. One in which nothing has moved for this long has failed.
 */
const IDLE_LIMIT_MS = 60_000;
/** Events may be rare, but servers keep such a stream alive by sending something now and then. */
const EVENT_STREAM_IDLE_LIMIT_MS = 300_000;

/** Chunks that arrive early are held in memory until their turn. */
const MAX_CHUNKS_AHEAD = 1024;

const INVALID_ANSWER = "The machine sent an invalid answer.";

/** One request on its way through the tunnel, and the answer that its frames build up. */
export interface TunnelExchange {
  readonly response: Promise<Response>;
  readonly isOver: boolean;
  /** A frame of the request went out. */
  frameSent(): void;
  receive(frame: TunnelFrame): void;
  fail(error: Error): void;
}

export interface TunnelExchangeOptions {
  readonly method: string;
  /** Has not fired yet. */
  readonly signal?: AbortSignal | null | undefined;
  /** No further frame matters; `abandoned` says that the machine does not know it yet. */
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

  let isAnswered = false;
  let isOver = false;
  let nextSeq = 0;
  const earlyChunks = new Map<number, { readonly bytes: Bytes; readonly end: boolean }>();

  let idleLimitMs = IDLE_LIMIT_MS;
  let idleTimer: ReturnType<typeof setTimeout>;
  restartIdleTimer();
  const stopListening = onAbort(signal, () => abandon(cancellation(signal?.reason)));

  function restartIdleTimer(): void {
    clearTimeout(idleTimer);
    if (isOver) return;
    idleTimer = setTimeout(() => abandon(new Error("The machine stopped answering.")), idleLimitMs);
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
    if (!isAnswered || earlyChunks.size > 0) {
      fail(new Error("The machine's answer is incomplete."));
      return;
    }
    end(false);
    body.close();
  }

  function takeHead({ status, headers }: Extract<TunnelFrame, { t: "res" }>): void {
    if (isAnswered || status < 200 || status > 599) throw new Error(INVALID_ANSWER);
    const answerHeaders = new Headers(headers);
    isAnswered = true;
    if (/^text\/event-stream\b/i.test(answerHeaders.get("content-type") ?? "")) {
      idleLimitMs = EVENT_STREAM_IDLE_LIMIT_MS;
    }
    const isEmpty = hasNoBody(status, method);
    const answer = new TunnelResponse(status, answerHeaders, isEmpty ? null : bodyStream);
    resolve(answer as unknown as Response);
    if (isEmpty) complete();
  }

  function takeChunk({ seq, data, dataB64, end: isLast }: TunnelChunkFrame): void {
    const isExpected = Number.isInteger(seq) && seq >= nextSeq && seq <= nextSeq + MAX_CHUNKS_AHEAD;
    if (!isExpected || earlyChunks.has(seq)) throw new Error(INVALID_ANSWER);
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

  function take(frame: TunnelFrame): void {
    switch (frame.t) {
      case "res":
        takeHead(frame);
        break;
      case "chunk":
        takeChunk(frame);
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
        take(frame);
      } catch (error) {
        abandon(error as Error);
      }
      restartIdleTimer();
    },
    fail,
  };
}

function readBytes(text: string): Bytes {
  const bytes = decodeBase64(text);
  if (!bytes) throw new Error(INVALID_ANSWER);
  return bytes;
}

/** Callers tell a cancelled request from a broken tunnel by the error's name alone. */
export function cancellation(reason: unknown): Error {
  if (isAbortError(reason)) return reason as Error;
  return abortError(reason instanceof Error ? reason.message : undefined);
}
