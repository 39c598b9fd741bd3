import {
  HttpClient,
  HttpError,
  type HttpRequest,
  HttpResponse,
  type ITransport,
} from "@microsoft/signalr";
import { linkAbort } from "@zanvo/zoda/lib/abort";
import type { ControlHubConnectionOptions } from "@zanvo/zoda/realtime/controlHub";
import { discardResponseBody } from "../discardResponseBody";
import type { TunnelTransport } from "./tunnelTransport";

type HubTunnel = Pick<TunnelTransport, "controlHubFetch" | "openEventStream">;

/** Returns the options that route the control hub's SignalR connection through a tunnel. */
export function createTunnelSignalRConnectionOptions(
  tunnel: HubTunnel,
): ControlHubConnectionOptions {
  return {
    httpClient: createTunnelSignalRHttpClient(tunnel),
    transportFactory: (getToken) => createTunnelSignalRTransport(tunnel, getToken),
  };
}

export function createTunnelSignalRHttpClient(tunnel: HubTunnel): HttpClient {
  return new TunnelHttpClient(tunnel);
}

class TunnelHttpClient extends HttpClient {
  constructor(private readonly tunnel: HubTunnel) {
    super();
  }

  override async send(request: HttpRequest): Promise<HttpResponse> {
    const { abortSignal, timeout } = request;
    const limit = linkAbort(
      [],
      timeout
        ? { milliseconds: timeout, reason: () => new Error("The hub did not answer.") }
        : undefined,
    );
    // SignalR's abort signal is not a standard `AbortSignal`.
    if (abortSignal) abortSignal.onabort = () => limit.abort();
    try {
      const response = await this.tunnel.controlHubFetch(request.url ?? "", {
        method: request.method,
        headers: request.headers,
        body: request.content,
        signal: limit.signal,
      });
      if (!response.ok) throw new HttpError(await response.text(), response.status);
      const content =
        request.responseType === "arraybuffer" ? response.arrayBuffer() : response.text();
      return new HttpResponse(response.status, response.statusText, await content);
    } finally {
      limit.release();
      if (abortSignal) abortSignal.onabort = null;
    }
  }
}

/** A SignalR transport that receives over an event stream and sends with POST requests. */
export function createTunnelSignalRTransport(
  tunnel: HubTunnel,
  getToken: () => Promise<string>,
): ITransport {
  let hubUrl = "";
  let connection: AbortController | null = null;

  async function receive(events: ReadableStream<Uint8Array>): Promise<void> {
    const reader = events.getReader();
    const decoder = new TextDecoder();
    let unread = "";
    for (let read = await reader.read(); !read.done; read = await reader.read()) {
      const blocks = (unread + decoder.decode(read.value, { stream: true })).split(/\r?\n\r?\n/);
      unread = blocks.pop() ?? "";
      for (const block of blocks) {
        const data = readEventData(block);
        if (data) transport.onreceive?.(data);
      }
    }
  }

  function close(error?: Error): void {
    if (!connection) return;
    connection.abort();
    connection = null;
    transport.onclose?.(error);
  }

  async function authorization(): Promise<Record<string, string>> {
    return { authorization: `Bearer ${await getToken()}` };
  }

  const transport: ITransport = {
    onreceive: null,
    onclose: null,
    async connect(url) {
      hubUrl = url;
      const opened = new AbortController();
      const response = await tunnel.openEventStream(url, {
        headers: await authorization(),
        signal: opened.signal,
      });
      if (!response.ok || !response.body) {
        throw new HttpError("The hub refused the event stream.", response.status);
      }
      connection = opened;
      receive(response.body).then(() => close(), close);
    },
    async send(data) {
      const response = await tunnel.controlHubFetch(hubUrl, {
        method: "POST",
        headers: await authorization(),
        body: data,
      });
      void discardResponseBody(response);
      if (!response.ok) throw new HttpError("The hub refused a message.", response.status);
    },
    async stop() {
      close();
    },
  };
  return transport;
}

function readEventData(block: string): string {
  return block
    .split(/\r?\n/)
    .filter((line) => line.startsWith("data:"))
    .map((line) => line.slice("data:".length).replace(/^ /, ""))
    .join("\n");
}
