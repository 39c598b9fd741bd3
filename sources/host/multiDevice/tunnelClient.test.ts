import { createListeners } from "@zanvo/zoda/lib/store";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestTunnelChannel, type TestTunnelChannel } from "./testing/testTunnelChannel";
import { createTunnelClient, type TunnelClient } from "./tunnelClient";
import type { TunnelFrame } from "./tunnelFrames";

let channel: TestTunnelChannel;
let client: TunnelClient;

beforeEach(() => {
  vi.useFakeTimers();
  channel = createTestTunnelChannel();
  client = createTunnelClient(channel);
});
afterEach(() => vi.useRealTimers());

const chunk = (id: string, seq: number, text: string, end = false): TunnelFrame => ({
  t: "chunk",
  id,
  seq,
  dataB64: btoa(text),
  end,
});

const lastId = (): string => channel.sent.at(-1)?.id ?? "";

test("a request is sent as a head frame followed by body chunks", async () => {
  const body = new Uint8Array(65_546).fill(1);
  void client.fetch("/a?b", { method: "PUT", headers: new Headers({ "X-A": "b" }), body });
  await vi.waitFor(() => expect(channel.sent).toHaveLength(4));
  const [head, ...chunks] = channel.sent;
  expect(head).toMatchObject({
    t: "req",
    method: "PUT",
    path: "/a?b",
    headers: { "x-a": "b" },
    hasBody: true,
  });
  expect(chunks).toMatchObject([
    { id: head?.id, seq: 0, end: false },
    { id: head?.id, seq: 1, end: false },
    { id: head?.id, seq: 2, end: true, dataB64: btoa("\x01".repeat(10)) },
  ]);

  void client.fetch("/a");
  expect(channel.sent.slice(4)).toMatchObject([{ t: "req", method: "GET", hasBody: false }]);
});

test("a large body waits for room in the channel and is unaffected by later changes to its buffer", async () => {
  let makeRoom = (): void => undefined;
  channel.drained = vi
    .fn()
    .mockReturnValueOnce(new Promise<void>((resolve) => (makeRoom = resolve)))
    .mockReturnValue(null);
  const body = new TextEncoder().encode("secret");
  void client.fetch("/a", { method: "POST", body });
  body.fill(0);
  await vi.advanceTimersByTimeAsync(1000);
  expect(channel.sent).toHaveLength(1);
  makeRoom();
  await vi.waitFor(() => expect(channel.sent[1]).toMatchObject({ dataB64: btoa("secret") }));
});

test("a broken link fails the requests under way, but neither event streams nor later requests", async () => {
  const lost = createListeners<[]>();
  channel.onLost = lost.subscribe;
  client = createTunnelClient(channel);
  const events = client.openEventStream("/events");
  channel.deliver({
    t: "res",
    id: lastId(),
    status: 200,
    headers: { "content-type": "text/event-stream" },
  });
  const reading = (await events).body?.getReader().read();
  const eventsId = lastId();
  const waiting = client.fetch("/a", { method: "POST" });
  lost.emit();
  await expect(waiting).rejects.toThrow("Tunnel transport closed.");
  channel.deliver({ t: "sse", id: eventsId, dataB64: btoa("after") });
  expect((await reading)?.value).toEqual(new TextEncoder().encode("after"));
  const next = client.fetch("/a");
  channel.answer(200);
  expect((await next).status).toBe(200);
});

test("interleaved responses reach their callers", async () => {
  const first = client.fetch("/1");
  const firstId = lastId();
  const second = client.fetch("/2");
  const secondId = lastId();
  expect(secondId).not.toBe(firstId);

  channel.deliver(
    { t: "res", id: secondId, status: 404, headers: { "Content-Type": "text/plain" } },
    { t: "res", id: firstId, status: 200, headers: {} },
    chunk(firstId, 1, "b", true),
    chunk(secondId, 0, "not "),
    { t: "res", id: "unknown", status: 200, headers: {} },
    chunk(firstId, 0, '"a'),
    chunk(secondId, 1, "here"),
    { t: "end", id: secondId },
  );
  expect(await (await first).text()).toBe('"ab');
  const answer = await second;
  expect([answer.status, answer.ok, answer.headers.get("content-type")]).toEqual([
    404,
    false,
    "text/plain",
  ]);
  expect(await answer.clone().text()).toBe("not here");
  expect(await answer.text()).toBe("not here");
  expect(answer.bodyUsed).toBe(true);
  await expect(answer.text()).rejects.toThrow("The response body has already been read.");
});

test.each([204, 205, 304])(
  "a response with status %i has no body and needs no end frame",
  async (status) => {
    const answering = client.fetch("/a");
    channel.deliver({ t: "res", id: lastId(), status, headers: {} });
    const answer = await answering;
    expect(answer.body).toBeNull();
    expect(await answer.text()).toBe("");
  },
);

test.each<[string, (id: string) => TunnelFrame[], string]>([
  [
    "an error of the machine",
    (id) => [{ t: "err", id, message: "No such file." }],
    "No such file.",
  ],
  [
    "a status that is none",
    (id) => [{ t: "res", id, status: 0, headers: {} }],
    "The machine sent an invalid answer.",
  ],
  ["an end without an answer", (id) => [{ t: "end", id }], "The machine's answer is incomplete."],
])("%s fails the request", async (_, frames, message) => {
  const answering = client.fetch("/a");
  channel.deliver(...frames(lastId()));
  await expect(answering).rejects.toThrow(message);
});

test.each<[string, (id: string) => TunnelFrame[], string]>([
  ["lost", (id) => [chunk(id, 1, "b"), { t: "end", id }], "The machine's answer is incomplete."],
  ["repeated", (id) => [chunk(id, 0, "a"), chunk(id, 0, "a")], "sent an invalid answer"],
  [
    "garbled",
    (id) => [{ t: "chunk", id, seq: 0, dataB64: "?", end: true }],
    "sent an invalid answer",
  ],
])("a body with a %s chunk fails instead of being truncated", async (_, frames, message) => {
  const answering = client.fetch("/a");
  const id = lastId();
  channel.deliver({ t: "res", id, status: 200, headers: {} }, ...frames(id));
  await expect((await answering).text()).rejects.toThrow(message);
});

test("aborting rejects with an AbortError and notifies the machine", async () => {
  const controller = new AbortController();
  const unanswered = client.fetch("/a", { signal: controller.signal });
  const unansweredId = lastId();
  const answering = client.fetch("/b", { signal: controller.signal });
  const id = lastId();
  channel.deliver({ t: "res", id, status: 200, headers: {} }, chunk(id, 0, "a"));
  const reading = (await answering).text();

  controller.abort(new Error("Took too long."));
  const cancelled = { name: "AbortError", message: "Took too long." };
  await expect(unanswered).rejects.toMatchObject(cancelled);
  await expect(reading).rejects.toMatchObject(cancelled);
  expect(channel.sent.slice(2)).toEqual([
    { t: "cancel", id: unansweredId },
    { t: "cancel", id },
  ]);

  channel.deliver({ t: "res", id: unansweredId, status: 200, headers: {} });
  await expect(client.fetch("/c", { signal: controller.signal })).rejects.toMatchObject(cancelled);
  expect(channel.sent).toHaveLength(4);
});

test("an idle exchange times out", async () => {
  const answering = client.fetch("/a");
  const id = lastId();
  await vi.advanceTimersByTimeAsync(59_000);
  channel.deliver({ t: "res", id, status: 200, headers: {} });
  const reading = (await answering).text();
  reading.catch(() => undefined);
  for (const seq of [0, 1, 2]) {
    await vi.advanceTimersByTimeAsync(59_000);
    channel.deliver(chunk(id, seq, "a"));
  }
  await vi.advanceTimersByTimeAsync(60_000);
  await expect(reading).rejects.toThrow("The machine stopped answering.");
  expect(channel.sent.at(-1)).toEqual({ t: "cancel", id });
});

test("a quiet event stream stays open until its reader cancels", async () => {
  const opening = client.openEventStream("/hubs/control");
  const id = lastId();
  expect(channel.sent[0]).toMatchObject({ headers: { accept: "text/event-stream" } });
  channel.deliver({ t: "res", id, status: 200, headers: { "content-type": "text/event-stream" } });
  const reader = (await opening).body?.getReader();
  await vi.advanceTimersByTimeAsync(200_000);
  channel.deliver({ t: "sse", id, dataB64: btoa("data: 1\n\n") });
  expect(await reader?.read()).toEqual({
    done: false,
    value: new TextEncoder().encode("data: 1\n\n"),
  });
  await reader?.cancel();
  expect(channel.sent.at(-1)).toEqual({ t: "cancel", id });
});

test("a channel that throws on send fails the request at once", async () => {
  channel.send = () => {
    throw new Error("Protected tunnel is closed.");
  };
  await expect(client.fetch("/a")).rejects.toThrow("Protected tunnel is closed.");
});

test("disposing fails all open and future requests", async () => {
  const pending = [client.fetch("/a"), client.fetch("/b")];
  const error = new Error("Tunnel peer changed.");
  client.dispose(error);
  client.dispose(new Error("Another."));
  for (const fetching of [...pending, client.fetch("/c")]) {
    await expect(fetching).rejects.toBe(error);
  }
  expect(channel.hasListener).toBe(false);
});

test("a body that is neither a string nor bytes is rejected", async () => {
  await expect(client.fetch("/a", { method: "POST", body: new FormData() })).rejects.toThrow(
    "takes only text or bytes",
  );
});

test.each<[string, (id: string) => TunnelFrame, string]>([
  ["a fractional seq", (id) => chunk(id, 1.5, "a"), "invalid answer"],
  ["a seq far ahead", (id) => chunk(id, 5000, "a"), "invalid answer"],
  ["a cancel frame", (id) => ({ t: "cancel", id }), "cancelled the request"],
])("%s from the machine fails the request at once", async (_name, frame, message) => {
  const response = client.fetch("/a");
  channel.deliver(frame(lastId()));
  await expect(response).rejects.toThrow(message);
});
