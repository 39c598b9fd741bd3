/** The file and command requests that the machine scope and the session scope have in common. */
import { encodeBase64, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { asRecord, firstString } from "@zanvo/zoda/lib/records";
import type {
  ContentSearchOptions,
  DirectoryTreeOptions,
  FileSystemWatchOptions,
  FileWriteOptions,
  MachinePathResult,
  SessionCommandRequest,
} from "@zanvo/zoda/records/machineFiles";
import { createJsonPublicApi } from "@zanvo/zoda/server/publicApi";
import type { HostContext } from "../hostContext";
import { buildRipgrepArgs, parseRipgrepMatches } from "./contentSearch";
import {
  normalizeServerCommandResult,
  normalizeServerDirectoryEntries,
  normalizeServerDirectoryTree,
  normalizeServerFileWatchResult,
  normalizeServerFileWriteResult,
} from "./fileResponses";
import { fetchMachineFileJson, machineError, postToMachine } from "./machineRoutes";

/** A machine, and the session on whose authority the requests go to it. */
export interface FileScope {
  readonly machineId: string;
  /**
   * Undefined when no session vouches for the requests.
   */
  readonly sessionId: string | undefined;
  /** Where a search or a command runs unless the caller names a folder. */
  readonly root: string;
  /**
   * Applied to each path a caller names before it is sent. One scope may expand "~", another may
   * leave the path alone.
   */
  resolve(path: string): string;
}

export type FileRequests = ReturnType<typeof createFileRequests>;

/**
 * Builds the operations for one scope. Each resolves its paths, sends the request and hands the
 * reply to a normalizer, which throws on a refusal, except that a command reports failure in its
 * exit code.
 */
export function createFileRequests(
  context: HostContext,
  { machineId, sessionId, root, resolve }: FileScope,
) {
  // The scope's session id is spread last, so no body can replace it.
  const post = (operation: Parameters<typeof postToMachine>[2], body: object) =>
    postToMachine(context, machineId, operation, { ...body, sessionId });

  // Shared by deletion, renaming and copying, whose replies have the same form. `resultPath` is
  // the path to report when the machine names none.
  async function mutatePath(
    operation: "delete-path" | "rename-path" | "copy-path",
    body: object,
    resultPath: string,
  ): Promise<MachinePathResult> {
    // Only an explicit `success: true` counts. An empty reply is a failure, because the caller
    // would otherwise believe that a file is gone or moved.
    const response = asRecord(await post(operation, body));
    if (response.success !== true)
      throw machineError(response, `The ${operation} operation failed.`);
    return { path: firstString(response.path) ?? resultPath, success: true };
  }

  return {
    async listDirectory(path: string) {
      const body = await fetchMachineFileJson(context, machineId, "list-directory", {
        path: resolve(path),
        sessionId,
      });
      // The resolved folder is the base for entries that come with a name but no path.
      return normalizeServerDirectoryEntries(body, resolve(path));
    },
    async getDirectoryTree(path: string, { maxDepth, maxEntries }: DirectoryTreeOptions = {}) {
      return normalizeServerDirectoryTree(
        await post("get-directory-tree", { path: resolve(path), maxDepth, maxEntries }),
        resolve(path),
      );
    },
    async writeFile(path: string, content: string, options: FileWriteOptions) {
      // The content always travels as base64. UTF-8 text is encoded here, while content with any
      // other encoding option must already be base64 and is sent untouched, since a second
      // encoding would corrupt it. A missing `expectedHash` is sent as an explicit null.
      const body = await post("write-file", {
        path: resolve(path),
        content: options.encoding === "utf8" ? encodeBase64(encodeUtf8(content)) : content,
        encoding: "base64",
        expectedHash: options.expectedHash ?? null,
      });
      return normalizeServerFileWriteResult(body);
    },
    deletePath: (path: string) => mutatePath("delete-path", { path: resolve(path) }, resolve(path)),
    transferPath: (operation: "rename-path" | "copy-path", fromPath: string, toPath: string) =>
      mutatePath(
        operation,
        { fromPath: resolve(fromPath), toPath: resolve(toPath) },
        resolve(toPath),
      ),
    async searchContent(query: string, options: ContentSearchOptions = {}) {
      // The search runs in the caller's folder or else in the scope's root, and either one is
      // resolved first. The limit is not sent to the machine: it only cuts the parsed matches.
      const body = await post("ripgrep", {
        args: buildRipgrepArgs(query, options.glob),
        cwd: resolve(options.root ?? root),
      });
      return parseRipgrepMatches(body, options.limit);
    },
    async watchFileSystem(path: string, { recursive, maxDepth }: FileSystemWatchOptions = {}) {
      return normalizeServerFileWatchResult(
        await post("fs-watch", { path: resolve(path), recursive, maxDepth }),
      );
    },
    async runCommand({ command, cwd, timeout }: SessionCommandRequest) {
      // This request does not go through `post`, so it has to add the session id itself. No
      // timeout is sent as null.
      const body = { command, cwd: resolve(cwd ?? root), timeoutMs: timeout ?? null, sessionId };
      return normalizeServerCommandResult(
        await createJsonPublicApi(context.api.fetchJson).runCommand(machineId, body),
      );
    },
  };
}

/** Resolves with the created path. */
export async function createServerDirectory(
  context: HostContext,
  machineId: string,
  body: { readonly parentPath: string; readonly name: string; readonly sessionId?: string },
): Promise<string> {
  // `parentPath` is sent as given, so a caller that accepts "~" or relative paths has to resolve
  // them beforehand.
  const response = asRecord(await postToMachine(context, machineId, "create-directory", body));
  const path = firstString(response.path);
  // Success needs both the flag, which is `ok` here and not `success`, and a path, because the
  // path is all that the caller gets back.
  if (response.ok !== true || !path)
    throw machineError(response, "The folder could not be created.");
  return path;
}
