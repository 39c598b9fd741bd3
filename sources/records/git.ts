export type GitFileStatus = "added" | "deleted" | "renamed" | "untracked" | "modified";

export interface GitStatusFile {
  readonly fileName: string;
  /** The folder; empty for a file at the top. */
  readonly filePath: string;
  /** Relative to the session's folder. */
  readonly fullPath: string;
  readonly status: GitFileStatus;
  readonly isStaged: boolean;
  readonly linesAdded: number;
  readonly linesRemoved: number;
  /** The source of a rename or copy. */
  readonly oldPath?: string;
}

export interface GitStatusFiles {
  readonly stagedFiles: readonly GitStatusFile[];
  readonly unstagedFiles: readonly GitStatusFile[];
  readonly branch: string | null;
  readonly totalStaged: number;
  readonly totalUnstaged: number;
}

export interface GitBranch {
  readonly name: string;
  readonly current: boolean;
}

export interface GitCommit {
  readonly hash: string;
  readonly shortHash: string;
  readonly subject: string;
  readonly author: string;
  readonly relativeDate: string;
}

export interface GitSnapshot {
  readonly repositoryState: "available" | "absent";
  /** Null when the folder is not a repository. */
  readonly status: GitStatusFiles | null;
  readonly branches: readonly GitBranch[];
  readonly commits: readonly GitCommit[];
}

export interface GitLogOptions {
  readonly limit?: number;
  readonly branch?: string | null;
}

export type GitCheckoutResult =
  { readonly ok: true } | { readonly ok: false; readonly error: string };

export interface GitOperationRequest {
  /** "clone" on a machine; "fetch" or "push" in a session. */
  readonly operation: string;
  readonly cwd?: string;
  readonly repositoryUrl?: string;
  readonly connectionId?: string;
  readonly executionEnvironmentId?: string;
  readonly projectId?: string;
}

export interface GitOperationResult {
  readonly ok: boolean;
  readonly stdout?: string;
  readonly stderr?: string;
  readonly error?: string;
  readonly code?: string;
}
