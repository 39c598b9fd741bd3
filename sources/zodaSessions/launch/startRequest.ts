/** A session start's request: its validation and the bodies that it becomes. */
import { isBoundedText, isFilledText, isPositiveInteger } from "@zanvo/zoda/lib/records";
import type { AgentRuntimeBinding } from "@zanvo/zoda/records/session";
import {
  isNativeRuntime,
  normalizeAgentRuntimeBinding,
} from "@zanvo/zoda/sessions/agentRuntimeBinding";
import { assertCompactionTarget } from "../compactionTarget";
import { buildMcpSessionConfig, type McpSessionConfig } from "../defaults/mcpConfig";
import { loadZodaGlobalDefaults, type SystemPromptMode } from "../defaults/runDefaults";
import { given, requiredEnvironmentId } from "./launchRequests";

type MaybeText = string | null;

export interface ZodaSessionStartRequest {
  readonly executionEnvironmentId: string;
  /** Any runtime but the built-in one makes this a native start, which takes almost no settings. */
  readonly agentRuntime?: AgentRuntimeBinding | null;
  readonly cwd?: string;
  readonly approvedNewDirectoryCreation?: boolean;
  readonly workspaceId?: MaybeText;
  readonly projectId?: MaybeText;
  readonly parentSessionId?: MaybeText;
  readonly continuationSourceSessionId?: MaybeText;
  readonly checkpointId?: MaybeText;
  readonly sessionPurpose?: MaybeText;
  readonly environmentId?: MaybeText;
  readonly stage?: MaybeText;
  readonly stageInputs?: unknown;
  readonly workItemContextId?: MaybeText;

  readonly integrationAccountId?: MaybeText;
  readonly model?: MaybeText;
  readonly reasoningEffort?: MaybeText;
  readonly permissionMode?: MaybeText;
  readonly compactionTargetTokens?: number;
  /**
   * An ordinary start may leave this out and gets "none"; a native start must say "none" itself.
   */
  readonly orchestrator?: string;
  readonly teamRun?: unknown;
  readonly rulesMd?: MaybeText;
  readonly systemPromptMode?: SystemPromptMode;
  readonly systemPrompt?: MaybeText;
  /** Null means no MCP servers; absent means those of the account's run defaults. */
  readonly mcp?: McpSessionConfig | null;

  // A workbench launch is fenced: the server refuses it if a reviewed revision has changed.
  readonly selectedWorkItemId?: MaybeText;
  readonly selectedWorkItemRevision?: number;
  readonly workbenchLaunchPlanRevision?: number;
  /**
   * Step IDs must differ after trimming. An empty list is accepted, an absent one is not.
   */
  readonly workbenchLaunchStepRevisions?: readonly { stepId: string; revision: number }[];
  readonly workbenchMagenticTeamDigest?: string;
  readonly workbenchInitialPrompt?: MaybeText;
  /**
   * An empty list is sent as if it were absent.
   */
  readonly pricingConsents?: readonly unknown[];
}

/**
 * What validateStart hands to startBody. The request is a copy holding the checked execution
 * environment ID, and kind decides which body is built, so build it through validateStart rather
 * than by hand.
 */
export interface ValidStart {
  readonly request: ZodaSessionStartRequest;
  readonly binding: AgentRuntimeBinding | null;
  readonly kind: "ordinary" | "native" | "workbench";
}

/**
 * Runs the checks in a fixed order and throws at the first failure: compaction target,
 * environment, native restrictions, continuation source, then the workbench fence. It is
 * synchronous and leaves the caller's input object unchanged.
 */
export function validateStart(input: ZodaSessionStartRequest): ValidStart {
  assertCompactionTarget(input.compactionTargetTokens);
  const executionEnvironmentId = requiredEnvironmentId(input.executionEnvironmentId);
  const request = { ...input, executionEnvironmentId };
  const binding = normalizeAgentRuntimeBinding(request.agentRuntime);
  const native = isNativeRuntime(binding);
  if (native && !isPlainWorkspaceSession(request)) {
    throw new Error(
      "Native runtimes require an ordinary project workspace session without Zanvo composition or provider settings.",
    );
  }
  const source = request.continuationSourceSessionId ?? null;
  // Null and undefined both mean no source. An empty string is an error rather than "none", as is
  // a text that exceeds the bound of 200.
  if (source !== null && !(isFilledText(source) && isBoundedText(source, 200))) {
    throw new Error("Invalid continuation source chat.");
  }
  // One reviewed field is enough to demand the whole fence. A request with only
  // selectedWorkItemRevision: 1 therefore fails in assertFencedLaunch instead of quietly starting
  // as an ordinary session.
  if (isFilledText(request.selectedWorkItemId) || namesReviewedRevision(request)) {
    assertFencedLaunch(request);
    return { request, binding, kind: "workbench" };
  }
  // A native start cannot have taken the workbench branch above, because isPlainWorkspaceSession
  // refuses both a selected work item and any reviewed revision.
  return { request, binding, kind: native ? "native" : "ordinary" };
}

/**
 * Tests presence, not validity: 0, null or an empty list still counts as named. Validity is left
 * to assertFencedLaunch, so a malformed revision is reported rather than ignored.
 */
function namesReviewedRevision(request: ZodaSessionStartRequest): boolean {
  return [
    request.selectedWorkItemRevision,
    request.workbenchLaunchPlanRevision,
    request.workbenchLaunchStepRevisions,
    request.workbenchMagenticTeamDigest,
  ].some((value) => value !== undefined);
}

/**
 * Tested for truthiness in isPlainWorkspaceSession, so an empty string or null passes. nativeBody
 * sends none of these fields; a new setting that native starts cannot honour belongs here, or it
 * would be dropped without an error.
 */
const NOT_FOR_NATIVE_RUNTIMES = [
  "sessionPurpose",
  "checkpointId",
  "integrationAccountId",
  "reasoningEffort",
  "teamRun",
  "projectId",
  "parentSessionId",
  "selectedWorkItemId",
  "workbenchInitialPrompt",
  "environmentId",
  "stage",
  "stageInputs",
  "workItemContextId",
  "permissionMode",
  "rulesMd",
  "systemPrompt",
  "mcp",
] as const;

/**
 * Decides whether a native start is allowed. Workspace, directory and an explicit "none"
 * orchestrator are required; model, continuation source and directory approval stay permitted
 * because nativeBody forwards them.
 */
function isPlainWorkspaceSession(request: ZodaSessionStartRequest): boolean {
  return (
    isFilledText(request.workspaceId) &&
    isFilledText(request.cwd) &&
    request.orchestrator === "none" &&
    !NOT_FOR_NATIVE_RUNTIMES.some((field) => request[field]) &&
    (request.systemPromptMode || "default") === "default" &&
    request.compactionTargetTokens === undefined &&
    !namesReviewedRevision(request)
  );
}

function assertFencedLaunch(request: ZodaSessionStartRequest): void {
  const { workbenchLaunchStepRevisions: steps, workbenchMagenticTeamDigest: digest } = request;
  // The order of the conditions matters: when steps is undefined, the optional every call gives
  // undefined and stops the chain before steps.map is reached. The last condition compares trimmed
  // IDs, so "a" and " a" make a set of size 1 against a length of 2 and are refused.
  const isFenced =
    isFilledText(request.selectedWorkItemId) &&
    isPositiveInteger(request.selectedWorkItemRevision) &&
    isPositiveInteger(request.workbenchLaunchPlanRevision) &&
    steps?.every(({ stepId, revision }) => isFilledText(stepId) && isPositiveInteger(revision)) &&
    new Set(steps.map(({ stepId }) => stepId.trim())).size === steps.length;
  if (!isFenced) {
    throw new Error(
      "A workbench launch requires a selected work item and its valid reviewed revision.",
    );
  }
  // Checked separately from the fence so that a missing prompt gets its own message. A prompt of
  // only spaces counts as missing.
  if (!isFilledText(request.workbenchInitialPrompt)) {
    throw new Error("A fenced workbench launch requires its first-turn prompt.");
  }
  // The digest is optional, but once given it needs the "magentic" orchestrator and exactly 64
  // lowercase hex digits. Uppercase digits or 63 characters fail.
  if (
    digest !== undefined &&
    !(request.orchestrator === "magentic" && /^[0-9a-f]{64}$/.test(digest))
  ) {
    throw new Error("The reviewed project team identity is invalid.");
  }
}

/**
 * Workbench launches share the ordinary body, which adds their extra fields; only native starts
 * have a shape of their own.
 */
export function startBody(start: ValidStart): object {
  return start.kind === "native" ? nativeBody(start) : ordinaryBody(start);
}

/**
 * Lists its fields explicitly instead of spreading the request, so a setting added to the request
 * type does not reach native runtimes until it is named here.
 */
function nativeBody({ request, binding }: ValidStart): object {
  return {
    execution_environment_id: request.executionEnvironmentId,
    agent_runtime: binding,
    cwd: request.cwd,
    workspace_id: request.workspaceId,
    orchestrator: "none",
    approved_new_directory_creation: request.approvedNewDirectoryCreation ?? false,
    model: given(request.model?.trim()),
    continuation_source_session_id: given(request.continuationSourceSessionId),
  };
}

function ordinaryBody({ request, binding, kind }: ValidStart): object {
  // The default applies only when mcp is undefined, and the account's defaults are loaded only
  // then. An explicit null skips them and stays null, which is how a caller asks for no servers.
  const { mcp = buildMcpSessionConfig(loadZodaGlobalDefaults().mcp), systemPromptMode } = request;
  return {
    execution_environment_id: request.executionEnvironmentId,
    agent_runtime: given(binding),
    continuation_source_session_id: given(request.continuationSourceSessionId),
    session_purpose: given(request.sessionPurpose),
    cwd: request.cwd,
    approved_new_directory_creation: request.approvedNewDirectoryCreation ?? false,
    checkpoint_id: given(request.checkpointId),
    integration_account_id: given(request.integrationAccountId),
    model: given(request.model),
    reasoning_effort: given(request.reasoningEffort),
    compaction_target_tokens: request.compactionTargetTokens,
    orchestrator: request.orchestrator ?? "none",
    team_run: given(request.teamRun),
    workspace_id: given(request.workspaceId),
    project_id: given(request.projectId),
    parent_session_id: given(request.parentSessionId),
    ...(kind === "workbench" && workbenchFields(request)),
    environment_id: given(request.environmentId),
    stage: given(request.stage),
    stage_inputs: given(request.stageInputs),
    work_item_context_id: given(request.workItemContextId),
    permission_mode: given(request.permissionMode),
    rules_md: given(request.rulesMd?.trim()),
    system_prompt_mode: systemPromptMode === "default" ? undefined : given(systemPromptMode),
    system_prompt: given(request.systemPrompt?.trim()),
    mcp: given(mcp),
  };
}

/**
 * Spread into the ordinary body for workbench launches only. IDs are trimmed here just as the
 * duplicate check trimmed them, so the IDs sent are the ones found distinct. The prompt goes out
 * exactly as written: " Go " keeps its spaces.
 */
function workbenchFields(request: ZodaSessionStartRequest): object {
  return {
    selected_work_item_id: request.selectedWorkItemId?.trim(),
    selected_work_item_revision: request.selectedWorkItemRevision,
    selected_workbench_plan_revision: request.workbenchLaunchPlanRevision,
    selected_work_step_revisions: request.workbenchLaunchStepRevisions?.map((step) => ({
      step_id: step.stepId.trim(),
      revision: step.revision,
    })),
    selected_magentic_team_digest: request.workbenchMagenticTeamDigest,
    workbench_initial_prompt: request.workbenchInitialPrompt,
    pricing_consents: request.pricingConsents?.length ? request.pricingConsents : undefined,
  };
}
