import { encodeBase64 } from "@zanvo/zoda/lib/bytes";
import type { TunnelMessageChannel } from "../tunnelClient";
import { parseFrame, serializeFrame, type TunnelFrame } from "../tunnelFrames";

/** A fake channel on which the test plays the machine's end. */
export interface TestTunnelChannel extends TunnelMessageChannel {
  /** The frames that the client has sent. */
  readonly sent: TunnelFrame[];
  deliver(...frames: readonly TunnelFrame[]): void;
  /** Responds to the latest request. */
  answer(status: number, body?: string, headers?: Readonly<Record<string, string>>): void;
  readonly hasListener: boolean;
}

export function createTestTunnelChannel(): TestTunnelChannel {
  const sent: TunnelFrame[] = [];
  let dataListener: ((message: Uint8Array<ArrayBuffer>) => void) | undefined;

  const channel: TestTunnelChannel = {
    sent,
    get hasListener() {
      return dataListener !== undefined;
    },
    send: (message) => void sent.push(parseFrame(message) as TunnelFrame),
    onData(listener) {
      dataListener = listener;
      return () => {
        dataListener = undefined;
      };
    },
    deliver(...frames) {
      for (const frame of frames) dataListener?.(serializeFrame(frame));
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
