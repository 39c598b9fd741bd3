import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createReconnectingTunnelTransport } from "./reconnectingTunnelTransport";
import { createTestTunnelChannel } from "./testing/testTunnelChannel";
import {
  createStandalonePollingSyncUpdates,
  createTunnelTransportForChannel,
  toTunnelPath,
} from "./tunnelTransport";

const tasks = vi.hoisted(() => ({ activeCount: 0 }));
vi.mock("@zanvo/zoda/sync/backgroundTasks", () => ({
  refreshBackgroundTasks: async () => undefined,
  getBackgroundTaskSnapshot: () => tasks,
}));

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test.each([
  ["/v1/system/health", "/v1/system/health"],
  ["v1/system/health", "/v1/system/health"],
  ["HTTPS://server:8080/a/b?c=d#e", "/a/b?c=d#e"],
  ["http://[broken", "http://[broken"],
  [new URL("http://server"), "/"],
  [new Request("http://server/a?b"), "/a?b"],
])("%s is sent as %s", (input, path) => {
  expect(toTunnelPath(input)).toBe(path);
});

const HUB_ONLY = "The control-hub tunnel only accepts its configured hub endpoint.";

test.each([
  ["/hubs/live", true, true],
  ["http://server/hubs/live?id=1", true, true],
  ["/hubs/live/negotiate?v=1", true, false],
  ["/hubs/live/", false, false],
  ["/hubs", false, false],
  ["//hubs/live", false, false],
  ["//elsewhere/hubs/live", false, false],
  ["/\\elsewhere/hubs/live", false, false],
])(
  "the control hub path %s is allowed for requests: %s, for streams: %s",
  async (path, fetches, streams) => {
    const channel = createTestTunnelChannel();
    const transport = createTunnelTransportForChannel(channel, { controlHubPath: "/hubs/live/" });
    const open = (send: typeof transport.fetch) =>
      Promise.race([send(path), vi.advanceTimersByTimeAsync(0).then(() => true)]);
    for (const [send, allowed] of [
      [transport.controlHubFetch, fetches],
      [transport.openEventStream, streams],
    ] as const) {
      if (allowed) expect(await open(send)).toBe(true);
      else await expect(open(send)).rejects.toThrow(HUB_ONLY);
    }
    expect(channel.sent).toHaveLength(Number(fetches) + Number(streams));
    transport.close();
  },
);

test("an unparsable hub path is rejected", async () => {
  const transport = createTunnelTransportForChannel(createTestTunnelChannel());
  await expect(transport.controlHubFetch("http://[broken")).rejects.toThrow(
    "Invalid control-hub tunnel path.",
  );
});

test("a Request object supplies whatever the options omit", async () => {
  const channel = createTestTunnelChannel();
  const transport = createTunnelTransportForChannel(channel);
  const request = new Request("http://server/a", {
    method: "POST",
    headers: { "x-a": "1" },
    body: "question",
  });
  const answering = transport.fetch(request);
  await vi.waitFor(() => expect(channel.sent).toHaveLength(2));
  expect(channel.sent).toMatchObject([
    { method: "POST", path: "/a", headers: { "x-a": "1" }, hasBody: true },
    { dataB64: btoa("question") },
  ]);
  channel.answer(200, "answer");
  expect(await (await answering).text()).toBe("answer");
});

test("a caller may wipe the body as soon as it has sent a request", async () => {
  const channel = createTestTunnelChannel();
  const tunnel = createTunnelTransportForChannel(channel, { authorize: async () => ({}) });
  const transport = createReconnectingTunnelTransport({
    initial: { transport: tunnel, close: tunnel.close },
    connect: () => Promise.reject(new Error("unreachable")),
  });
  for (const send of [tunnel.fetch, tunnel.controlHubFetch, transport.fetch]) {
    const secret = new TextEncoder().encode("secret");
    channel.sent.length = 0;
    void send("/hubs/control", { method: "POST", body: secret }).catch(() => undefined);
    secret.fill(0);
    await vi.waitFor(() => expect(channel.sent).toHaveLength(2));
    expect(channel.sent[1]).toMatchObject({ dataB64: btoa("secret") });
  }
  transport.close();
});

test("authorization replaces the caller's headers", async () => {
  const channel = createTestTunnelChannel();
  const authorize = vi.fn(async () => ({ authorization: "DPoP token" }));
  const transport = createTunnelTransportForChannel(channel, { authorize });
  void transport.fetch("/a", { headers: { "x-a": "1" } });
  await vi.waitFor(() => expect(channel.sent).toHaveLength(1));
  expect(channel.sent[0]).toMatchObject({ headers: { authorization: "DPoP token" } });

  void transport.controlHubFetch("/hubs/control", { headers: { "x-a": "1" } });
  await vi.waitFor(() => expect(channel.sent).toHaveLength(2));
  expect(channel.sent[1]).toMatchObject({ headers: { "x-a": "1" } });
  expect(authorize).toHaveBeenCalledOnce();
});

test("closing fails open requests", async () => {
  const channel = createTestTunnelChannel();
  const transport = createTunnelTransportForChannel(channel);
  const answering = transport.fetch("/a");
  await vi.waitFor(() => expect(channel.sent).toHaveLength(1));
  transport.close();
  await expect(answering).rejects.toThrow("Tunnel transport closed.");
  await expect(transport.fetch("/a")).rejects.toThrow("Tunnel transport closed.");
});

test("updates are polled more often while background tasks run", async () => {
  const updates = await createStandalonePollingSyncUpdates().create({} as never);
  const onReconnect = vi.fn();
  updates?.onReconnect?.(onReconnect);
  tasks.activeCount = 1;
  void updates?.start?.();
  expect(onReconnect).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(2000);
  expect(onReconnect).toHaveBeenCalledTimes(2);
  tasks.activeCount = 0;
  await vi.advanceTimersByTimeAsync(2000);
  await vi.advanceTimersByTimeAsync(9999);
  expect(onReconnect).toHaveBeenCalledTimes(3);
  await vi.advanceTimersByTimeAsync(1);
  expect(onReconnect).toHaveBeenCalledTimes(4);
  void updates?.stop?.();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(onReconnect).toHaveBeenCalledTimes(4);
});
