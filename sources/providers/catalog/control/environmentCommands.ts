/** Runs a command in an execution environment, through the machine that serves it. */
import {
  asRecord,
  isFilledText,
  nullableString,
  trimmedOrNull,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { executionEnvironmentPath } from "@zanvo/zoda/server/apiPaths";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { requestJson } from "@zanvo/zoda/server/requests";
import { ENVIRONMENT_UNAVAILABLE_MESSAGE } from "./executionEnvironments";

/** A drive letter, a POSIX root or a network share. */
const ABSOLUTE_PATH = /^(?:[A-Za-z]:[/\\]|\/|\\\\)/;

/** The server's response as it came. It names `machineId`, `root` and `sessionId`. */
export type ExecutionEnvironmentControlContext = UnknownRecord;

export interface ExecutionEnvironmentCommandResult {
  readonly exitZoda: number;
  readonly stdout: string;
  readonly stderr: string;
  readonly executionId?: string;
  readonly timedOut?: boolean;
  readonly cancelled?: boolean;
  readonly killed?: boolean;
  readonly error?: string;
}

export async function getExecutionEnvironmentControlContext(
  id: string,
  root?: string | null,
): Promise<ExecutionEnvironmentControlContext> {
  const body = { root: trimmedOrNull(root) ?? undefined };
  return asRecord(
    await requestJson(`${executionEnvironmentPath(id)}/control-context`, withJson("POST", body)),
  );
}

export async function runExecutionEnvironmentCommand(
  id: string,
  command: string,
  cwd?: string | null,
  timeoutMs?: number,
): Promise<ExecutionEnvironmentCommandResult> {
  const { machineId, root, sessionId } = await getExecutionEnvironmentControlContext(
    id,
    absoluteEnvironmentControlRoot(cwd),
  );
  if (!isFilledText(machineId) || typeof root !== "string")
    throw new Error(ENVIRONMENT_UNAVAILABLE_MESSAGE);
  const body = { command, cwd: environmentControlPath(root, cwd), timeoutMs, sessionId };
  return readCommandResult(
    asRecord(
      await requestJson(requestPath`/v1/machines/${machineId}/run-command`, withJson("POST", body)),
    ),
  );
}

/** Maps a folder that the user typed onto the environment's root, in that root's own style. */
export function environmentControlPath(root: string, path: string | null | undefined): string {
  const typed = path?.trim() ?? "";
  if (typed === "" || typed === "~" || typed === ".") return root;
  const rest = typed.replace(/^~[/\\]/, "");
  if (ABSOLUTE_PATH.test(rest)) return rest;
  const separator = root.includes("\\") ? "\\" : "/";
  // The look-behind keeps the trim linear on a long run of separators.
  return root.replace(/(?<![/\\])[/\\]+$/, "") + separator + rest.replace(/^[/\\]+/, "");
}

export function absoluteEnvironmentControlRoot(
  path: string | null | undefined,
): string | undefined {
  const typed = path?.trim() ?? "";
  return ABSOLUTE_PATH.test(typed) ? typed : undefined;
}

function readCommandResult(response: UnknownRecord): ExecutionEnvironmentCommandResult {
  const { exitZoda, success, stdout, stderr, executionId, timedOut, cancelled, killed, error } =
    response;
  // A command that was cut short has no exit code, and must not read as a success.
  const failed = success === false || timedOut || cancelled || killed || error;
  const fallbackExit = failed ? 1 : 0;
  return {
    exitZoda: typeof exitZoda === "number" ? exitZoda : fallbackExit,
    stdout: nullableString(stdout) ?? "",
    stderr: nullableString(stderr) ?? nullableString(error) ?? "",
    ...(typeof executionId === "string" && { executionId }),
    ...(typeof timedOut === "boolean" && { timedOut }),
    ...(typeof cancelled === "boolean" && { cancelled }),
    ...(typeof killed === "boolean" && { killed }),
    ...(typeof error === "string" && { error }),
  };
}
