/** Routes the file operations of either scope: to the local transport if it has them, else the server. */
import type { ScopedFileOperations } from "@zanvo/zoda/host/hostGroups";
import { type HostContext, prepareAsOwner } from "../hostContext";
import { createFileRequests, type FileRequests, type FileScope } from "./fileRequests";
import { normalizeServerFileUnwatchResult } from "./fileResponses";
import { postToMachine, requireServer } from "./machineRoutes";

/** Where the operations for one machine id or session id go. */
export interface FileTarget {
  /**
   * Needed on both paths and for ending a watch, so it must be known without calling `authorize`.
   */
  readonly machineId: string;
  /** The default search root of the local transport. */
  readonly localRoot?: string;
  /** Called only when the request goes through the server. */
  authorize(): FileScope | Promise<FileScope>;
}

export async function serverRequests(
  context: HostContext,
  target: FileTarget,
  capability: string,
): Promise<FileRequests> {
  // Checked before `authorize`, so a host without a server gets the error that names the
  // capability, and no authorization is requested.
  requireServer(context, capability);
  return createFileRequests(context, await target.authorize());
}

export function createScopedFiles(
  context: HostContext,
  targetOf: (id: string) => FileTarget | Promise<FileTarget>,
): ScopedFileOperations {
  const rpc = context.options.machineRpc;

  // Carries one operation from id to result: finds the target, offers it to the local transport,
  // and asks for server authorization only if that declines.
  async function route<Result>(
    id: string,
    capability: string,
    viaServer: (requests: FileRequests) => Promise<Result>,
    viaRpc?: (target: FileTarget) => Promise<Result> | undefined,
  ): Promise<Result> {
    const target = await prepareAsOwner(context, async () => targetOf(id));
    // Undefined in place of a promise is the sign that the transport is missing or lacks the
    // method. Once it returns a promise, the choice is final: a rejection, or a promise that
    // resolves to undefined, does not fall back to the server.
    return viaRpc?.(target) ?? viaServer(await serverRequests(context, target, capability));
  }

  return {
    // `listDirectory` is a required member of the transport, so a host that has one does not use
    // the server here. The optional members below can still fall through.
    listDirectory: (id, path) =>
      route(
        id,
        "directory browsing",
        (server) => server.listDirectory(path),
        ({ machineId }) => rpc?.listDirectory(machineId, path),
      ),
    getDirectoryTree: (id, path, options) =>
      route(
        id,
        "directory tree browsing",
        (server) => server.getDirectoryTree(path, options),
        ({ machineId }) => rpc?.getDirectoryTree?.(machineId, path, options),
      ),
    writeFile: (id, path, content, options) =>
      route(
        id,
        "file writing",
        (server) => server.writeFile(path, content, options),
        ({ machineId }) => rpc?.writeFile?.(machineId, path, content, options),
      ),
    // Deleting, renaming and copying pass no local handler because `MachineRpc` has no such
    // members. They need the server even on a host with a transport.
    deletePath: (id, path) => route(id, "path deletion", (server) => server.deletePath(path)),
    renamePath: (id, from, to) =>
      route(id, "path rename", (server) => server.transferPath("rename-path", from, to)),
    copyPath: (id, from, to) =>
      route(id, "path copy", (server) => server.transferPath("copy-path", from, to)),
    // `localRoot` only fills in a missing root: a root in the options wins, and a target without
    // `localRoot` passes the options on untouched.
    searchContent: (id, query, options) =>
      route(
        id,
        "content search",
        (server) => server.searchContent(query, options),
        ({ machineId, localRoot }) =>
          rpc?.searchContent?.(
            machineId,
            query,
            localRoot ? { ...options, root: options?.root ?? localRoot } : options,
          ),
      ),
    watchFileSystem: (id, path, options) =>
      route(
        id,
        "filesystem watching",
        (server) => server.watchFileSystem(path, options),
        ({ machineId }) => rpc?.watchFileSystem?.(machineId, path, options),
      ),
    async unwatchFileSystem(id, watchId) {
      // Does not use `route`, because the server path needs only the machine id and the watch id.
      // Going through `serverRequests` would add an authorization to each unwatch.
      const { machineId } = await prepareAsOwner(context, async () => targetOf(id));
      if (rpc?.unwatchFileSystem) return rpc.unwatchFileSystem(machineId, watchId);
      requireServer(context, "filesystem watching");
      return normalizeServerFileUnwatchResult(
        await postToMachine(context, machineId, "fs-unwatch", { watchId }),
        watchId,
      );
    },
  };
}
