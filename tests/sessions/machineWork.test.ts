/** Files, Git and terminals through a real host, on the local platform's machine with the real git. */
import { execFile } from "node:child_process";
import { existsSync, readFileSync, symlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { createStandaloneZanvoZodaHost } from "@zanvo/zoda/codeHost/standaloneHost";
import {
  onStandaloneSyncFileSystemChange,
  onStandaloneSyncPtyEvent,
  type PtyEvent,
} from "@zanvo/zoda/codeHost/syncClient/realtime/standaloneSyncEvents";
import type { GitStatusFile } from "@zanvo/zoda/records/git";
import type { MachineCommandResult } from "@zanvo/zoda/records/machineFiles";
import { expect, onTestFinished, test, vi } from "vitest";
import { eventually, openClient, openPlatform, PATIENCE_MS } from "./testing/testClient";

vi.setConfig({ testTimeout: 5 * PATIENCE_MS });

async function openProject() {
  const platform = await openPlatform();
  const account = await platform.createAccount();
  const id = await account.startSession();
  const client = await openClient(platform, account);
  // Without expectedHash the write is unconditional. With it, the write succeeds only while the
  // file still has that hash.
  const write = (path: string, text: string, expectedHash?: string) =>
    client.sessions.writeFile(id, path, text, { encoding: "utf8", expectedHash });
  return {
    platform,
    account,
    client,
    id,
    write,
    sessions: client.sessions,
    machines: client.host.machines,
    machine: account.machine,
  };
}

/** Leaves a staged rename, a modified file and an untracked one, each with an awkward name. */
async function changeWorkTree({
  machine,
  write,
}: Awaited<ReturnType<typeof openProject>>): Promise<void> {
  // The menu is committed first, so that the later write counts as a modification and not as a new
  // file.
  await write("src/café menu.txt", "tea\n");
  await machine.folder.git(["add", "."]);
  await machine.folder.git(["commit", "--message=Add the menu"]);
  await machine.folder.git(["mv", "src/greeting.ts", "src/é greeting.ts"]);
  // Replacing the one line "tea" with two lines gives 2 added and 1 removed, the numbers that
  // changesUnder expects.
  await write("src/café menu.txt", "coffee\ncake\n");
  // The quote and the $(...) in this name would break or run as a command if the path reached a
  // shell unquoted. Its three lines are the count expected for linesAdded.
  await write("src/it's $(new).txt", "1\n2\n3\n");
}

/**
 * Builds the expected status with paths relative to the working folder: "src/" as prefix when Git
 * is asked from the root, and an empty prefix when it is asked from inside src. The order of the
 * files matters, since arrays are matched by position.
 */
function changesUnder(folder: string) {
  return {
    branch: "main",
    stagedFiles: [
      { fullPath: `${folder}é greeting.ts`, oldPath: `${folder}greeting.ts`, status: "renamed" },
    ],
    unstagedFiles: [
      { fullPath: `${folder}café menu.txt`, status: "modified", linesAdded: 2, linesRemoved: 1 },
      { fullPath: `${folder}it's $(new).txt`, status: "untracked" },
    ] satisfies Partial<GitStatusFile>[],
  };
}

test("files are written, read, listed, searched, moved and deleted", async () => {
  const { sessions, machines, machine, id, write } = await openProject();
  const path = "src/my notes/café.txt";
  await sessions.createDirectory(id, "src/my notes");
  const { hash } = await write(path, "one\nun café ☕\n");
  // Reads the disk directly, so the check does not depend on the readFile that is tested next.
  expect(readFileSync(join(machine.folder.root, path), "utf8")).toBe("one\nun café ☕\n");
  const file = await sessions.readFile(id, path);
  // The host chooses the encoding of the content, so the test decodes with the one that it
  // reports.
  expect(Buffer.from(file.content, file.encoding).toString()).toBe("one\nun café ☕\n");
  expect(file).toMatchObject({ hash, isBinary: false });

  // The machine calls take "~" as the project folder, while the session calls use paths relative
  // to it.
  expect(await machines.listDirectory(machine.id, "~/src/my notes")).toMatchObject([
    { name: "café.txt", kind: "file" },
  ]);
  expect(await sessions.getDirectoryTree(id, "src/my notes")).toMatchObject({
    kind: "directory",
    children: [{ name: "café.txt" }],
  });
  // Lines and columns count from 1: in "un café ☕" the match starts after "un" and a space, at
  // column 4.
  expect(await sessions.searchContent(id, "café")).toEqual([
    { path, line: 2, column: 4, preview: "un café ☕" },
  ]);
  // The upper-case query finds the lower-case name, so matching ignores case for the accented
  // letter too.
  expect(await sessions.searchFiles(id, "CAFÉ")).toEqual([
    { fileName: "café.txt", filePath: "src/my notes", fullPath: path, fileType: "file" },
  ]);

  await write(path, "changed", hash);
  // The first write with this hash has changed the file, so the same hash is now out of date and
  // the second write is refused. The check at the end still finds "changed".
  await expect(write(path, "lost update", hash)).rejects.toThrow();
  await sessions.copyPath(id, path, "copy.txt");
  await machines.renamePath(machine.id, "~/copy.txt", "~/moved é.txt");
  await sessions.deletePath(id, "src/my notes");
  expect(readFileSync(join(machine.folder.root, "moved é.txt"), "utf8")).toBe("changed");
  await expect(sessions.readFile(id, path)).rejects.toThrow();
});

test("a watch reports changes through the hub", async () => {
  const { sessions, id, write } = await openProject();
  const onChange = vi.fn();
  // Listening starts before the watch and the write, so no event can slip past.
  onTestFinished(onStandaloneSyncFileSystemChange(onChange));
  const { watchId } = await sessions.watchFileSystem(id, "src");
  await write("src/watched.txt", "x");
  await eventually(() =>
    expect(onChange).toHaveBeenCalledWith(
      expect.objectContaining({ watchId, path: expect.stringContaining("watched.txt") }),
    ),
  );
  expect(await sessions.unwatchFileSystem(id, watchId)).toEqual({ watchId, success: true });
});

test("Git status, log and diff show the work tree, from the root and from a sub-folder", async () => {
  const project = await openProject();
  const { sessions, id, client, machine, account } = project;
  await changeWorkTree(project);

  const { status, commits } = await sessions.getGitSnapshot(id);
  expect(status).toMatchObject(changesUnder("src/"));
  // A plain Git diff leaves out untracked files, so their lines are counted separately: the new
  // file has 3.
  expect(status?.unstagedFiles[1]?.linesAdded).toBe(3);
  expect(commits.map(({ subject }) => subject)).toEqual([
    "Add the menu",
    "Start the sample project",
  ]);
  // The feature branch points at the first commit, which is the second entry of the log because
  // the newest comes first.
  expect(await sessions.getGitLog(id, { branch: "feature" })).toMatchObject([
    { hash: commits[1]?.hash },
  ]);
  expect(await sessions.getFileDiff(id, "src/café menu.txt")).toContain("-tea\n+coffee\n+cake\n");
  // An unchanged file has no diff, and the result is null rather than an empty text.
  expect(await sessions.getFileDiff(id, "README.md")).toBeNull();

  // Moves the workspace into src in the client's own state alone; nothing changes on disk.
  client
    .state()
    .applyWorkspaces([
      { id: account.workspaces.initial.id, cwd: join(machine.folder.root, "src") },
    ]);
  // The same changes must now appear without the src/ prefix. fresh asks for a new reading,
  // because the snapshot taken above still has the paths seen from the root.
  expect((await sessions.getGitSnapshot(id, { fresh: true })).status).toMatchObject(
    changesUnder(""),
  );
});

test("a host without a server gets the same status from commands in a real shell", async () => {
  const project = await openProject();
  await changeWorkTree(project);
  // Stands in for the machine with a real shell. The promise resolves for a failing command too,
  // so the host receives a result with exitZoda 1 instead of a rejection; any other exit code is
  // reduced to 1 as well.
  const runCommand = (_machineId: string, command: string, cwd?: string | null) =>
    new Promise<MachineCommandResult>((resolve) => {
      // Passing just these two variables keeps Git settings from the surrounding process, such as
      // GIT_DIR, out of the commands.
      const env = { NODE_ENV: process.env.NODE_ENV, PATH: process.env.PATH };
      execFile("sh", ["-c", command], { cwd: cwd ?? undefined, env }, (error, stdout, stderr) =>
        resolve({ exitZoda: error ? 1 : 0, stdout, stderr }),
      );
    });
  const { sessions, store } = createStandaloneZanvoZodaHost({
    localExecutionTargetMachineId: "here",
    machineRpc: { runCommand, runReadOnlyQuery: runCommand, listDirectory: async () => [] },
  });
  // The session added below refers to this workspace by id, and the workspace supplies the folder
  // in which the commands run.
  store
    .getSnapshot()
    .applyWorkspaces([
      { id: "w", cwd: join(project.machine.folder.root, "src"), executionEnvironmentId: "e" },
    ]);
  store.getSnapshot().applySessions([{ id: "s", kind: "zoda", workspaceId: "w" }]);

  const { status, branches, commits } = await sessions.getGitSnapshot("s");
  expect(status).toMatchObject(changesUnder(""));
  expect(status?.unstagedFiles[1]?.linesAdded).toBe(3);
  expect(branches).toEqual([
    { name: "feature", current: false },
    { name: "main", current: true },
  ]);
  expect(commits).toHaveLength(2);
  expect(await sessions.getFileDiff("s", "café menu.txt")).toContain("+cake\n");
});

test("a checkout shows at once, and a refused one reports Git's reason", async () => {
  const { sessions, id } = await openProject();
  // Reads the branches anew on each call and does not poll, so a checkout must be visible in the
  // very next answer.
  const currentBranch = async () =>
    (await sessions.getGitBranches(id)).find(({ current }) => current)?.name;
  expect(await currentBranch()).toBe("main");
  expect(await sessions.checkoutGitBranch(id, "feature")).toEqual({ ok: true });
  expect(await currentBranch()).toBe("feature");
  // A refusal is returned as a value with Git's message, not thrown. The message has to name the
  // branch.
  expect(await sessions.checkoutGitBranch(id, "missing")).toEqual({
    ok: false,
    error: expect.stringContaining("missing"),
  });
});

test("a terminal opens, echoes over its socket, resizes and closes", async () => {
  const { platform, sessions, id, machine, client } = await openProject();
  const events: PtyEvent[] = [];
  onTestFinished(onStandaloneSyncPtyEvent((event) => events.push(event)));

  const { terminalId, cwd } = await sessions.openTerminal(id, { cols: 100, rows: 30 });
  expect(cwd).toBe(machine.folder.root);
  // Iterating over the string sends one character at a time, six writes for "echo é". The joined
  // output must equal the input exactly, so a swapped or doubled key would fail.
  for (const key of "echo é") await sessions.writeTerminal(id, terminalId, key);
  await eventually(() => expect(events.map(({ data }) => data).join("")).toBe("echo é"));
  // No write went out as an HTTP request, so the keys travelled over the socket.
  expect(platform.requests.filter(({ path }) => path.endsWith("/pty-write"))).toEqual([]);

  await sessions.resizeTerminal(id, terminalId, 120, 40);
  expect(machine.terminals.open.get(terminalId)).toMatchObject({ cols: 120, rows: 40 });
  await sessions.closeTerminal(id, terminalId);
  await eventually(() => expect(events.at(-1)).toMatchObject({ event: "exit", terminalId }));
  // After the close, a late resize still resolves, while a write is rejected because its input
  // would be lost.
  await sessions.resizeTerminal(id, terminalId, 80, 24);
  await expect(sessions.writeTerminal(id, terminalId, "x")).rejects.toThrow("pty_not_found");

  // This terminal is left open on purpose: deleting its session has to close it.
  await sessions.openTerminal(id);
  await sessions.deleteSession(id);
  expect(machine.terminals.open.size).toBe(0);
  expect(client.errors).toEqual([]);
});

test("the machine is reachable only on loopback, for its account and inside its folder", async () => {
  const { platform, sessions, machines, machine, id, write } = await openProject();
  expect(new URL(platform.origin).hostname).toBe("127.0.0.1");
  const outside = dirname(machine.folder.root);
  // The link lies inside the project but points to its parent, so "link/escaped.txt" looks like an
  // inner path until the link is resolved.
  symlinkSync(outside, join(machine.folder.root, "link"));
  // Covers a relative climb, an absolute path, a path through the link, and Git's hooks, which lie
  // inside the folder but are refused with the same message.
  for (const path of [
    "../escaped.txt",
    join(outside, "escaped.txt"),
    "link/escaped.txt",
    ".git/hooks/post-checkout",
  ]) {
    await expect(write(path, "x")).rejects.toThrow("outside the project folder");
  }
  // The first three paths all lead to this one file, so a single check covers them.
  expect(existsSync(join(outside, "escaped.txt"))).toBe(false);
  await expect(machines.listDirectory(machine.id, "~/..")).rejects.toThrow(
    "outside the project folder",
  );
  // The line chains a second command behind an ordinary one. 127 is the shell's usual code for a
  // command that was not found.
  expect(await sessions.runCommand(id, { command: "git status; touch ran" })).toMatchObject({
    exitZoda: 127,
  });

  // The second account is signed in to the same platform, so it is refused for not owning the
  // machine. The 404 does not reveal that the machine exists.
  const stranger = await openClient(platform, await platform.createAccount());
  await expect(stranger.host.machines.listDirectory(machine.id, "~")).rejects.toMatchObject({
    status: 404,
  });
});
