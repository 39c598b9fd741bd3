import type { MachineFileOperations, SessionFileOperations } from "@zanvo/zoda/host/hostGroups";
import type { GitOperationRequest, GitOperationResult } from "@zanvo/zoda/records/git";

/** The operations that the code server forwards to a machine. */
export const ZODA_MACHINE_RPC_OPERATIONS = [
  "browse-roots",
  "browse-directory",
  "create-directory",
  "delete-path",
  "rename-path",
  "copy-path",
  "stat-path",
  "list-directory",
  "get-directory-tree",
  "read-file",
  "write-file",
  "ripgrep",
  "git-operation",
  "git-status",
  "git-diff",
  "fs-watch",
  "fs-unwatch",
  "run-command",
  "pty-start",
  "pty-write",
  "pty-resize",
  "pty-input-ticket",
  "pty-kill",
  "pty-cleanup",
] as const;

export type MachineRpcOperation = (typeof ZODA_MACHINE_RPC_OPERATIONS)[number];

type OptionalOperation =
  "getDirectoryTree" | "searchContent" | "writeFile" | "watchFileSystem" | "unwatchFileSystem";

/**
 * A local way to reach machines, used in place of the server's routes. Every member takes the machine
 * id first, and its result is returned unchecked.
 */
export interface MachineRpc
  extends Pick<MachineFileOperations, "listDirectory" | "runCommand">,
    Partial<Pick<MachineFileOperations, OptionalOperation>>,
    Partial<Pick<SessionFileOperations, "readFile">> {
  runReadOnlyQuery: MachineFileOperations["runCommand"];
  runGitOperation?(machineId: string, request: GitOperationRequest): Promise<GitOperationResult>;
}

export function machineTransportError(capability: string): Error {
  return new Error(
    `Machine ${capability} requires a standalone machine RPC transport. Hosted Zanvo uses encrypted machine-scoped socket RPC, so provide machineRpc when machine crypto/socket runtime support is available.`,
  );
}
