/*
 * Runs the reconnecting transport against two fake connections under fake timers: it begins on
 * `first`, and `connect` yields `second` unless a test overrides it. Tests break `first` by a
 * rejected request, an unanswered or failed heartbeat, or a disconnect event, and then advance the
 * clock past the redial delay. They check which requests are repeated, what is reported, which
 * connection supplies the updates and what closing leaves behind. The mocks are reset and both
 * connections rebuilt before each test.
 */
import { abortError } from "@zanvo/zoda/lib/abort";
import { createListeners } from "@zanvo/zoda/lib/store";
import type { SyncUpdateTransport } from "@zanvo/zoda/realtime/syncUpdateTransport";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  createReconnectingTunnelTransport,
  type ReconnectingTunnelTransport,
  type TunnelConnection,
} from "./reconnectingTunnelTransport";

const report = vi.fn<(message: string, error?: unknown) => void>();
const connect = vi.fn<() => Promise<TunnelConnection>>();
let transport: ReconnectingTunnelTransport;

/** A fake connection whose responses and updates the test controls. */
function createConnection() {
  const updates = createListeners<[unknown]>();
  const disconnects = createListeners<[Error]>();
  const inner: SyncUpdateTransport = {
    onUpdate: updates.subscribe,
    onReconnect: () => () => undefined,
    start: vi.fn(),
    stop: vi.fn(),
  };
  // The three request methods share this mock, so a rejection set on it affects them all, and its
  // call count covers heartbeats too.
  const fetch = vi.fn<(input: unknown, init?: RequestInit) => Promise<Response>>(
    async () => new Response("ok"),
  );
  return {
    transport: {
      fetch,
      controlHubFetch: fetch,
      openEventStream: fetch,
      syncUpdates: { create: async () => inner },
      close: () => undefined,
    },
    close: vi.fn(async () => {
      // Closing a dropped connection fails here, and the transport must carry on regardless.
      throw new Error("Closed already.");
    }),
    onDisconnect: disconnects.subscribe,
    updates,
    disconnects,
    inner,
  };
}

let first: ReturnType<typeof createConnection>;
let second: ReturnType<typeof createConnection>;

beforeEach(() => {
  // Must come before the transport is created, because that starts the heartbeat interval.
  vi.useFakeTimers();
  // Puts each delay just below its upper limit: the first is 1000 + 1000 * 0.999 = 1999 ms, so
  // advancing by 2000 ms is enough to redial, and the report rounds it to 2s.
  vi.spyOn(Math, "random").mockReturnValue(0.999);
  report.mockReset();
  first = createConnection();
  second = createConnection();
  connect.mockReset().mockResolvedValue(second);
  transport = createReconnectingTunnelTransport({ initial: first, connect, onError: report });
});
afterEach(() => {
  // Runs while the fake timers are still installed, since the heartbeat interval belongs to them.
  // Closing again is harmless for the test that has already closed the transport.
  transport.close();
  vi.useRealTimers();
});

const broken = new Error("The tunnel broke.");

test("a safe request is retried on the next connection", async () => {
  const states: string[] = [];
  transport.subscribeConnectionState(() => states.push(transport.getConnectionState()));
  first.transport.fetch.mockRejectedValue(broken);
  const answering = transport.fetch("/a");
  await vi.advanceTimersByTimeAsync(2000);
  expect(await (await answering).text()).toBe("ok");
  expect(first.close).toHaveBeenCalledOnce();
  expect(report.mock.calls).toEqual([
    ["Machine tunnel unavailable; reconnecting in 2s.", broken],
    ["Machine tunnel reconnected."],
  ]);
  // The initial connection was installed before this subscription, so its own change is not in the
  // list.
  expect(states).toEqual(["reconnecting", "connected"]);
});

test("a request with side effects is not sent twice", async () => {
  first.transport.fetch.mockRejectedValue(broken);
  await expect(transport.fetch("/a", { method: "post" })).rejects.toBe(broken);
  expect(transport.getConnectionState()).toBe("reconnecting");
  // Lets the redial finish first; otherwise `second` could not have received the request in any
  // case.
  await vi.advanceTimersByTimeAsync(2000);
  expect(second.transport.fetch).not.toHaveBeenCalled();
});

test("a cancelled request does not invalidate the connection", async () => {
  first.transport.fetch.mockRejectedValue(abortError());
  await expect(transport.fetch("/a")).rejects.toMatchObject({ name: "AbortError" });
  await expect(transport.controlHubFetch("/a")).rejects.toMatchObject({ name: "AbortError" });
  expect(transport.getConnectionState()).toBe("connected");
});

test.each<[string, () => void]>([
  ["answers 503", () => first.transport.fetch.mockResolvedValue(new Response("", { status: 503 }))],
  ["never answers", () => first.transport.fetch.mockReturnValue(new Promise(() => undefined))],
])("a machine that %s to a heartbeat is redialled", async (_, arrange) => {
  // One default heartbeat interval. This first check is answered with "ok", so the connection
  // stays.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(first.transport.fetch).toHaveBeenCalledExactlyOnceWith(
    "/v1/system/health",
    expect.anything(),
  );
  expect(transport.getConnectionState()).toBe("connected");
  arrange();
  // The next check starts at 30 s. A 503 fails it at once, while silence fails it when its own 15
  // s limit ends at 45 s, so this advance covers both cases.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(report).toHaveBeenCalledWith(
    "Machine tunnel unavailable; reconnecting in 2s.",
    expect.any(Error),
  );
  await vi.advanceTimersByTimeAsync(2000);
  expect(transport.getConnectionState()).toBe("connected");
});

test("a request that waits for the next connection can be cancelled", async () => {
  connect.mockRejectedValue(new Error("Nobody there."));
  first.disconnects.emit(broken);
  const controller = new AbortController();
  const waiting = transport.fetch("/a", { signal: controller.signal });
  controller.abort();
  // The clock has not moved, so the rejection comes from the abort and not from the 25 s limit.
  await expect(waiting).rejects.toMatchObject({ name: "AbortError" });
});

test("redialling backs off until the circuit opens", async () => {
  connect.mockRejectedValue(new Error("Nobody there."));
  first.disconnects.emit(broken);
  const waiting = transport.fetch("/a");
  // The promise rejects while the clock is being advanced, before the assertion below attaches its
  // handler. This keeps that from counting as an unhandled rejection.
  waiting.catch(() => undefined);
  await vi.advanceTimersByTimeAsync(25_000);
  await expect(waiting).rejects.toThrow("The machine tunnel did not reconnect in time.");
  // Brings the total to 255 s. The seven delays add up to just under 254 s, so the eighth failure
  // has been reported and its 900 s wait has begun.
  await vi.advanceTimersByTimeAsync(230_000);
  expect(report.mock.calls.map(([message]) => message)).toEqual([
    ...[2, 4, 8, 16, 32, 64, 128].map(
      (seconds) => `Machine tunnel unavailable; reconnecting in ${seconds}s.`,
    ),
    "Machine tunnel repeatedly unavailable; retry circuit is open.",
  ]);
});

test("updates come from whichever connection is current", async () => {
  const updates = await transport.syncUpdates.create({} as never);
  const [onUpdate, onReconnect] = [vi.fn(), vi.fn()];
  updates?.onUpdate(onUpdate);
  updates?.onReconnect?.(onReconnect);
  await updates?.start?.();
  first.updates.emit(1);
  expect(onReconnect).toHaveBeenCalledTimes(1);

  first.disconnects.emit(broken);
  await vi.advanceTimersByTimeAsync(2000);
  // The drop stops the old inner transport. When `second` arrives, there is no inner transport
  // left to stop.
  expect(first.inner.stop).toHaveBeenCalledOnce();
  first.updates.emit(2);
  second.updates.emit(3);
  expect(onUpdate.mock.calls).toEqual([[1], [3]]);
  expect(onReconnect).toHaveBeenCalledTimes(2);

  void updates?.stop?.();
  second.updates.emit(4);
  expect(onUpdate).toHaveBeenCalledTimes(2);
  expect(second.inner.stop).toHaveBeenCalledOnce();
});

test("closing ends the connection, even one that opens afterwards", async () => {
  first.disconnects.emit(broken);
  const waiting = transport.fetch("/a");
  // The redial is due at 1999 ms, so `connect` has not been called yet and can still be replaced.
  await vi.advanceTimersByTimeAsync(1000);
  connect.mockImplementation(async () => {
    transport.close();
    return second;
  });
  waiting.catch(() => undefined);
  await vi.advanceTimersByTimeAsync(1000);
  await expect(waiting).rejects.toThrow("Tunnel transport closed.");
  // `close` ran before `connect` returned this connection, so the reconnect loop has to close it
  // itself.
  expect(second.close).toHaveBeenCalledOnce();
  expect(transport.getConnectionState()).toBe("closed");
});
