/*
 * Keeps one SignalR connection to a hub open between `start` and `stop` and passes on what arrives
 * over it. Opening goes through `connect`, which runs one attempt at a time; SignalR's automatic
 * reconnect covers later drops, and a timer covers failed attempts and closed connections. A first
 * connection replays durable events and then reads the background tasks, while a reconnection also
 * emits an invalidation and calls the reconnect handlers. Hub callbacks count only while
 * `isCurrent` holds, so `stopped`, `backgrounded` and `connection` have to change before a
 * connection is closed.
 */
import {
  HttpTransportType,
  type HubConnection,
  HubConnectionBuilder,
  HubConnectionState,
  type IHttpConnectionOptions,
  type ITransport,
  LogLevel,
} from "@microsoft/signalr";
import { settlesWithin } from "@zanvo/zoda/lib/abort";
import { createLog } from "@zanvo/zoda/lib/log";
import { isRecord } from "@zanvo/zoda/lib/records";
import { isAppActive, onAppActiveChange } from "@zanvo/zoda/platform/appState";
import { onWindowEvent } from "@zanvo/zoda/platform/browser/page";
import { hasDesktopShell } from "@zanvo/zoda/platform/target";
import {
  applyBackgroundTaskControlEvent,
  refreshBackgroundTasks,
  setBackgroundTaskRealtimeConnected,
} from "@zanvo/zoda/sync/backgroundTasks";
import {
  applyDomainEvent,
  invalidateChangedFiles,
  invalidateExecutionEnvironment,
} from "./controlEvents";
import {
  applyControlInvalidationEvent,
  emitControlInvalidation,
  setControlRealtimeConnected,
} from "./controlInvalidation";
import { createHandlerSet } from "./handlerSet";
import { fetchEvents, fetchHubToken, serverUrlOf } from "./hubRequests";
import { HubRetryPolicy, initialRetryDelayMs } from "./hubRetry";
import { createRealtimeSession } from "./realtimeSession";
import { applyRecorderControlEvent, notifyRecorderControlReady } from "./recorderControlEvents";
import type {
  SyncReconnect,
  SyncUpdateTransport,
  SyncUpdateTransportDependencies,
} from "./syncUpdateTransport";

const log = createLog("control-hub");

const HUB_PATH = "/hubs/control";
/**
 * SignalR gives the connection up after 30 seconds without any message from the server, pings
 * included.
 */
const SERVER_TIMEOUT_MS = 30_000;
const KEEP_ALIVE_MS = 15_000;
/** Whoever waits for the connection waits no longer than this. */
const FIRST_CONNECT_WAIT_MS = 2000;

export interface ControlHubConnectionOptions extends IHttpConnectionOptions {
  /** Supplies a transport to use instead of a WebSocket, such as a tunnel. */
  readonly transportFactory?: (getToken: () => Promise<string>) => ITransport;
}

export interface ControlHubOptions {
  /** Relative to the server URL. */
  readonly hubPath?: string;
  /**
   * `accessTokenFactory` and `transport` have no effect here, because `createConnection` spreads
   * its own values over them.
   */
  readonly connectionOptions?: ControlHubConnectionOptions;
}

export function createStandaloneSignalRSyncUpdates(options: ControlHubOptions = {}) {
  return {
    create: (dependencies: SyncUpdateTransportDependencies) =>
      new StandaloneSignalRSyncUpdateTransport(dependencies, options),
  };
}

/**
 * The realtime connection to the code server's control hub, kept while the app is in the
 * foreground. It routes each control event to its consumer, and after a reconnect triggers a
 * refetch of whatever may have changed.
 */
export class StandaloneSignalRSyncUpdateTransport implements SyncUpdateTransport {
  private readonly updateHandlers = createHandlerSet<[update: unknown]>();
  private readonly ephemeralHandlers = createHandlerSet<[event: unknown]>();
  private readonly reconnectHandlers = createHandlerSet<[reconnect: SyncReconnect]>();

  /**
   * Survives a move to the background, so that the same object is started again afterwards. Only
   * `stop` clears it.
   */
  private connection: HubConnection | null = null;
  private stopped = true;
  private backgrounded = false;
  private readonly subscriptions: (() => void)[] = [];

  private connecting = false;
  /** Set when `connect` is called during an attempt, whose connection may since have been lost. */
  private connectAgain = false;
  /**
   * Not reset by `stop` or `start`: after a restart, the first connection counts as a reconnection
   * and refetches.
   */
  private hasConnected = false;
  /**
   * Settles when the first attempt succeeds or fails, on `stop`, or at once when started in the
   * background. Before `start` it is already resolved, so waiting then does not block.
   */
  private firstAttempt = Promise.resolve();
  private endFirstAttempt = (): void => undefined;
  private tookDisconnectedInitialSnapshot = false;
  private readonly reconnects = new HubRetryPolicy();
  private retryTimer: ReturnType<typeof setTimeout> | null = null;
  private initialRetryAttempt = 0;

  private resyncInFlight: Promise<void> | null = null;
  private resyncQueued = false;

  private readonly realtime = createRealtimeSession({
    fetchEvents: (query) => fetchEvents(this.dependencies, query),
    onEvent: applyDomainEvent,
    // The topic "all" reaches the listeners of all topics, since an expired cursor leaves no way
    // to tell which events were missed.
    onResync: () => emitControlInvalidation({ topic: "all", reason: "cursor-expired" }),
  });

  constructor(
    private readonly dependencies: SyncUpdateTransportDependencies,
    private readonly options: ControlHubOptions = {},
  ) {}

  /** The handler receives the payload of every "sync.update" event. */
  readonly onUpdate = this.updateHandlers.add;

  /** The handler receives the payload of every event that no other consumer handles. */
  readonly onEphemeral = this.ephemeralHandlers.add;

  /**
   * Not called for a first connection that succeeds before a disconnected snapshot was taken.
   */
  readonly onReconnect = this.reconnectHandlers.add;

  start(): void {
    if (!this.stopped) return;
    this.stopped = false;
    this.tookDisconnectedInitialSnapshot = false;
    this.backgrounded = isInBackground(isAppActive());
    this.subscriptions.push(
      onAppActiveChange((active) => this.handleAppStateChange(active)),
      onWindowEvent("online", () => this.retryNow()),
    );
    // Must exist before `connect` runs, because the attempt ends it through `endFirstAttempt`.
    this.firstAttempt = new Promise((resolve) => {
      this.endFirstAttempt = resolve;
    });
    void this.connect();
    // In the background `connect` returns without an attempt, so nothing else would release those
    // who wait.
    if (this.backgrounded) this.endFirstAttempt();
  }

  /** When the connection fails or is slow, this resolves without one, and a later one is a reconnection. */
  async waitUntilConnected(): Promise<void> {
    // Example: if connecting takes 3 seconds, the wait ends after 2 and the snapshot is taken.
    // When the connection then opens, it is treated as a reconnection and refetches what may have
    // changed since.
    await settlesWithin(this.firstAttempt, FIRST_CONNECT_WAIT_MS);
    if (!this.stopped && !this.hasConnected) this.takeDisconnectedSnapshot();
  }

  /** Resolves once the connection is closed. */
  async stop(): Promise<void> {
    // Set first, so that callbacks, timers and a running attempt find the transport stopped and do
    // not schedule a retry.
    this.stopped = true;
    this.endFirstAttempt();
    this.clearTimers();
    for (const unsubscribe of this.subscriptions.splice(0)) unsubscribe();
    // Needed here because the `onclose` callback is ignored once the transport is stopped.
    setRealtimeConnected(false);
    const { connection } = this;
    // Cleared before the close is awaited, so a `start` in the meantime builds a new connection
    // instead of reusing the closing one.
    this.connection = null;
    if (connection) await closeQuietly(connection);
  }

  private handleAppStateChange(active: boolean): void {
    const backgrounded = isInBackground(active);
    if (backgrounded === this.backgrounded) return;
    this.backgrounded = backgrounded;
    if (!backgrounded) {
      void this.connect();
      return;
    }
    this.clearTimers();
    if (this.connection) void closeQuietly(this.connection);
  }

  /** Never rejects: a failed attempt schedules a retry. */
  private async connect(): Promise<void> {
    if (!this.isRunning()) return;
    if (this.connecting) {
      this.connectAgain = true;
      return;
    }
    this.connecting = true;
    this.connectAgain = false;
    // This includes the refetches after connecting, so `connecting` stays true until they end. A
    // connection lost during that time is picked up through `connectAgain`.
    await this.connectOnce();
    this.connecting = false;
    if (this.connectAgain) await this.connect();
  }

  private async connectOnce(): Promise<void> {
    let connection = this.connection;
    try {
      // Inside the `try`, so that a failure to build the connection is retried too: both sides of
      // the check in `catch` are then null, hence equal.
      connection ??= this.createConnection();
      this.connection = connection;
      // SignalR can only start a disconnected connection. One that is still closing is left alone,
      // and its `onclose` schedules the retry if the app is in the foreground by then.
      if (connection.state !== HubConnectionState.Disconnected) return;
      await connection.start();
      // The transport may have been stopped, backgrounded or given another connection while
      // `start` was pending.
      if (!this.isCurrent(connection)) {
        await closeQuietly(connection);
        return;
      }
      this.initialRetryAttempt = 0;
      this.announceConnected();
      const isReconnection = this.hasConnected || this.tookDisconnectedInitialSnapshot;
      this.hasConnected = true;
      this.endFirstAttempt();
      if (isReconnection) {
        await this.resyncAfterReconnect();
      } else {
        await this.replayDurableEvents();
        // Passing the connection skips this read if another one took its place during the replay.
        await this.refreshBackgroundTasksSafely(connection);
      }
    } catch (failure) {
      // A failure caused by stopping, backgrounding or replacement is no reason to report a lost
      // connection or to retry.
      if (!this.isRunning() || this.connection !== connection) return;
      setRealtimeConnected(false);
      this.takeDisconnectedSnapshot();
      this.endFirstAttempt();
      this.scheduleInitialRetry();
      log.warn("connection failed", failure);
    }
  }

  private createConnection(): HubConnection {
    const { transportFactory, ...connectionOptions } = this.options.connectionOptions ?? {};
    let lastToken = "";
    const accessTokenFactory = async (): Promise<string> => {
      lastToken = await fetchHubToken(this.dependencies);
      return lastToken;
    };
    // A supplied transport reuses the token that SignalR fetched last. Without one, negotiation is
    // skipped, which SignalR permits only for WebSockets.
    const carrier = transportFactory
      ? { transport: transportFactory(async () => lastToken || accessTokenFactory()) }
      : { transport: HttpTransportType.WebSockets, skipNegotiation: true };
    // Automatic reconnect acts only after a successful start. A failed `start` rejects instead,
    // which is why `connectOnce` schedules its own retry.
    const connection = new HubConnectionBuilder()
      .withUrl(`${this.serverUrl()}${this.options.hubPath ?? HUB_PATH}`, {
        ...connectionOptions,
        accessTokenFactory,
        ...carrier,
      })
      .withServerTimeout(SERVER_TIMEOUT_MS)
      .withKeepAliveInterval(KEEP_ALIVE_MS)
      .withAutomaticReconnect(this.reconnects)
      .configureLogging(LogLevel.None)
      .build();

    /** SignalR may still fire callbacks for a connection that was stopped or replaced. */
    const whenCurrent =
      <Arguments extends readonly unknown[]>(handle: (...args: Arguments) => void) =>
      (...args: Arguments): void => {
        if (this.isCurrent(connection)) handle(...args);
      };
    connection.on(
      "controlEvent",
      whenCurrent((message: unknown) => this.handleControlEvent(message)),
    );
    connection.onreconnecting(whenCurrent(() => setRealtimeConnected(false)));
    connection.onreconnected(
      whenCurrent(() => {
        this.announceConnected();
        void this.resyncAfterReconnect();
      }),
    );
    connection.onclose(
      whenCurrent(() => {
        setRealtimeConnected(false);
        // A hub that closes every connection at once is asked ever more rarely, too.
        this.scheduleInitialRetry(
          this.reconnects.nextRetryDelayInMilliseconds({ previousRetryCount: 0 }),
        );
      }),
    );
    return connection;
  }

  private handleControlEvent(message: unknown): void {
    if (!isRecord(message) || typeof message.type !== "string") return;
    const { type, payload } = message;
    if (type === "domain.event") {
      // The session gets the whole message, not just the payload.
      this.realtime.ingestWake(message).catch(ignoreFailure);
      return;
    }
    // The order matters: the first consumer to return true takes the event, and the later ones do
    // not see it.
    if (
      applyRecorderControlEvent(type, payload, this.serverUrl()) ||
      applyBackgroundTaskControlEvent(type, payload) ||
      applyControlInvalidationEvent(type, payload)
    ) {
      return;
    }
    if (type === "sync.update") {
      this.updateHandlers.call(payload);
    } else if (type === "execution-environment.upsert") {
      invalidateExecutionEnvironment(payload);
    } else {
      // An "fs" event does both: it invalidates the changed files and still reaches the ephemeral
      // handlers.
      if (type === "fs") invalidateChangedFiles(payload);
      this.ephemeralHandlers.call(payload);
    }
  }

  /** Reconnections during a running resync are coalesced into one more resync. */
  private resyncAfterReconnect(): Promise<void> {
    if (this.resyncInFlight) {
      this.resyncQueued = true;
      return this.resyncInFlight;
    }
    const resync = async (): Promise<void> => {
      do {
        // Cleared before the pass, so that a reconnection during it is noticed. Three
        // reconnections during one pass lead to a single further pass.
        this.resyncQueued = false;
        await this.snapshotAndResync();
      } while (this.resyncQueued && this.isRunning());
      this.resyncInFlight = null;
      this.resyncQueued = false;
    };
    // The `await` in the loop yields at least once, even if the pass returns early, so the reset
    // to null comes after this assignment and is not overwritten by it.
    this.resyncInFlight = resync();
    return this.resyncInFlight;
  }

  private async snapshotAndResync(): Promise<void> {
    if (!this.isRunning()) return;
    emitControlInvalidation({ topic: "notifications", reason: "snapshot" });
    // Both reads start before the handlers are called but are awaited after them, so handlers
    // cannot rely on finished reads. Neither read rejects, as both catch their own failures.
    const reads = [this.replayDurableEvents(), this.refreshBackgroundTasksSafely()];
    this.reconnectHandlers.call({ authoritativeSessionActivity: true });
    await Promise.all(reads);
  }

  /** Errors are ignored: the next wake event fetches whatever was missed. */
  private async replayDurableEvents(): Promise<void> {
    await this.realtime.replay().catch(ignoreFailure);
  }

  private async refreshBackgroundTasksSafely(connection = this.connection): Promise<void> {
    // Without an argument the comparison holds, even for null, which lets the disconnected
    // snapshot be read with no connection at all.
    if (!this.isRunning() || connection !== this.connection) return;
    try {
      await refreshBackgroundTasks();
    } catch (failure) {
      log.warn("background-task snapshot failed", failure);
    }
  }

  private takeDisconnectedSnapshot(): void {
    if (this.tookDisconnectedInitialSnapshot) return;
    // Set even if the read is skipped or fails. It limits the snapshot to one per `start` and
    // makes the next successful connection a reconnection.
    this.tookDisconnectedInitialSnapshot = true;
    void this.refreshBackgroundTasksSafely();
  }

  private scheduleInitialRetry(shortestDelay = 0): void {
    // A pending timer wins: a second request neither replaces it nor extends its delay.
    if (this.retryTimer !== null || !this.isRunning()) return;
    // The longer delay applies. If the caller asks for at least 5000 ms and the attempt's own
    // delay is 1000, the retry comes after 5000.
    const delay = Math.max(shortestDelay, initialRetryDelayMs(this.initialRetryAttempt));
    this.retryTimer = setTimeout(() => {
      // Cleared before connecting, since a failed attempt could not schedule the next retry
      // otherwise.
      this.retryTimer = null;
      void this.connect();
    }, delay);
    this.initialRetryAttempt += 1;
  }

  /** The long pauses spare a server in trouble. A device that was offline need not wait for their end. */
  private retryNow(): void {
    // No timer means that nothing is waiting: the connection is up, an attempt is running, or
    // SignalR is reconnecting by itself.
    if (this.retryTimer === null) return;
    this.clearTimers();
    void this.connect();
  }

  private clearTimers(): void {
    if (this.retryTimer !== null) clearTimeout(this.retryTimer);
    this.retryTimer = null;
  }

  private announceConnected(): void {
    setRealtimeConnected(true);
    notifyRecorderControlReady(this.serverUrl());
  }

  private serverUrl(): string {
    return serverUrlOf(this.dependencies);
  }

  /** Started and in the foreground. */
  private isRunning(): boolean {
    return !this.stopped && !this.backgrounded;
  }

  private isCurrent(connection: HubConnection): boolean {
    return this.isRunning() && connection === this.connection;
  }
}

/** The desktop shell stays connected whatever the app state. */
function isInBackground(appActive: boolean): boolean {
  return !appActive && !hasDesktopShell();
}

function setRealtimeConnected(connected: boolean): void {
  try {
    setBackgroundTaskRealtimeConnected(connected);
  } catch (error) {
    // A throwing task listener must not break the connection, or leave it open after `stop`.
    log.warn("A background-task listener threw.", error);
  }
  // Outside the `try`, so this state is updated even if the background-task listener throws.
  setControlRealtimeConnected(connected);
}

async function closeQuietly(connection: HubConnection): Promise<void> {
  // Resolves even if stopping fails, so callers may leave the promise unawaited.
  await connection.stop().catch(ignoreFailure);
}

function ignoreFailure(): void {}
