/** What the stand-in itself promises. tests/sessions runs the client against it. */
import { existsSync, readFileSync, symlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from "vitest";
import { enrolMachine } from "./machine/enrolment";
import { startTestPlatform, type TestAccount, type TestPlatform } from "./testing/testPlatform";

/**
 * Shared by the tests below. Those that need an account without a key, or a platform to close,
 * make their own.
 */
let platform: TestPlatform;
let account: TestAccount;

beforeAll(async () => {
  platform = await startTestPlatform();
  account = await platform.createAccount();
  // The link points to the parent of the project folder, so "link/escaped" looks like an inside
  // path but resolves to a place outside.
  symlinkSync(dirname(account.machine.folder.root), join(account.machine.folder.root, "link"));
});
afterAll(() => platform.close());

/**
 * The default sender is read at each call, so it is the account that `beforeAll` has created by
 * then.
 */
function post(path: string, body: object, sender = account): Promise<Response> {
  return sender.fetch(path, { method: "POST", body: JSON.stringify(body) });
}

async function operate(operation: string, body: object): Promise<unknown> {
  return (await post(`/v1/machines/${account.machine.id}/${operation}`, body)).json();
}

it("keeps an account's machine and sessions from other accounts and from strangers", async () => {
  const other = await platform.createAccount();
  const listing = `/v1/machines/${account.machine.id}/list-directory`;
  // A signed-in stranger to the machine gets 404, as if it did not exist; a request without
  // credentials gets 401.
  expect((await post(listing, { path: "." }, other)).status).toBe(404);
  expect((await other.fetch(`/v1/sessions/${await account.startSession()}`)).status).toBe(404);
  expect((await fetch(platform.origin + listing, { method: "POST" })).status).toBe(401);
});

// The paths leave the folder by dots, by the link or by an absolute path, or they name git's own
// folder. That one is refused at any depth and in any letter case, with the same message, although
// it lies inside the project.
it.each(["../escaped", "link/escaped", "/tmp/escaped", ".git/config", "src/.GIT"])(
  "refuses to touch %s",
  async (path) => {
    const refusal = { ok: false, error: "The path is outside the project folder." };
    expect(await operate("write-file", { path, content: "", encoding: "base64" })).toMatchObject(
      refusal,
    );
    expect(await operate("read-file", { path })).toMatchObject(refusal);
    expect(await operate("copy-path", { fromPath: "README.md", toPath: path })).toMatchObject(
      refusal,
    );
    expect(await operate("run-command", { command: "git status", cwd: path })).toMatchObject(
      refusal,
    );
  },
);

// Beginning with an allowed git command is not enough: the second case chains another program, and
// the third sets a pager, which git would run as a program.
it.each([
  "touch made",
  "git status; touch made",
  "git -c core.pager=x status",
  "git switch --orphan",
])("does not run %j", async (command) => {
  expect(await operate("run-command", { command })).toMatchObject({ exitZoda: 127 });
});

it("lets a start wait until the machine has the content key", async () => {
  const fresh = await platform.createAccount({ enrolled: false });
  // Not awaited here, because the start resolves only after the enrolment below; waiting now would
  // block the test.
  const started = fresh.startSession();
  // Once the platform has logged the request, the empty list shows that the start is waiting and
  // not merely that it has yet to arrive.
  await vi.waitFor(() => expect(platform.requests.at(-1)?.accountId).toBe(fresh.accountId));
  expect(fresh.sessions.list()).toEqual([]);
  await enrolMachine(fresh.fetch, fresh.contentKey);
  expect(await started).toMatch(/^sess_/);
});

it("runs one turn for a message that is posted twice, and edits the real file once it is allowed", async () => {
  const id = await account.startSession();
  const encryption = await account.machine.encryptionOf(account.sessions.get(id));
  const content = await encryption.encryptRaw({
    role: "user",
    content: { type: "text", text: "Go" },
  });
  // Both posts carry the same `localId`, "a", which marks them as one message.
  const message = { explicitUserInputLocalIds: ["a"], messages: [{ localId: "a", content }] };
  await post(`/v3/sessions/${id}/messages`, message);
  await post(`/v3/sessions/${id}/messages`, message);
  await account.machine.settled();

  const allow = async (request_id: string) =>
    (
      await post(`/v1/agent-sessions/${id}/permission/answer`, { request_id, decision: "allow" })
    ).json();
  expect(await allow("zoda:bash:1")).toEqual({ ok: true });
  await account.machine.settled();
  // Request 1 has been answered, so a second answer finds nothing to allow. Request 2 would exist
  // if the repeated post had started another turn.
  expect(await allow("zoda:bash:1")).toEqual({ ok: false });
  expect(await allow("zoda:bash:2")).toEqual({ ok: false });
  expect(readFileSync(join(account.machine.folder.root, "src/greeting.ts"), "utf8")).toContain(
    '"Hello!"',
  );
});

it("removes its folders when it closes", async () => {
  const own = await startTestPlatform();
  // Closes the platform even if an expectation fails. When the test passes, `close` runs twice, so
  // it has to bear a second call.
  onTestFinished(() => own.close());
  const { root } = (await own.createAccount()).machine.folder;
  // Without this check, a folder that was never created would pass the last expectation too.
  expect(existsSync(root)).toBe(true);
  await own.close();
  expect(existsSync(root)).toBe(false);
});
