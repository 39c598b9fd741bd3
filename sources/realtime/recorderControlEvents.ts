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

/** Handles a control event. Returns false unless it is a recorder event. */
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

/** Called on every new hub connection, because events may have been missed before it. */
export const notifyRecorderControlReady = readyHandlers.call;

export const subscribeRecorderControlReady = readyHandlers.add;
