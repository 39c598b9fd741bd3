import { HubConnectionBuilder, LogLevel } from "@microsoft/signalr";
import { expect, test, vi } from "vitest";
import { createTunnelSignalRConnectionOptions } from "./tunnelSignalR";

const RECORD_END = "\u001e";

test("a hub connection runs through a tunnel", async () => {
  let pushEvent = (_message: object): void => undefined;
  const requests: string[] = [];
  const tunnel = {
    async controlHubFetch(input: unknown, init?: RequestInit) {
      requests.push(`${init?.method} ${new Headers(init?.headers).get("authorization")}`);
      if (String(input).includes("/negotiate")) {
        return Response.json({
          connectionId: "1",
          connectionToken: "1",
          negotiateVersion: 1,
          availableTransports: [{ transport: "ServerSentEvents", transferFormats: ["Text"] }],
        });
      }
      // Only SignalR's handshake needs a reply.
      if (String(init?.body).includes("protocol")) pushEvent({});
      return new Response();
    },
    async openEventStream() {
      const events = new ReadableStream<Uint8Array>({
        start(controller) {
          pushEvent = (message) => {
            const event = `:keep alive\r\ndata: ${JSON.stringify(message)}${RECORD_END}\r\n\r\n`;
            const bytes = new TextEncoder().encode(event);
            controller.enqueue(bytes.subarray(0, 20));
            controller.enqueue(bytes.subarray(20));
          };
        },
      });
      return new Response(events);
    },
  };

  const { transportFactory, ...options } = createTunnelSignalRConnectionOptions(tunnel);
  const connection = new HubConnectionBuilder()
    .withUrl("http://machine/hubs/control", {
      ...options,
      accessTokenFactory: () => "token",
      transport: transportFactory?.(async () => "token"),
    })
    .configureLogging(LogLevel.None)
    .build();
  const onEvent = vi.fn();
  connection.on("controlEvent", onEvent);
  await connection.start();
  pushEvent({ type: 1, target: "controlEvent", arguments: [{ type: "ü" }] });
  await vi.waitFor(() => expect(onEvent).toHaveBeenCalledWith({ type: "ü" }));
  await connection.send("ping");
  expect(new Set(requests)).toEqual(new Set(["POST Bearer token"]));
  await connection.stop();
});
