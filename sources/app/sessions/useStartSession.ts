/*
 * Starts sessions from a workspace's defaults and gives a component the state to show for it. The
 * hook wraps the plain launch function: it keeps the busy flag and the failure sentence, and it
 * decides after the wait whether to open the new session. The launch function itself neither
 * navigates nor catches errors.
 */
import { useIsMounted } from "@zanvo/zoda/lib/useIsMounted";
import { router } from "@zanvo/zoda/platform/router";
import type { Workspace } from "@zanvo/zoda/records/workspace";
import {
  buildMcpSessionConfig,
  parseMcpDefaultsJson,
} from "@zanvo/zoda/zodaSessions/defaults/mcpConfig";
import { loadZodaGlobalDefaults } from "@zanvo/zoda/zodaSessions/defaults/runDefaults";
import { StartSessionOutcomeUnknownError } from "@zanvo/zoda/zodaSessions/launch/launchErrors";
import { startZodaSession } from "@zanvo/zoda/zodaSessions/launch/startSession";
import { launchFailureSentence } from "@zanvo/zoda/zodaSessions/workbench/errors";
import { useState } from "react";
import { openSession } from "../navigation";

/**
 * The session may exist despite the error, and a blind second try could start another one, so this
 * points to the list.
 */
const UNCONFIRMED =
  "The server did not confirm it. Check your connection, and look in the list before you try again.";

export interface SessionStarter {
  readonly isStarting: boolean;
  readonly failure: string | null;
  /**
   * Resolves after a failed launch too; the reason is then in `failure`.
   */
  start(): Promise<void>;
}

/** Starts a session with the workspace's defaults. `failureSentence` tells the user why it did not. */
export async function startSessionIn(workspace: Workspace): Promise<string> {
  // The workspace stores missing defaults as null, and `?? undefined` leaves those options out.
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
  return error instanceof StartSessionOutcomeUnknownError
    ? UNCONFIRMED
    : launchFailureSentence(error);
}

/** Starts a session and opens it, unless the user has gone elsewhere meanwhile. */
export function useStartSession(workspace: Workspace): SessionStarter {
  const [isStarting, setIsStarting] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const isMounted = useIsMounted();

  async function start(): Promise<void> {
    // Taken before the wait, to be compared afterwards. If the user moves from "/" to
    // "/sessions/other" meanwhile, the paths differ and the new session is not opened.
    const startPath = router.getSnapshot();
    setIsStarting(true);
    setFailure(null);
    try {
      const sessionId = await startSessionIn(workspace);
      // Without the component, another account may be open.
      if (isMounted.current && router.getSnapshot() === startPath) openSession(sessionId);
    } catch (error) {
      // Shown even if the user has moved on, as long as the component remains.
      setFailure(failureSentence(error));
    } finally {
      // Runs on both outcomes, also when the session was started but not opened.
      setIsStarting(false);
    }
  }

  return { isStarting, failure, start };
}
