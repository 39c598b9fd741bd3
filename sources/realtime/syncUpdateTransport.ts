/** Told after a connection that was away is back: what it missed has to be read again. */
export interface SyncReconnect {
  /** The server's word on which sessions are active holds over what the client remembers. */
  readonly authoritativeSessionActivity?: boolean;
}

/** Where the sync client hears of changes. Every `on…` gives the function that removes the handler. */
export interface SyncUpdateTransport {
  onUpdate(handler: (update: unknown) => void): () => void;
  onEphemeral?(handler: (event: unknown) => void): () => void;
  onReconnect?(handler: (reconnect?: SyncReconnect) => void): () => void;
  start?(): void | Promise<void>;
  stop?(): void | Promise<void>;
}

export interface SyncUpdateTransportDependencies {
  getAccessToken(): Promise<string | null | undefined>;
  getServerUrl(): string;
  /** Takes a bare path, resolves it against the server and adds the credentials. */
  readonly fetchImpl?: (path: string, init?: RequestInit) => Promise<Response>;
}

export interface SyncUpdateTransportFactory {
  create(
    dependencies: SyncUpdateTransportDependencies,
  ): SyncUpdateTransport | null | Promise<SyncUpdateTransport | null>;
}
