/** File operations on a machine, inside the project root that the server authorizes there. */
import type { MachineFileOperations } from "@zanvo/zoda/host/hostGroups";
import { asRecord, firstString } from "@zanvo/zoda/lib/records";
import type { HostContext } from "../hostContext";
import { createServerDirectory } from "./fileRequests";
import { normalizeServerDirectoryEntries } from "./fileResponses";
import { resolveMachineControlPath } from "./machinePaths";
import { fetchControlContext, machineRoute, postToMachine, requireServer } from "./machineRoutes";
import { createScopedFiles, type FileTarget, serverRequests } from "./scopedFiles";

/**
 * Provides file operations for a machine addressed by its id alone. Each id becomes a
 * `FileTarget`, and `createScopedFiles` uses it to route the common operations to the local
 * transport or the server. Authorization is deferred: the control context is fetched only when a
 * call goes through the server, and its root then resolves "~" in paths. Browsing before a project
 * exists, creating folders and reading the context itself have no local form and throw without a
 * server.
 */
export function createMachineFiles(context: HostContext): MachineFileOperations {
  const targetOf = (machineId: string): FileTarget => ({
    machineId,
    async authorize() {
      const { root, sessionId } = await fetchControlContext(context, machineId);
      return {
        machineId,
        sessionId,
        root,
        // Under the root "C:\work\", "~/src" becomes "C:\work\src": the separator follows the
        // root's style.
        resolve: (path) => resolveMachineControlPath(root, path),
      };
    },
  });

  return {
    async getControlContext(machineId) {
      requireServer(context, "project-root authorization");
      return fetchControlContext(context, machineId);
    },
    async listBrowseRoots(machineId) {
      requireServer(context, "root browsing");
      return normalizeServerDirectoryEntries(
        await context.api.fetchJson(machineRoute(machineId, "browse-roots")),
        "",
      );
    },
    async browseDirectory(machineId, path) {
      requireServer(context, "pre-project directory browsing");
      const body = await postToMachine(context, machineId, "browse-directory", { path });
      // The entries are built on the path that the machine resolved, not on the one requested, so
      // an answer without it cannot be used.
      const resolved = firstString(asRecord(body).path);
      if (!resolved) throw new Error("The machine did not resolve the browsed directory path.");
      return { path: resolved, entries: normalizeServerDirectoryEntries(body, resolved) };
    },
    async createDirectory(machineId, parentPath, name) {
      requireServer(context, "folder creation");
      return createServerDirectory(context, machineId, { parentPath, name });
    },
    ...createScopedFiles(context, targetOf),
    async runCommand(machineId, command, cwd, timeout) {
      const rpc = context.options.machineRpc;
      // The local transport is tried first and needs neither a server nor an authorized root.
      if (rpc) return rpc.runCommand(machineId, command, cwd, timeout);
      const server = await serverRequests(context, targetOf(machineId), "command execution");
      return server.runCommand({ command, cwd, timeout });
    },
  };
}
