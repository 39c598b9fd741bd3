/**
 * The temporary git repository that a stand-in machine works in. Any page in the developer's browser
 * can make an account here, so the machine never leaves this folder and never starts a shell.
 */
import { execFile, execFileSync } from "node:child_process";
import { lstatSync, mkdirSync, realpathSync, writeFileSync } from "node:fs";
import { dirname, join, relative, resolve, sep } from "node:path";

export interface CommandResult {
  readonly ok: boolean;
  readonly exitZoda: number;
  readonly stdout: string;
  readonly stderr: string;
}

const SAMPLE_FILES = {
  "README.md": "# Sample project\n\nA small project for trying Zanvo.\n",
  "src/greeting.ts": 'export const greeting = "Hello";\n',
};
const GIT_TIME_LIMIT_MS = 20_000;

export class ProjectFolder {
  readonly root: string;

  constructor(path: string) {
    mkdirSync(join(path, "src"), { recursive: true });
    this.root = realpathSync(path);
    for (const [name, content] of Object.entries(SAMPLE_FILES)) {
      writeFileSync(join(this.root, name), content);
    }
    const setup = [
      ["init", "--quiet", "--initial-branch=main"],
      ["config", "user.name", "Local platform"],
      ["config", "user.email", "platform@localhost"],
      ["add", "."],
      ["commit", "--quiet", "--message=Start the sample project"],
      ["branch", "feature"],
    ];
    for (const args of setup) execFileSync("git", args, this.gitOptions(this.root));
  }

  /** The absolute form of a path; throws when it, or a link on the way, leads out of the folder. */
  resolve(path: string | null | undefined): string {
    const absolute = resolve(this.root, path ?? ".");
    let existing = absolute;
    while (!lstatSync(existing, { throwIfNoEntry: false })) existing = dirname(existing);
    for (const candidate of [absolute, realpathSync(existing)]) {
      const segments = relative(this.root, candidate).toLowerCase().split(sep);
      // Whoever can write git's configuration can make git run any program.
      if (segments[0] === ".." || segments.includes(".git")) {
        throw new Error("The path is outside the project folder.");
      }
    }
    return absolute;
  }

  git(args: readonly string[], cwd?: string | null): Promise<CommandResult> {
    const options = this.gitOptions(this.resolve(cwd));
    return new Promise((done) => {
      execFile("git", args, options, (error, stdout, stderr) => {
        const failure = typeof error?.code === "number" ? error.code : 1;
        done({ ok: !error, exitZoda: error ? failure : 0, stdout, stderr });
      });
    });
  }

  /** Names the repository, so that git never takes uploaded files for another one. */
  private gitOptions(cwd: string) {
    const env: NodeJS.ProcessEnv = {
      NODE_ENV: process.env.NODE_ENV,
      PATH: process.env.PATH,
      GIT_DIR: join(this.root, ".git"),
      GIT_WORK_TREE: this.root,
      GIT_CONFIG_NOSYSTEM: "1",
      GIT_OPTIONAL_LOCKS: "0",
    };
    return { cwd, env, encoding: "utf8", timeout: GIT_TIME_LIMIT_MS, maxBuffer: 2 ** 26 } as const;
  }
}
