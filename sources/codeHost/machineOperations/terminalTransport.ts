/** The terminal transports: over a daemon's operations and over the server's routes. */
import { asArray, asRecord, firstString, isFiniteNumber, numberOr } from "@zanvo/zoda/lib/records";
import type {
  MachineTerminal,
  TerminalAck,
  TerminalCleanupResult,
  TerminalStartOptions,
  TerminalTransport,
} from "@zanvo/zoda/records/terminal";
import type { HostContext } from "../hostContext";
import { postToMachine, successfulResponse } from "./machineRoutes";

export interface DaemonTerminalOperations extends Omit<TerminalTransport, "mode" | "start"> {
  start(machineId: string, options: TerminalStartOptions): Promise<Omit<MachineTerminal, "mode">>;
}

export function createDaemonTerminalTransport(
  operations: DaemonTerminalOperations,
): TerminalTransport {
  return {
    mode: "pty",
    start: async (machineId, options) => ({
      ...(await operations.start(machineId, options)),
      mode: "pty",
    }),
    write: (...args) => operations.write(...args),
    resize: (...args) => operations.resize(...args),
    kill: (...args) => operations.kill(...args),
    cleanup: operations.cleanup?.bind(operations),
  };
}

export function isCommandTerminalSessionTransport(
  transport: Pick<TerminalTransport, "mode">,
): boolean {
  return transport.mode === "command" && "runCommand" in transport;
}

export function createServerTerminalTransport(context: HostContext): TerminalTransport {
  return createDaemonTerminalTransport({
    async start(
      machineId,
      {
        cwd = null,
        shell = null,
        cols,
        rows,
        sessionId = null,
        workspaceId = null,
        windowId = null,
      },
    ) {
      const body = { cwd, shell, cols, rows, sessionId, workspaceId, windowId };
      return normalizeServerTerminalCreateResult(
        await postToMachine(context, machineId, "pty-start", body),
      );
    },
    write: async (machineId, ptyId, data) =>
      normalizeServerTerminalAckResult(
        await postToMachine(context, machineId, "pty-write", { ptyId, data }),
        ptyId,
      ),
    resize: async (machineId, ptyId, cols, rows) =>
      normalizeServerTerminalResizeResult(
        await postToMachine(context, machineId, "pty-resize", { ptyId, cols, rows }),
        ptyId,
      ),
    kill: async (machineId, ptyId, signal) =>
      normalizeServerTerminalAckResult(
        await postToMachine(context, machineId, "pty-kill", { ptyId, signal }),
        ptyId,
      ),
    async cleanup(machineId, filter) {
      const body = await postToMachine(context, machineId, "pty-cleanup", {
        // Without a single id the machine cleans up by session, window and machine.
        ptyId: filter.terminalIds?.length === 1 ? filter.terminalIds[0] : null,
        sessionId: filter.sessionId ?? null,
        machineId: filter.machineId ?? machineId,
        workspaceId: null,
        windowId: filter.windowId ?? null,
        signal: filter.signal ?? null,
      });
      return normalizeServerTerminalCleanupResult(body);
    },
  });
}

/** A window can be resized just after its shell exited, so a missing terminal is no failure here. */
export function normalizeServerTerminalResizeResult(
  body: unknown,
  terminalId: string,
): TerminalAck {
  const response = asRecord(body);
  const isMissing = /^(?:pty|terminal)(?: |[_-]+)not(?: |[_-]+)found$/i.test(
    firstString(response.error)?.trim() ?? "",
  );
  return normalizeServerTerminalAckResult(
    isMissing ? { ...response, ok: true, success: true } : response,
    terminalId,
  );
}

function normalizeServerTerminalAckResult(body: unknown, terminalId: string): TerminalAck {
  const response = successfulResponse(body, "Terminal operation failed.");
  return {
    terminalId: firstString(response.terminalId, response.ptyId) ?? terminalId,
    success: true,
  };
}

function normalizeServerTerminalCreateResult(body: unknown): Omit<MachineTerminal, "mode"> {
  const response = successfulResponse(body, "Failed to open terminal session.");
  const terminalId = firstString(response.terminalId, response.ptyId);
  if (!terminalId) throw new Error("Terminal create response did not include a terminalId.");
  const { pid } = response;
  return {
    terminalId,
    ...(isFiniteNumber(pid) && { pid }),
    cwd: firstString(response.cwd) ?? ".",
    shell: firstString(response.shell) ?? "default",
    cols: numberOr(response.cols, 80),
    rows: numberOr(response.rows, 24),
  };
}

function normalizeServerTerminalCleanupResult(body: unknown): TerminalCleanupResult {
  const response = successfulResponse(body, "Terminal cleanup failed.");
  const terminalIds = asArray([response.ptyIds, response.terminalIds].find(Array.isArray)).filter(
    (id): id is string => typeof id === "string" && id !== "",
  );
  return { terminalIds, count: numberOr(response.count, terminalIds.length) };
}
