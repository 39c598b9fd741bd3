/*
 * Takes a chosen message to a confirmed fork on the server and remembers how far each action got.
 * A call is checked, matched against running calls and earlier attempts, and only then prepared,
 * recorded and posted. The recorded attempt turns from a prepared request into a confirmed result,
 * so a later call with the same key resumes where the last one stopped. This state belongs to one
 * read context and is replaced when another is current.
 */
import { asRecord, isPositiveInteger } from "@zanvo/zoda/lib/records";
import { pathSegment } from "@zanvo/zoda/lib/urlPath";
import { hasUnicodeContent } from "@zanvo/zoda/projection/messages/unicodeWhitespace";
import type {
  ConversationForkResult,
  ForkConversationOptions,
} from "@zanvo/zoda/records/conversationFork";
import type { SyncClientCore } from "../clientCore";
import { type ReadContext, sameReadContext } from "../readContext";
import type { SessionInventory } from "../sessions/sessionInventory";
import { type ForkAction, forkStep, type PreparedFork, prepareFork } from "./forkRequest";
import { readableForkArtifactRequestError } from "./forkRequestErrors";

/**
 * Prepared and confirmed attempts count together. A ninth key displaces a confirmed attempt, or is
 * refused while all eight are unconfirmed.
 */
const MAX_FORK_ATTEMPTS = 8;

/** A retry sends the prepared request again, byte for byte. Once confirmed, only the result is kept. */
type ForkAttempt = { readonly seq: number } & (
  | { readonly prepared: PreparedFork }
  | { readonly result: ConversationForkResult }
);

/** The forks of one account, keyed by session and operation id. */
interface Forks {
  readonly forkOwner: ReadContext;
  /**
   * Calls still in flight. An entry goes away once its outcome settles, whether it succeeded or
   * failed.
   */
  readonly forkRequests: Map<string, { seq: number; outcome: Promise<ConversationForkResult> }>;
  readonly forkAttempts: Map<string, ForkAttempt>;
}

/** Forks conversations so that repeating an action, say after a lost response, makes no second fork. */
export class ConversationForks {
  private forks: Forks | null = null;

  constructor(
    private readonly core: SyncClientCore,
    private readonly sessions: SessionInventory,
  ) {}

  async forkConversation(
    sessionId: string,
    { operationId, messageSeq }: ForkConversationOptions,
  ): Promise<ConversationForkResult> {
    if (!hasUnicodeContent(operationId) || !isPositiveInteger(messageSeq)) {
      throw new Error("A persisted message is required.");
    }
    // Taking the maps here ties the whole call to them: if the account changes meanwhile, late
    // results land in the old maps and not in those of the new account.
    const { forkOwner: owner, forkRequests, forkAttempts } = this.currentForks();
    // JSON keeps the two parts apart, where a plain join could give two different pairs the same
    // key.
    const key = JSON.stringify([sessionId, operationId]);
    const running = forkRequests.get(key);
    const earlier = running ?? forkAttempts.get(key);
    // An attempt recorded for message 5 cannot serve a call for message 7 under the same operation
    // id, as its request holds the history up to 5.
    if (earlier && earlier.seq !== messageSeq) {
      throw new Error("The fork selection changed. Open the message menu again.");
    }
    if (running) return running.outcome;

    const action = { sessionId, operationId, messageSeq, owner };
    // No await separates the lookup above from the set below, so simultaneous calls share one
    // outcome. The cleanup runs in a later microtask, after the entry has been set.
    const outcome = this.fork(action, key, forkAttempts).finally(() => forkRequests.delete(key));
    forkRequests.set(key, { seq: messageSeq, outcome });
    return outcome;
  }

  private currentForks(): Forks {
    const forkOwner = this.core.captureReadContext();
    if (!this.forks || !sameReadContext(this.forks.forkOwner, forkOwner)) {
      this.forks = { forkOwner, forkRequests: new Map(), forkAttempts: new Map() };
    }
    return this.forks;
  }

  private async fork(
    action: ForkAction,
    key: string,
    attempts: Map<string, ForkAttempt>,
  ): Promise<ConversationForkResult> {
    const { core, sessions } = this;
    const seq = action.messageSeq;
    let attempt = attempts.get(key);
    if (!attempt) {
      const refreshSource = () => sessions.refreshSession(action.sessionId);
      // A failed preparation records nothing and displaces nothing, so the next call prepares
      // afresh. From here to the set there is no await, which keeps parallel forks within the
      // limit.
      attempt = { seq, prepared: await prepareFork(core, action, refreshSource) };
      makeRoom(attempts);
      attempts.set(key, attempt);
    }
    const result = "result" in attempt ? attempt.result : await this.send(action, attempt.prepared);
    // Stored before the refresh: if that fails, this call rejects, but a retry finds the result
    // and only refreshes again instead of posting.
    attempts.set(key, { seq, result });
    await forkStep(core, action, sessions.refreshSession(result.sessionId));
    return result;
  }

  private async send(action: ForkAction, prepared: PreparedFork): Promise<ConversationForkResult> {
    const path = `/v3/sessions/${pathSegment(action.sessionId)}/forks`;
    const posting = this.core.write(action.owner, path, prepared.request);
    const response = await forkStep(this.core, action, posting).catch((error: unknown) => {
      throw readableForkArtifactRequestError(error) ?? error;
    });
    // A response that fails this check leaves the prepared attempt in place, ready to be sent
    // again.
    if (isForkResultOf(response, action, prepared)) return response;
    throw new Error(
      "The fork response could not be verified. Retry the same action to recover its status.",
    );
  }
}

function makeRoom(attempts: Map<string, ForkAttempt>): void {
  if (attempts.size < MAX_FORK_ATTEMPTS) return;
  // A Map iterates in insertion order, and setting an existing key keeps its place, so this finds
  // the confirmed attempt that was prepared first. Unconfirmed ones stay, because their request is
  // what a retry has to repeat.
  const [oldestConfirmed] = [...attempts].find(([, attempt]) => "result" in attempt) ?? [];
  if (oldestConfirmed === undefined) {
    throw new Error(
      "Several forks are still unconfirmed. Reopen this account before starting another.",
    );
  }
  attempts.delete(oldestConfirmed);
}

function isForkResultOf(
  response: unknown,
  action: ForkAction,
  prepared: PreparedFork,
): response is ConversationForkResult {
  // The response must describe this very fork. For message 5, the source position, the fence and
  // the count must all be 5, since the history is copied from 1 without gaps.
  const result = asRecord(response);
  return (
    typeof result.sessionId === "string" &&
    result.sessionId.startsWith("sess_") &&
    typeof result.created === "boolean" &&
    result.sourceSessionId === action.sessionId &&
    result.sourceMessageId === prepared.sourceMessageId &&
    [result.sourceSeq, result.copiedHistoryFence, result.historyCount].every(
      (count) => count === action.messageSeq,
    )
  );
}
