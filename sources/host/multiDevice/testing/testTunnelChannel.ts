import { encodeBase64 } from "@zanvo/zoda/lib/bytes";
import type { TunnelMessageChannel } from "../tunnelClient";
import { parseFrame, serializeFrame, type TunnelFrame } from "../tunnelFrames";

/** For tests: the machine's end of a channel, played by hand. */
export interface TestTunnelChannel extends TunnelMessageChannel {
  /** What the client has sent. */
  readonly sent: TunnelFrame[];
  deliver(...frames: readonly TunnelFrame[]): void;
  /** Answers the latest request. */
  answer(status: number, body?: string, headers?: Readonly<Record<string, string>>): void;
  readonly isHeard: boolean;
}

export function createTestTunnelChannel(): TestTunnelChannel {
  const sent: TunnelFrame[] = [];
  let hear: ((message: Uint8Array<ArrayBuffer>) => void) | undefined;

  const channel: TestTunnelChannel = {
    sent,
    get isHeard() {
      return hear !== undefined;
    },
    send: (message) => void sent.push(parseFrame(message) as TunnelFrame),
    onData(listener) {
      hear = listener;
      return () => {
        hear = undefined;
      };
    },
    deliver(...frames) {
      for (const frame of frames) hear?.(serializeFrame(frame));
    },
    answer(status, body = "", headers = {}) {
      const id = sent.findLast(({ t }) => t === "req")?.id ?? "";
      channel.deliver(
        { t: "res", id, status, headers },
        { t: "chunk", id, seq: 0, dataB64: encodeBase64(Buffer.from(body)), end: true },
      );
    },
  };
  return channel;
}
