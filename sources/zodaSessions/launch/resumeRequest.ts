/** A resume's request: its validation, its body and its paths. */
import { isPositiveInteger } from "@zanvo/zoda/lib/records";
import { isReasoningEffortLevel } from "@zanvo/zoda/modelCatalog/reasoningEffort";
import type { AgentRuntimeBinding } from "@zanvo/zoda/records/session";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { assertCompactionTarget } from "../compactionTarget";
import type { McpSessionConfig } from "../defaults/mcpConfig";
import { given } from "./launchRequests";

const MAX_INT32 = 2_147_483_647;

export interface ZodaSessionResumeRequest {
  readonly sessionId: string;
  readonly executionEnvironmentId: string;
  /** A native runtime resumes only with its saved settings. */
  readonly agentRuntime?: AgentRuntimeBinding | null;
  readonly cwd?: string;
  readonly sessionPurpose?: string | null;
  readonly model?: string | null;
  /**
   * A level that isReasoningEffortLevel does not know is left out of the body without an error.
   */
  readonly reasoningEffort?: string | null;
  readonly permissionMode?: string | null;
  readonly runtimeMode?: string | null;
  readonly integrationAccountId?: string | null;
  readonly compactionTargetTokens?: number;
  readonly teamRun?: unknown;
  readonly mcp?: McpSessionConfig | null;
  readonly providerFallbackEnabled?: boolean;
  readonly fastMode?: boolean;
  readonly maxTurnTotalTokens?: number | null;
  readonly maxTurnActiveTimeSeconds?: number | null;
  readonly maxSessionCostUsd?: number | null;
  /** Has the server re-create the first message of the reviewed workbench launch. */
  readonly workbenchRecovery?: { readonly scopeDigest: string };
}

/**
 * The body that a resume and a recovery preview have in common. The environment id, the runtime
 * binding and the recovery digest are not part of it.
 */
export function resumeBody(request: ZodaSessionResumeRequest): object {
  // Has to come first, because given drops a zero. Without this check a limit of 0 would silently
  // be sent as no limit.
  assertLimits(request);
  const { reasoningEffort } = request;
  // The booleans do not go through given, so an explicit false reaches the server: fastMode false
  // is sent, while a null model is left out.
  return {
    cwd: request.cwd,
    session_purpose: given(request.sessionPurpose),
    model: given(request.model),
    reasoning_effort: isReasoningEffortLevel(reasoningEffort) ? reasoningEffort : undefined,
    compaction_target_tokens: request.compactionTargetTokens,
    permission_mode: given(request.permissionMode),
    runtime_mode: given(request.runtimeMode),
    team_run: given(request.teamRun),
    integration_account_id: given(request.integrationAccountId),
    provider_fallback_enabled: request.providerFallbackEnabled,
    fast_mode: request.fastMode,
    max_turn_total_tokens: given(request.maxTurnTotalTokens),
    max_turn_active_time_seconds: given(request.maxTurnActiveTimeSeconds),
    max_session_cost_usd: given(request.maxSessionCostUsd),
    mcp: given(request.mcp),
  };
}

function assertLimits(request: ZodaSessionResumeRequest): void {
  // The defaults turn undefined into null, so that one comparison below covers both ways of giving
  // no limit.
  const {
    maxTurnTotalTokens: tokens = null,
    maxTurnActiveTimeSeconds: seconds = null,
    maxSessionCostUsd: cost = null,
  } = request;
  assertCompactionTarget(request.compactionTargetTokens);
  if (tokens !== null && !isPositiveInteger(tokens)) {
    throw new Error("The reported-token limit must be a positive safe integer.");
  }
  // 2147483647 seconds still pass, 2147483648 do not.
  if (seconds !== null && !(isPositiveInteger(seconds) && seconds <= MAX_INT32)) {
    throw new Error("The active-time limit must be a positive 32-bit integer.");
  }
  // Fractions such as 0.01 are fine. NaN and Infinity have to be refused here, because JSON would
  // turn them into null.
  if (cost !== null && !(Number.isFinite(cost) && cost > 0)) {
    throw new Error("The session cost limit must be a positive number of dollars.");
  }
}

/**
 * Returns the limits as they were given, unchecked, so that a caller can tell an explicit null
 * from a field that was not mentioned. A new limit belongs both here and in assertLimits.
 */
export function limitsOf(request: ZodaSessionResumeRequest): (number | null | undefined)[] {
  return [
    request.compactionTargetTokens,
    request.maxTurnTotalTokens,
    request.maxTurnActiveTimeSeconds,
    request.maxSessionCostUsd,
  ];
}

/** Refuses a blank id, "." and "..", which would address another endpoint. */
export function agentSessionPath(sessionId: string): string {
  // An accepted id is encoded by requestPath, so "s 1" appears in the path as s%201.
  if (!sessionId.trim()) throw new Error("The request path is invalid.");
  return requestPath`/v1/agent-sessions/${sessionId}`;
}
