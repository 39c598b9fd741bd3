/** File operations on the machine and in the folder where a session runs. */
import type { SessionFileOperations } from "@zanvo/zoda/host/hostGroups";
import { createServerDirectory } from "./fileRequests";
import { normalizeServerFileReadResult } from "./fileResponses";
import { GIT_LIST_FILES } from "./git/gitCommands";
import { parseGitFileList } from "./git/gitOutput";
import { describeFilePath, splitPath } from "./machinePaths";
import { fetchMachineFileJson, requireServer } from "./machineRoutes";
import { createScopedFiles } from "./scopedFiles";
import { type SessionMachine, sessionTarget } from "./sessionCommands";

const DEFAULT_FILE_SEARCH_LIMIT = 100;

export function createSessionFiles({
  context,
  getSessionRuntime,
  runSessionCommand,
}: SessionMachine): SessionFileOperations {
  return {
    ...createScopedFiles(context, async (sessionId) =>
      sessionTarget(sessionId, await getSessionRuntime(sessionId)),
    ),
    runCommand: (sessionId, request) => runSessionCommand(sessionId, request, "workspace-command"),
    async readFile(sessionId, path) {
      const { machineId } = await getSessionRuntime(sessionId);
      const rpc = context.options.machineRpc;
      if (rpc?.readFile) return rpc.readFile(machineId, path);
      requireServer(context, "file reading");
      return normalizeServerFileReadResult(
        await fetchMachineFileJson(context, machineId, "read-file", { path, sessionId }),
      );
    },
    async createDirectory(sessionId, path) {
      const { machineId } = await getSessionRuntime(sessionId);
      requireServer(context, "folder creation");
      const { parent, name } = splitPath(path);
      if (!parent || !name) throw new Error("The folder path is not valid.");
      return {
        path: await createServerDirectory(context, machineId, {
          parentPath: parent,
          name,
          sessionId,
        }),
        success: true,
      };
    },
    async searchFiles(sessionId, query, { limit = DEFAULT_FILE_SEARCH_LIMIT } = {}) {
      const { exitZoda, stdout } = await runSessionCommand(
        sessionId,
        GIT_LIST_FILES,
        "read-only-query",
      );
      if (exitZoda !== 0) return [];
      const wanted = query.trim().toLowerCase();
      return parseGitFileList(stdout)
        .filter((path) => path.toLowerCase().includes(wanted))
        .slice(0, Math.max(limit, 0))
        .map((path) => ({ ...describeFilePath(path), fileType: "file" }));
    },
  };
}
