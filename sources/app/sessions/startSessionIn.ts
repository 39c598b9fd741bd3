/*
 * Launches a session from a workspace record and, apart from that, words a launch error for the
 * user. A rejected launch passes through the first function untouched, so its caller catches the
 * error and hands it to the second.
 */
import type { Workspace } from "@zanvo/zoda/records/workspace";
import {
  buildMcpSessionConfig,
  parseMcpDefaultsJson,
} from "@zanvo/zoda/zodaSessions/defaults/mcpConfig";
import { loadZodaGlobalDefaults } from "@zanvo/zoda/zodaSessions/defaults/runDefaults";
import { describeFailure } from "@zanvo/zoda/zodaSessions/describeFailure";
import { StartSessionOutcomeUnknownError } from "@zanvo/zoda/zodaSessions/launch/launchErrors";
import { startZodaSession } from "@zanvo/zoda/zodaSessions/launch/startSession";
import { launchFailureSentence } from "@zanvo/zoda/zodaSessions/workbench/errors";

/** Starts a session with the workspace's defaults. `failureSentence` tells the user why it did not. */
export async function startSessionIn(workspace: Workspace): Promise<string> {
  // `?? undefined` turns a null default into an absent option. The global MCP defaults are loaded
  // again at each start.
  const { sessionId } = await startZodaSession({
    executionEnvironmentId: workspace.executionEnvironmentId,
    workspaceId: workspace.id,
    cwd: workspace.cwd,
    projectId: workspace.projectId ?? undefined,
    model: workspace.defaultModel ?? undefined,
    reasoningEffort: workspace.defaultReasoningEffort ?? undefined,
    permissionMode: workspace.defaultPermissionMode ?? undefined,
    rulesMd: workspace.rulesMd,
    mcp: buildMcpSessionConfig(
      parseMcpDefaultsJson(workspace.mcpDefaultsJson, loadZodaGlobalDefaults().mcp),
    ),
  });
  return sessionId;
}

export function failureSentence(error: unknown): string {
  // After an unknown outcome the session may exist, so this sentence does not say that the start
  // failed; it describes only the wrapped `detail`.
  return error instanceof StartSessionOutcomeUnknownError
    ? `The server did not confirm it. ${describeFailure(error.detail)}`
    : describeFailure(launchFailureSentence(error));
}
