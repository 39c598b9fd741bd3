/*
 * Tracks whether a server answers its health probe and publishes the result as snapshots. Start,
 * heartbeat, focus, URL change and retry timer all lead to the same probe, and a record for the
 * current URL ensures that only one runs at a time. The outcome updates that record, replaces the
 * follow-up timer and publishes the next phase. A result counts only if the monitor is started and
 * the record is still the current one, so answers that arrive after a stop or a URL change are
 * dropped.
 */
import { clamp } from "@zanvo/zoda/lib/numbers";
import { isControlRealtimeConnected } from "@zanvo/zoda/realtime/controlInvalidation";
import { probeServerAvailabilityOnce, SERVER_HEALTH_TIMEOUT_MS } from "./serverHealth";

export const SERVER_HEARTBEAT_INTERVAL_MS = 120_000;
export const SERVER_RECOVERY_NOTICE_MS = 2400;
export const SERVER_FAST_RETRY_WINDOW_MS = 120_000;
export const SERVER_OWN_START_LIMIT_MS = 90_000;

/**
 * Bounds for a quarter of the outage's age: the minimum applies up to an age of 2 s, the maximum
 * from 12 s on.
 */
const MIN_FAST_RETRY_MS = 500;
const MAX_FAST_RETRY_MS = 3000;
const OWN_START_RETRY_MS = 500;

export type ServerAvailabilityPhase = "checking" | "available" | "unavailable" | "recovered";

export interface ServerAvailabilitySnapshot {
  readonly phase: ServerAvailabilityPhase;
  /** True while a check started by `checkNow` runs. */
  readonly checking: boolean;
  /** When the next automatic retry runs. Only set while the server is unavailable. */
  readonly nextCheckAt: number | null;
}

export const INITIAL_SERVER_AVAILABILITY: ServerAvailabilitySnapshot = {
  phase: "checking",
  checking: false,
  nextCheckAt: null,
};

export interface ServerAvailabilityMonitorOptions {
  readonly serverUrl: string;
  /**
   * Called synchronously on every publish, even when the phase stays the same.
   */
  readonly onChange: (snapshot: ServerAvailabilitySnapshot) => void;
  /** Called for each successful probe. `hasReturned` is true when the one before had failed. */
  readonly onAnswer?: (hasReturned: boolean) => void;
  /** Whether the desktop shell is still starting the server, in which case failures are expected. */
  readonly ownStartInProgress?: () => Promise<boolean>;
  readonly fetchImpl?: typeof fetch;
  /**
   * Raised to at least 5000. It is also the retry delay once an outage has outlasted the quick
   * retries.
   */
  readonly heartbeatIntervalMs?: number;
  readonly requestTimeoutMs?: number;
  readonly recoveryNoticeMs?: number;
}

/** What is known about one server URL. It is replaced as a whole when the URL changes. */
interface WatchedServer {
  readonly url: string;
  /**
   * Until this is true, the shell may be asked about its start and a success is not announced as a
   * recovery.
   */
  hasAnswered: boolean;
  /**
   * The time of the first counted failure. Failures forgiven during the shell's own start do not
   * set it.
   */
  unavailableSince?: number;
  ownStartSince?: number;
  inFlight?: Promise<void>;
}

/** Probes a server at start, on a heartbeat, on demand, and with a back-off during an outage. */
export class ServerAvailabilityMonitor {
  private readonly heartbeatIntervalMs: number;
  private readonly requestTimeoutMs: number;
  private readonly recoveryNoticeMs: number;
  private server: WatchedServer;
  private started = false;
  private snapshot = INITIAL_SERVER_AVAILABILITY;
  private heartbeatTimer?: ReturnType<typeof setInterval>;
  /** The pending retry or the end of the recovery notice; never both at once. */
  private followUpTimer?: ReturnType<typeof setTimeout>;

  constructor(private readonly options: ServerAvailabilityMonitorOptions) {
    this.server = { url: options.serverUrl, hasAnswered: false };
    this.heartbeatIntervalMs = Math.max(
      5000,
      options.heartbeatIntervalMs ?? SERVER_HEARTBEAT_INTERVAL_MS,
    );
    this.requestTimeoutMs = Math.max(1000, options.requestTimeoutMs ?? SERVER_HEALTH_TIMEOUT_MS);
    this.recoveryNoticeMs = Math.max(0, options.recoveryNoticeMs ?? SERVER_RECOVERY_NOTICE_MS);
  }

  /**
   * A second call must do nothing, or the first interval would lose its handle and could not be
   * cleared.
   */
  start(): void {
    if (this.started) return;
    this.started = true;
    void this.checkNow();
    this.heartbeatTimer = setInterval(() => {
      // A live realtime connection already proves that the server is there.
      if (this.snapshot.phase === "unavailable" || !isControlRealtimeConnected())
        void this.checkNow();
    }, this.heartbeatIntervalMs);
  }

  /**
   * A probe in flight is not cancelled; its result is dropped if the monitor is still stopped when
   * it ends. Forgetting the start of the outage lets a later `start` begin with quick retries
   * again.
   */
  stop(): void {
    this.started = false;
    clearInterval(this.heartbeatTimer);
    clearTimeout(this.followUpTimer);
    this.server.unavailableSince = undefined;
  }

  /**
   * The same URL leaves a running outage and its retry alone. For a new one the record must be
   * replaced before the check, which would otherwise join the old URL's probe.
   */
  setServerUrl(url: string): void {
    if (url === this.server.url) return;
    this.server = { url, hasAnswered: false };
    clearTimeout(this.followUpTimer);
    this.enter("checking");
    if (this.started) void this.checkNow();
  }

  checkNow(): Promise<void> {
    if (this.server.inFlight) return this.server.inFlight;
    const check = this.check();
    // The probe awaits before it records anything, so this snapshot comes before its result, which
    // sets `checking` back to false.
    this.publish({ ...this.snapshot, checking: true });
    return check;
  }

  /**
   * The retry timer calls this directly, so automatic retries run without setting `checking`.
   */
  private check(): Promise<void> {
    const { server } = this;
    // The callback clears the record it was started for, so a late probe of an old URL cannot
    // clear the new one's.
    server.inFlight ??= this.probe(server).finally(() => {
      server.inFlight = undefined;
    });
    return server.inFlight;
  }

  private async probe(server: WatchedServer): Promise<void> {
    const { ownStartInProgress, fetchImpl = fetch } = this.options;
    // Asked before the probe, and only until the first answer. A report that fails counts as "not
    // starting".
    const isStarting =
      !server.hasAnswered && ownStartInProgress
        ? await ownStartInProgress().catch(() => false)
        : false;
    const isAvailable = await probeServerAvailabilityOnce(
      server.url,
      fetchImpl,
      this.requestTimeoutMs,
    );
    if (server !== this.server || !this.started) return;
    // A check on demand can end while a retry is still pending. Without this, the old timer would
    // carry on beside the new one.
    clearTimeout(this.followUpTimer);
    if (isAvailable) this.recordSuccess(server);
    else this.recordFailure(server, isStarting);
  }

  private recordSuccess(server: WatchedServer): void {
    // Both values must be read before the fields below are reset. They can differ: after forgiven
    // start failures the phase becomes plain "available", yet `onAnswer` receives true.
    const isComeback = server.hasAnswered && this.snapshot.phase === "unavailable";
    const hasReturned = Boolean(server.unavailableSince ?? server.ownStartSince);
    server.hasAnswered = true;
    server.unavailableSince = undefined;
    server.ownStartSince = undefined;
    if (isComeback)
      this.followUpTimer = setTimeout(() => this.enter("available"), this.recoveryNoticeMs);
    this.enter(isComeback ? "recovered" : "available");
    this.options.onAnswer?.(hasReturned);
  }

  private recordFailure(server: WatchedServer, isStarting: boolean): void {
    const now = Date.now();
    if (isStarting) {
      server.ownStartSince ??= now;
      // Past the limit the code falls through, and the outage is counted from that failure, not
      // from the start of the shell's attempt.
      if (now - server.ownStartSince < SERVER_OWN_START_LIMIT_MS) {
        this.retryAfter(OWN_START_RETRY_MS);
        this.enter("checking");
        return;
      }
    }
    server.unavailableSince ??= now;
    const outageMs = now - server.unavailableSince;
    // At an age of 8 s the delay is 2 s; at 20 s a quarter would be 5 s, which is cut to 3 s.
    const delayMs =
      outageMs < SERVER_FAST_RETRY_WINDOW_MS
        ? clamp(outageMs / 4, MIN_FAST_RETRY_MS, MAX_FAST_RETRY_MS)
        : this.heartbeatIntervalMs;
    this.retryAfter(delayMs);
    this.enter("unavailable", now + delayMs);
  }

  /**
   * Overwrites the handle without clearing it, so the caller must have cleared the previous timer,
   * as `probe` does.
   */
  private retryAfter(delayMs: number): void {
    this.followUpTimer = setTimeout(() => void this.check(), delayMs);
  }

  private enter(phase: ServerAvailabilityPhase, nextCheckAt: number | null = null): void {
    this.publish({ phase, checking: false, nextCheckAt });
  }

  private publish(snapshot: ServerAvailabilitySnapshot): void {
    // Stored before the callback, so that a listener calling back into the monitor meets the new
    // state.
    this.snapshot = snapshot;
    this.options.onChange(snapshot);
  }
}

type ListenerTarget = Pick<EventTarget, "addEventListener" | "removeEventListener">;

export interface HeartbeatFocusTargets {
  readonly windowTarget?: ListenerTarget;
  readonly documentTarget?: ListenerTarget & { readonly visibilityState: string };
}

/** Checks the server whenever the person returns to the window. Returns the detach function. */
export function attachServerHeartbeatFocusHandlers(
  monitor: Pick<ServerAvailabilityMonitor, "checkNow">,
  { windowTarget, documentTarget }: HeartbeatFocusTargets = {
    windowTarget: globalThis.window,
    documentTarget: globalThis.document,
  },
): () => void {
  // Outside a browser the default targets are undefined. Nothing is attached then, and there is
  // nothing to detach.
  if (!windowTarget || !documentTarget) return () => undefined;
  const check = (): void => void monitor.checkNow();
  // The event also fires when the page becomes hidden, which must not cause a check.
  const checkIfVisible = (): void => {
    if (documentTarget.visibilityState === "visible") check();
  };
  windowTarget.addEventListener("focus", check);
  documentTarget.addEventListener("visibilitychange", checkIfVisible);
  return () => {
    windowTarget.removeEventListener("focus", check);
    documentTarget.removeEventListener("visibilitychange", checkIfVisible);
  };
}
