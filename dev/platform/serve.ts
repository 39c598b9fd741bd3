import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { type Duplex, Readable } from "node:stream";
import { WebSocket, WebSocketServer } from "ws";

/**
 * A service of the local platform. It responds to its own requests and returns null for all others.
 * The same services run on the loopback address and behind the paired computer's tunnel.
 */
export interface Service {
  fetch?(request: Request): Promise<Response | null> | Response | null;
  /** Accepts a WebSocket for one of its own URLs; returns false to pass it to the next service. */
  connect?(socket: WebSocket, request: IncomingMessage, url: URL): boolean;
}

export interface RunningServer {
  /** "http://127.0.0.1:<port>" */
  readonly origin: string;
  close(): Promise<void>;
}

/** Serves on the loopback address. Port 0 picks a free one. */
export async function serve(services: readonly Service[], port = 0): Promise<RunningServer> {
  const server = createServer(async (incoming, outgoing) => {
    const request = toRequest(incoming);
    let response: Response;
    try {
      response =
        request.method === "OPTIONS" ? new Response(null) : await answer(services, request);
    } catch (error) {
      console.error("[platform]", request.method, new URL(request.url).pathname, error);
      response = Response.json({ error: "internal_error" }, { status: 500 });
    }
    outgoing.writeHead(response.status, {
      ...crossOriginHeaders(incoming),
      ...Object.fromEntries(response.headers),
    });
    if (!response.body) {
      outgoing.end();
      return;
    }
    const body = Readable.fromWeb(response.body as import("node:stream/web").ReadableStream);
    outgoing.on("close", () => body.destroy());
    body.on("error", () => outgoing.destroy());
    body.pipe(outgoing);
  });

  const sockets = new WebSocketServer({ noServer: true });
  server.on("upgrade", (incoming: IncomingMessage, stream: Duplex, head: Buffer) => {
    sockets.handleUpgrade(incoming, stream, head, (socket) => {
      const url = new URL(incoming.url ?? "/", "http://127.0.0.1");
      if (!services.some((service) => service.connect?.(socket, incoming, url))) {
        socket.close(1008, "not found");
      }
    });
  });

  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, "127.0.0.1", resolve);
  });
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async close() {
      for (const socket of sockets.clients) socket.terminate();
      await stop(server);
    },
  };
}

/** Returns the response of the first service that handles the request, or a 404. */
export async function answer(services: readonly Service[], request: Request): Promise<Response> {
  for (const service of services) {
    const response = await service.fetch?.(request);
    if (response) return response;
  }
  return Response.json({ error: "not_found" }, { status: 404 });
}

/** Node 20 has no WebSocket of its own, and the client's modules look for the browser's. */
export function provideWebSocket(): void {
  globalThis.WebSocket ??= WebSocket as unknown as typeof globalThis.WebSocket;
}

function toRequest(incoming: IncomingMessage): Request {
  const headers = new Headers();
  for (let index = 0; index + 1 < incoming.rawHeaders.length; index += 2) {
    headers.append(incoming.rawHeaders[index] as string, incoming.rawHeaders[index + 1] as string);
  }
  const hasBody = incoming.method !== "GET" && incoming.method !== "HEAD";
  return new Request(new URL(incoming.url ?? "/", `http://${incoming.headers.host}`), {
    method: incoming.method,
    headers,
    ...(hasBody && { body: Readable.toWeb(incoming) as ReadableStream, duplex: "half" }),
  } as RequestInit);
}

/** The page under test comes from another port of the loopback address. */
function crossOriginHeaders(incoming: IncomingMessage): Record<string, string> {
  const { origin } = incoming.headers;
  if (!origin) return {};
  return {
    "access-control-allow-origin": origin,
    "access-control-allow-credentials": "true",
    "access-control-allow-methods": "GET, HEAD, POST, PUT, PATCH, DELETE",
    "access-control-allow-headers": incoming.headers["access-control-request-headers"] ?? "*",
    "access-control-expose-headers": "*",
  };
}

function stop(server: Server): Promise<void> {
  return new Promise((resolve) => {
    server.close(() => resolve());
    server.closeAllConnections();
  });
}
