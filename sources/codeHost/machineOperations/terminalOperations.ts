/** The terminal operations of the machines group and of the sessions group. */
import type { TerminalOperations } from "@zanvo/zoda/host/hostGroups";
import type { HostContext } from "../hostContext";
import type { GetSessionRuntime } from "../sessionsGroup/sessionRuntime";
import { resolveMachineControlPath } from "./machinePaths";
import { fetchControlContext } from "./machineRoutes";
import type { TrackedTerminals } from "./trackedTerminals";

export function createMachineTerminals(
  context: HostContext,
  terminals: TrackedTerminals,
): TerminalOperations {
  const isTrackedOn = (machineId: string, terminalId: string): boolean =>
    terminals.get(terminalId)?.machineId === machineId;

  /** A terminal that this host opened on the machine was authorized then. */
  async function authorize(machineId: string, terminalId: string): Promise<void> {
    if (context.serverPersistence && !isTrackedOn(machineId, terminalId))
      await fetchControlContext(context, machineId);
  }

  return {
    async openTerminal(machineId, options = {}) {
      if (!context.serverPersistence || options.sessionId)
        return terminals.open(machineId, options);
      const { root, sessionId } = await fetchControlContext(context, machineId);
      return terminals.open(machineId, {
        ...options,
        sessionId,
        cwd: resolveMachineControlPath(root, options.cwd ?? root),
      });
    },
    async writeTerminal(machineId, terminalId, data) {
      if (isTrackedOn(machineId, terminalId))
        return terminals.writeTracked(machineId, terminalId, data);
      await authorize(machineId, terminalId);
      return terminals.transport.write(machineId, terminalId, data);
    },
    async resizeTerminal(machineId, terminalId, cols, rows) {
      await authorize(machineId, terminalId);
      return terminals.transport.resize(machineId, terminalId, cols, rows);
    },
    async closeTerminal(machineId, terminalId, signal) {
      await authorize(machineId, terminalId);
      return terminals.close(machineId, terminalId, signal);
    },
    closeTerminals: (machineId, filter) => terminals.closeMany(machineId, filter),
  };
}

export function createSessionTerminals(
  getSessionRuntime: GetSessionRuntime,
  terminals: TrackedTerminals,
): TerminalOperations {
  return {
    async openTerminal(sessionId, options = {}) {
      const { machineId, cwd } = await getSessionRuntime(sessionId);
      return terminals.open(machineId, {
        ...options,
        cwd: options.cwd ?? cwd,
        sessionId: options.sessionId ?? sessionId,
      });
    },
    async writeTerminal(sessionId, terminalId, data) {
      const tracked = terminals.get(terminalId);
      if (tracked?.sessionId === sessionId)
        return terminals.writeTracked(tracked.machineId, terminalId, data);
      const { machineId } = await getSessionRuntime(sessionId);
      return terminals.transport.write(machineId, terminalId, data);
    },
    async resizeTerminal(sessionId, terminalId, cols, rows) {
      const { machineId } = await getSessionRuntime(sessionId);
      return terminals.transport.resize(machineId, terminalId, cols, rows);
    },
    async closeTerminal(sessionId, terminalId, signal) {
      const { machineId } = await getSessionRuntime(sessionId);
      return terminals.close(machineId, terminalId, signal);
    },
    async closeTerminals(sessionId, filter) {
      const { machineId } = await getSessionRuntime(sessionId);
      return terminals.closeMany(machineId, { ...filter, sessionId });
    },
  };
}
