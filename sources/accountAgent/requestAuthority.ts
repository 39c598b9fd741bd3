/** The window's copy of the worker's snapshot, and the requests whose fate depends on it. */
import { requestAbortReason, throwIfAborted } from "@zanvo/zoda/authV3/session/requestAbort";
import { abortError, type LinkedAbort, onAbort, withTimeLimit } from "@zanvo/zoda/lib/abort";
import { createListeners } from "@zanvo/zoda/lib/store";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { AGENT_DISPOSED } from "./agentErrors";
import {
  type AccountAuthority,
  type AccountSessionSnapshot,
  emptySnapshot,
  isRenewalState,
} from "./workerProtocol";

const RENEWAL_WAIT_MS = 60_000;
const SESSION_CHANGED = "Account session changed.";
const PROFILE_CHANGED = "The selected authenticated profile changed before the request completed.";

/** Valid only within its epoch, so a lock and a later unlock of the same account still end it. */
export interface CapturedRequestAuthority {
  readonly identity: AccountAuthority;
  readonly epoch: number;
}

type SnapshotIdentity = Pick<AccountSessionSnapshot, "profileId" | "accountId" | "serverUrl">;

export function isSameServerUrl(left: string | null, right: string | null): boolean {
  const comparable = (url: string | null): string => withoutTrailingSlashes((url ?? "").trim());
  return comparable(left) === comparable(right);
}

export function snapshotIdentityMatches(
  snapshot: SnapshotIdentity,
  identity: SnapshotIdentity,
): boolean {
  return (
    snapshot.profileId === identity.profileId &&
    snapshot.accountId === identity.accountId &&
    isSameServerUrl(snapshot.serverUrl, identity.serverUrl)
  );
}

/** True while the worker holds this account open, also in the middle of a renewal. */
export function snapshotKeepsAccount(
  snapshot: AccountSessionSnapshot,
  identity: SnapshotIdentity,
): boolean {
  const isOpen = snapshot.state === "ready" || isRenewalState(snapshot.state);
  return isOpen && snapshotIdentityMatches(snapshot, identity);
}

/**
 * Stricter than `snapshotKeepsAccount`: a snapshot in the middle of a renewal fails here, so
 * callers have to wait for the renewal first.
 */
export function assertSnapshotAuthority(
  snapshot: AccountSessionSnapshot,
  identity: AccountAuthority,
): void {
  if (snapshot.state !== "ready" || !snapshotIdentityMatches(snapshot, identity)) {
    throw new Error(PROFILE_CHANGED);
  }
}

export class AccountSessionTracker {
  private snapshot = emptySnapshot("booting");
  private listeners = createListeners<[AccountSessionSnapshot]>();
  /**
   * Only goes up, and `revive` does not reset it, so an authority captured before a lock or a
   * disposal cannot become valid again.
   */
  private epoch = 0;
  private disposed = false;
  /**
   * The value is null for a request that was started without an authority.
   */
  private readonly activeRequests = new Map<LinkedAbort, CapturedRequestAuthority | null>();

  /** `ownRenewal` returns the session renewal that this window is running, if any. */
  constructor(private readonly ownRenewal: () => Promise<void> | undefined) {}

  getSnapshot(): AccountSessionSnapshot {
    return { ...this.snapshot };
  }

  subscribe(listener: (snapshot: AccountSessionSnapshot) => void): () => void {
    return this.listeners.subscribe((snapshot) => listener({ ...snapshot }));
  }

  /**
   * The epoch survives only while an identified account stays open, as in ready, renewing, ready.
   * Anything else, including the first snapshot after booting, raises it and aborts all tracked
   * requests.
   */
  publish(next: AccountSessionSnapshot): void {
    const { profileId, accountId, serverUrl } = this.snapshot;
    if (!profileId || !accountId || !serverUrl || !snapshotKeepsAccount(next, this.snapshot)) {
      this.revokeAuthority(SESSION_CHANGED);
    } else if (isRenewalState(next.state) && !this.ownRenewal()) {
      // Another window started this renewal. Requests captured in the current epoch for the same
      // account go on and wait in `assertRequestAuthority`; those without an authority have
      // nothing to be checked against afterwards and are aborted.
      this.cancelRequests(
        SESSION_CHANGED,
        (captured) =>
          captured?.epoch !== this.epoch || !snapshotIdentityMatches(next, captured.identity),
      );
    }
    // Stored before the listeners run, because a listener that ends a renewal wait leads straight
    // to assertions that read this snapshot.
    this.snapshot = { ...next };
    this.listeners.emit(this.snapshot);
  }

  capture({ profileId, accountId, serverUrl }: AccountAuthority): CapturedRequestAuthority {
    return { identity: { profileId, accountId, serverUrl }, epoch: this.epoch };
  }

  /** Aborts the request when the account changes. Returns the function that stops tracking it. */
  track(request: LinkedAbort, captured: CapturedRequestAuthority | null): () => void {
    this.activeRequests.set(request, captured);
    return () => this.activeRequests.delete(request);
  }

  assertCapturedAuthority({ identity, epoch }: CapturedRequestAuthority): void {
    if (this.disposed) throw new Error(AGENT_DISPOSED);
    if (epoch !== this.epoch || !snapshotIdentityMatches(this.snapshot, identity)) {
      throw new Error(PROFILE_CHANGED);
    }
  }

  /** Waits out a renewal of the same account, then throws unless that account is ready. */
  async assertRequestAuthority(
    captured: CapturedRequestAuthority,
    signal: AbortSignal,
  ): Promise<void> {
    this.assertCapturedAuthority(captured);
    throwIfAborted(signal);
    // No wait lies between this check and the subscription inside `waitForRenewal`, so the end of
    // the renewal cannot slip through unnoticed. The checks are repeated afterwards because the
    // account may have changed in the meantime.
    if (isRenewalState(this.snapshot.state)) await this.waitForRenewal(signal);
    this.assertCapturedAuthority(captured);
    throwIfAborted(signal);
    assertSnapshotAuthority(this.snapshot, captured.identity);
  }

  dispose(): void {
    this.disposed = true;
    this.revokeAuthority(AGENT_DISPOSED);
    // Drops the subscribers without telling them. A renewal wait that loses its listener here ends
    // through its signal, which the line above has aborted if the request was tracked.
    this.listeners = createListeners();
  }

  revive(): void {
    this.disposed = false;
    this.snapshot = emptySnapshot("booting");
  }

  /** Resolves once there is a verdict, good or bad; the caller's assertions tell which. */
  private async waitForRenewal(signal: AbortSignal): Promise<void> {
    const { epoch } = this;
    const cleanups: (() => void)[] = [];
    const settled = new Promise<void>((resolve, reject) => {
      cleanups.push(
        this.subscribe(({ state }) => {
          // The epoch is compared as well, so a switch to another account that is itself renewing
          // also ends the wait.
          if (!isRenewalState(state) || epoch !== this.epoch) resolve();
        }),
        onAbort(signal, () => reject(requestAbortReason(signal))),
      );
      // A failed renewal of this window ends the wait at once. Success does not resolve it; that
      // is left to the snapshot that follows.
      this.ownRenewal()?.catch(reject);
    });
    try {
      await withTimeLimit(
        settled,
        RENEWAL_WAIT_MS,
        () => new Error("The selected account renewal did not reach ready state."),
      );
    } finally {
      for (const cleanup of cleanups) cleanup();
    }
  }

  private revokeAuthority(message: string): void {
    this.epoch += 1;
    this.cancelRequests(message, () => true);
  }

  private cancelRequests(
    message: string,
    isAffected: (captured: CapturedRequestAuthority | null) => boolean,
  ): void {
    // Loops over a copy, because abort handlers run synchronously and may change the map. The
    // entry is removed before the abort for the same reason.
    for (const [request, captured] of [...this.activeRequests]) {
      if (!isAffected(captured)) continue;
      this.activeRequests.delete(request);
      request.abort(abortError(message));
    }
  }
}
