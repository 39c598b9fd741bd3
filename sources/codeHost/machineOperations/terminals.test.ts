import { FakeSocket } from "@zanvo/zoda/terminal/testing/fakeSocket";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ZanvoZodaHostOptions } from "../hostOptions";
import { createRoutedHost, heldRoute } from "../testing/routedHost";

const post = (operation: string) => `POST /v1/machines/m1/${operation}`;

let sockets: FakeSocket[] = [];

function createTerminalHost(options?: ZanvoZodaHostOptions) {
  let opened = 0;
  return createRoutedHost(
    {
      [post("control-context")]: { root: "/root", sessionId: "control" },
      [post("pty-start")]: () => ({ ptyId: `t${++opened}` }),
      [post("pty-input-ticket")]: { ticket: "T" },
      [post("pty-write")]: {},
      [post("pty-kill")]: {},
    },
    options,
  );
}

beforeEach(() => {
  sockets = [];
  vi.stubGlobal(
    "WebSocket",
    class extends FakeSocket {
      constructor() {
        super();
        sockets.push(this);
        queueMicrotask(() => this.open());
      }
    },
  );
});
afterEach(() => vi.unstubAllGlobals());

test("input takes the socket, and is refused once the socket stopped", async () => {
  const { host, requests, lines, showError } = createTerminalHost();
  expect(await host.machines.openTerminal("m1", { cwd: "~/a" })).toEqual({
    terminalId: "t1",
    cwd: ".",
    shell: "default",
    mode: "pty",
    cols: 80,
    rows: 24,
  });
  expect(requests[1]?.body).toEqual({
    cwd: "/root/a",
    shell: null,
    sessionId: "control",
    workspaceId: null,
    windowId: null,
  });
  await host.machines.writeTerminal("m1", "t1", "ls");
  expect(sockets[0]?.send).toHaveBeenCalledWith("ls");

  sockets[0]?.receive('{"error":"Gone."}');
  await expect(host.machines.writeTerminal("m1", "t1", "x")).rejects.toThrow("Gone.");
  expect(showError).toHaveBeenCalledWith("Terminal input stopped.", new Error("Gone."));
  expect(lines()).not.toContain(post("pty-write"));
});

test("without a ticket, or for another session's terminal, input goes by request", async () => {
  const { host, routes, lines } = createTerminalHost();
  await host.sessions.openTerminal("s1", { sessionId: "other" });
  routes[post("pty-input-ticket")] = () => new Response("", { status: 500 });
  await host.sessions.openTerminal("s1");
  await host.sessions.writeTerminal("s1", "t1", "a");
  await host.sessions.writeTerminal("s1", "t2", "b");
  expect(lines().filter((line) => line === post("pty-write"))).toHaveLength(2);
});

test("a machine authorizes each operation on a terminal that this host did not open", async () => {
  const { host, routes, lines } = createTerminalHost();
  routes[post("pty-resize")] = {};
  async function operationsFor(terminalId: string): Promise<string[]> {
    const earlier = lines().length;
    await host.machines.writeTerminal("m1", terminalId, "ls");
    await host.machines.resizeTerminal("m1", terminalId, 100, 30);
    await host.machines.closeTerminal("m1", terminalId, "SIGTERM");
    return lines().slice(earlier);
  }
  await host.machines.openTerminal("m1");
  expect(await operationsFor("t1")).toEqual(["pty-resize", "pty-kill"].map(post));
  // Closing made the host forget the terminal.
  expect(await operationsFor("t1")).toEqual(
    ["pty-write", "pty-resize", "pty-kill"].flatMap((name) => ["control-context", name]).map(post),
  );
});

test("a missing terminal is forgiven on resize only", async () => {
  const { host, routes } = createTerminalHost();
  routes[post("pty-resize")] = { ok: false, error: "PTY_NOT_FOUND" };
  routes[post("pty-write")] = { ok: false, error: "PTY_NOT_FOUND" };
  expect(await host.sessions.resizeTerminal("s1", "t9", 1, 1)).toEqual({
    terminalId: "t9",
    success: true,
  });
  await expect(host.sessions.writeTerminal("s1", "t9", "x")).rejects.toThrow("PTY_NOT_FOUND");
});

test("a session's terminals are closed with one cleanup, named ones one by one", async () => {
  const { host, routes, lastBody } = createTerminalHost();
  routes[post("pty-cleanup")] = { ptyIds: ["t1", ""] };
  await host.sessions.openTerminal("s1");
  await host.sessions.openTerminal("s1");
  expect(await host.sessions.closeTerminals("s1", { reason: "private" })).toEqual({
    terminalIds: ["t1"],
    count: 1,
  });
  expect(lastBody()).toEqual({
    ptyId: null,
    sessionId: "s1",
    machineId: "m1",
    workspaceId: null,
    windowId: null,
    signal: null,
  });
  expect(sockets.map(({ readyState }) => readyState)).toEqual([3, 1]);

  expect(await host.machines.closeTerminals("m2", { terminalIds: ["t2"] })).toEqual({
    terminalIds: [],
    count: 0,
  });
  expect(await host.machines.closeTerminals("m1", { terminalIds: ["t2"] })).toEqual({
    terminalIds: ["t2"],
    count: 1,
  });
});

test("closing one window's terminals spares those of another", async () => {
  const { host, routes, lastBody } = createTerminalHost();
  routes[post("pty-cleanup")] = {};
  await host.sessions.openTerminal("s1", { windowId: "left" });
  await host.sessions.openTerminal("s1", { windowId: "right" });
  await host.sessions.closeTerminals("s1", { windowId: "right" });
  expect(lastBody()).toMatchObject({ ptyId: "t2", windowId: "right" });
});

test("no socket stays open after the account is cleared, not even one still connecting", async () => {
  const { host, routes, showError } = createTerminalHost();
  await host.sessions.openTerminal("s1");
  const held = heldRoute({ ticket: "T" });
  routes[post("pty-input-ticket")] = held.route;
  const opening = host.sessions.openTerminal("s1");
  await held.reached;
  host.clearAccountData();
  held.release();
  await expect(opening).rejects.toThrow("The active account changed");
  expect(sockets.map(({ readyState }) => readyState)).toEqual([3, 3]);
  expect(showError).not.toHaveBeenCalled();
});

test("a host without a transport opens no terminal and has none to close", async () => {
  const { host } = createTerminalHost({ serverPersistence: false });
  await expect(host.sessions.openTerminal("s1")).rejects.toThrow(
    "Machine terminal sessions requires",
  );
  expect(await host.machines.closeTerminals("m1", { terminalIds: ["t1"] })).toEqual({
    terminalIds: [],
    count: 0,
  });
});

test("closing named terminals stops when the account changes", async () => {
  const held = heldRoute({});
  const { host, lines } = createRoutedHost({ [post("pty-kill")]: held.route });
  const closing = host.machines.closeTerminals("m1", { terminalIds: ["t1", "t2"] });
  await held.reached;
  host.clearAccountData();
  held.release();
  expect(await closing).toEqual({ terminalIds: ["t1"], count: 1 });
  expect(lines()).toHaveLength(1);
});

test("a terminal is neither typed into nor closed through another machine", async () => {
  const { host, lines } = createTerminalHost();
  await host.machines.openTerminal("m1");
  await expect(host.machines.writeTerminal("m2", "t1", "ls")).rejects.toThrow();
  await host.machines.closeTerminals("m2", { terminalIds: ["t1"] });
  expect(sockets[0]?.send).not.toHaveBeenCalled();
  expect(lines().filter((line) => line.includes("/m2/"))).toEqual([
    "POST /v1/machines/m2/control-context",
  ]);
});

test("no input ticket is requested for a terminal of the previous account", async () => {
  const held = heldRoute({ ptyId: "t1" });
  const { host, lines } = createRoutedHost({ [post("pty-start")]: held.route });
  const opening = host.sessions.openTerminal("s1");
  await held.reached;
  host.clearAccountData();
  held.release();
  await expect(opening).rejects.toThrow("The active account changed");
  expect(lines()).toEqual([post("pty-start")]);
});

test("input for a tunnelled server never takes a socket outside the tunnel", async () => {
  const fetch = vi.fn(async () => Response.json({ ptyId: "t1", ticket: "T" }));
  const { host } = createTerminalHost({ p2pTunnel: { fetch } });
  await host.sessions.openTerminal("s1");
  expect(fetch).toHaveBeenCalledOnce();
  expect(sockets).toEqual([]);
});
