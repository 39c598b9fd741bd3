/** Finds the machine and folder on which a session's file, Git and terminal operations run. */
import { createSharedOperations } from "@zanvo/zoda/lib/concurrency";
import { asRecord, nullableString } from "@zanvo/zoda/lib/records";
import { isProjectZodaSession } from "@zanvo/zoda/records/sessionKinds";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { sessionMachineId } from "@zanvo/zoda/sessions/sessionRecord";
import { type HostContext, prepareAsOwner } from "../hostContext";

/**
 * How long the machine of an environment is taken from memory before the server is asked again.
 */
const ENVIRONMENT_CACHE_MS = 15_000;

export interface SessionRuntime {
  readonly machineId: string;
  readonly cwd: string;
  readonly executionEnvironmentId: string | null;
  readonly projectId: string | null;
}

export type GetSessionRuntime = (sessionId: string) => Promise<SessionRuntime>;

export function getSessionMachineId(context: HostContext, sessionId: string): string | null {
  return sessionMachineId(context.store.getSnapshot().sessions.get(sessionId));
}

/**
 * The cache and the running lookups belong to one resolver and are keyed by environment, so
 * sessions in the same environment share them.
 */
export function createSessionRuntimeResolver(context: HostContext): GetSessionRuntime {
  const environments = new Map<
    string,
    { readonly machineId: string; readonly expiresAt: number }
  >();
  const lookups = createSharedOperations<string, string | null>();

  async function machineOfEnvironment(environmentId: string): Promise<string | null> {
    const cached = environments.get(environmentId);
    // An entry stored at 0 ms is used up to 14,999 ms and fetched anew from 15,000 ms on. Old
    // entries stay in the map until a new answer replaces them.
    if (cached && cached.expiresAt > Date.now()) return cached.machineId;
    return lookups.run(environmentId, async () => {
      const environment = await context.api.fetchJson(
        requestPath`/v1/execution-environments/${environmentId}`,
      );
      const machineId = nullableString(asRecord(environment).machineId);
      // An environment without a machine is not remembered, so the next call asks again and
      // notices a machine assigned since.
      if (machineId)
        environments.set(environmentId, {
          machineId,
          expiresAt: Date.now() + ENVIRONMENT_CACHE_MS,
        });
      return machineId;
    });
  }

  async function fallbackMachineId(environmentId: string): Promise<string | null> {
    // A local host has a single configured machine and never asks the server, whatever the
    // environment.
    if (!context.serverPersistence) return context.options.localExecutionTargetMachineId ?? null;
    return environmentId ? machineOfEnvironment(environmentId) : null;
  }

  async function resolve(sessionId: string): Promise<SessionRuntime> {
    const { sessions, workspaces } = context.store.getSnapshot();
    const session = sessions.get(sessionId);
    // An unknown session fails here too, with the same message, since it has no workspace id.
    if (!session?.workspaceId || !isProjectZodaSession(session)) {
      throw new Error("Only project code sessions have filesystem, Git, or terminal scope.");
    }
    const workspace = workspaces.get(session.workspaceId);
    if (!workspace)
      throw new Error(
        "The session workspace is not loaded. Refresh the project before using filesystem tools.",
      );

    // The session's own environment goes before that of its workspace.
    const executionEnvironmentId =
      session.executionEnvironmentId ?? workspace.executionEnvironmentId;
    // The lookup runs only if the session names no machine itself, which spares a request in the
    // usual case of a direct target.
    const machineId =
      sessionMachineId(session) ?? (await fallbackMachineId(executionEnvironmentId));
    // Both values are required: without a machine there is nowhere to run, and without a folder an
    // operation would have no defined place.
    if (!machineId || !workspace.cwd)
      throw new Error("The session workspace is not ready for filesystem tools.");
    return {
      machineId,
      cwd: workspace.cwd,
      executionEnvironmentId,
      projectId: session.projectId ?? workspace.projectId,
    };
  }

  // A lookup can take time, so the result is bound to the owner who asked and is not handed to the
  // next account.
  return (sessionId) => prepareAsOwner(context, () => resolve(sessionId));
}
