/*
 * Sends requests and event streams to the account server with `fetch`, resolving each path against
 * a base URL and refusing to leave its origin. A stream is an ordinary request whose body is read
 * in the background. Each stream has its own abort controller, kept in a shared set so that
 * closing the transport ends them all.
 */
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import {
  BrokerConnection,
  type BrokerEventStream,
  type BrokerStreamListener,
  type BrokerTransport,
  resolveBrokerPath,
} from "./brokerTransport";
import { consumeSse } from "./serverSentEvents";

export interface DirectBrokerTransportOptions {
  readonly baseUrl: string;
  readonly serverIdentity: string;
  readonly fetchImpl?: FetchFunction;
}

/** Reaches the account server over HTTP. */
export class DirectBrokerTransport extends BrokerConnection implements BrokerTransport {
  readonly baseUrl: string;
  private readonly send: NonNullable<DirectBrokerTransportOptions["fetchImpl"]>;
  private readonly streams = new Set<AbortController>();

  constructor({ baseUrl, serverIdentity, fetchImpl }: DirectBrokerTransportOptions) {
    super("direct", serverIdentity, "idle");
    this.baseUrl = withoutTrailingSlashes(baseUrl);
    // The global `fetch` is looked up at each call, so a replacement installed after construction
    // is used.
    this.send = (url, init) => (fetchImpl ?? fetch)(url, init);
  }

  async request(path: string, init?: RequestInit): Promise<Response> {
    // A closed transport or a refused path fails before the connection state changes.
    this.assertOpen();
    const url = resolveBrokerPath(path, this.baseUrl);
    return this.trackConnection(() => this.send(url, init));
  }

  /** The stream ends only through its handle or the transport; a signal in `init` is ignored. */
  async openEventStream(
    path: string,
    init: RequestInit | undefined,
    listener: BrokerStreamListener,
  ): Promise<BrokerEventStream> {
    const controller = new AbortController();
    const { signal } = controller;
    // Runs on the caller's request, at the end of the body and on failure. Repeated calls do no
    // harm.
    const close = (): void => {
      controller.abort();
      this.streams.delete(controller);
    };
    // Registered before the request starts, so closing the transport also aborts a stream that is
    // still connecting.
    this.streams.add(controller);
    try {
      const headers = new Headers(init?.headers);
      headers.set("Accept", "text/event-stream");
      const { ok, status, body } = await this.request(path, { ...init, headers, signal });
      if (!ok || !body) throw new Error(`Broker event stream failed with HTTP ${status}.`);
      // Reading is not awaited, so the caller gets its handle while events arrive. A read that
      // fails closes the handle just as a normal end does.
      consumeSse(body, signal, listener).then(close, close);
    } catch (error) {
      close();
      throw error;
    }
    return {
      get closed() {
        return signal.aborted;
      },
      close,
    };
  }

  override close(): void {
    for (const stream of this.streams) stream.abort();
    this.streams.clear();
    super.close();
  }
}
