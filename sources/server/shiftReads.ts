import { lookUp } from "@zanvo/zoda/lib/records";
import {
  subscribeControlInvalidations,
  subscribeControlRealtimeConnection,
} from "@zanvo/zoda/realtime/controlInvalidation";
import { useCallback, useEffect, useRef, useState } from "react";
import { HttpResponseError } from "./requests";

export interface ShiftReadFailure {
  readonly message: string;
  /** True when a retry may succeed. */
  readonly retryable: boolean;
  /** Shift still has to be set up or activated on the server. */
  readonly setup: boolean;
}

export interface ShiftReadState<Data> {
  /** The key of the read that this state belongs to. */
  readonly key: string | null;
  readonly data: Data | null;
  readonly loading: boolean;
  readonly error: string | null;
  readonly retryable: boolean;
  readonly setup: boolean;
}

const SETUP_MESSAGES: Readonly<Record<string, string>> = {
  package_not_installed: "Shift is not set up on this server yet. Open Shift setup to connect it.",
  package_not_active:
    "Shift is installed but not active on this server. Open Shift setup to review it.",
  consumer_package_not_installed:
    "This Shift source is not set up on this server yet. Open Shift setup to review it.",
};

const SHIFT_TOPICS = ["extensions", "entities", "project-intelligence", "workflow-runs"] as const;

/** One change on the server often invalidates several topics in a row. */
const REREAD_DELAY_MILLISECONDS = 80;

export function shiftReadFailure(failure: unknown): ShiftReadFailure {
  if (!(failure instanceof HttpResponseError)) {
    return { message: "Could not read Shift data.", retryable: true, setup: false };
  }
  const { status, zoda } = failure;
  const setupMessage = lookUp(SETUP_MESSAGES, zoda ?? "");
  if (setupMessage) return { message: setupMessage, retryable: false, setup: true };
  if (status === 401) return final("Sign in again to read Shift.");
  if (status === 403) return final("This account is not allowed to read this part of Shift.");
  if (status === 404) return final("This part of Shift was not found on this server.");
  const message =
    status >= 500
      ? "The server could not read Shift data. Try again."
      : "Shift data could not be read (request failed).";
  return { message, retryable: true, setup: false };
}

function final(message: string): ShiftReadFailure {
  return { message, retryable: false, setup: false };
}

/**
 * Fetches Shift data while the component is mounted, and refetches when one of the topics is
 * invalidated or the realtime connection returns. A null key fetches nothing.
 */
export function useShiftRead<Data>(
  key: string | null,
  reader: (signal: AbortSignal) => Promise<Data>,
  topics: readonly string[] = SHIFT_TOPICS,
): ShiftReadState<Data> & { readonly refresh: () => void } {
  const [state, setState] = useState<ShiftReadState<Data>>(() => settled<Data>(null, null));
  const latestReader = useRef(reader);
  const startRead = useRef(doNothing);
  // Joined into a string, so that a new array with the same topics does not trigger a refetch.
  const topicNames = topics.join("\n");

  useEffect(() => {
    latestReader.current = reader;
  }, [reader]);

  useEffect(() => {
    if (key === null) return;
    let inFlight = new AbortController();
    let scheduled: ReturnType<typeof setTimeout> | undefined;

    const read = async (): Promise<void> => {
      inFlight.abort();
      inFlight = new AbortController();
      const { signal } = inFlight;
      setState((before) => ({
        ...settled(key, before.key === key ? before.data : null),
        loading: true,
      }));
      try {
        const data = await latestReader.current(signal);
        if (!signal.aborted) setState(settled(key, data));
      } catch (failure) {
        if (signal.aborted) return;
        const { message, retryable, setup } = shiftReadFailure(failure);
        setState((before) => ({
          key,
          data: isNoLongerReadable(failure) ? null : before.data,
          loading: false,
          error: message,
          retryable,
          setup,
        }));
      }
    };
    const readSoon = (): void => {
      scheduled ??= setTimeout(() => {
        scheduled = undefined;
        void read();
      }, REREAD_DELAY_MILLISECONDS);
    };

    startRead.current = () => void read();
    const unsubscribers = [
      subscribeControlInvalidations(topicNames.split("\n"), readSoon),
      subscribeControlRealtimeConnection((connected) => {
        if (connected) readSoon();
      }),
    ];
    void read();
    return () => {
      startRead.current = doNothing;
      for (const stop of unsubscribers) stop();
      clearTimeout(scheduled);
      inFlight.abort();
    };
  }, [key, topicNames]);

  const refresh = useCallback(() => startRead.current(), []);
  // A new key has no state of its own until its first read has begun.
  const shown =
    key !== null && state.key === key
      ? state
      : { ...settled<Data>(key, null), loading: key !== null };
  return { ...shown, refresh };
}

function settled<Data>(key: string | null, data: Data | null): ShiftReadState<Data> {
  return { key, data, loading: false, error: null, retryable: true, setup: false };
}

/** Data that the account can no longer read must also leave the screen. */
function isNoLongerReadable(failure: unknown): boolean {
  return failure instanceof HttpResponseError && [401, 403, 404].includes(failure.status);
}

function doNothing(): void {}
