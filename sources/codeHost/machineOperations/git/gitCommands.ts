/** The Git command lines that the host has a machine's shell run. */
import type { SessionCommandRequest } from "@zanvo/zoda/records/machineFiles";

export const GIT_STATUS: SessionCommandRequest = {
  command: "git --no-pager status --porcelain=v1 -z --branch --untracked-files=all -- .",
  timeout: 10_000,
};
export const GIT_PREFIX: SessionCommandRequest = {
  command: "git --no-pager rev-parse --show-prefix",
  timeout: 5000,
};
export const GIT_NUMSTAT: SessionCommandRequest = {
  command: "git --no-pager diff --relative --numstat -z HEAD -- .",
  timeout: 10_000,
};
export const GIT_BRANCHES: SessionCommandRequest = {
  command: 'git --no-pager branch --format="%(refname:short)%00%(HEAD)"',
  timeout: 10_000,
};
export const GIT_LIST_FILES: SessionCommandRequest = {
  command: "git --no-pager ls-files -co --exclude-standard",
  timeout: 10_000,
};

/** An unsafe branch name is left out, which gives the current branch's log. */
export function gitLog(limit: number, branch: string): SessionCommandRequest {
  const revision = isSafeGitBranchName(branch) ? ` ${branch} --` : "";
  return {
    command: `git --no-pager log -n ${limit} --pretty=format:%H%x00%h%x00%s%x00%an%x00%ar%x00${revision}`,
    timeout: 10_000,
  };
}

/** Null for an unsafe branch name. */
export function gitSwitch(branch: string): SessionCommandRequest | null {
  return isSafeGitBranchName(branch) ? { command: `git switch ${branch}`, timeout: 20_000 } : null;
}

/** Null for a path that cannot be quoted. */
export function gitDiff(path: string, windows: boolean): SessionCommandRequest | null {
  if (!canQuotePath(path, windows)) return null;
  return {
    command: `git --literal-pathspecs --no-pager diff --relative --no-color --no-ext-diff --no-textconv HEAD -- ${quotePath(path, windows)}`,
    timeout: 5000,
  };
}

/** Such a name needs no quoting in any shell and cannot be read as an option or a range. */
export function isSafeGitBranchName(name: string): boolean {
  return /^[\w./+-]+$/.test(name) && !/^-|\.\.|(?:[/.]|\.lock)$/.test(name);
}

/** Even inside quotes, cmd.exe expands "%name%" and ends the command at a line break. */
export function canQuotePath(path: string, windows: boolean): boolean {
  return !windows || !/[%\r\n]/.test(path);
}

export function quotePath(path: string, windows: boolean): string {
  return windows ? `"${path.replaceAll('"', '""')}"` : `'${path.replaceAll("'", "'\\''")}'`;
}
