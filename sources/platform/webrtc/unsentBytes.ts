import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";

type Message = string | ArrayBuffer | ArrayBufferView;

export interface NativeDataChannel {
  readonly bufferedAmount: number;
  bufferedAmountLowThreshold: number;
  send(message: Message): void;
  addEventListener(event: "bufferedamountlow", listener: () => void): void;
}

/**
 * Makes `bufferedAmount` mean what it means in a browser: the bytes that still wait to be sent. The
 * phone's library reports the bytes sent since its previous report instead, so a sender would never
 * pause, and the native queue silently drops what does not fit.
 */
export function countUnsentBytes(channel: NativeDataChannel): void {
  const library: object = Object.getPrototypeOf(channel);
  const send = channel.send.bind(channel);
  let unsent = 0;
  channel.send = (message) => {
    send(message);
    unsent += typeof message === "string" ? encodeUtf8(message).length : message.byteLength;
  };
  // With this threshold the library dispatches the event for every report.
  channel.bufferedAmountLowThreshold = Number.POSITIVE_INFINITY;
  channel.addEventListener("bufferedamountlow", () => {
    unsent = Math.max(0, unsent - Number(Reflect.get(library, "bufferedAmount", channel)));
  });
  Object.defineProperty(channel, "bufferedAmount", { get: () => unsent });
}
