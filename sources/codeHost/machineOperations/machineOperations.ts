/** Assembles one host's file, Git and terminal operations for its machines and sessions groups. */
import type { GitOperationRequest } from "@zanvo/zoda/records/git";
import type { HostContext } from "../hostContext";
import type { GetSessionRuntime } from "../sessionsGroup/sessionRuntime";
import { runMachineGitOperation } from "./git/remoteGit";
import { createSessionGit } from "./git/sessionGit";
import { createMachineFiles } from "./machineFiles";
import { createSessionMachine } from "./sessionCommands";
import { createSessionFiles } from "./sessionFiles";
import { createMachineTerminals, createSessionTerminals } from "./terminalOperations";
import { TrackedTerminals } from "./trackedTerminals";

/**
 * Joins the file, Git and terminal operations into one group addressed by machine id and one
 * addressed by session id. The session file and Git operations share one `sessionMachine`, built
 * on the given runtime lookup. Both groups share one `TrackedTerminals`.
 */
export function createMachineOperations(
  context: HostContext,
  getSessionRuntime: GetSessionRuntime,
) {
  const terminals = new TrackedTerminals(context);
  const sessionMachine = createSessionMachine(context, getSessionRuntime);
  return {
    machines: {
      ...createMachineFiles(context),
      runGitOperation: (machineId: string, request: GitOperationRequest) =>
        runMachineGitOperation(context, machineId, request),
      ...createMachineTerminals(context, terminals),
    },
    sessions: {
      ...createSessionFiles(sessionMachine),
      ...createSessionGit(sessionMachine),
      ...createSessionTerminals(getSessionRuntime, terminals),
    },
    // Because the tracker is shared, one call reaches terminals opened from either group. A second
    // tracker would need its own call here.
    closeInputStreams: () => terminals.closeInputStreams(),
  };
}
