/*
 * Checks the three broker transports and the two account backends without a network. The direct
 * transport gets a fake fetch, the WebRTC one a fake peer channel, and the in-process one a
 * handler function. The tests concentrate on what must be refused, on what happens when a
 * transport closes during work, and on how event streams are parsed.
 */
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { describe, expect, test, vi } from "vitest";
import {
  BrowserLocalAccountBackend,
  DirectBrokerTransport,
  InProcessBrokerTransport,
  RemoteAccountBackend,
  WebRtcBrokerTransport,
} from "./index";

describe("the direct transport", () => {
  function createTransport(respond: () => Response | Promise<Response>) {
    const fetchImpl = vi.fn(async (_url: string) => respond());
    return {
      fetchImpl,
      transport: new DirectBrokerTransport({
        baseUrl: "https://a.example/base/",
        serverIdentity: "id",
        fetchImpl,
      }),
    };
  }

  test("stays on its server's origin", async () => {
    const { transport, fetchImpl } = createTransport(() => new Response());
    await transport.request("v3/x");
    await transport.request("/v3/x");
    // URL parsing reads a backslash in an https URL as a slash, so the third path names another
    // host just as the second does.
    for (const path of ["https://b.example/", "//b.example/", "/\\b.example/"]) {
      await expect(transport.request(path)).rejects.toThrow(
        "cannot leave the selected server origin",
      );
    }
    // Two calls in total show that the refused paths never reached the fetch function. The
    // relative path keeps `/base`, and the absolute one drops it.
    expect(fetchImpl.mock.calls.map(([url]) => url)).toEqual([
      "https://a.example/base/v3/x",
      "https://a.example/v3/x",
    ]);
  });

  test("stays closed when a late response arrives", async () => {
    const response = deferred<Response>();
    const { transport } = createTransport(() => response.promise);
    const request = transport.request("/x");
    expect(transport.connectionState).toBe("connecting");
    // Closing comes between the request and its response. The request itself still completes, but
    // its success must not reopen the transport.
    transport.close();
    response.resolve(new Response());
    await request;
    expect(transport.connectionState).toBe("closed");
    await expect(transport.request("/x")).rejects.toThrow("Broker transport is closed.");
  });

  test("reads events however the body is cut, until it is closed", async () => {
    const bytes = encodeUtf8(
      "event: idle\nid: 1\n\n: note\r\nevent: e\r\ndata: é\r\ndata:  b\r\n\r\ndata: unfinished",
    );
    const cancel = vi.fn();
    const body = new ReadableStream({
      start(controller) {
        // One byte per chunk splits the two-byte "é" as well as each CRLF pair, so both the
        // decoder and the line splitter must carry state between chunks. The source never ends the
        // stream, which leaves closing to the transport.
        for (const byte of bytes) controller.enqueue(Uint8Array.of(byte));
      },
      cancel,
    });
    const { transport } = createTransport(() => new Response(body));
    const listener = vi.fn();
    const stream = await transport.openEventStream("/events", {}, listener);
    await vi.waitFor(() => expect(listener).toHaveBeenCalled());
    expect(stream.closed).toBe(false);
    transport.close();
    await vi.waitFor(() => expect(cancel).toHaveBeenCalled());
    expect(stream.closed).toBe(true);
    // The idle event has no data and is not delivered, nor does its id carry over here. Two data
    // lines are joined by a newline, and only one space after the colon is dropped, giving "é\n
    // b". The last line has no blank line after it, so it never becomes an event.
    expect(listener.mock.calls).toEqual([[{ event: "e", id: null, data: "é\n b" }]]);
  });

  test("delivers nothing more of a chunk once it is closed", async () => {
    const { transport } = createTransport(() => new Response("data: a\n\ndata: b\n\n"));
    // Both events arrive in a single chunk, and the listener closes the transport while handling
    // the first. The parser must check for closing between events, not just between chunks.
    const listener = vi.fn(() => transport.close());
    const stream = await transport.openEventStream("/events", {}, listener);
    await vi.waitFor(() => expect(stream.closed).toBe(true));
    expect(listener).toHaveBeenCalledOnce();
  });

  test("fails an event stream that the server refuses", async () => {
    const { transport } = createTransport(() => new Response("", { status: 404 }));
    await expect(transport.openEventStream("/events", {}, vi.fn())).rejects.toThrow(
      "Broker event stream failed with HTTP 404.",
    );
  });
});

describe("the WebRTC transport", () => {
  const security = {
    protocolVersion: 3,
    frameProtection: "xchacha20-poly1305-hkdf-sha256-v1",
    serverIdentity: "id",
    roomId: "room",
    ticketId: "ticket",
    sourcePeerId: "a",
    targetPeerId: "b",
    frameKeyId: "key",
    expiresAtMs: 100,
  };
  // Builds a fake peer whose security binding is valid except for the fields that a test
  // overrides.
  const channel = (fields = {}) => ({
    security: { ...security, ...fields },
    request: vi.fn(),
    openEventStream: vi.fn(),
    close: vi.fn(),
  });

  // Each case breaks one field of a valid binding: the peers are no longer distinct, the server
  // differs, the protection is unknown, the ticket is blank, or the version is old. The
  // constructor must refuse it before any request is made.
  test.each([
    { targetPeerId: "a" },
    { serverIdentity: "other" },
    { frameProtection: "none" },
    { ticketId: " " },
    { protocolVersion: 2 },
  ])("refuses a binding with %j", (fields) => {
    expect(() => new WebRtcBrokerTransport("id", channel(fields), () => 0)).toThrow(
      "exact-peer binding",
    );
  });

  test("opens event streams on its channel, and closes the channel with itself", async () => {
    const peer = channel();
    const transport = new WebRtcBrokerTransport("id", peer, () => 0);
    const listener = vi.fn();
    await transport.openEventStream("/events", {}, listener);
    transport.close();
    // The second opening fails in the transport itself, so the channel has seen a single call.
    await expect(transport.openEventStream("/events", {}, listener)).rejects.toThrow("is closed");
    expect(peer.openEventStream).toHaveBeenCalledExactlyOnceWith("/events", {}, listener);
    expect(peer.close).toHaveBeenCalledOnce();
  });

  test("checks the path and the expiry before each request", async () => {
    const peer = channel();
    // The binding expires at 100, and that moment itself is already too late: 99 passes and 100
    // fails. The clock is read for each request, not only at construction.
    let now = 99;
    const transport = new WebRtcBrokerTransport("id", peer, () => now);
    await transport.request("/x");
    await expect(transport.request("//x")).rejects.toThrow("server-relative path");
    now = 100;
    await expect(transport.request("/x")).rejects.toThrow("exact-peer binding");
    // Neither the refused path nor the expired request got as far as the channel.
    expect(peer.request).toHaveBeenCalledTimes(1);
  });
});

test.each([
  [{ authSchema: 3, accountId: "a", machines: [] }, true],
  [{ authSchema: 2, accountId: "a" }, false],
  [{ authSchema: 3, accountId: "b" }, false],
])("both backends accept the bootstrap %j: %s", async (document, accepted) => {
  const transport = new InProcessBrokerTransport(({ headers }) =>
    Response.json(document, { status: headers.get("Authorization") === "Bearer t" ? 200 : 401 }),
  );
  for (const backend of [
    new RemoteAccountBackend("a", transport, async () => "t"),
    new BrowserLocalAccountBackend("a", async () => document),
  ]) {
    if (accepted) expect(await backend.bootstrap()).toEqual(document);
    else await expect(backend.bootstrap()).rejects.toThrow("bootstrap identity mismatch.");
  }
});

test("the remote backend reports a refused bootstrap and closes its transport", async () => {
  const transport = new InProcessBrokerTransport(() => new Response("No.", { status: 401 }));
  const backend = new RemoteAccountBackend("a", transport, async () => "expired");
  await expect(backend.bootstrap()).rejects.toThrow("Account bootstrap failed with HTTP 401.");
  backend.close();
  // Closing the backend closed its transport, so this call fails before the handler could answer
  // 401 again.
  await expect(backend.bootstrap()).rejects.toThrow("Broker transport is closed.");
});
