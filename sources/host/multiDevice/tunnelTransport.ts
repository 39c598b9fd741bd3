import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import type { SyncUpdateTransportFactory } from "@zanvo/zoda/realtime/syncUpdateTransport";
import { viewBytes } from "./messageBytes";
import { createStandalonePollingSyncUpdates } from "./pollingSyncUpdates";
import { createTunnelClient, type TunnelClient, type TunnelMessageChannel } from "./tunnelClient";
import { TUNNEL_CLOSED } from "./tunnelExchange";
import { asRequest, toControlHubPath, toTunnelPath } from "./tunnelPath";

export { createStandalonePollingSyncUpdates } from "./pollingSyncUpdates";
export { TUNNEL_CLOSED } from "./tunnelExchange";
export { toTunnelPath } from "./tunnelPath";

export type TunnelFetch = (input: RequestInfo | URL, init?: RequestInit) => Promise<Response>;

/** HTTP transport to the machine at the other end of a tunnel. */
export interface TunnelTransport {
  readonly fetch: TunnelFetch;
  /** Accepts only the control hub's path and its negotiate endpoint. */
  readonly controlHubFetch: TunnelFetch;
  /** Accepts only the control hub's path. */
  readonly openEventStream: TunnelFetch;
  readonly syncUpdates: SyncUpdateTransportFactory;
  close(): void;
}

export interface TunnelTransportOptions {
  /** Returns the headers to send instead of the caller's. */
  readonly authorize?: (
    input: RequestInfo | URL,
    init?: RequestInit,
  ) => Promise<NonNullable<RequestInit["headers"]>>;
  readonly controlHubPath?: string;
  /** The polling interval for updates while background tasks run. */
  readonly pollingMs?: number;
}

export function createTunnelTransportForChannel(
  channel: TunnelMessageChannel,
  options: TunnelTransportOptions = {},
): TunnelTransport {
  const client = createTunnelClient(channel);
  return createClientTransport(
    async () => client,
    () => client.dispose(new Error(TUNNEL_CLOSED)),
    options,
  );
}

/** `getClient` may wait for a machine, or reject when there is none. */
export function createClientTransport(
  getClient: () => Promise<TunnelClient>,
  close: () => void,
  { authorize, controlHubPath = "/hubs/control", pollingMs }: TunnelTransportOptions,
): TunnelTransport {
  const hubPath = withoutTrailingSlashes(controlHubPath);
  return {
    fetch: withOwnBody(async (input, init) => {
      const client = await getClient();
      const headers = authorize
        ? await authorize(input, init)
        : (init?.headers ?? asRequest(input)?.headers);
      return client.fetch(toTunnelPath(input), await readRequest(input, init, headers));
    }),
    controlHubFetch: withOwnBody(async (input, init) => {
      const path = toControlHubPath(input, [hubPath, `${hubPath}/negotiate`]);
      const client = await getClient();
      return client.fetch(path, await readRequest(input, init, init?.headers));
    }),
    openEventStream: withOwnBody(async (input, init) => {
      const path = toControlHubPath(input, [hubPath]);
      return (await getClient()).openEventStream(path, init);
    }),
    syncUpdates: createStandalonePollingSyncUpdates({ intervalMs: pollingMs }),
    close,
  };
}

/** Copies the body first: the caller may wipe its bytes at once, while `send` still waits. */
export function withOwnBody(send: TunnelFetch): TunnelFetch {
  return async (input, init) => {
    const bytes = viewBytes(init?.body);
    return send(input, bytes ? { ...init, body: bytes.slice() } : init);
  };
}

/** Merges the options over the `Request` object, if one was given. */
async function readRequest(
  input: RequestInfo | URL,
  init: RequestInit | undefined,
  headers: RequestInit["headers"],
): Promise<RequestInit> {
  const request = asRequest(input);
  return {
    ...init,
    method: init?.method ?? request?.method,
    headers,
    body: init?.body ?? (request && (await readRequestBody(request))),
    signal: init?.signal ?? request?.signal,
  };
}

async function readRequestBody(request: Request): Promise<ArrayBuffer | null> {
  if (request.method === "GET" || request.method === "HEAD") return null;
  const body = await request.arrayBuffer();
  return body.byteLength > 0 ? body : null;
}
