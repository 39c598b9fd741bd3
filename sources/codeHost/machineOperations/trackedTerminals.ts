/** The terminals that one host opened, with the input socket of each. */
import { asRecord, firstString } from "@zanvo/zoda/lib/records";
import type {
  MachineTerminal,
  TerminalAck,
  TerminalCleanupResult,
  TerminalCloseFilter,
  TerminalStartOptions,
  TerminalTransport,
} from "@zanvo/zoda/records/terminal";
import {
  connectTerminalInputStream,
  type TerminalInputStream,
} from "@zanvo/zoda/terminal/inputStream";
import { type HostContext, isCurrentOwner } from "../hostContext";
import { WriteOutcomeUnknownError } from "../syncClient/readContext";
import { postToMachine } from "./machineRoutes";
import { machineTransportError } from "./machineRpc";
import { createServerTerminalTransport } from "./terminalTransport";

export interface TrackedTerminal {
  readonly machineId: string;
  readonly sessionId: string | null;
  readonly windowId: string | null;
}

export class TrackedTerminals {
  private readonly terminals = new Map<string, TrackedTerminal>();
  private readonly inputStreams = new Map<string, TerminalInputStream>();
  private readonly available: TerminalTransport | null;

  constructor(private readonly context: HostContext) {
    this.available =
      context.options.terminalTransport ??
      (context.serverPersistence ? createServerTerminalTransport(context) : null);
  }

  /** Throws on a host that has none. */
  get transport(): TerminalTransport {
    if (!this.available) throw machineTransportError("terminal sessions");
    return this.available;
  }

  get(terminalId: string): TrackedTerminal | undefined {
    return this.terminals.get(terminalId);
  }

  /** Resolves once the input socket is up or has failed, so that the first write finds it. */
  async open(machineId: string, options: TerminalStartOptions): Promise<MachineTerminal> {
    const owner = this.context.readCurrentOwnerScope();
    const assertOwner = (): void => {
      if (!isCurrentOwner(this.context, owner)) throw new WriteOutcomeUnknownError();
    };
    const terminal = await this.transport.start(machineId, options);
    assertOwner();
    const { terminalId } = terminal;
    const tracked = {
      machineId,
      sessionId: options.sessionId ?? null,
      windowId: options.windowId ?? null,
    };
    this.forget(terminalId);
    this.terminals.set(terminalId, tracked);

    // Without a socket, input travels as one request per write.
    const stream = await this.connectInput(machineId, terminalId).catch(() => null);
    const isWanted =
      this.terminals.get(terminalId) === tracked && isCurrentOwner(this.context, owner);
    if (stream && isWanted) this.inputStreams.set(terminalId, stream);
    else stream?.close();
    assertOwner();
    return terminal;
  }

  /** A stopped socket fails the write. Falling back could deliver input after some that was lost. */
  async writeTracked(machineId: string, terminalId: string, data: string): Promise<TerminalAck> {
    const stream = this.inputStreams.get(terminalId);
    if (!stream) return this.transport.write(machineId, terminalId, data);
    stream.write(data);
    return { terminalId, success: true };
  }

  async close(machineId: string, terminalId: string, signal?: string): Promise<TerminalAck> {
    const ack = await this.transport.kill(machineId, terminalId, signal);
    this.forget(terminalId);
    return ack;
  }

  async closeMany(
    machineId: string,
    filter: TerminalCloseFilter = {},
  ): Promise<TerminalCleanupResult> {
    const ids = this.matchingIds(machineId, filter);
    if (this.available?.cleanup && !filter.terminalIds?.length) {
      const result = await this.available.cleanup(machineId, {
        ...filter,
        machineId: filter.machineId ?? machineId,
        terminalIds: ids.length > 0 ? ids : undefined,
      });
      for (const id of result.terminalIds) this.forget(id);
      return result;
    }
    const owner = this.context.readCurrentOwnerScope();
    const closed: string[] = [];
    for (const id of ids) {
      if (!isCurrentOwner(this.context, owner)) break;
      const ack = await this.close(machineId, id, filter.signal).catch(() => null);
      if (ack) closed.push(id);
    }
    return { terminalIds: closed, count: closed.length };
  }

  closeInputStreams(): void {
    for (const stream of this.inputStreams.values()) stream.close();
    this.inputStreams.clear();
  }

  private matchingIds(machineId: string, filter: TerminalCloseFilter): string[] {
    if (filter.terminalIds?.length) {
      return filter.terminalIds.filter(
        (id) => (this.terminals.get(id)?.machineId ?? machineId) === machineId,
      );
    }
    const matches = (terminal: TrackedTerminal): boolean =>
      terminal.machineId === machineId &&
      (["sessionId", "windowId", "machineId"] as const).every(
        (field) => !filter[field] || filter[field] === terminal[field],
      );
    return [...this.terminals].filter(([, terminal]) => matches(terminal)).map(([id]) => id);
  }

  private forget(terminalId: string): void {
    this.inputStreams.get(terminalId)?.close();
    this.inputStreams.delete(terminalId);
    this.terminals.delete(terminalId);
  }

  /** Only a host that talks to its server directly can open a socket to it. */
  private async connectInput(
    machineId: string,
    ptyId: string,
  ): Promise<TerminalInputStream | null> {
    const { options, api, reportError } = this.context;
    if (options.p2pTunnel || options.terminalTransport || typeof WebSocket === "undefined")
      return null;
    const ticket = firstString(
      asRecord(await postToMachine(this.context, machineId, "pty-input-ticket", { ptyId })).ticket,
    );
    if (!ticket) return null;
    return connectTerminalInputStream(api.getServerUrl(), machineId, ticket, (reason) =>
      reportError("Terminal input stopped.", new Error(reason)),
    );
  }
}
