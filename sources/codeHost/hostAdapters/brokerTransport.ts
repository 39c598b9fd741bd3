/** What carries requests and event streams to an account server, and the state all transports share. */

export const AUTH_V3_BROKER_PROTOCOL_VERSION = 3;

export type BrokerConnectionState = "idle" | "connecting" | "connected" | "disconnected" | "closed";

export interface BrokerCapabilities {
  readonly protocolVersions: readonly number[];
  readonly request: true;
  readonly eventStream: boolean;
  readonly transport: "direct" | "webrtc" | "in-process";
}

/** One server-sent event. */
export interface BrokerStreamEvent {
  readonly event: string | null;
  readonly id: string | null;
  readonly data: string;
}

export type BrokerStreamListener = (event: BrokerStreamEvent) => void;

export interface BrokerEventStream {
  readonly closed: boolean;
  close(): void;
}

export interface BrokerTransport {
  readonly connectionState: BrokerConnectionState;
  readonly capabilities: BrokerCapabilities;
  readonly serverIdentity: string;
  request(path: string, init?: RequestInit): Promise<Response>;
  openEventStream(
    path: string,
    init: RequestInit | undefined,
    listener: BrokerStreamListener,
  ): Promise<BrokerEventStream>;
  close(): void;
}

/**
 * Holds the connection state for the transports. A subclass calls `assertOpen` before it starts
 * work and wraps the work in `trackConnection`.
 */
export abstract class BrokerConnection {
  readonly capabilities: BrokerCapabilities;

  protected constructor(
    transport: BrokerCapabilities["transport"],
    readonly serverIdentity: string,
    private state: BrokerConnectionState,
  ) {
    this.capabilities = {
      protocolVersions: [AUTH_V3_BROKER_PROTOCOL_VERSION],
      request: true,
      eventStream: transport !== "in-process",
      transport,
    };
  }

  get connectionState(): BrokerConnectionState {
    return this.state;
  }

  close(): void {
    this.state = "closed";
  }

  protected assertOpen(): void {
    if (this.state === "closed") throw new Error("Broker transport is closed.");
  }

  /** Any response counts as connected, whatever its status. */
  protected async trackConnection<Result>(call: () => Promise<Result>): Promise<Result> {
    this.enter("connecting");
    try {
      const result = await call();
      this.enter("connected");
      return result;
    } catch (error) {
      // The failure is recorded but still reaches the caller. Calls may overlap, and then the
      // latest change of state wins.
      this.enter("disconnected");
      throw error;
    }
  }

  private enter(state: BrokerConnectionState): void {
    // "closed" is final. A response that arrives after `close` would otherwise turn the state back
    // to "connected" and let new requests through.
    if (this.state !== "closed") this.state = state;
  }
}

/** `baseUrl` has no trailing slash. */
export function resolveBrokerPath(path: string, baseUrl: string): string {
  const url = new URL(path, `${baseUrl}/`);
  // The origin is compared after resolving, because a path such as "//b.example/" looks relative
  // but names another host.
  if (url.origin !== new URL(baseUrl).origin)
    throw new Error("Broker transport requests cannot leave the selected server origin.");
  return url.href;
}
