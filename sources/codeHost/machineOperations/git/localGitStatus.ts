/** Builds the working tree status from single Git commands, for a host without a server. */
import type { GitStatusFiles } from "@zanvo/zoda/records/git";
import type { SessionCommandRequest } from "@zanvo/zoda/records/machineFiles";
import { isWindowsPath } from "../machinePaths";
import type { SessionMachine } from "../sessionCommands";
import { GIT_NUMSTAT, GIT_PREFIX, GIT_STATUS } from "./gitCommands";
import {
  parseGitStatusFilesZ,
  parseNumstatZ,
  parseUntrackedPathsZ,
  relativizeGitStatusZ,
} from "./gitStatusZ";
import { gitStatusError } from "./serverGitSnapshot";
import { buildUntrackedNumstatBatches, parseUntrackedNumstatBatch } from "./untrackedNumstat";

/**
 * Builds a session's working tree status by running Git commands one at a time on its machine. The
 * status and prefix queries run together, and the prefix rewrites the status paths relative to the
 * session's folder. Line counts for tracked changes come next, then batches that measure untracked
 * files, and the merged counts go into the final parse. A non-zero exit from the first two queries
 * throws, while a failed count query only leaves counts out. The cap limits how many untracked
 * files are measured, not how many are listed.
 */
const MAX_MEASURED_UNTRACKED_PATHS = 100;

export async function readLocalGitStatus(
  machine: SessionMachine,
  sessionId: string,
): Promise<GitStatusFiles> {
  const { cwd } = await machine.getSessionRuntime(sessionId);
  const query = (request: SessionCommandRequest) =>
    machine.runSessionCommand(sessionId, request, "read-only-query");
  // Line counts are an extra: a failure to get them must not hide the status.
  const outputOrNothing = (request: SessionCommandRequest): Promise<string> =>
    query(request).then(
      ({ stdout }) => stdout,
      () => "",
    );

  const [status, prefix] = await Promise.all([query(GIT_STATUS), query(GIT_PREFIX)]);
  const failed = [status, prefix].find(({ exitZoda }) => exitZoda !== 0);
  if (failed) throw gitStatusError(failed.stderr.trim());
  const statusText = relativizeGitStatusZ(status.stdout, prefix.stdout);

  const counts = new Map(Object.entries(parseNumstatZ(await outputOrNothing(GIT_NUMSTAT))));
  // Paths that already have a count are dropped before the cut, so they do not use up places under
  // the cap.
  const untracked = parseUntrackedPathsZ(statusText)
    .filter((path) => !counts.has(path))
    .slice(0, MAX_MEASURED_UNTRACKED_PATHS);
  for (const { command, marker, paths } of buildUntrackedNumstatBatches(
    untracked,
    isWindowsPath(cwd),
  )) {
    // The time grows with the batch: 10 paths get 10,000 ms, and from 50 paths on the limit stays
    // at 30,000 ms.
    const output = await outputOrNothing({
      command,
      timeout: Math.min(30_000, 5000 + 500 * paths.length),
    });
    for (const [path, { added }] of parseUntrackedNumstatBatch(output, marker, paths))
      counts.set(path, { added, removed: 0 });
  }
  return parseGitStatusFilesZ(statusText, Object.fromEntries(counts));
}
