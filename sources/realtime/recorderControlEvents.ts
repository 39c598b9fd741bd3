import { createHandlerSet } from "./handlerSet";

export const RECORDER_LIVE_TOPIC = "recorder.event";

/** Why a computer cannot record. */
export const RECORDER_UNAVAILABLE_REASONS = [
  "recorder_indicator_unavailable",
  "recorder_input_unavailable",
  "recorder_capture_unavailable",
  "recorder_context_unavailable",
  "recordings_machine_unavailable",
  "recorder_unavailable",
  "recorder_unsupported_on_macos",
] as const;

const eventHandlers = createHandlerSet<[payload: unknown, serverUrl: string]>();
const readyHandlers = createHandlerSet<[serverUrl: string]>();

/** Takes a control event of the server. False when it is none of the recorder's. */
export function applyRecorderControlEvent(
  type: string,
  payload: unknown,
  serverUrl: string,
): boolean {
  if (type !== RECORDER_LIVE_TOPIC) return false;
  eventHandlers.call(payload, serverUrl);
  return true;
}

export const subscribeRecorderControlEvents = eventHandlers.add;

/** Every new connection to the hub: events may have been missed before it. */
export const notifyRecorderControlReady = readyHandlers.call;

export const subscribeRecorderControlReady = readyHandlers.add;
