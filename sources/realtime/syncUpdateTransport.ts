import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";

/** Passed to reconnect handlers, which should refetch whatever they missed. */
export interface SyncReconnect {
  /** When true, the server's list of active sessions overrides the client's. */
  readonly authoritativeSessionActivity?: boolean;
}

/** The sync client's source of updates. Every `on…` method returns an unsubscribe function. */
export interface SyncUpdateTransport {
  onUpdate(handler: (update: unknown) => void): () => void;
  onEphemeral?(handler: (event: unknown) => void): () => void;
  onReconnect?(handler: (reconnect?: SyncReconnect) => void): () => void;
  start?(): void | Promise<void>;
  /**
   * What is read after this wait may count on updates. A transport that ends it before it is connected
   * reports its first connection as a reconnect.
   */
  waitUntilConnected?(): Promise<void>;
  stop?(): void | Promise<void>;
}

export interface SyncUpdateTransportDependencies {
  getAccessToken(): Promise<string | null | undefined>;
  getServerUrl(): string;
  /** Takes a bare path, resolves it against the server and adds the credentials. */
  readonly fetchImpl?: FetchFunction;
}

export interface SyncUpdateTransportFactory {
  create(
    dependencies: SyncUpdateTransportDependencies,
  ): SyncUpdateTransport | null | Promise<SyncUpdateTransport | null>;
}
