import { raceWithSignal } from "@zanvo/zoda/lib/abort";
import type { BrokerStreamEvent, BrokerStreamListener } from "./brokerTransport";

/** Reads events until the body ends, and rejects on abort. An unfinished last event is dropped. */
export async function consumeSse(
  body: ReadableStream<Uint8Array>,
  signal: AbortSignal,
  listener: BrokerStreamListener,
): Promise<void> {
  const reader = body.getReader();
  const decoder = new TextDecoder();
  let unfinished = "";
  try {
    while (!signal.aborted) {
      const { done, value } = await raceWithSignal(reader.read(), signal);
      if (done) return;
      // Split after joining, because a chunk can end between "\r" and "\n".
      const blocks = (unfinished + decoder.decode(value, { stream: true })).split(/\r?\n\r?\n/);
      unfinished = blocks.pop() ?? "";
      for (const event of blocks.map(parseEvent)) {
        if (event.data && !signal.aborted) listener(event);
      }
    }
  } finally {
    reader.cancel().catch(() => undefined);
  }
}

function parseEvent(block: string): BrokerStreamEvent {
  const lines = block.split(/\r?\n/);
  const valuesOf = (prefix: string): string[] =>
    lines.filter((line) => line.startsWith(prefix)).map((line) => line.slice(prefix.length));
  return {
    event: valuesOf("event:")[0]?.trim() ?? null,
    id: valuesOf("id:")[0]?.trim() ?? null,
    data: valuesOf("data:")
      .map((value) => value.replace(/^ /, ""))
      .join("\n"),
  };
}
