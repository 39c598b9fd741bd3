/** Shares one workflow designer session among its users, and revokes every activation it caused. */
import type {
  WorkflowSessionLease,
  WorkflowSessionService,
} from "@zanvo/zoda/host/accountServices";
import { onAbort, raceWithSignal, settlesWithin } from "@zanvo/zoda/lib/abort";
import { createSharedOperations } from "@zanvo/zoda/lib/concurrency";
import { openingCancelled, throwIfOpeningCancelled } from "./requestDeadline";
import type { WorkflowCreatorAuthSession } from "./workflowCreatorAuth";

/**
 * Longest wait, in milliseconds, of `revokeAll` for an opening that it has just aborted. An
 * `openSession` that is slow to react to its signal must not hold up the whole revocation.
 */
const OPENING_GRACE_MS = 2200;

type Leasable = Pick<WorkflowCreatorAuthSession, "activationId" | "dispose">;

export interface ZodaWorkflowSessions<Session = WorkflowCreatorAuthSession> {
  readonly service: WorkflowSessionService<Session>;
  /** Never rejects. No session can be acquired afterwards; calling it again retries failed revocations. */
  revokeAll(): Promise<void>;
  dispose(): void;
}

export interface WorkflowLeaseOptions<Session> {
  openSession(
    onActivationCreated: (activationId: string) => void,
    signal: AbortSignal,
    revokeActivation: (activationId: string) => Promise<void>,
  ): Promise<Session>;
  revokeActivation(activationId: string): Promise<void>;
}

/**
 * `closing` is set once and never cleared, so a closed entry can't be leased again; whoever still
 * holds it has to get a new one.
 */
interface Entry<Session> {
  readonly session: Session;
  readonly controller: AbortController;
  users: number;
  closing?: Promise<void>;
}

interface Opening<Session> {
  readonly entry: Promise<Entry<Session>>;
  readonly controller: AbortController;
}

export function createEmbeddedWorkflowLeases<Session extends Leasable>(
  options: WorkflowLeaseOptions<Session>,
): ZodaWorkflowSessions<Session> {
  let current: Entry<Session> | null = null;
  let opening: Opening<Session> | null = null;
  let revoked = false;
  let disposed = false;
  let revokingAll: Promise<void> | null = null;
  // Ids enter as soon as an activation is reported, before its session exists, and leave only
  // after a successful revocation.
  const liveActivations = new Set<string>();
  const revocations = createSharedOperations<string, void>();

  /** A failed revocation leaves the id live, so that `revokeAll` tries it again. */
  function revoke(activationId: string): Promise<void> {
    return revocations.run(activationId, async () => {
      // Several paths revoke the same id, such as `close` and the catch in `open`. Once one has
      // succeeded, the others end here without a second request.
      if (!liveActivations.has(activationId)) return;
      await options.revokeActivation(activationId);
      liveActivations.delete(activationId);
    });
  }

  // Everything up to the revocation runs synchronously: `current` is cleared first, so the next
  // `acquire` opens a new session instead of getting this one. Later calls share the first
  // promise, even if it rejected; a failed revocation is retried through `revokeAll`, not by
  // closing again.
  function close(entry: Entry<Session>): Promise<void> {
    if (entry.closing) return entry.closing;
    if (current === entry) current = null;
    entry.controller.abort();
    entry.session.dispose();
    entry.closing = revoke(entry.session.activationId);
    return entry.closing;
  }

  // Publishes the session as `current` only if nothing cancelled it on the way. The id is tracked
  // from the moment of creation, so a failure in a later step of `openSession` still revokes the
  // activation.
  async function open(controller: AbortController): Promise<Entry<Session>> {
    let createdId: string | undefined;
    const track = (activationId: string): void => {
      createdId = activationId;
      liveActivations.add(activationId);
    };
    try {
      const session = await options.openSession(
        (activationId) => {
          track(activationId);
          // `revokeAll` has already gone through the live ids by now and would miss this one. Once
          // the error comes out of `openSession`, the catch below revokes it.
          if (revoked) throw accountChanged();
        },
        controller.signal,
        (activationId) => {
          track(activationId);
          return revoke(activationId);
        },
      );
      const entry = { session, controller, users: 0 };
      // `openSession` can succeed although its signal was aborted meanwhile. Such a session is
      // closed at once, and the throw leads to the catch below, which repeats the revocation if it
      // failed here and does nothing if it succeeded.
      if (controller.signal.aborted || revoked) {
        await close(entry).catch(() => undefined);
        throw accountChanged();
      }
      current = entry;
      return entry;
    } catch (error) {
      if (createdId !== undefined) await revoke(createdId).catch(() => undefined);
      throw error;
    }
  }

  /** The caller that starts an opening can cancel it for everyone who waits. */
  function startOpening(signal: AbortSignal | undefined): Opening<Session> {
    const controller = new AbortController();
    const stopListening = onAbort(signal, () => controller.abort(openingCancelled()));
    // Going through `then` delays `open` by a microtask, so `opening` is assigned before
    // `openSession` runs. Waiters get the promise that follows `finally`, so `opening` is already
    // empty when one of them retries.
    const entry = Promise.resolve(controller)
      .then(open)
      .finally(() => {
        stopListening();
        if (opening?.controller === controller) opening = null;
      });
    opening = { entry, controller };
    return opening;
  }

  async function entryFor(
    signal: AbortSignal | undefined,
    isRetry = false,
  ): Promise<Entry<Session>> {
    if (revoked) throw accountLocked();
    throwIfOpeningCancelled(signal);
    if (current) return current;
    const awaited = opening ?? startOpening(signal);
    try {
      return await raceWithSignal(awaited.entry, signal);
    } catch (error) {
      // The caller's own cancellation comes first, then the lock, and only then the error of the
      // shared opening. An opening that failed without being aborted is not retried.
      throwIfOpeningCancelled(signal);
      if (revoked) throw accountLocked();
      if (isRetry || !awaited.controller.signal.aborted) throw error;
      // Another caller cancelled the opening that we shared: start our own, once.
      return entryFor(signal, true);
    }
  }

  async function acquire({
    signal,
  }: {
    readonly signal?: AbortSignal;
  } = {}): Promise<WorkflowSessionLease<Session>> {
    const entry = await entryFor(signal);
    // The checks are repeated because `revokeAll` or a cancellation may have run during the wait.
    if (revoked) throw accountLocked();
    throwIfOpeningCancelled(signal);
    // The last user released the session while we waited for it.
    if (entry.closing) return acquire({ signal });
    // No await separates the checks from this increment, so no other user's release can close the
    // entry in between.
    entry.users += 1;
    let released = false;
    return {
      session: entry.session,
      async release() {
        // Counts a lease once however often it is released. With two users, a double release by
        // one would otherwise take the count from 2 to 0 and close the session under the other.
        if (released) return;
        released = true;
        entry.users -= 1;
        if (entry.users === 0) await close(entry);
      },
    };
  }

  // Sets `revoked` before anything else, so that nothing new can start, then closes the current
  // session, revokes the live ids and gives an aborted opening time to clean up after itself.
  // `allSettled` swallows the failures, which stay visible only as ids left in `liveActivations`.
  function revokeAll(): Promise<void> {
    if (revokingAll) return revokingAll;
    revoked = true;
    const unfinished = opening;
    opening = null;
    unfinished?.controller.abort(accountChanged());
    revokingAll = Promise.allSettled([
      current && close(current),
      ...[...liveActivations].map(revoke),
      unfinished && settlesWithin(unfinished.entry, OPENING_GRACE_MS),
    ]).then(() => {
      // Concurrent calls share one run; clearing it lets a later call try the ids that are still
      // live.
      revokingAll = null;
    });
    return revokingAll;
  }

  return {
    service: { acquire },
    revokeAll,
    // Starts the revocation without waiting for it. Only the first call does so, but `revokeAll`
    // can still be called afterwards to retry.
    dispose() {
      if (!disposed) void revokeAll();
      disposed = true;
    },
  };
}

const accountLocked = (): Error => new Error("The account is locked.");
const accountChanged = (): Error => new Error("The account changed while Flow was opening.");
