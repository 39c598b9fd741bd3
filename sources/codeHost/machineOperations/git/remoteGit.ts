/** Git operations that reach a remote: clone on a machine, fetch and push in a session. */
import { asRecord, definedFields, firstString } from "@zanvo/zoda/lib/records";
import type { GitOperationRequest, GitOperationResult } from "@zanvo/zoda/records/git";
import type { MachineControlContext } from "@zanvo/zoda/records/machineFiles";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { type HostContext, prepareAsOwner } from "../../hostContext";
import { jsonRequest } from "../../syncClient/wireValues";
import { isAbsolutePath, resolveMachineControlPath } from "../machinePaths";
import { fetchControlContext, postToMachine, readControlContext } from "../machineRoutes";
import { machineTransportError } from "../machineRpc";
import type { SessionMachine } from "../sessionCommands";

/**
 * Runs clone, fetch and push either through the server's "git-operation" route or through the
 * local transport, as `serverPersistence` decides. A clone names a machine and first obtains a
 * control context, which supplies the root, project and session for the request. Fetch and push
 * name a session, whose runtime supplies the folder and ids instead. Each entry point rejects the
 * other's operations before it asks for a context or runtime. On the server path a leading "~" is
 * resolved first; the local transport gets the folder as given.
 */
export async function runMachineGitOperation(
  context: HostContext,
  machineId: string,
  request: GitOperationRequest,
): Promise<GitOperationResult> {
  if (request.operation !== "clone")
    throw new Error(
      "Machine Git operations are limited to clone; use a session for fetch or push.",
    );
  if (!context.serverPersistence) return runLocally(context, machineId, request);
  const { root, projectId, sessionId } = await authorizeClone(context, machineId, request);
  // Without a cwd the root itself is sent. Under the root "/home/u", "~/app" becomes
  // "/home/u/app"; a path without a leading "~" is only trimmed.
  const cwd = resolveMachineControlPath(root, request.cwd ?? root);
  // `cwd` and `projectId` follow the spread, so the authorized context's project replaces the
  // caller's even when it is undefined.
  return runOnServer(context, machineId, { ...request, cwd, projectId }, sessionId);
}

export async function runSessionGitOperation(
  { context, getSessionRuntime }: SessionMachine,
  sessionId: string,
  request: GitOperationRequest,
): Promise<GitOperationResult> {
  if (request.operation === "clone")
    throw new Error(
      "Clone through the machine Git operation; session Git operations support fetch and push.",
    );
  const runtime = await getSessionRuntime(sessionId);
  const cwd = request.cwd ?? runtime.cwd;
  // The runtime's environment and project also follow the spread and override whatever the request
  // carried. A null id is turned into undefined first.
  const scoped = definedFields({
    ...request,
    cwd: context.serverPersistence ? resolveMachineControlPath(runtime.cwd, cwd) : cwd,
    executionEnvironmentId: runtime.executionEnvironmentId ?? undefined,
    projectId: runtime.projectId ?? undefined,
  });
  return context.serverPersistence
    ? runOnServer(context, runtime.machineId, scoped, sessionId)
    : runLocally(context, runtime.machineId, scoped);
}

/**
 * Both branches end in `readControlContext`, which throws unless the answer holds a root string,
 * so the caller can rely on `root`.
 */
async function authorizeClone(
  context: HostContext,
  machineId: string,
  { executionEnvironmentId, cwd }: GitOperationRequest,
): Promise<MachineControlContext> {
  if (!executionEnvironmentId) return fetchControlContext(context, machineId);
  const root = cwd?.trim() ?? "";
  const route = requestPath`/v1/execution-environments/${executionEnvironmentId}/control-context`;
  // Only an absolute folder is proposed as the root: "/srv/app" posts it, while "~/app", a
  // relative path or none posts an empty body. The caller then resolves "~" against the root in
  // the answer.
  return readControlContext(
    await prepareAsOwner(context, () =>
      context.api.fetchJson(route, jsonRequest("POST", isAbsolutePath(root) ? { root } : {})),
    ),
  );
}

/** A stored connection's credentials are the server's, so the local transport cannot use one. */
function runLocally(
  { options }: HostContext,
  machineId: string,
  request: GitOperationRequest,
): Promise<GitOperationResult> {
  // The throw is synchronous because this function is not async; both callers are, so it still
  // reaches their callers as a rejection.
  if (request.connectionId || !options.machineRpc?.runGitOperation)
    throw machineTransportError("Git remote operations");
  return options.machineRpc.runGitOperation(machineId, request);
}

/** Git's own failure is part of the result and does not reject. */
async function runOnServer(
  context: HostContext,
  machineId: string,
  request: GitOperationRequest,
  sessionId: string | undefined,
): Promise<GitOperationResult> {
  const body = asRecord(
    await postToMachine(context, machineId, "git-operation", { ...request, sessionId }),
  );
  // Only a literal true counts as success, so an answer without `ok` is reported as a failed
  // operation.
  return definedFields({
    ok: body.ok === true,
    stdout: firstString(body.stdout),
    stderr: firstString(body.stderr),
    error: firstString(body.error),
    code: firstString(body.code),
  });
}
