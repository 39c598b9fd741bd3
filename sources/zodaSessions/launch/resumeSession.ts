/** Brings back a session whose runner has stopped. */
import {
  resolveTargetRuntimeForSession,
  TARGET_OPERATION_SESSION_RESUME,
} from "@zanvo/zoda/host/targetOperations";
import { asRecord, isPositiveInteger, textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";
import type { AgentRuntimeBinding } from "@zanvo/zoda/records/session";
import {
  isNativeRuntime,
  normalizeAgentRuntimeBinding,
} from "@zanvo/zoda/sessions/agentRuntimeBinding";
import { getSessionAgentRuntimeBinding } from "@zanvo/zoda/sessions/agentRuntimeDiscovery";
import { sync } from "@zanvo/zoda/sync/ops/syncFacade";
import { throwIfSetupRequired } from "@zanvo/zoda/zoda/setupRequired";
import { failureCode, readBodyRecord } from "../responses";
import { WorkbenchRecoveryOutcomeUnknownError } from "./launchErrors";
import { captureLaunchOwner, requiredEnvironmentId } from "./launchRequests";
import {
  agentSessionPath,
  limitsOf,
  resumeBody,
  type ZodaSessionResumeRequest,
} from "./resumeRequest";

export { WorkbenchRecoveryOutcomeUnknownError, type ZodaSessionResumeRequest };

/**
 * One text serves two error classes: assertOwner wraps it in a plain Error before a recovery is
 * sent and in WorkbenchRecoveryOutcomeUnknownError afterwards.
 */
const OWNER_CHANGED = "The active Zoda account or server owner changed during session resume.";

/** The transcript message that the server wrote as the recovered first message. */
export interface WorkbenchInitialMessageReceipt {
  readonly messageId: string;
  readonly sequence: number;
  readonly localId: string;
}

export interface ResumedZodaSession {
  readonly sessionId: string;
  readonly resumed: boolean;
  readonly reason?: string;
  /** Both only after a workbench recovery. */
  readonly workbenchInitialPromptOwned?: true;
  readonly workbenchInitialMessageReceipt?: WorkbenchInitialMessageReceipt;
}

/**
 * Picks one of three routes. A native binding goes to resumeNative, which captures its own owner;
 * otherwise an embedded runtime that offers resume takes the request; failing that, it is posted
 * to the server. On the last two routes the owner is captured before the first await and checked
 * again after each one, so a result fetched for one account is not handed to another.
 */
export async function resumeZodaSession(
  request: ZodaSessionResumeRequest,
): Promise<ResumedZodaSession> {
  const { sessionId, workbenchRecovery: recovery } = request;
  const environmentId = requiredEnvironmentId(request.executionEnvironmentId);
  const binding = normalizeAgentRuntimeBinding(request.agentRuntime);
  const path = `${agentSessionPath(sessionId)}/resume`;
  if (binding && isNativeRuntime(binding))
    return resumeNative(request, binding, environmentId, path);

  const owner = captureLaunchOwner();
  // Changes what an owner change means. While false, no recovery has gone out and a plain error is
  // enough; once true, the server may already have acted, so the outcome has to be reported as
  // unknown.
  let recoverySent = false;
  function assertOwner(): void {
    if (owner.isCurrent()) return;
    throw recoverySent
      ? new WorkbenchRecoveryOutcomeUnknownError(sessionId, OWNER_CHANGED)
      : new Error(OWNER_CHANGED);
  }
  if (!owner.post) {
    throw new Error("Session resume requires a captured account and server identity.");
  }
  // Built before the runtime lookup, so an error thrown here stops the call before either the
  // embedded runtime or the server is asked to resume.
  const settings = resumeBody(request);

  const resumeEmbedded = await findEmbeddedResume(sessionId, environmentId);
  assertOwner();
  if (resumeEmbedded) {
    assertEmbeddedCanResume(request);
    const resumed = asRecord(await resumeEmbedded(request));
    assertOwner();
    // The order of the spreads matters: extra fields from the runtime pass through, then the
    // normalised sessionId and resumed replace the raw ones. When the result names no session, the
    // requested ID is used.
    return { ...resumed, ...readResumed(textOf(resumed, "sessionId") ?? sessionId, resumed) };
  }

  // Stays undefined for an ordinary resume. A digest of only spaces trims to an empty string and
  // is refused below, while recoverySent is still false.
  const workbenchRecovery = recovery && { scope_digest: recovery.scopeDigest.trim() };
  if (workbenchRecovery?.scope_digest === "") {
    throw new Error("A reviewed workbench recovery scope digest is required.");
  }
  // Must be set before the post starts, because from then on an owner change can no longer prove
  // that the recovery did not happen.
  recoverySent = Boolean(recovery);
  const response = await owner
    .post(path, { ...settings, workbench_recovery: workbenchRecovery })
    .catch((failure: unknown) => {
      // A rejected recovery post does not show whether the server handled it, so it becomes an
      // unknown outcome. An ordinary resume rethrows the original failure untouched.
      throw recovery ? lostRecovery(sessionId, failure) : failure;
    });
  assertOwner();
  // The finally callback runs whether the set-up check passes or throws. If the owner has changed,
  // its error replaces the set-up error, so one account is not sent to fix another's set-up.
  await throwIfSetupRequired(response).finally(assertOwner);
  const body = await readBodyRecord(response);
  assertOwner();
  return (recovery ? readRecoveryResponse : readResumeResponse)(sessionId, response, body);
}

/** Resumes with the raised limit that the request holds, and tells the agent to carry on. */
export async function continueSessionWithHigherLimit(
  request: ZodaSessionResumeRequest,
): Promise<void> {
  const { sessionId, maxSessionCostUsd } = request;
  const { resumed } = await resumeZodaSession(request);
  // Reached only if the resume succeeded, since a thrown error skips the message. With session
  // "s1" and a limit of 5 the local ID starts "continue-higher-limit:s1:5:", and without a limit
  // the third part is "none"; the closing time separates later attempts.
  await sync.sendMessage(sessionId, "Continue.", {
    localId: `continue-higher-limit:${sessionId}:${maxSessionCostUsd ?? "none"}:${Date.now()}`,
    meta: { flavor: "zanvo-code", turnIntent: "new", ...(resumed && { resumedSession: true }) },
  });
}

/** The embedded runtime's resume operation, if that runtime serves the session. */
export async function findEmbeddedResume(sessionId: string, environmentId: string) {
  const runtime = await resolveTargetRuntimeForSession(
    sessionId,
    TARGET_OPERATION_SESSION_RESUME,
    environmentId,
  );
  // Bound because the caller invokes it as a bare function, which would otherwise lose its
  // receiver. Undefined, for no runtime or no such method, sends the caller on to the server.
  return runtime?.resumeSession?.bind(runtime);
}

/**
 * Refuses what this route cannot honour rather than dropping it silently. It runs before the
 * embedded resume, so a refusal leaves the session as it was.
 */
function assertEmbeddedCanResume(request: ZodaSessionResumeRequest): void {
  if (request.workbenchRecovery) {
    throw new Error("The selected runtime does not support explicit workbench recovery yet.");
  }
  if (limitsOf(request).some(Boolean)) {
    throw new Error("The selected runtime does not support explicit turn limits on resume.");
  }
}

function readResumed(sessionId: string, { resumed, reason }: UnknownRecord): ResumedZodaSession {
  // Only a literal true counts as resumed; "true" or 1 gives false. A reason that is not a string
  // is left out.
  return { sessionId, resumed: resumed === true, ...(typeof reason === "string" && { reason }) };
}

/**
 * Reader for ordinary resumes. A successful body without a session ID falls back to the requested
 * one, which readRecoveryResponse does not allow.
 */
function readResumeResponse(sessionId: string, response: Response, body: UnknownRecord) {
  if (response.ok) return readResumed(textOf(body, "session_id") ?? sessionId, body);
  throw new Error(
    body.error === "session_turn_limits_require_idle_resume"
      ? "Turn limits were not changed because the session runner is still active. Stop the runner and resume the same session when it is inactive."
      : failureCode(response.status, body),
  );
}

function lostRecovery(sessionId: string, failure: unknown): Error {
  // Gives false for a thrown value that is not an Error, and an empty string for an Error without
  // a message; both fall through to the default text below.
  const detail = failure instanceof Error && failure.message;
  return new WorkbenchRecoveryOutcomeUnknownError(
    sessionId,
    detail || "The recovery request lost its response.",
  );
}

function readRecoveryResponse(
  sessionId: string,
  { ok, status }: Response,
  body: UnknownRecord,
): ResumedZodaSession {
  if (!ok) {
    const code = failureCode(status, body);
    // Separates a definite refusal from doubt: a 503 is unknown whatever its code, a 409 is a
    // plain error unless its code itself says that the outcome is unknown.
    const isUnknown = status >= 500 || code === "workbench_recovery_outcome_unknown";
    throw isUnknown ? new WorkbenchRecoveryOutcomeUnknownError(sessionId, code) : new Error(code);
  }
  const receipt = readReceipt(asRecord(body.workbench_initial_message_receipt));
  const isOwned = body.workbench_initial_prompt_owned === true;
  // A success status is not proof enough. The body must name this very session, claim the initial
  // prompt and carry a complete receipt; otherwise the outcome is unknown.
  if (textOf(body, "session_id") !== sessionId || !isOwned || !receipt) {
    throw new WorkbenchRecoveryOutcomeUnknownError(sessionId);
  }
  return {
    ...readResumed(sessionId, body),
    workbenchInitialPromptOwned: true,
    workbenchInitialMessageReceipt: receipt,
  };
}

/**
 * All or nothing: one missing ID or a bad sequence gives null, which the caller treats as an
 * unproven recovery.
 */
function readReceipt(receipt: UnknownRecord): WorkbenchInitialMessageReceipt | null {
  const messageId = textOf(receipt, "message_id");
  const localId = textOf(receipt, "local_id");
  const sequence = receipt.message_seq;
  return messageId && localId && isPositiveInteger(sequence)
    ? { messageId, sequence, localId }
    : null;
}

/**
 * Settings that a native resume may not override. They are tested for truthiness, so fastMode:
 * false or model: null passes.
 */
const SAVED_NATIVE_SETTINGS = [
  "reasoningEffort",
  "permissionMode",
  "teamRun",
  "integrationAccountId",
  "providerFallbackEnabled",
  "mcp",
  "workbenchRecovery",
  "fastMode",
  "sessionPurpose",
  "model",
] as const;

async function resumeNative(
  request: ZodaSessionResumeRequest,
  binding: AgentRuntimeBinding,
  environmentId: string,
  path: string,
): Promise<ResumedZodaSession> {
  // Limits are compared with undefined, so even a limit of 0 is refused here. An absent or empty
  // runtimeMode counts as "none".
  if (
    SAVED_NATIVE_SETTINGS.some((field) => request[field]) ||
    limitsOf(request).some((limit) => limit !== undefined) ||
    (request.runtimeMode || "none") !== "none"
  ) {
    throw new Error("Resume this native conversation with its saved runtime settings.");
  }
  const owner = captureLaunchOwner();
  if (!owner.bindsIdentity || !owner.post) {
    throw new Error("Native resume requires a captured account and server.");
  }
  // Awaits a step, then drops its result if the owner changed meanwhile. A step that rejects
  // passes its own error on without the owner check.
  async function owned<Result>(step: Promise<Result>): Promise<Result> {
    const result = await step;
    if (!owner.isCurrent()) throw new Error("The active native conversation owner changed.");
    return result;
  }

  const saved = await owned(getSessionAgentRuntimeBinding(request.sessionId, environmentId));
  // Both IDs must match the saved binding before anything is posted. With no saved binding, the
  // first comparison already fails.
  if (saved?.runtimeId !== binding.runtimeId || saved.configurationId !== binding.configurationId) {
    throw new Error("The saved native runtime does not match this conversation.");
  }
  // Sends just the directory and a fixed mode, since the conversation keeps its saved settings.
  const response = await owned(owner.post(path, { cwd: request.cwd, runtime_mode: "none" }));
  const body = await owned(readBodyRecord(response));
  // The returned ID must equal the requested one, with no fallback.
  if (!response.ok || body.session_id !== request.sessionId) {
    throw new Error(
      "The native conversation could not be resumed. Check its host and runtime sign-in, then retry.",
    );
  }
  return readResumed(request.sessionId, body);
}
