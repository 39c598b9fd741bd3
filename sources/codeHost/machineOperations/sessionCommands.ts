/** Runs commands on a session's machine, in the session's folder unless told otherwise. */
import type { MachineCommandResult, SessionCommandRequest } from "@zanvo/zoda/records/machineFiles";
import type { HostContext } from "../hostContext";
import type { GetSessionRuntime, SessionRuntime } from "../sessionsGroup/sessionRuntime";
import { type FileTarget, serverRequests } from "./scopedFiles";

/** Only the local transport tells the kinds apart. */
export type RunSessionCommand = (
  sessionId: string,
  request: SessionCommandRequest,
  kind: "workspace-command" | "read-only-query",
) => Promise<MachineCommandResult>;

/** What the file, Git and terminal operations of the sessions group work with. */
export interface SessionMachine {
  readonly context: HostContext;
  readonly getSessionRuntime: GetSessionRuntime;
  readonly runSessionCommand: RunSessionCommand;
}

/** A session's paths go to the machine unchanged. */
export function sessionTarget(sessionId: string, { machineId, cwd }: SessionRuntime): FileTarget {
  return {
    machineId,
    localRoot: cwd,
    authorize: () => ({ machineId, sessionId, root: cwd, resolve: (path) => path }),
  };
}

export function createSessionMachine(
  context: HostContext,
  getSessionRuntime: GetSessionRuntime,
): SessionMachine {
  const runSessionCommand: RunSessionCommand = async (sessionId, request, kind) => {
    const runtime = await getSessionRuntime(sessionId);
    const rpc = context.options.machineRpc;
    if (rpc) {
      const run = kind === "read-only-query" ? "runReadOnlyQuery" : "runCommand";
      return rpc[run](
        runtime.machineId,
        request.command,
        request.cwd ?? runtime.cwd,
        request.timeout,
      );
    }
    const server = await serverRequests(
      context,
      sessionTarget(sessionId, runtime),
      "command execution",
    );
    return server.runCommand(request);
  };
  return { context, getSessionRuntime, runSessionCommand };
}
