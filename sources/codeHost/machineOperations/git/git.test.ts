/*
 * Drives a host's Git operations end to end and checks both what callers get back and which
 * requests or shell commands were sent. Most tests route fake server responses by method and path,
 * while the quoting, log limit and local transport tests use a host without a server, whose mocked
 * machine RPC records its commands. Routes can be replaced or held back in the middle of a test,
 * which is how stale reads, checkouts and account changes are put in a fixed order. The last
 * groups call the untracked line count helpers directly and check that a changed account stops
 * follow-up requests.
 */
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { afterEach, describe, expect, test, vi } from "vitest";
import { createRoutedHost, heldRoute, type RoutedRequest } from "../../testing/routedHost";
import { buildUntrackedNumstatBatches, parseUntrackedNumstatBatch } from "./untrackedNumstat";

const post = (operation: string) => `POST /v1/machines/m1/${operation}`;

/**
 * `fields` is spread last, so a given member replaces the default as a whole: passing `status`
 * swaps the entire nested object and nothing is merged into it.
 */
function gitStatus(stdout: string, fields = {}) {
  return {
    ok: true,
    repositoryState: "available",
    workspaceScoped: true,
    status: { exitZoda: 0, ok: true, stdout, stderr: "" },
    ...fields,
  };
}

/** A host without a server, whose machine reports one untracked file and records every command. */
function createLocalHost(cwd: string, untracked = "a") {
  // Only a command containing " status " gets output, one NUL-ended untracked record. Everything
  // else succeeds with empty output, so a diff comes back empty.
  const run = async (_machineId: string, command: string) => ({
    exitZoda: 0,
    stdout: command.includes(" status ") ? `?? ${untracked}\0` : "",
    stderr: "",
  });
  const machineRpc = {
    listDirectory: vi.fn(),
    runCommand: vi.fn(run),
    runReadOnlyQuery: vi.fn(run),
    runGitOperation: vi.fn(),
  };
  const { host, state } = createRoutedHost({}, { serverPersistence: false, machineRpc });
  state().applyWorkspaces([{ id: "w1", cwd }]);
  // The command is the second argument of the call. The result is undefined while no query has
  // run, which the cmd.exe test relies on.
  const lastQuery = () => machineRpc.runReadOnlyQuery.mock.lastCall?.[1];
  return { sessions: host.sessions, machineRpc, lastQuery };
}

afterEach(() => vi.useRealTimers());

describe("the server's snapshot", () => {
  test("is parsed from Git's outputs", async () => {
    // The rename's source is itself named "?? old", so a parser that did not consume it together
    // with the "R" record would list a false untracked file. "MM" puts `both` in the staged and
    // the unstaged list, and its "-" counts, as for a binary file, become 0. The 9 removed lines
    // given for `loose` must not show, since an untracked file has nothing to remove. The "\r\n"
    // after the first branch and the line break before "h2" must not end up in the parsed values.
    const response = gitStatus("## main...origin/main\0R  b/new\0?? old\0MM both\0?? loose\0", {
      numstat: { stdout: "1\t2\t\0?? old\0b/new\0-\t-\tboth\0" },
      untrackedNumstat: { loose: "4\t9\t\0/dev/null\0loose\0" },
      branches: { stdout: "main\0*\r\nother\0 \n" },
      log: { stdout: "h1\0s1\0One\0Ann\0now\0\nh2\0s2\0Two\0Bo\0then\0" },
    });
    const { host } = createRoutedHost({ [post("git-status")]: response });
    expect(await host.sessions.getGitSnapshot("s1")).toMatchObject({
      status: {
        branch: "main",
        stagedFiles: [
          {
            fileName: "new",
            filePath: "b",
            status: "renamed",
            oldPath: "?? old",
            linesAdded: 1,
            linesRemoved: 2,
          },
          { fullPath: "both", status: "modified", linesAdded: 0 },
        ],
        unstagedFiles: [
          { fullPath: "both" },
          { fullPath: "loose", status: "untracked", linesAdded: 4, linesRemoved: 0 },
        ],
      },
      branches: [
        { name: "main", current: true },
        { name: "other", current: false },
      ],
      commits: [{ hash: "h1" }, { hash: "h2", subject: "Two" }],
    });
  });

  test("counts the lines of files that are named like members of every object", async () => {
    // Reading `counts["constructor"]` on a plain object can find the inherited function, and
    // assigning to `"__proto__"` sets the prototype instead of adding an entry. Both names must
    // still get their own counts.
    const response = gitStatus(" M __proto__\0?? constructor\0", {
      numstat: { stdout: "2\t1\t__proto__\0" },
      untrackedNumstat: { constructor: "3\t0\tconstructor\0" },
    });
    const { host } = createRoutedHost({ [post("git-status")]: response });
    expect((await host.sessions.getGitStatusFiles("s1"))?.unstagedFiles).toMatchObject([
      { fullPath: "__proto__", linesAdded: 2, linesRemoved: 1 },
      { fullPath: "constructor", linesAdded: 3, linesRemoved: 0 },
    ]);
  });

  test("tells an absent repository from a failed status", async () => {
    // Here the request itself succeeded and only Git failed, so the error text has to come from
    // the command's stderr.
    const { host, routes } = createRoutedHost({
      [post("git-status")]: gitStatus("", {
        status: { exitZoda: 128, ok: false, stdout: "", stderr: "fatal" },
      }),
    });
    await expect(host.sessions.getGitStatusFiles("s1")).rejects.toThrow("fatal");
    // The failure outweighs "absent": with `ok: false` the repository state proves nothing, so the
    // read rejects instead of returning null.
    routes[post("git-status")] = { ok: false, repositoryState: "absent", error: "Timed out." };
    await expect(host.sessions.getGitStatusFiles("s1")).rejects.toThrow("Timed out.");
    routes[post("git-status")] = { ok: true, repositoryState: "absent" };
    expect(await host.sessions.getGitStatusFiles("s1")).toBeNull();
  });

  test("of an older machine is narrowed to the session's folder", async () => {
    // The unscoped status lists paths from the repository root, including one outside the
    // session's folder, so the host has to ask again through run-command.
    const { host } = createRoutedHost({
      [post("git-status")]: gitStatus(" M app/a\0 M elsewhere\0", { workspaceScoped: false }),
      // The prefix "app/" turns "app/a" into "a", which is the name the numstat already uses.
      // Without that step the 3 added lines would find no matching file.
      [post("run-command")]: ({ body }: RoutedRequest) => {
        const command = String(body.command);
        if (command.includes("--show-prefix")) return { stdout: "app/\n" };
        return { stdout: command.includes("--numstat") ? "3\t0\ta\0" : " M app/a\0" };
      },
    });
    expect((await host.sessions.getGitStatusFiles("s1"))?.unstagedFiles).toMatchObject([
      { fullPath: "a", linesAdded: 3 },
    ]);
  });

  test("is shared and reused for five seconds; a fresh read waits and asks again", async () => {
    // Only `Date` is faked, so promises and real timers go on working while the age of a snapshot
    // is set by hand.
    vi.useFakeTimers({ toFake: ["Date"] });
    const { host, requests } = createRoutedHost({ [post("git-status")]: gitStatus("") });
    const read = (fresh = false) => host.sessions.getGitSnapshot("s1", { fresh });
    // The two plain reads share one request. Both fresh reads wait for it to end and then share a
    // second one, which makes two.
    await Promise.all([read(), read(), read(true), read(true)]);
    // An age of exactly 5000 ms still counts as current, so this read sends nothing. One
    // millisecond more causes the third request.
    vi.advanceTimersByTime(5000);
    await read();
    expect(requests).toHaveLength(2);
    vi.advanceTimersByTime(1);
    await read();
    expect(requests).toHaveLength(3);
  });

  test("of before a checkout is not shown after it, even if it arrives late", async () => {
    const held = heldRoute(gitStatus("## old\0"));
    const { host, routes } = createRoutedHost({
      [post("git-status")]: held.route,
      [post("run-command")]: { exitZoda: 0 },
    });
    const branch = async () => (await host.sessions.getGitStatusFiles("s1"))?.branch;
    const early = branch();
    // The early read must already be in flight before the checkout starts; otherwise it would
    // simply see the new branch.
    await held.reached;
    // The first round releases the old response after the checkout, so its late result must not be
    // stored. The second round starts with a stored snapshot of "new", which the checkout has to
    // drop for "newer" to appear.
    for (const name of ["new", "newer"]) {
      routes[post("git-status")] = gitStatus(`## ${name}\0`);
      await host.sessions.checkoutGitBranch("s1", name);
      held.release();
      await early;
      expect(await branch()).toBe(name);
    }
  });
});

test.each(["-f", "a..b", "a.lock", "a/", "a;b", "$(x)", "a b", "a\nb", ""])(
  "the branch name %j never reaches a shell",
  async (branch) => {
    const { host, requests, lastBody } = createRoutedHost({
      [post("git-status")]: gitStatus(""),
      [post("run-command")]: {},
    });
    expect(await host.sessions.checkoutGitBranch("s1", branch)).toEqual({
      ok: false,
      error: `Refusing to check out unsafe branch name: ${branch}`,
    });
    // The refusal comes before any request, so not even a status is asked for.
    expect(requests).toEqual([]);
    await host.sessions.getGitLog("s1", { branch });
    // The log drops the unsafe name, so its command ends with the format's last "%x00" and no
    // revision follows. The fallback covers the case that no command was sent at all.
    expect(String(lastBody()?.command ?? "%x00")).toMatch(/%x00$/);
  },
);

// Each path is shaped to mislead: the first looks like a Windows path on a POSIX machine. The
// session's folder decides the quoting, giving `'\''` for a single quote in one case and a doubled
// `""` in the other.
test.each([
  ["/work/app", "C:\\$(boom)'s", "'C:\\$(boom)'\\''s'"],
  ["C:\\work", 'a"&b', '"a""&b"'],
])("in %s the name %s is quoted for the machine's shell", async (cwd, path, quoted) => {
  const { sessions, lastQuery } = createLocalHost(cwd, path);
  // The caller's folder may look like either system's, too.
  expect(await sessions.getFileDiff("s1", path, "C:\\other")).toBeNull();
  expect(lastQuery()?.split(" HEAD -- ")[1]).toBe(quoted);
  expect(lastQuery()).toMatch(/^git --literal-pathspecs /);
  // The fake status reports this same path as untracked, so the last query is the line count that
  // compares it with /dev/null.
  await sessions.getGitStatusFiles("s1");
  expect(lastQuery()).toContain(` -- /dev/null ${quoted}`);
});

test.each(["%PATH%", "a\nb", "a\rb"])("the name %j never reaches cmd.exe", async (path) => {
  const { sessions, lastQuery } = createLocalHost("C:\\work");
  await expect(sessions.getFileDiff("s1", path)).rejects.toThrow("Could not load file changes.");
  expect(lastQuery()).toBeUndefined();
});

// A fraction is cut to 2 and a negative limit falls back to 50. `JSON.parse` returns `any`, which
// lets a string pass as a number, as it could at run time, and that falls back to 50 too.
test.each([
  [2.9, "2"],
  [-1, "50"],
  [JSON.parse('"1; boom"'), "50"],
])("the log's limit %j is written as %s, and its branch as a revision", async (limit, written) => {
  const { sessions, lastQuery } = createLocalHost("/work");
  await sessions.getGitLog("s1", { limit, branch: "main" });
  expect(lastQuery()).toMatch(new RegExp(`log -n ${written} --pretty=\\S+ main --$`));
});

test("the local transport gets no checkout as a query, and no stored connection", async () => {
  const { sessions, machineRpc } = createLocalHost("/work");
  // The spaces around the name are trimmed before it is checked and written. The switch changes
  // the work tree, so it must go through `runCommand` and not the read-only query.
  await sessions.checkoutGitBranch("s1", " main ");
  expect(machineRpc.runCommand).toHaveBeenCalledWith("m1", "git switch main", "/work", 20_000);
  await expect(
    sessions.runGitOperation("s1", { operation: "push", connectionId: "c" }),
  ).rejects.toThrow("Git remote operations");
  expect(machineRpc.runGitOperation).not.toHaveBeenCalled();
});

// The two report differently: a refused checkout resolves with `ok: false` and the trimmed stderr,
// while a failed diff rejects.
test("a checkout or a diff that Git refuses is reported with its reason", async () => {
  const { host } = createRoutedHost({
    [post("run-command")]: { exitZoda: 1, stderr: "Local changes would be overwritten.\n" },
    [post("git-diff")]: { ok: false, error: "Not a repository.", diff: null },
  });
  expect(await host.sessions.checkoutGitBranch("s1", "main")).toEqual({
    ok: false,
    error: "Local changes would be overwritten.",
  });
  await expect(host.sessions.getFileDiff("s1", "a")).rejects.toThrow("Not a repository.");
});

test("a push whose response does not confirm it has not succeeded", async () => {
  // The empty response has no `ok` member, and that must read as false rather than pass through as
  // undefined.
  const { host } = createRoutedHost({ [post("git-operation")]: {} });
  expect(await host.sessions.runGitOperation("s1", { operation: "push" })).toEqual({ ok: false });
});

test("a clone is authorized by its environment; fetch runs in the session's folder", async () => {
  // The environment is asked first, with the clone's own target folder as root. Its answer
  // supplies the session and overrides the caller's project, so "other" becomes "p2". The numeric
  // `stderr` is left out of the result.
  const { host, requests, lastBody } = createRoutedHost({
    "POST /v1/execution-environments/e2/control-context": {
      root: "/src",
      sessionId: "control",
      projectId: "p2",
    },
    [post("git-operation")]: { ok: false, code: "auth", stderr: 7 },
  });
  const clone = {
    operation: "clone",
    cwd: "/src/app",
    executionEnvironmentId: "e2",
    projectId: "other",
  };
  expect(await host.machines.runGitOperation("m1", clone)).toEqual({ ok: false, code: "auth" });
  expect(requests.map(({ body }) => body)).toEqual([
    { root: "/src/app" },
    { ...clone, projectId: "p2", sessionId: "control" },
  ]);
  // Folder, environment and project are taken from the session, so the caller's "other" is
  // replaced by "p1".
  await host.sessions.runGitOperation("s1", { operation: "fetch", projectId: "other" });
  expect(lastBody()).toEqual({
    operation: "fetch",
    cwd: "/work/app",
    executionEnvironmentId: "e1",
    projectId: "p1",
    sessionId: "s1",
  });
  await expect(host.sessions.runGitOperation("s1", clone)).rejects.toThrow(
    "Clone through the machine Git operation",
  );
  await expect(host.machines.runGitOperation("m1", { operation: "push" })).rejects.toThrow(
    "limited to clone",
  );
});

describe("untracked line counts", () => {
  test("are batched into bounded commands, without names that cmd.exe would expand", () => {
    const paths = Array.from({ length: 60 }, (_, index) => `file ${index}`);
    // Joined together, the batches must give back all 60 usable paths in their order, with only
    // "%PATH%" missing.
    const batches = buildUntrackedNumstatBatches(["%PATH%", ...paths], true);
    expect(batches.length).toBeGreaterThan(1);
    expect(batches.flatMap((batch) => batch.paths)).toEqual(paths);
    expect(Math.max(...batches.map(({ command }) => command.length))).toBeLessThanOrEqual(6000);
  });

  test("survive an empty block and a marker inside a file name", () => {
    const block = (index: number, text: string) =>
      `\nM_BEGIN_${index}__\n${text}\nM_END_${index}__\n`;
    // Blocks are matched to paths by index: block 1 counts for "b", whatever name it holds. That
    // name contains its own end marker, so stopping at the first marker would cut the record
    // short. The empty and the junk block give no entry, while the binary one gives zeros.
    const output =
      block(0, "") +
      block(1, "2\t0\t\0/dev/null\0x\nM_END_1__\ny\0") +
      block(2, "junk\0") +
      block(3, "-\t-\tbinary\0");
    expect([...parseUntrackedNumstatBatch(output, "M", ["a", "b", "c", "d"])]).toEqual([
      ["b", { added: 2, removed: 0 }],
      ["d", { added: 0, removed: 0 }],
    ]);
  });
});

// Each operation would normally send a second request: the clone after its context, and the
// snapshot to narrow an unscoped status.
test.each<[string, object, (host: StandaloneZanvoZodaHost) => Promise<unknown>]>([
  [
    "POST /v1/execution-environments/e2/control-context",
    { root: "/src" },
    (host) =>
      host.machines.runGitOperation("m1", { operation: "clone", executionEnvironmentId: "e2" }),
  ],
  [
    post("git-status"),
    gitStatus("", { workspaceScoped: false }),
    (host) => host.sessions.getGitSnapshot("s1"),
  ],
])("no request follows %s once the account has changed", async (line, response, run) => {
  const held = heldRoute(response);
  const { host, lines } = createRoutedHost({ [line]: held.route });
  const running = run(host);
  await held.reached;
  // The account is cleared while the first response is still held, so the check has to happen
  // after that response arrives.
  host.clearAccountData();
  held.release();
  await expect(running).rejects.toThrow("The active account changed");
  expect(lines()).toEqual([line]);
});
