/**
 * Guards the summary's Approve button with a one-time token. The token is bound to the host, the
 * account, the request and its content, and all of them are checked again when it comes back.
 */
import { getOptionalDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import {
  currentReadOwnerScope,
  type ReadOwnerScope,
  sameReadOwnerScope,
} from "@zanvo/zoda/host/readOwnerScope";
import { buildZanvoLiveSnapshot } from "@zanvo/zoda/notifications/live/liveSnapshot";
import { getZanvoLiveDrawerFeed } from "@zanvo/zoda/notifications/live/liveSources";
import type {
  ZanvoLiveApproval,
  ZanvoLiveRun,
  ZanvoLiveSnapshot,
} from "@zanvo/zoda/notifications/live/liveTypes";
import { randomUuid } from "@zanvo/zoda/platform/crypto";
import { ownedState, projectZanvoLiveApprovals } from "./liveApprovalCandidates";
import { ZANVO_LIVE_OPEN_LINK } from "./liveLinks";

const TOKEN_PREFIX = "zla2:";
const MAX_ACTION_AGE_MS = 300_000;
const UUID_V4 = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;

export interface ZanvoLiveApprovalControllerDeps {
  currentHost(): ZanvoZodaHost | null;
  /** Resolves to a random version-4 UUID. */
  makeToken(): Promise<string>;
  now(): number;
  runs(): readonly ZanvoLiveRun[];
}

export interface ZanvoLiveApproveAction {
  readonly sessionId?: string;
  readonly requestId?: string;
  /** The token that was shown with the approval. */
  readonly fingerprint?: string;
  /** When the user pressed the button. */
  readonly at?: number;
}

export interface ZanvoLiveApprovalReceipt {
  /** The request's account is still the open one, so its approval screen may be opened. */
  canReview(): boolean;
  isPending(sessionId: string, requestId: string, token: string): boolean;
  /** Spends the token. */
  allow(sessionId: string, requestId: string, token: string): Promise<void>;
}

export interface ZanvoLiveApprovalController {
  /** The result's approval carries a token, is in review form, or is null. */
  prepare(
    snapshot: ZanvoLiveSnapshot,
    host: ZanvoZodaHost,
    isLive: () => boolean,
  ): Promise<ZanvoLiveSnapshot>;
  /** Drops an approval whose token has gone stale since it was prepared. */
  forDelivery(snapshot: ZanvoLiveSnapshot): ZanvoLiveSnapshot;
  /** Null unless the action names the current token, session and request. */
  capture(action: ZanvoLiveApproveAction): ZanvoLiveApprovalReceipt | null;
  clear(): void;
}

interface Context {
  readonly host: ZanvoZodaHost;
  readonly owner: ReadOwnerScope;
  isLive(): boolean;
}

interface Subject extends Context {
  readonly sessionId: string;
  readonly requestId: string;
  readonly requestFingerprint: string;
}

interface ZanvoLiveApprovalPublication extends Subject {
  readonly token: string;
}

export function isFreshAction(at: number | undefined, now: number): boolean {
  return at !== undefined && now >= at && now - at <= MAX_ACTION_AGE_MS;
}

export function createZanvoLiveApprovalController({
  currentHost = getOptionalDefaultZanvoZodaHost,
  makeToken = async () => randomUuid(),
  now = () => Date.now(),
  runs = () => getZanvoLiveDrawerFeed().runs,
}: Partial<ZanvoLiveApprovalControllerDeps> = {}): ZanvoLiveApprovalController {
  let publication: ZanvoLiveApprovalPublication | null = null;
  /** Lets a prepare notice that it was overtaken while it waited for its token. */
  let generation = 0;

  function clear(): void {
    publication = null;
    generation += 1;
  }

  function hasCurrentOwner({ host, owner, isLive }: Context): boolean {
    try {
      const state = host.store?.getSnapshot();
      return (
        isLive() &&
        currentHost() === host &&
        sameReadOwnerScope(owner, currentReadOwnerScope(host)) &&
        state !== undefined &&
        ownedState(state, owner)
      );
    } catch {
      return false;
    }
  }

  /** Whether a snapshot built from the store right now would offer exactly this approval. */
  function isUnchanged(subject: Subject): boolean {
    const state = hasCurrentOwner(subject) && subject.host.store?.getSnapshot();
    if (!state) return false;
    const { approval } = buildZanvoLiveSnapshot({
      now: now(),
      sessions: [...state.sessions.values()],
      runs: runs(),
      approvalCandidates: projectZanvoLiveApprovals(state, subject.owner, now()),
    });
    return (
      Boolean(approval?.summary) &&
      approval?.sessionId === subject.sessionId &&
      approval.requestId === subject.requestId &&
      approval.fingerprint === subject.requestFingerprint
    );
  }

  async function prepareApproval(
    approval: ZanvoLiveApproval | null,
    context: Context,
  ): Promise<ZanvoLiveApproval | null> {
    const previous = publication;
    clear();
    const started = generation;
    if (!approval || !hasCurrentOwner(context)) return null;
    const { sessionId, requestId, summary, fingerprint } = approval;
    if (!summary || !fingerprint) return reviewForm(approval);
    const subject = { ...context, sessionId, requestId, requestFingerprint: fingerprint };
    if (!isUnchanged(subject)) return null;

    if (previous && isSameSubject(previous, subject) && isUnchanged(previous)) {
      publication = previous;
    } else {
      const uuid = await makeToken().catch(() => "");
      if (generation !== started || !isUnchanged(subject)) return null;
      if (!UUID_V4.test(uuid)) return reviewForm(approval);
      publication = { ...subject, token: `${TOKEN_PREFIX}${uuid}:${fingerprint}` };
    }
    return { ...approval, fingerprint: publication.token, deepLink: ZANVO_LIVE_OPEN_LINK };
  }

  function receiptFor(
    bound: ZanvoLiveApprovalPublication,
    at: number | undefined,
  ): ZanvoLiveApprovalReceipt {
    const isPending = (sessionId: string, requestId: string, token: string): boolean =>
      publication === bound &&
      isNamedBy(bound, { sessionId, requestId, fingerprint: token }) &&
      isFreshAction(at, now()) &&
      isUnchanged(bound);
    return {
      canReview: () => hasCurrentOwner(bound),
      isPending,
      async allow(sessionId, requestId, token) {
        const { sessions } = bound.host;
        if (!isPending(sessionId, requestId, token) || !sessions?.allowPermission) {
          throw new Error("Permission request ownership or contents changed.");
        }
        // The token is spent before the request goes out, so a second press cannot overtake it.
        clear();
        await sessions.allowPermission(sessionId, requestId, undefined, undefined, "approved");
      },
    };
  }

  return {
    async prepare(snapshot, host, isLive) {
      const context = { host, owner: currentReadOwnerScope(host), isLive };
      return { ...snapshot, approval: await prepareApproval(snapshot.approval, context) };
    },
    forDelivery(snapshot) {
      const { approval } = snapshot;
      if (!approval?.fingerprint) return snapshot;
      if (!approval.fingerprint.startsWith(TOKEN_PREFIX)) {
        return { ...snapshot, approval: reviewForm(approval) };
      }
      const current = publication?.token === approval.fingerprint && isUnchanged(publication);
      return current ? snapshot : { ...snapshot, approval: null };
    },
    capture: (action) =>
      publication && isNamedBy(publication, action) && hasCurrentOwner(publication)
        ? receiptFor(publication, action.at)
        : null,
    clear,
  };
}

export const zanvoLiveApprovalController = createZanvoLiveApprovalController();

/** Without a token, the request can be answered only inside the app. */
function reviewForm(approval: ZanvoLiveApproval): ZanvoLiveApproval {
  return { ...approval, summary: null, fingerprint: null, deepLink: ZANVO_LIVE_OPEN_LINK };
}

function isSameSubject(a: Subject, b: Subject): boolean {
  return (
    a.host === b.host &&
    sameReadOwnerScope(a.owner, b.owner) &&
    a.sessionId === b.sessionId &&
    a.requestId === b.requestId &&
    a.requestFingerprint === b.requestFingerprint
  );
}

function isNamedBy(
  publication: ZanvoLiveApprovalPublication,
  action: ZanvoLiveApproveAction,
): boolean {
  return (
    action.fingerprint === publication.token &&
    action.sessionId === publication.sessionId &&
    action.requestId === publication.requestId
  );
}
