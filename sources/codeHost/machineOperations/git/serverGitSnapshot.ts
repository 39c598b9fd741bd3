/** Reads a session's whole Git snapshot with one "git-status" request. */
import { asRecord, firstString } from "@zanvo/zoda/lib/records";
import type { GitSnapshot } from "@zanvo/zoda/records/git";
import type { MachineCommandResult } from "@zanvo/zoda/records/machineFiles";
import * as v from "valibot";
import { prepareAsOwner } from "../../hostContext";
import type { FileRequests } from "../fileRequests";
import { normalizeServerCommandResult } from "../fileResponses";
import { postToMachine } from "../machineRoutes";
import { serverRequests } from "../scopedFiles";
import { type SessionMachine, sessionTarget } from "../sessionCommands";
import { GIT_NUMSTAT, GIT_PREFIX, GIT_STATUS } from "./gitCommands";
import { parseGitBranchesFormatted, parseGitLogZ } from "./gitOutput";
import {
  type LineCountsByPath,
  parseGitStatusFilesZ,
  parseNumstatZ,
  relativizeGitStatusZ,
} from "./gitStatusZ";

/**
 * Turns one "git-status" answer into a snapshot with status, branches and commits. An answer is
 * either an absent repository, a failure that throws, or raw outputs collected in a
 * `WorkTreeOutput`. Unless the machine marks those outputs as scoped to the workspace, they are
 * read again with separate commands before parsing. The line counts of tracked and untracked files
 * are then merged and handed to the status parser. The schema guards the status result, which must
 * be well formed for a snapshot to be available.
 */
const statusResultSchema = v.object({
  exitZoda: v.pipe(v.number(), v.integer()),
  ok: v.boolean(),
  stdout: v.string(),
  stderr: v.string(),
});

/** The raw outputs from which the file lists are built. */
interface WorkTreeOutput {
  readonly status: string;
  readonly numstat: string;
  /** By untracked path, the numstat text of that one file. */
  readonly untrackedNumstat: Readonly<Record<string, unknown>>;
}

/**
 * An empty detail counts as none, so a command that failed without writing to stderr still gives a
 * readable message.
 */
export function gitStatusError(detail?: string): Error {
  return new Error(detail || "Could not determine the Git repository status.");
}

export async function readServerGitSnapshot(
  { context, getSessionRuntime }: SessionMachine,
  sessionId: string,
): Promise<GitSnapshot> {
  const runtime = await getSessionRuntime(sessionId);
  const body = asRecord(
    await prepareAsOwner(context, () =>
      postToMachine(context, runtime.machineId, "git-status", { cwd: runtime.cwd, sessionId }),
    ),
  );
  // "absent" is accepted only when no status came with it, as null or as a missing field. With a
  // status attached, the answer fails the check below and throws.
  if (body.ok === true && body.repositoryState === "absent" && (body.status ?? null) === null) {
    return { repositoryState: "absent", status: null, branches: [], commits: [] };
  }
  // A malformed status becomes null and fails the next check, so the parsers below see only the
  // output of a status command that exited with 0.
  const status = v.is(statusResultSchema, body.status) ? body.status : null;
  if (
    body.ok !== true ||
    body.repositoryState !== "available" ||
    !status?.ok ||
    status.exitZoda !== 0
  ) {
    throw gitStatusError(firstString(body.error, status?.stderr));
  }

  let workTree: WorkTreeOutput = {
    status: status.stdout,
    numstat: normalizeServerCommandResult(body.numstat).stdout,
    untrackedNumstat: asRecord(body.untrackedNumstat),
  };
  // A missing flag counts as not scoped, so a machine that does not know it takes the slower path
  // with three more commands.
  if (body.workspaceScoped !== true) {
    const server = await serverRequests(
      context,
      sessionTarget(sessionId, runtime),
      "command execution",
    );
    workTree = await reconcileLegacyServerGitSnapshot(server, workTree);
  }
  return {
    repositoryState: "available",
    status: parseGitStatusFilesZ(workTree.status, lineCountsOf(workTree)),
    branches: parseGitBranchesFormatted(
      successfulOutput(normalizeServerCommandResult(body.branches)),
    ),
    commits: parseGitLogZ(successfulOutput(normalizeServerCommandResult(body.log))),
  };
}

/**
 * A failed command reads like one that printed nothing. That suits branches and commits, which are
 * extras here; the status needs its own exit check.
 */
export function successfulOutput({ exitZoda, stdout }: MachineCommandResult): string {
  return exitZoda === 0 ? stdout : "";
}

/** An older machine reports the whole repository, with paths from its root. Ask for the folder alone. */
async function reconcileLegacyServerGitSnapshot(
  server: FileRequests,
  reported: WorkTreeOutput,
): Promise<WorkTreeOutput> {
  const [status, prefix, numstat] = await Promise.all([
    server.runCommand(GIT_STATUS),
    server.runCommand(GIT_PREFIX),
    server.runCommand(GIT_NUMSTAT),
  ]);
  // The status cannot be made relative without its prefix, so if either fails, the reported
  // outputs are kept together. A failed numstat falls back alone.
  if (status.exitZoda !== 0 || prefix.exitZoda !== 0) return reported;
  // The reported untracked counts are keyed by paths from the repository root, which no longer
  // match the rewritten status, so they are dropped.
  return {
    status: relativizeGitStatusZ(status.stdout, prefix.stdout),
    numstat: numstat.exitZoda === 0 ? numstat.stdout : reported.numstat,
    untrackedNumstat: {},
  };
}

function lineCountsOf({ numstat, untrackedNumstat }: WorkTreeOutput): LineCountsByPath {
  const counts = new Map(Object.entries(parseNumstatZ(numstat)));
  for (const [path, text] of Object.entries(untrackedNumstat)) {
    // The path comes from the map's key; the one named inside the text is ignored. A text that
    // counts 12 added lines under "notes.md" sets 12 added and 0 removed, replacing any numstat
    // entry for that path. A text without a record is skipped.
    const [measured] = Object.values(parseNumstatZ(firstString(text) ?? ""));
    if (measured) counts.set(path, { added: measured.added, removed: 0 });
  }
  return Object.fromEntries(counts);
}
