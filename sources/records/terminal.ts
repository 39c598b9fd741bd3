/**
 * Describes the messages exchanged with a machine about its terminals, and the transport that
 * carries them. `start` turns the options into a `MachineTerminal`, whose `terminalId` then
 * addresses `write`, `resize` and `kill`, together with the machine id. The acknowledgements hold
 * only success, so a failure has to arrive as a rejected promise.
 */
export interface TerminalStartOptions {
  readonly cwd?: string | null;
  readonly shell?: string | null;
  readonly cols?: number;
  readonly rows?: number;
  readonly sessionId?: string | null;
  readonly workspaceId?: string | null;
  readonly windowId?: string | null;
}

export interface MachineTerminal {
  readonly terminalId: string;
  readonly pid?: number;
  readonly cwd: string;
  readonly shell: string;
  readonly mode: "pty";
  readonly cols: number;
  readonly rows: number;
}

export interface TerminalAck {
  readonly terminalId: string;
  readonly success: true;
}

export interface TerminalCloseFilter {
  readonly sessionId?: string | null;
  readonly windowId?: string | null;
  readonly machineId?: string | null;
  readonly terminalIds?: readonly string[];
  /** A signal name such as "SIGTERM". */
  readonly signal?: string;
  /** Never sent to the machine. */
  readonly reason?: string;
}

export interface TerminalCleanupResult {
  readonly terminalIds: readonly string[];
  readonly count: number;
}

/** How a host reaches the terminals of machines. */
export interface TerminalTransport {
  readonly mode: "pty" | "command";
  start(machineId: string, options: TerminalStartOptions): Promise<MachineTerminal>;
  write(machineId: string, terminalId: string, data: string): Promise<TerminalAck>;
  resize(machineId: string, terminalId: string, cols: number, rows: number): Promise<TerminalAck>;
  kill(machineId: string, terminalId: string, signal?: string): Promise<TerminalAck>;
  /**
   * Optional, so a caller must test for it before use. It takes a filter where `kill` takes one
   * terminal id.
   */
  cleanup?(machineId: string, filter: TerminalCloseFilter): Promise<TerminalCleanupResult>;
}
