/** Starts sessions, and tells a definite refusal from an outcome that cannot be known. */
import { subscribeDefaultZanvoZodaHostChanges } from "@zanvo/zoda/host/defaultHost";
import {
  resolveTargetRuntimeForExecutionEnvironment,
  TARGET_OPERATION_SESSION_START,
} from "@zanvo/zoda/host/targetOperations";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { asRecord, isOneOf, textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { agentSessionsPath } from "@zanvo/zoda/server/apiPaths";
import { isSetupRequiredError, throwIfSetupRequired } from "@zanvo/zoda/zoda/setupRequired";
import { failureCode, readBodyRecord } from "../responses";
import {
  refusalText,
  StartSessionOutcomeUnknownError,
  StartSessionRejectedError,
  withServerMessage,
} from "./launchErrors";
import { captureLaunchOwner, given, type PostJson, requiredEnvironmentId } from "./launchRequests";
import { startBody, validateStart, type ZodaSessionStartRequest } from "./startRequest";

export { StartSessionOutcomeUnknownError, StartSessionRejectedError, type ZodaSessionStartRequest };

const SESSION_KINDS = ["zoda", "plain-chat"] as const;

export interface StartedPlainChat {
  readonly sessionId: string;
  readonly workspaceId: string | null;
  readonly executionEnvironmentId: string;
  readonly projectId: string | null;
  readonly kind?: (typeof SESSION_KINDS)[number] | null;
}

export interface StartedZodaSession extends StartedPlainChat {
  /** Only for a workbench launch: the server sends the first-turn prompt itself. */
  readonly workbenchInitialPromptOwned?: boolean;
  readonly environmentId: unknown;
  readonly stage: unknown;
  readonly workItemContextId: unknown;
  readonly environmentContext?: unknown;
}

interface StartResponse {
  readonly ok: boolean;
  readonly status: number;
  readonly body: UnknownRecord;
}

interface StartOwner {
  readonly post: PostJson | null;
  assertCurrent(): void;
}

/**
 * Bad input is refused by validateStart before the owner is captured, so it causes no request.
 * After that the target decides the route: an embedded runtime with its own startSession is called
 * directly, and otherwise the start is posted to the server. Callers must tell three failures
 * apart: a refusal, StartSessionOutcomeUnknownError when a session may exist after all, and a
 * setup-required error that passes through unchanged.
 */
export async function startZodaSession(
  input: ZodaSessionStartRequest,
): Promise<StartedZodaSession> {
  const start = validateStart(input);
  const { request, kind } = start;
  return withStartOwner(async (owner) => {
    const runtime = await resolveTargetRuntimeForExecutionEnvironment(
      request.executionEnvironmentId,
      TARGET_OPERATION_SESSION_START,
    );
    // The two kind checks throw plain errors because nothing has been sent yet, so the outcome is
    // certain. This one applies to any resolved runtime, even one without startSession.
    if (runtime && kind === "native") {
      throw new Error("Native runtimes require a registered Host execution environment.");
    }
    // The bind keeps `this` intact when the method is called later. A runtime without startSession
    // leaves this undefined, and the start then goes through the server.
    const startEmbedded = runtime?.startSession?.bind(runtime);
    if (startEmbedded && kind === "workbench") {
      throw new Error(
        "The selected runtime does not support durable workbench launch admission yet.",
      );
    }
    if (startEmbedded) return startOnEmbeddedRuntime(owner, () => startEmbedded(request));

    const response = await sendStart(owner, startBody(start));
    const { body } = response;
    // Throws by itself if the outcome is open, so a null here means that the server definitely
    // said no and startRefusal may explain why.
    const started = readStarted(response, request.executionEnvironmentId, textOf(body, "message"));
    if (!started) throw startRefusal(response);
    // Spreading `false` adds nothing, so workbenchInitialPromptOwned exists only for workbench
    // launches. The strict comparison makes a missing or non-boolean answer count as not owned.
    return {
      ...started,
      ...(kind === "workbench" && {
        workbenchInitialPromptOwned: body.workbench_initial_prompt_owned === true,
      }),
      environmentId: body.environment_id ?? null,
      stage: body.stage ?? null,
      workItemContextId: body.work_item_context_id ?? null,
      environmentContext: body.environment_context ?? null,
    };
  });
}

/**
 * Shares the owner watch, the posting and the response reading with startZodaSession, but looks up
 * no target runtime. A definite refusal becomes a plain error that carries just the failure code,
 * and an open outcome still throws StartSessionOutcomeUnknownError.
 */
export async function startPlainChat(
  request: Pick<
    ZodaSessionStartRequest,
    "executionEnvironmentId" | "integrationAccountId" | "model" | "reasoningEffort"
  >,
): Promise<StartedPlainChat> {
  const environmentId = requiredEnvironmentId(request.executionEnvironmentId);
  const response = await withStartOwner((owner) =>
    sendStart(owner, {
      plain_chat: true,
      execution_environment_id: environmentId,
      integration_account_id: given(request.integrationAccountId),
      model: given(request.model),
      reasoning_effort: given(request.reasoningEffort),
    }),
  );
  // Uses the environment id that was requested, since readStarted takes that value from its caller
  // and not from the response.
  const started = readStarted(response, environmentId, null);
  if (!started) throw new Error(failureCode(response.status, response.body));
  return started;
}

/** Watches the owner for the whole start: a host that changes and changes back still counts. */
async function withStartOwner<Result>(
  run: (owner: StartOwner) => Promise<Result>,
): Promise<Result> {
  const owner = captureLaunchOwner();
  // Once set, this stays true. If the owner goes from A to B and back to A during one request,
  // isCurrent() is true again at the next check, and only this flag remembers the switch.
  let changed = false;
  const unsubscribe = subscribeDefaultZanvoZodaHostChanges(() => {
    changed ||= !owner.isCurrent();
  });
  // Does nothing for an owner that binds no identity, however often the host changes.
  function assertCurrent(): void {
    if (owner.bindsIdentity && (changed || !owner.isCurrent())) {
      throw new Error("The active Zoda account or server changed during session creation.");
    }
  }
  try {
    return await run({ post: owner.post, assertCurrent });
  } finally {
    // Runs on success and on failure, so no listener outlives its start.
    unsubscribe();
  }
}

/**
 * Posts the request and reads the answer, checking the owner again after each await because the
 * account or server can change while it waits. Whatever fails in here, apart from required setup,
 * is reported as an unknown outcome: once the post is under way, a lost connection or an
 * unreadable body does not prove that no session was created.
 */
async function sendStart(owner: StartOwner, request: object): Promise<StartResponse> {
  try {
    owner.assertCurrent();
    if (!owner.post) {
      throw new Error("Session creation requires a captured account and server identity.");
    }
    const response = await owner.post(agentSessionsPath(), request);
    owner.assertCurrent();
    // Comes before the general body reading so that required setup surfaces as its own error,
    // which asUnknownOutcome then leaves alone.
    await throwIfSetupRequired(response);
    owner.assertCurrent();
    const body = await readBodyRecord(response);
    owner.assertCurrent();
    return { ok: response.ok, status: response.status, body };
  } catch (failure) {
    throw asUnknownOutcome(failure);
  }
}

/**
 * The counterpart of sendStart and readStarted for a runtime that is called directly. The result
 * is untyped, so each field is checked here; a missing session id or environment id counts as an
 * unknown outcome because the runtime has already run.
 */
async function startOnEmbeddedRuntime(
  owner: StartOwner,
  start: () => Promise<unknown>,
): Promise<StartedZodaSession> {
  try {
    owner.assertCurrent();
    const started = asRecord(await start());
    owner.assertCurrent();
    const sessionId = textOf(started, "sessionId");
    if (!sessionId) throw new Error("The selected runtime returned an invalid session id.");
    // The spread must come first: the checked values below it then replace whatever the runtime
    // gave under the same names.
    return {
      ...started,
      sessionId,
      executionEnvironmentId: requiredEnvironmentId(started.executionEnvironmentId),
      workspaceId: textOf(started, "workspaceId"),
      projectId: textOf(started, "projectId"),
      environmentId: textOf(started, "environmentId"),
      stage: textOf(started, "stage"),
      workItemContextId: textOf(started, "workItemContextId"),
    };
  } catch (failure) {
    // A runtime can report a definite refusal by throwing StartSessionRejectedError itself.
    // Wrapping that would turn a certain no into a maybe.
    throw failure instanceof StartSessionRejectedError ? failure : asUnknownOutcome(failure);
  }
}

/**
 * Setup-required errors keep their identity so that callers can still recognise them; everything
 * else is reduced to its message.
 */
function asUnknownOutcome(failure: unknown): Error {
  return isSetupRequiredError(failure)
    ? failure
    : new StartSessionOutcomeUnknownError(messageOf(failure));
}

/** Null for a definite refusal. Throws when the response leaves the outcome open. */
function readStarted(
  { ok, status, body }: StartResponse,
  executionEnvironmentId: string,
  serverMessage: string | null,
): StartedPlainChat | null {
  const sessionId = textOf(body, "session_id");
  // A timeout or server error may come after the session was created, and a success without an id
  // names no session to open. So 503 and an empty 200 throw here, while 404 goes on to return
  // null.
  if (status === 408 || status >= 500 || (ok && !sessionId)) {
    const cause =
      textOf(body, "error") ?? (ok ? "The response omitted the session ID." : `HTTP ${status}`);
    throw new StartSessionOutcomeUnknownError(withServerMessage(cause, serverMessage));
  }
  // A success without an id has already thrown, so at run time only failed responses return here.
  // The id test also narrows its type to a string.
  if (!ok || !sessionId) return null;
  return {
    sessionId,
    workspaceId: textOf(body, "workspace_id"),
    executionEnvironmentId,
    projectId: textOf(body, "project_id"),
    kind: isOneOf(SESSION_KINDS, body.kind) ? body.kind : null,
  };
}

/**
 * Turns a response that readStarted judged a refusal into the most specific error available.
 * StartSessionRejectedError is kept for a few known codes; the rest become plain errors with
 * readable text.
 */
function startRefusal({ status, body }: StartResponse): Error {
  const code = failureCode(status, body);
  const message = textOf(body, "message");
  // A conflict that names a session is not reported as a rejected start, whatever its code, and
  // falls through to the plain errors below.
  if (status === 409 && !textOf(body, "session_id")) {
    if (
      code === "workbench_launch_scope_mismatch" ||
      code === "workbench_project_intelligence_disabled"
    ) {
      return new StartSessionRejectedError(code, message);
    }
    const providerAccountId = textOf(body, "provider_account_id");
    const model = textOf(body, "model");
    // Consent is asked for one account and one model, so both must be named. If either is missing,
    // the code is handled like any other refusal.
    if (code === "pricing_consent_required" && providerAccountId && model) {
      return new StartSessionRejectedError(code, message, { providerAccountId, model });
    }
  }
  const { directory } = body;
  // The path goes into the message because the person who approves must see which directory would
  // be created.
  if (code === "directory_creation_required" && typeof directory === "string" && directory) {
    return new Error(`Directory creation requires approval: ${directory}`);
  }
  return new Error(refusalText(code, message));
}
