import { openBroadcastChannel } from "@zanvo/zoda/platform/browser/crossWindow";

/** Lets windows that each run a worker of their own lock together. */
export interface DeviceLockChannel {
  announce(): void;
  close(): void;
}

/** `onLock` fires for the other windows, never for this one. Null without broadcast channels. */
export function openDeviceLockChannel(onLock: () => void): DeviceLockChannel | null {
  const channel = openBroadcastChannel("zanvo.device-lock.v1");
  if (!channel) return null;
  channel.onmessage = () => onLock();
  return { announce: () => channel.postMessage("lock"), close: () => channel.close() };
}
