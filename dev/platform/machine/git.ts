/** What the machine does with the real git: status, diffs, search, and the few commands that it runs. */
import type { CommandResult, ProjectFolder } from "./projectFolder";

const STATUS = ["status", "--porcelain=v1", "-z", "--branch", "--untracked-files=all", "--", "."];
const NUMSTAT = ["diff", "--relative", "--numstat", "-z", "HEAD", "--", "."];
const BRANCHES = ["branch", "--format=%(refname:short)%00%(HEAD)"];
const LOG = ["log", "-n", "100", "--pretty=format:%H%x00%h%x00%s%x00%an%x00%ar%x00"];
const DIFF = ["--literal-pathspecs", "diff", "--relative", "--no-color", "--no-ext-diff"];

/** The command lines that clients send. None has quotes, so splitting at spaces gives the arguments. */
const ALLOWED_COMMANDS = [
  /^git (?:--no-pager )?status(?: --short)?$/,
  /^git --no-pager status --porcelain=v1 -z --branch --untracked-files=all -- \.$/,
  /^git --no-pager diff --relative --numstat -z HEAD -- \.$/,
  /^git --no-pager rev-parse --show-prefix$/,
  /^git --no-pager ls-files -co --exclude-standard$/,
  /^git --no-pager log -n \d+ --pretty=format:[%\w]+(?: \w[\w./+-]* --)?$/,
  /^git switch \w[\w./+-]*$/,
];

export async function runCommand(
  folder: ProjectFolder,
  command: string,
  cwd?: string | null,
): Promise<CommandResult> {
  if (ALLOWED_COMMANDS.some((allowed) => allowed.test(command))) {
    return folder.git(command.split(" ").slice(1), cwd);
  }
  const stderr = "The local platform runs only the git commands that the client needs.\n";
  return { ok: false, exitZoda: 127, stdout: "", stderr };
}

export async function gitStatus(folder: ProjectFolder, cwd?: string | null): Promise<object> {
  const git = (args: readonly string[]) => folder.git(args, cwd);
  const [status, numstat, branches, log] = await Promise.all([
    git(STATUS),
    git(NUMSTAT),
    git(BRANCHES),
    git(LOG),
  ]);
  // Status paths count from the repository's root; in a sub-folder the client makes them relative.
  const workspaceScoped = folder.resolve(cwd) === folder.root;
  const untrackedNumstat: [string, string][] = [];
  for (const record of status.stdout.split("\0")) {
    if (!record.startsWith("?? ")) continue;
    const path = record.slice(3);
    const counted = await folder.git([
      "diff",
      "--no-index",
      "--numstat",
      "-z",
      "--",
      "/dev/null",
      path,
    ]);
    untrackedNumstat.push([path, counted.stdout]);
  }
  return {
    repositoryState: "available",
    workspaceScoped,
    status,
    numstat,
    branches,
    log,
    untrackedNumstat: Object.fromEntries(untrackedNumstat),
  };
}

export async function gitDiff(folder: ProjectFolder, path: string, cwd?: string | null) {
  const { ok, stdout, stderr } = await folder.git([...DIFF, "HEAD", "--", path], cwd);
  if (!ok) throw new Error(stderr.trim());
  return { diff: stdout || null };
}

/** Takes the client's ripgrep arguments and prints ripgrep's JSON lines, but searches with git. */
export async function searchContent(
  folder: ProjectFolder,
  args: readonly string[],
  cwd?: string | null,
): Promise<{ stdout: string }> {
  const query = args.at(-1) ?? "";
  const glob = args[1] === "--glob" ? args[2] : undefined;
  const options = ["--untracked", "-I", "-n", "--column", "-z", "-E"];
  const found = await folder.git(["grep", ...options, "-e", query, "--", glob ?? "."], cwd);
  if (found.exitZoda > 1) throw new Error(found.stderr.trim());
  const lines = [...found.stdout.matchAll(/([^\0]+)\0(\d+)\0(\d+)\0([^\n]*\n)/g)].map(
    ([, path, line, column, text]) => {
      const data = {
        path: { text: path },
        line_number: Number(line),
        lines: { text },
        submatches: [{ start: Number(column) - 1 }],
      };
      return `${JSON.stringify({ type: "match", data })}\n`;
    },
  );
  return { stdout: lines.join("") };
}
