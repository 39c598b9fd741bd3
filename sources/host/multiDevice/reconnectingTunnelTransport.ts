/*
 * Presents one lasting transport over a tunnel connection that is swapped when it fails. `use`
 * installs a connection and `drop` removes it; both emit `changes`, which wakes waiting requests,
 * sync updates and state listeners. A disconnect event, a failed request or a failed heartbeat
 * goes to `invalidate`, which drops the connection and starts the `reconnect` loop unless it is
 * already running. Requests wait a limited time for a connection, and `fetch` may try a second
 * time. Once `closed` is set, no connection is installed again.
 */
import { delay, isAbortError, linkAbort, raceWithSignal } from "@zanvo/zoda/lib/abort";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { createListeners } from "@zanvo/zoda/lib/store";
import { discardResponseBody } from "../discardResponseBody";
import { findInTime } from "./findInTime";
import type { ReportError } from "./peerMesh";
import { ReconnectingTunnelPollingUpdateTransport } from "./reconnectingSyncUpdates";
import { computeReconnectDecision } from "./reconnectPolicy";
import { asRequest } from "./tunnelPath";
import { TUNNEL_CLOSED, type TunnelTransport, withOwnBody } from "./tunnelTransport";

const DEFAULT_HEARTBEAT_MS = 15_000;
const SHORTEST_HEARTBEAT_MS = 5000;
const CONNECTION_LIMIT_MS = 25_000;
/** Requests with these methods are safe to retry. */
const REPLAY_SAFE_METHODS = ["GET", "HEAD", "OPTIONS"];

export interface TunnelConnection {
  readonly transport: TunnelTransport;
  close(): void | Promise<void>;
  onDisconnect?(listener: (error: Error) => void): () => void;
}

export interface ReconnectingTunnelOptions {
  readonly initial: TunnelConnection;
  readonly connect: () => Promise<TunnelConnection>;
  readonly heartbeatPath?: string;
  readonly heartbeatIntervalMs?: number;
  readonly onError?: ReportError;
}

export interface ReconnectingTunnelTransport extends TunnelTransport {
  getConnectionState(): "connected" | "reconnecting" | "closed";
  subscribeConnectionState(listener: () => void): () => void;
}

/** Returns a stable transport that replaces its underlying tunnel whenever that breaks. */
export function createReconnectingTunnelTransport(
  options: ReconnectingTunnelOptions,
): ReconnectingTunnelTransport {
  const { connect, onError: report = () => undefined } = options;
  const heartbeatPath = options.heartbeatPath ?? "/v1/system/health";
  // Also the time that each heartbeat has to be answered. A configured 1000 is raised to 5000.
  const heartbeatMs = Math.max(
    SHORTEST_HEARTBEAT_MS,
    options.heartbeatIntervalMs ?? DEFAULT_HEARTBEAT_MS,
  );
  const changes = createListeners<[]>();
  let current: TunnelConnection | null = null;
  let stopWatching: (() => void) | undefined;
  let closed = false;
  let failures = 0;
  let isReconnecting = false;
  let isHeartbeatInFlight = false;

  function use(connection: TunnelConnection): void {
    current = connection;
    stopWatching = connection.onDisconnect?.((error) => invalidate(connection, error));
    changes.emit();
  }

  /** Closes and forgets the current connection. */
  function drop(): void {
    const connection = current;
    // Cleared before `close` and `changes` run, so that whatever they trigger already finds the
    // connection gone.
    current = null;
    stopWatching?.();
    stopWatching = undefined;
    if (connection) quietly(() => connection.close());
    changes.emit();
  }

  function invalidate(connection: TunnelConnection, cause: unknown): void {
    // Several requests can fail on the same connection, and just the first failure may act. A late
    // error from a replaced connection must not drop its successor.
    if (closed || connection !== current) return;
    drop();
    // If the connection breaks while `reconnect` is still installing it, that loop sees `current`
    // is null and dials again, so a second loop must not start.
    if (!isReconnecting) void reconnect(cause);
  }

  async function reconnect(cause: unknown): Promise<void> {
    isReconnecting = true;
    let lastError = cause;
    while (!closed && !current) {
      failures += 1;
      // The wait comes before the first dial too: 1 to 2 s after one failure, 4 to 8 s after
      // three, and 900 s from the eighth on.
      const { delayMs, circuitOpen } = computeReconnectDecision(failures);
      report(
        circuitOpen
          ? "Machine tunnel repeatedly unavailable; retry circuit is open."
          : `Machine tunnel unavailable; reconnecting in ${Math.round(delayMs / 1000)}s.`,
        lastError,
      );
      await delay(delayMs);
      if (closed) break;
      try {
        const connection = await connect();
        // `close` may have run during the dial, when `drop` had no connection to close, so the new
        // one is closed here.
        if (closed) {
          quietly(() => connection.close());
          break;
        }
        failures = 0;
        use(connection);
        report("Machine tunnel reconnected.");
      } catch (error) {
        lastError = error;
      }
    }
    isReconnecting = false;
  }

  function findConnection(): TunnelConnection | null {
    // Throwing, where null would mean "keep waiting", lets requests fail at once when the
    // transport closes.
    if (closed) throw new Error(TUNNEL_CLOSED);
    return current;
  }

  function waitForConnection(
    input: RequestInfo | URL,
    init?: RequestInit,
  ): Promise<TunnelConnection> {
    const connection = findInTime(
      findConnection,
      changes,
      CONNECTION_LIMIT_MS,
      "The machine tunnel did not reconnect in time.",
    );
    // Lets the caller abort while still waiting for a connection. As in `fetch`, a signal in
    // `init` takes precedence over the request's own.
    return raceWithSignal(connection, init?.signal ?? asRequest(input)?.signal);
  }

  /** An error invalidates the connection, unless the caller aborted the request. */
  async function sendOver(
    connection: TunnelConnection,
    send: (transport: TunnelTransport) => Promise<Response>,
  ): Promise<Response> {
    try {
      return await send(connection.transport);
    } catch (error) {
      if (!isAbortError(error)) invalidate(connection, error);
      throw error;
    }
  }

  async function heartbeat(): Promise<void> {
    const connection = current;
    // The time limit equals the interval, so a tick can arrive while the previous check is still
    // unsettled.
    if (isHeartbeatInFlight || closed || !connection) return;
    isHeartbeatInFlight = true;
    // The heartbeat needs its own timeout: on a silent tunnel, requests just hang.
    const { signal, release } = linkAbort([], {
      milliseconds: heartbeatMs,
      reason: () => new Error("The machine tunnel health check was not answered."),
    });
    try {
      const pending = connection.transport.fetch(heartbeatPath, { signal });
      // The race ends the wait even if the transport's `fetch` does not react to the signal.
      const response = await raceWithSignal(pending, signal);
      void discardResponseBody(response);
      if (!response.ok) {
        throw new Error(`Machine tunnel health check returned HTTP ${response.status}.`);
      }
    } catch (error) {
      invalidate(connection, error);
    } finally {
      release();
      isHeartbeatInFlight = false;
    }
  }

  const heartbeatTimer = setInterval(() => void heartbeat(), heartbeatMs);
  use(options.initial);

  return {
    fetch: withOwnBody(async (input, init) => {
      const send = (to: TunnelTransport) => to.fetch(input, init);
      const connection = await waitForConnection(input, init);
      try {
        return await sendOver(connection, send);
      } catch (error) {
        // Follows the precedence of `fetch`: `init` first, then the request, then GET. Other
        // methods, such as POST, are not repeated, because the machine may have acted on them
        // before the error.
        const method = init?.method ?? asRequest(input)?.method ?? "GET";
        const mayRepeat = REPLAY_SAFE_METHODS.includes(method.toUpperCase());
        if (closed || isAbortError(error) || !mayRepeat) throw error;
      }
      // `sendOver` has invalidated the failed connection, so this obtains a later one, with a new
      // 25 s limit. A second failure goes to the caller.
      return sendOver(await waitForConnection(input, init), send);
    }),
    controlHubFetch: withOwnBody(async (input, init) =>
      sendOver(await waitForConnection(input, init), (to) => to.controlHubFetch(input, init)),
    ),
    openEventStream: withOwnBody(async (input, init) =>
      sendOver(await waitForConnection(input, init), (to) => to.openEventStream(input, init)),
    ),
    syncUpdates: {
      create: (dependencies) =>
        new ReconnectingTunnelPollingUpdateTransport({
          // Read anew at each rebind, so that it gives the connection of that moment, or null
          // between two connections.
          getTransport: () => current?.transport ?? null,
          subscribe: changes.subscribe,
          dependencies,
          report,
        }),
    },
    getConnectionState() {
      if (closed) return "closed";
      return current ? "connected" : "reconnecting";
    },
    subscribeConnectionState: changes.subscribe,
    close() {
      if (closed) return;
      // Set before `drop` emits `changes`, so that waiting requests fail and state listeners read
      // "closed". A `reconnect` loop that is in its delay ends when it wakes.
      closed = true;
      clearInterval(heartbeatTimer);
      drop();
    },
  };
}
