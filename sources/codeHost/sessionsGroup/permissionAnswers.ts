/** Answers the agent's permission requests and questions. */
import type { SessionPermissionOperations } from "@zanvo/zoda/host/hostGroups";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { isBoundedText, parseJson, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { hasFinishedState, isToolMessage } from "@zanvo/zoda/projection/turns/toolCallGroups";
import { identityOf } from "@zanvo/zoda/records/ownerScope";
import { isNativeRuntime } from "@zanvo/zoda/sessions/agentRuntimeBinding";
import { dismissPersistedZodaPlanReview } from "@zanvo/zoda/store/planReviews";
import { type HostContext, isCurrentOwner } from "../hostContext";
import { ReadRetries } from "../syncClient/readRetries";
import { type AgentVerdict, agentRequest, readAgentVerdict } from "./agentRequests";
import type { MetadataWrites } from "./metadataWrites";
import { createPermissionModeChanges } from "./permissionModeChanges";

/**
 * Permissions go through `decide` and questions straight through `answer`, so only a refused
 * permission can end in closing a plan review. Both reach the agent by `answerServerPermission`,
 * and an accepted answer starts the polling in `awaitOutcome`.
 */
export function createPermissionAnswers(
  context: HostContext,
  metadata: MetadataWrites,
): SessionPermissionOperations {
  const { store, serverPersistence, syncClient } = context;
  // Shared with the permission mode changes. Those use the bare session id as their subject and
  // `awaitOutcome` adds the request id, which keeps the two kinds of retry apart.
  const retries = new ReadRetries(() => ({
    epoch: 0,
    ownerScope: context.readCurrentOwnerScope(),
  }));
  const runsNatively = (sessionId: string): boolean =>
    isNativeRuntime(store.getSnapshot().sessions.get(sessionId)?.agentRuntime);

  // `whatRequires` is the start of the error sentence, verb included. Each answering method calls
  // this before it builds or sends anything.
  function requireRuntime(whatRequires: string): void {
    if (!serverPersistence)
      throw new Error(`${whatRequires} a connected Zanvo Zoda agent runtime.`);
  }

  // False for an unknown session or request too, which ends the polling. If several tool messages
  // carry the same id, one finished message is enough.
  function stillWaits(sessionId: string, requestId: string): boolean {
    const { messages = [] } = store.getSnapshot().sessionMessages.get(sessionId) ?? {};
    const asked = messages.filter(isToolMessage).filter(({ tool }) => tool.id === requestId);
    return asked.length > 0 && !asked.some(hasFinishedState);
  }

  /**
   * Reads the session now and then until it says what has become of the request. Without realtime events,
   * nothing else would tell of it, and the agent can record an answer later than it accepts it.
   */
  function awaitOutcome(sessionId: string, requestId: string): void {
    const subject = `${sessionId} ${requestId}`;
    retries.schedule(subject, null, async () => {
      // Checked before reading, so an outcome that arrived in the meantime costs no further
      // request.
      if (!stillWaits(sessionId, requestId)) return retries.forget(subject);
      // The next round is scheduled before the refresh, so a refresh that fails doesn't end the
      // polling.
      awaitOutcome(sessionId, requestId);
      await syncClient?.refreshSession(sessionId);
    });
  }

  async function answer(
    sessionId: string,
    requestId: string,
    fields: UnknownRecord,
  ): Promise<AgentVerdict> {
    // A failed request or a changed owner throws here, so no polling starts. A refusal comes back
    // as a verdict with `ok` false and is left to the caller.
    const verdict = await answerServerPermission(context, sessionId, requestId, fields);
    if (verdict.ok) awaitOutcome(sessionId, requestId);
    return verdict;
  }

  async function decide(
    sessionId: string,
    requestId: string,
    fields: UnknownRecord,
  ): Promise<void> {
    // Only a refusal by the agent gets as far as the plan review below. If the request itself
    // fails, this line throws and the review stays open.
    const { ok, error } = await answer(sessionId, requestId, fields);
    if (ok) return;
    // A plan review outlives a restart of its agent; nobody waits for it then, so it is closed here.
    if (!dismissPersistedZodaPlanReview(store.getSnapshot(), sessionId, requestId))
      throw new Error(error ?? "The agent is no longer waiting for that permission.");
    // Until it is read again, the session says that it needs the user.
    quietly(() => syncClient?.refreshSession(sessionId));
  }

  return {
    setPermissionMode: createPermissionModeChanges(context, metadata, retries),
    async allowPermission(sessionId, requestId, mode, _allowedTools, decision) {
      requireRuntime("Permission approvals require");
      // The decision is worked out while the arguments are built, so an invalid one throws before
      // anything is sent. `mode` counts only for sessions that don't run natively.
      await decide(sessionId, requestId, {
        decision: runsNatively(sessionId)
          ? nativeDecision(decision)
          : approvalDecision(decision, mode),
      });
    },
    async denyPermission(sessionId, requestId, _mode, _allowedTools, decision, reason) {
      requireRuntime("Permission denials require");
      await decide(sessionId, requestId, {
        decision: runsNatively(sessionId) ? nativeDecision(decision) : denialDecision(decision),
        ...(reason && { reason, guidance: reason }),
      });
    },
    async answerUserInput(sessionId, requestId, { state, choiceId, text }) {
      requireRuntime("Structured user input requires");
      const { ok, error } = await answer(sessionId, requestId, {
        response_type: "user_input",
        state,
        choice_id: choiceId,
        text,
      });
      if (ok) return;
      // "stale" is a code and gets a readable message; other error texts are passed on as they
      // came.
      if (error === "stale") throw new Error("The agent is no longer waiting for that answer.");
      throw new Error(error ?? "The daemon did not accept the answer.");
    },
  };
}

/** The answer is sent, and its result accepted, only for the owner that showed the request. */
async function answerServerPermission(
  context: HostContext,
  sessionId: string,
  requestId: string,
  fields: UnknownRecord,
): Promise<AgentVerdict> {
  // Read before the first await, so that the check after the response compares against the owner
  // at the time of sending.
  const owner = context.readCurrentOwnerScope();
  const identity = identityOf(owner);
  const request = agentRequest(context, sessionId, "permission/answer", {
    request_id: requestId,
    ...fields,
  });
  // With an identity, the raw response is read here and a failed status becomes null. Without one,
  // `fetchJson` handles the response itself.
  const body = identity
    ? await readAcceptedJson(await context.api.fetchForIdentity(identity, ...request))
    : await context.api.fetchJson(...request);
  // Comes before the null check, so a change of owner is reported as such even when the response
  // was also unusable.
  if (!isCurrentOwner(context, owner)) throw new Error("The permission request owner changed.");
  if (body === null)
    throw new Error(
      "The permission response could not be accepted. Refresh the request before trying again.",
    );
  return readAgentVerdict(body);
}

async function readAcceptedJson(response: Response): Promise<unknown> {
  const text = await response.text().catch(() => "");
  // Null stands for a failed status, whatever its body says, and for a body without a usable
  // value.
  return response.ok ? (parseJson(text) ?? null) : null;
}

/**
 * Passes the chosen option on as it is, up to a limit of 512, where the two functions below
 * translate fixed words. There is no default: a missing decision throws.
 */
function nativeDecision(decision: string | undefined): string {
  if (!isBoundedText(decision, 512))
    throw new Error("Choose an offered native permission response.");
  return decision;
}

/**
 * A decision for the session wins over `mode`: "approved_for_session" with "acceptEdits" gives
 * "allow_for_session". With no decision, "acceptEdits" gives "allow_all_edits" and other modes
 * give "allow".
 */
function approvalDecision(decision = "approved", mode?: string): string {
  if (decision === "approved_for_session") return "allow_for_session";
  if (decision !== "approved") throw new Error("Invalid permission approval decision.");
  return mode === "acceptEdits" ? "allow_all_edits" : "allow";
}

/**
 * A missing decision counts as "denied" and is sent as "deny". Words of approval throw, so they
 * can't pass as a denial.
 */
function denialDecision(decision = "denied"): string {
  if (decision === "abort") return "abort";
  if (decision !== "denied") throw new Error("Invalid permission denial decision.");
  return "deny";
}
