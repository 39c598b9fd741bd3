/** The Git view of a session's folder. */
import type { SessionGitOperations } from "@zanvo/zoda/host/hostGroups";
import { asRecord, isFiniteNumber } from "@zanvo/zoda/lib/records";
import type { SessionCommandRequest } from "@zanvo/zoda/records/machineFiles";
import { isAbsolutePath, isWindowsPath } from "../machinePaths";
import { machineError, postToMachine } from "../machineRoutes";
import type { SessionMachine } from "../sessionCommands";
import { GIT_BRANCHES, gitDiff, gitLog, gitSwitch } from "./gitCommands";
import { parseGitBranchesFormatted, parseGitLogZ } from "./gitOutput";
import { createGitSnapshotCache } from "./gitSnapshotCache";
import { readLocalGitStatus } from "./localGitStatus";
import { runSessionGitOperation } from "./remoteGit";
import { readServerGitSnapshot, successfulOutput } from "./serverGitSnapshot";

/**
 * Serves a session's Git view from one of two sources. With `serverPersistence`, status, branches
 * and the current branch's log come from a cached server snapshot. Without it, each is read with
 * its own commands, and a snapshot is assembled from the three reads. A checkout clears the cache,
 * so later reads do not show the branch from before it. Diffs choose separately: the server route
 * is used only when there is no local transport, and otherwise a command runs in the session.
 */
const DEFAULT_LOG_LIMIT = 50;
/**
 * Applies only to a snapshot assembled from single commands; the "git-status" request carries no
 * limit.
 */
const SNAPSHOT_LOG_LIMIT = 100;
const DIFF_FAILED = "Could not load file changes.";

export function createSessionGit(machine: SessionMachine): SessionGitOperations {
  const { context, runSessionCommand } = machine;
  const { serverPersistence } = context;
  const snapshots = createGitSnapshotCache((sessionId) =>
    readServerGitSnapshot(machine, sessionId),
  );
  // A non-zero exit gives empty text, so the parsers get nothing to read instead of the caller
  // getting an error. A run that rejects still rejects.
  const query = async (sessionId: string, request: SessionCommandRequest): Promise<string> =>
    successfulOutput(await runSessionCommand(sessionId, request, "read-only-query"));

  // The methods call each other through this constant and not through `this`, so they keep working
  // after the object is spread into a larger group.
  const git: SessionGitOperations = {
    runGitOperation: (sessionId, request) => runSessionGitOperation(machine, sessionId, request),
    getFileDiff: (sessionId, path, cwd) =>
      serverPersistence && !context.options.machineRpc
        ? readServerDiff(machine, sessionId, path, cwd)
        : runDiffCommand(machine, sessionId, path, cwd),
    async getGitSnapshot(sessionId, options) {
      if (serverPersistence) return snapshots.read(sessionId, options?.fresh);
      // The status read throws when Git fails, which rejects the whole snapshot. Failed branch or
      // log commands only count as empty output, so "available" means that the status was read.
      const [status, branches, commits] = await Promise.all([
        git.getGitStatusFiles(sessionId),
        git.getGitBranches(sessionId),
        git.getGitLog(sessionId, { limit: SNAPSHOT_LOG_LIMIT }),
      ]);
      return { repositoryState: "available", status, branches, commits };
    },
    getGitStatusFiles: async (sessionId) =>
      serverPersistence
        ? (await snapshots.read(sessionId)).status
        : readLocalGitStatus(machine, sessionId),
    async getGitLog(sessionId, options = {}) {
      // A limit of 20.7 becomes 20, while 0, -3, NaN or a missing limit gives the default of 50.
      const limit =
        isFiniteNumber(options.limit) && options.limit > 0
          ? Math.floor(options.limit)
          : DEFAULT_LOG_LIMIT;
      const branch = options.branch?.trim() ?? "";
      if (serverPersistence) {
        const { status, commits } = await snapshots.read(sessionId);
        // The snapshot's commits answer only for the checked-out branch. Any other name falls
        // through to a log command of its own.
        if (!branch || branch === status?.branch) return commits.slice(0, limit);
      }
      return parseGitLogZ(await query(sessionId, gitLog(limit, branch)));
    },
    getGitBranches: async (sessionId) =>
      serverPersistence
        ? (await snapshots.read(sessionId)).branches
        : parseGitBranchesFormatted(await query(sessionId, GIT_BRANCHES)),
    async checkoutGitBranch(sessionId, branch) {
      // A refused name gives no request and is reported as a result, before any command runs and
      // with the cache left alone.
      const request = gitSwitch(branch.trim());
      if (!request)
        return { ok: false, error: `Refusing to check out unsafe branch name: ${branch}` };
      // Other sessions can share the folder, and a request that fails may still have switched it.
      const { exitZoda, stdout, stderr } = await runSessionCommand(
        sessionId,
        request,
        "workspace-command",
      ).finally(snapshots.clear);
      // Some failures explain themselves only on stdout, so it is tried when stderr is blank. A
      // run that rejects is not turned into a result.
      return exitZoda === 0
        ? { ok: true }
        : { ok: false, error: stderr.trim() || stdout.trim() || "git checkout failed" };
    },
  };
  return git;
}

async function readServerDiff(
  { context, getSessionRuntime }: SessionMachine,
  sessionId: string,
  path: string,
  cwd?: string | null,
): Promise<string | null> {
  const runtime = await getSessionRuntime(sessionId);
  const body = asRecord(
    await postToMachine(context, runtime.machineId, "git-diff", {
      path,
      cwd: cwd ?? runtime.cwd,
      sessionId,
    }),
  );
  if (body.ok !== true) throw machineError(body, DIFF_FAILED);
  // null is a valid answer and is passed on; a missing or non-text diff is an error, so callers
  // never receive undefined.
  if (body.diff !== null && typeof body.diff !== "string")
    throw new Error("Invalid file diff response.");
  return body.diff;
}

async function runDiffCommand(
  { getSessionRuntime, runSessionCommand }: SessionMachine,
  sessionId: string,
  path: string,
  cwd?: string | null,
): Promise<string | null> {
  // The folder tells which shell runs the command. The file name must not: `C:\$(cmd)` is a valid
  // POSIX name, and a POSIX shell would run it inside Windows quotes.
  const folder = (await getSessionRuntime(sessionId)).cwd;
  // A folder "C:\repo" selects Windows quoting and "/srv/repo" POSIX quoting. Only when the
  // session's folder is not absolute does `cwd` decide, and without a `cwd` the folder is used
  // after all.
  const request = gitDiff(path, isWindowsPath(isAbsolutePath(folder) ? folder : (cwd ?? folder)));
  if (!request) throw new Error(DIFF_FAILED);
  const { exitZoda, stdout, stderr } = await runSessionCommand(
    sessionId,
    { ...request, cwd },
    "read-only-query",
  );
  if (exitZoda !== 0) throw new Error(stderr.trim() || DIFF_FAILED);
  // Blank output means no diff and gives null. Other output is returned untrimmed, because leading
  // spaces and the last line break are part of a patch.
  return stdout.trim() ? stdout : null;
}
