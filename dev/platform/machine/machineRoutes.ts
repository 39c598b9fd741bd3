/** The routes through which an account works with the files, git and terminals of its own machine. */
import { basename } from "node:path";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import * as v from "valibot";
import { Refusal } from "../refusal";
import type { HostedAccount } from "../sessions/hostedAccount";
import type { AccountRoutes, Call } from "../sessions/routes";
import { gitDiff, gitStatus, runCommand, searchContent } from "./git";
import type { LocalMachine } from "./localMachine";

type MachineAccount = HostedAccount<LocalMachine>;
type Handler = (call: Call<MachineAccount>) => Promise<object>;

const text = v.string();
const maybeText = v.nullish(text);
const size = (fallback: number) => v.nullish(v.number(), fallback);

const OPERATIONS: Readonly<Record<string, Handler>> = {
  "control-context": operation({}, (machine, _body, { workspaces }) => ({
    machineId: machine.id,
    root: machine.folder.root,
    sessionId: `control_${machine.id}`,
    projectId: workspaces.project.id,
  })),
  "browse-directory": operation({ path: text }, async ({ files, folder }, { path }) => ({
    path: folder.resolve(path),
    entries: await files.list(path),
  })),
  "list-directory": operation({ path: text }, async ({ files }, { path }) => ({
    entries: await files.list(path),
  })),
  "get-directory-tree": operation(
    { path: text, maxDepth: size(8), maxEntries: size(1000) },
    async ({ files }, { path, maxDepth, maxEntries }) => ({
      root: await files.tree(path, maxDepth, maxEntries),
    }),
  ),
  "create-directory": operation({ parentPath: text, name: text }, ({ files }, body) =>
    files.createDirectory(body.parentPath, body.name),
  ),
  "delete-path": operation({ path: text }, ({ files }, { path }) => files.delete(path)),
  "rename-path": operation({ fromPath: text, toPath: text }, ({ files }, body) =>
    files.rename(body.fromPath, body.toPath),
  ),
  "copy-path": operation({ fromPath: text, toPath: text }, ({ files }, body) =>
    files.copy(body.fromPath, body.toPath),
  ),
  "read-file": operation({ path: text }, ({ files }, { path }) => files.read(path)),
  "write-file": operation(
    { path: text, content: text, encoding: v.literal("base64"), expectedHash: maybeText },
    ({ files }, { path, content, expectedHash }) =>
      files.write(path, Buffer.from(content, "base64"), expectedHash),
  ),
  "fs-watch": operation({ path: text }, ({ files }, { path }) => files.watch(path)),
  "fs-unwatch": operation({ watchId: text }, ({ files }, { watchId }) => files.unwatch(watchId)),

  ripgrep: operation({ args: v.array(text), cwd: maybeText }, ({ folder }, { args, cwd }) =>
    searchContent(folder, args, cwd),
  ),
  "run-command": operation({ command: text, cwd: maybeText }, ({ folder }, { command, cwd }) =>
    runCommand(folder, command, cwd),
  ),
  "git-status": operation({ cwd: maybeText }, ({ folder }, { cwd }) => gitStatus(folder, cwd)),
  "git-diff": operation({ path: text, cwd: maybeText }, ({ folder }, { path, cwd }) =>
    gitDiff(folder, path, cwd),
  ),
  "git-operation": operation({}, () => ({
    ok: false,
    code: "no_remote",
    error: "The local platform reaches no remote repository.",
  })),

  "pty-start": operation(
    { cwd: maybeText, cols: size(80), rows: size(24), sessionId: maybeText, windowId: maybeText },
    ({ terminals, folder }, body) => terminals.start({ ...body, cwd: folder.resolve(body.cwd) }),
  ),
  "pty-write": operation({ ptyId: text, data: text }, ({ terminals }, { ptyId, data }) =>
    terminals.write(ptyId, data),
  ),
  "pty-resize": operation({ ptyId: text, cols: v.number(), rows: v.number() }, (machine, body) =>
    machine.terminals.resize(body.ptyId, body.cols, body.rows),
  ),
  "pty-input-ticket": operation({ ptyId: text }, ({ terminals }, { ptyId }) =>
    terminals.issueTicket(ptyId),
  ),
  "pty-kill": operation({ ptyId: text, signal: maybeText }, ({ terminals }, { ptyId, signal }) =>
    terminals.kill(ptyId, signal),
  ),
  "pty-cleanup": operation(
    { ptyId: maybeText, sessionId: maybeText, windowId: maybeText, signal: maybeText },
    ({ terminals }, filter) => terminals.cleanUp(filter),
  ),
};

export const machineRoutes: AccountRoutes<MachineAccount> = {
  ...Object.fromEntries(
    Object.entries(OPERATIONS).map(([name, handle]) => [`POST /v1/machines/:id/${name}`, handle]),
  ),
  "GET /v1/machines/:id/browse-roots": (call) => {
    const { root } = ownMachine(call).folder;
    return { entries: [{ name: basename(root), path: root, kind: "directory" }] };
  },
};

/** A machine reports a failed operation in a successful response. */
function operation<Entries extends v.ObjectEntries>(
  entries: Entries,
  run: (
    machine: LocalMachine,
    body: v.InferOutput<v.ObjectSchema<Entries, undefined>>,
    account: MachineAccount,
  ) => Promise<object> | object,
): Handler {
  return async (call) => {
    const machine = ownMachine(call);
    const body = await call.body(v.object(entries));
    try {
      return { ok: true, success: true, ...(await run(machine, body, call.account)) };
    } catch (error) {
      return { ok: false, success: false, error: messageOf(error) };
    }
  };
}

function ownMachine({ account, param }: Call<MachineAccount>): LocalMachine {
  if (param("id") !== account.machine.id) throw new Refusal(404, "machine_not_found");
  return account.machine;
}
