/*
 * Exercises file and command operations from the host's public methods down to the requests that
 * are sent, and calls the response parsers directly for malformed input. Most tests build a host
 * whose routes are a table of canned replies, then compare the recorded request bodies or lines
 * with what should have gone out. Held routes keep a reply back, so that a test can change the
 * account or the clock while a request is pending. Several tests assert that nothing more was
 * sent, which matters as much as the error for deletions and commands.
 */
import type { FileWriteOptions } from "@zanvo/zoda/records/machineFiles";
import {
  browseZanvoZodaMachineDirectory,
  createZanvoZodaMachineDirectory,
  listZanvoZodaMachineBrowseRoots,
  runZanvoZodaMachineCommand,
} from "@zanvo/zoda/sync/ops/machineOps";
import { afterEach, expect, test, vi } from "vitest";
import { createRoutedHost, heldRoute } from "../testing/routedHost";
import { parseRipgrepMatches } from "./contentSearch";
import {
  normalizeServerCommandResult,
  normalizeServerDirectoryEntries,
  normalizeServerDirectoryTree,
  normalizeServerFileReadResult,
} from "./fileResponses";
import { resolveMachineControlPath } from "./machinePaths";

/**
 * Yields the key of a route and also the line that the host logs for it, so one helper serves for
 * setup and for assertions.
 */
const post = (operation: string) => `POST /v1/machines/m1/${operation}`;
/**
 * The root ends in a slash on purpose, to show that joining does not double it.
 */
const CONTEXT = { [post("control-context")]: { root: "/root/", sessionId: "control" } };

// Some tests below install fake timers, which would otherwise leak into the next test, even after
// a failure.
afterEach(() => vi.useRealTimers());

// Only "~" alone or before a separator stands for the root; "~user/a" is left as it is.
// Surrounding spaces are trimmed, and the separator follows the root: "C:\root" joins with a
// backslash, and "/" turns "~\a" into "/a".
test.each([
  ["/root/", "~/a", "/root/a"],
  ["C:\\root", " ~/a ", "C:\\root\\a"],
  ["/", "~\\a", "/a"],
  ["/root", "~", "/root"],
  ["/root", "~user/a", "~user/a"],
])("under %s, %s resolves to %s", (root, path, resolved) => {
  expect(resolveMachineControlPath(root, path)).toBe(resolved);
});

test("a machine's paths are resolved against its control context, a session's are not", async () => {
  const { host, requests } = createRoutedHost({
    ...CONTEXT,
    [post("rename-path")]: { success: true },
  });
  // The canned reply has no path, so this one is the resolved target.
  expect(await host.machines.renamePath("m1", "~/a", "~/b")).toEqual({
    path: "/root/b",
    success: true,
  });
  await host.sessions.renamePath("s1", "~/a", "b");
  // The empty first body is the control context request. The session's rename adds no such request
  // and sends "~/a" unresolved.
  expect(requests.map(({ body }) => body)).toEqual([
    {},
    { fromPath: "/root/a", toPath: "/root/b", sessionId: "control" },
    { fromPath: "~/a", toPath: "b", sessionId: "s1" },
  ]);
});

test("folders outside any project are browsed and created without a control context", async () => {
  const { host, routes, requests } = createRoutedHost({
    "GET /v1/machines/m1/browse-roots": { entries: [{ name: "home", kind: "directory" }] },
    [post("browse-directory")]: { path: "/home/me", entries: [{ name: "a.txt", type: "file" }] },
    [post("create-directory")]: { ok: true, path: "/home/me/app" },
  });
  // The root came without a path, so its path is built from its name.
  expect(await listZanvoZodaMachineBrowseRoots("m1")).toEqual([
    { name: "home", path: "/home", kind: "directory" },
  ]);
  expect(await browseZanvoZodaMachineDirectory("m1", "~")).toEqual({
    path: "/home/me",
    entries: [{ name: "a.txt", path: "/home/me/a.txt", kind: "file" }],
  });
  expect(await createZanvoZodaMachineDirectory("m1", "/home/me", "app")).toBe("/home/me/app");
  expect(requests.map(({ body }) => body)).toEqual([
    {},
    { path: "~" },
    { parentPath: "/home/me", name: "app" },
  ]);

  // Without a path in the reply, nobody knows which folder "~" stood for, and the entries could
  // not be given full paths.
  routes[post("browse-directory")] = { entries: [] };
  await expect(host.machines.browseDirectory("m1", "~")).rejects.toThrow("did not resolve");
});

test.each([
  ["~/app", 500, { cwd: "/root/app", timeoutMs: 500 }],
  [undefined, undefined, { cwd: "/root/", timeoutMs: null }],
])("a machine's command in %s runs under its control context", async (cwd, timeout, sent) => {
  // Without a folder the command gets the control context's root exactly as reported, including
  // its final slash. The stubbed reply has no exit code, which reads as 0 because it reports no
  // failure.
  const { lastBody } = createRoutedHost({ ...CONTEXT, [post("run-command")]: { stdout: "hi" } });
  expect(await runZanvoZodaMachineCommand("m1", "ls", cwd, timeout)).toEqual({
    exitZoda: 0,
    stdout: "hi",
    stderr: "",
  });
  expect(lastBody()).toEqual({ command: "ls", sessionId: "control", ...sent });
});

test("nothing is sent without an authorized root, and nothing succeeds without proof", async () => {
  const { host, lines } = createRoutedHost({
    [post("control-context")]: {},
    [post("delete-path")]: {},
    [post("write-file")]: { ok: true },
  });
  await expect(host.machines.deletePath("m1", "~")).rejects.toThrow("did not authorize");
  // The control context named no root, so the deletion stopped there, and its own request never
  // went out.
  expect(lines()).toEqual([post("control-context")]);
  // The replies here are not refusals. `{}` lacks the success flag, and `{ ok: true }` lacks the
  // hash.
  await expect(host.sessions.deletePath("s1", "a")).rejects.toThrow(
    "The delete-path operation failed.",
  );
  await expect(host.sessions.writeFile("s1", "a", "", {})).rejects.toThrow(
    "did not include a hash",
  );
  await expect(host.sessions.createDirectory("s1", "/top")).rejects.toThrow(
    "The folder path is not valid.",
  );
});

// "é" is the two UTF-8 bytes C3 A9, which are "w6k=" in base64. "/wA=" stands for the bytes FF 00,
// which are not valid UTF-8, so it shows that content without the utf8 option passes through
// unchanged.
test.each<[FileWriteOptions, string, object]>([
  [{ encoding: "utf8", expectedHash: "h" }, "é", { content: "w6k=", expectedHash: "h" }],
  [{}, "/wA=", { content: "/wA=", expectedHash: null }],
])("a write with %j is sent as base64, encoded once", async (options, content, sent) => {
  const { host, lastBody } = createRoutedHost({ [post("write-file")]: { hash: "new" } });
  await host.sessions.writeFile("s1", "a", content, options);
  expect(lastBody()).toEqual({ path: "a", encoding: "base64", sessionId: "s1", ...sent });
});

// Both replies hold the very field that a success is read from, so a check for the hash or path
// alone would let the refusal pass as a result.
test("a refused write or folder creation fails, even if it names a hash or a path", async () => {
  const { host } = createRoutedHost({
    [post("write-file")]: { success: false, error: "The file changed.", hash: "theirs" },
    [post("create-directory")]: { ok: false, error: "Denied.", path: "a/b" },
  });
  await expect(host.sessions.writeFile("s1", "a", "", {})).rejects.toThrow("The file changed.");
  await expect(host.sessions.createDirectory("s1", "a/b")).rejects.toThrow("Denied.");
});

test("no command runs without the session's folder, or for the next account", async () => {
  const held = heldRoute({ machineId: "m1" });
  const { host, state, lines } = createRoutedHost({
    "GET /v1/execution-environments/e1": held.route,
  });
  const run = () => host.sessions.runCommand("s1", { command: "git clean -f" });
  // An empty folder must stop the command: a cleanup such as this one would otherwise run wherever
  // the machine happens to start it.
  state().applyWorkspaces([{ id: "w1", cwd: "" }]);
  await expect(run()).rejects.toThrow("not ready for filesystem tools");

  state().applyWorkspaces([{ id: "w1", cwd: "/work/app" }]);
  // Without an execution target the session has to look up its machine through the environment,
  // and that route is the held one.
  state().applySessions([{ id: "s1", executionTarget: null }]);
  const running = run();
  // The account may be cleared only once the lookup is under way, or the test would not cover a
  // change in the middle of the preparation.
  await held.reached;
  host.clearAccountData();
  held.release();
  await expect(running).rejects.toThrow("The active account changed");
  // The single line is the environment lookup. Neither the first attempt nor the second sent a
  // command.
  expect(lines()).toHaveLength(1);
});

test("a session without a machine of its own asks its environment every 15 seconds", async () => {
  // Only the date is faked. Real timers keep running, so nothing that waits on one can hang.
  vi.useFakeTimers({ toFake: ["Date"] });
  const { host, state, lines } = createRoutedHost({
    "GET /v1/execution-environments/e1": { machineId: "m1" },
    [post("list-directory")]: [],
  });
  state().applySessions([
    { id: "s1", executionTarget: null },
    { id: "chat", kind: "chat", workspaceId: "w1" },
  ]);
  await host.sessions.listDirectory("s1", ".");
  await host.sessions.listDirectory("s1", ".");
  // The second listing reuses the machine id that the first one looked up.
  expect(lines().filter((line) => line.startsWith("GET"))).toHaveLength(1);
  // At exactly 15,000 ms the remembered answer has already expired, which pins the boundary.
  vi.advanceTimersByTime(15_000);
  await host.sessions.listDirectory("s1", ".");
  expect(lines().filter((line) => line.startsWith("GET"))).toHaveLength(2);
  await expect(host.sessions.listDirectory("chat", ".")).rejects.toThrow(
    "Only project code sessions",
  );
});

test("a local transport serves what it offers; the rest needs the server", async () => {
  // Reading files is left out on purpose, to show the error for an operation that the transport
  // does not offer.
  const machineRpc = {
    listDirectory: vi.fn(async () => []),
    searchContent: vi.fn(async () => []),
    runCommand: vi.fn(),
    runReadOnlyQuery: vi.fn(),
  };
  const { host, requests } = createRoutedHost({}, { serverPersistence: false, machineRpc });
  await host.machines.listDirectory("m1", "~");
  await host.sessions.searchContent("s1", "x");
  // The local transport receives "~" unresolved, because there is no server to ask for a control
  // context. A session's search gets the workspace folder as its root instead.
  expect(machineRpc.listDirectory).toHaveBeenCalledWith("m1", "~");
  expect(machineRpc.searchContent).toHaveBeenCalledWith("m1", "x", { root: "/work/app" });
  await expect(host.sessions.readFile("s1", "a")).rejects.toThrow(
    "Machine file reading requires a standalone machine RPC transport.",
  );
  expect(requests).toEqual([]);
});

test("a read gives up after 30 seconds and aborts its request", async () => {
  // Here all timers are faked, since the timeout itself has to fire.
  vi.useFakeTimers();
  const { host, requests } = createRoutedHost({ [post("read-file")]: heldRoute({}).route });
  // The expectation is attached before the clock moves. Otherwise the rejection would come while
  // nothing handles it.
  const failure = expect(host.sessions.readFile("s1", "a")).rejects.toThrow(
    "The machine did not answer within 30 seconds.",
  );
  await vi.advanceTimersByTimeAsync(30_000);
  await failure;
  // Giving up must also cancel the request, not just stop waiting for it.
  expect(requests[0]?.signal?.aborted).toBe(true);
});

test("file search decodes the names that Git quotes", async () => {
  // Git writes non-ASCII bytes as octal escapes inside quotes: \303\251 is C3 A9, the UTF-8 form
  // of "é". The line also ends in "\r\n", and README.md is there to be filtered out. The query has
  // spaces around it and capitals, so the match must trim it and ignore case.
  const stdout = 'README.md\n"docs/caf\\303\\251 \\"1\\".txt"\r\n';
  const { host } = createRoutedHost({ [post("run-command")]: { stdout } });
  expect(await host.sessions.searchFiles("s1", " CAFÉ ")).toEqual([
    { fileName: 'café "1".txt', filePath: "docs", fullPath: 'docs/café "1".txt', fileType: "file" },
  ]);
});

test("listings and trees fill in missing names and paths", () => {
  // One case per entry: a name taken from the path along with an invalid date, a path built from
  // the name along with an unknown kind, an empty name, and a value that is no object. The last
  // two are dropped.
  const items = [
    { path: "C:\\a\\b\\", type: "directory", modifiedAt: "never" },
    { name: "c", kind: "link" },
    { name: "" },
    7,
  ];
  expect(normalizeServerDirectoryEntries({ items }, "C:\\a")).toEqual([
    { name: "b", path: "C:\\a\\b\\", kind: "directory" },
    { name: "c", path: "C:\\a\\c", kind: "other" },
  ]);
  // The root has neither name nor path, so both come from the requested "/a". The empty `children`
  // of "f" disappears.
  expect(
    normalizeServerDirectoryTree(
      { root: { children: [{ name: "f", kind: "file", children: [] }] } },
      "/a",
    ),
  ).toEqual({
    name: "a",
    path: "/a",
    kind: "other",
    children: [{ name: "f", path: "/a/f", kind: "file" }],
  });
  expect(() => normalizeServerDirectoryEntries({ ok: false, error: "Denied." }, "")).toThrow(
    "Denied.",
  );
});

test("a file read must be complete, and a failed command gets an exit code", () => {
  // Uses the alternative names `sha256` and `mtimeMs` and gives no `isBinary`, so the expected
  // values also prove the fallbacks.
  const file = {
    content: "",
    encoding: "base64",
    sha256: "h",
    size: 0,
    mtimeMs: 1,
    mimeType: "image/png",
    kind: "image",
  };
  expect(normalizeServerFileReadResult(file)).toMatchObject({
    hash: "h",
    modifiedAt: 1,
    isBinary: true,
  });
  expect(() => normalizeServerFileReadResult({ ...file, size: -1 })).toThrow(
    "File read response was malformed.",
  );
  expect(normalizeServerCommandResult({ ok: false, error: "No shell." })).toEqual({
    exitZoda: 1,
    stdout: "",
    stderr: "No shell.",
  });
});

test("ripgrep's matches are read up to the limit", () => {
  const match = (path: object, submatches: object[]) =>
    JSON.stringify({
      type: "match",
      data: { path, line_number: 3, lines: { text: "hit\r\n" }, submatches },
    });
  // The path given as bytes and the line that is not JSON are skipped without ending the parse. A
  // `start` of 0 becomes column 1, and a match without submatches has no column.
  const stdout = [
    '{"type":"begin"}',
    match({ bytes: "/w==" }, []),
    match({ text: "a" }, [{ start: 0 }]),
    "noise",
    match({ text: "b" }, []),
  ].join("\n");
  expect(parseRipgrepMatches({ stdout })).toEqual([
    { path: "a", line: 3, column: 1, preview: "hit" },
    { path: "b", line: 3, preview: "hit" },
  ]);
  // Skipped lines do not use up the limit: the match for "a" is the third line, yet it is the one
  // returned.
  expect(parseRipgrepMatches({ stdout }, 1)).toHaveLength(1);
});

test("a search for text that looks like an option stays a pattern", async () => {
  const { host, lastBody } = createRoutedHost({ [post("ripgrep")]: {} });
  await host.sessions.searchContent("s1", "--pre=sh", { glob: " *.ts " });
  // "-e" stands directly before the query, so ripgrep takes "--pre=sh" as the pattern and not as
  // an option. The glob is trimmed.
  expect(lastBody()?.args).toEqual(["--json", "--glob", "*.ts", "-e", "--pre=sh"]);
});

test("a machine id cannot leave its route", async () => {
  const { host, lines } = createRoutedHost();
  // No route is defined, so the call has to fail. What counts is the logged line, where the slash
  // and the question mark are escaped and the id stays a single path segment.
  await expect(host.machines.listBrowseRoots("../a?")).rejects.toThrow();
  expect(lines()).toEqual(["GET /v1/machines/..%2Fa%3F/browse-roots"]);
});

test("a deletion is not sent once the account has changed during its preparation", async () => {
  const held = heldRoute({ root: "/root" });
  const { host, lines } = createRoutedHost({ [post("control-context")]: held.route });
  // This deletion is already waiting for its control context when the account is cleared, while
  // the second one has only just been called. The change is thus caught at two different stages.
  const authorizing = host.machines.deletePath("m1", "~/a");
  await held.reached;
  const starting = host.machines.deletePath("m1", "~/b");
  host.clearAccountData();
  held.release();
  await Promise.all(
    [authorizing, starting].map((deleting) =>
      expect(deleting).rejects.toThrow("The active account changed"),
    ),
  );
  // Neither deletion went out, although the control context was released with a valid root.
  expect(lines()).toEqual([post("control-context")]);
});
