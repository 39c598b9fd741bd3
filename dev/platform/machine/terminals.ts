/** Terminals that print what is typed into them. No shell runs behind them. */
import type { WebSocket } from "ws";
import { newId } from "../sessions/routes";
import type { Publish } from "../sessions/storedSession";

export interface TerminalOptions {
  readonly cwd: string;
  readonly cols: number;
  readonly rows: number;
  readonly sessionId?: string | null;
  readonly windowId?: string | null;
}

/**
 * A field that is null, absent or empty does not restrict the choice. The signal selects nothing;
 * it is passed on to kill.
 */
export interface TerminalFilter {
  readonly ptyId?: string | null;
  readonly sessionId?: string | null;
  readonly windowId?: string | null;
  readonly signal?: string | null;
}

/**
 * Declares cols and rows anew without readonly, because resize changes them in place.
 */
interface Terminal extends Omit<TerminalOptions, "cols" | "rows"> {
  readonly ptyId: string;
  cols: number;
  rows: number;
  seq: number;
}

export class Terminals {
  /**
   * Holds a terminal from start until kill; being in this map is what makes it usable.
   */
  readonly open = new Map<string, Terminal>();
  private readonly tickets = new Map<string, string>();

  constructor(private readonly publish: Publish) {}

  /**
   * Returns a copy, which later calls of resize do not change.
   */
  start(options: TerminalOptions): object {
    const terminal = { ...options, ptyId: newId("pty"), seq: 0 };
    this.open.set(terminal.ptyId, terminal);
    return { ...terminal, shell: "echo" };
  }

  /**
   * Enter sends a lone carriage return, which would only move the cursor back to the line's start.
   * So "ls\r" is echoed as "ls\r\n", while an existing "\r\n" stays as it is.
   */
  write(ptyId: string, data: string): { ptyId: string } {
    const echo = data.replace(/\r(?!\n)/g, "\r\n");
    this.emit(this.require(ptyId), { event: "output", stream: "pty", data: echo });
    return { ptyId };
  }

  resize(ptyId: string, cols: number, rows: number): { ptyId: string } {
    Object.assign(this.require(ptyId), { cols, rows });
    return { ptyId };
  }

  kill(ptyId: string, signal?: string | null): { ptyId: string } {
    // The exit event goes out before the removal, since require throws for a terminal that is
    // gone.
    this.emit(this.require(ptyId), { event: "exit", exitZoda: null, signal: signal ?? "SIGTERM" });
    this.open.delete(ptyId);
    return { ptyId };
  }

  /**
   * An empty filter ends all open terminals.
   */
  cleanUp(filter: TerminalFilter): { ptyIds: string[] } {
    const ptyIds = [...this.open.values()]
      .filter((terminal) =>
        (["ptyId", "sessionId", "windowId"] as const).every(
          (field) => !filter[field] || filter[field] === terminal[field],
        ),
      )
      .map(({ ptyId }) => ptyId);
    for (const ptyId of ptyIds) this.kill(ptyId, filter.signal);
    return { ptyIds };
  }

  /** A browser's WebSocket carries no authorization, so a ticket stands for it, once. */
  issueTicket(ptyId: string): { ticket: string } {
    const ticket = crypto.randomUUID();
    // An unknown terminal throws here, before a ticket is stored.
    this.tickets.set(ticket, this.require(ptyId).ptyId);
    return { ticket };
  }

  acceptInput(socket: WebSocket, ticket: string): boolean {
    const ptyId = this.tickets.get(ticket);
    if (!ptyId) return false;
    // Removed on first use, so a second socket with the same ticket is turned down.
    this.tickets.delete(ticket);
    socket.on("message", (data) => {
      // The terminal may be killed while the socket is still connected. The check answers with an
      // error message where write would throw inside the event handler.
      if (this.open.has(ptyId)) this.write(ptyId, String(data));
      else socket.send(JSON.stringify({ error: "pty_not_found" }));
    });
    return true;
  }

  private require(ptyId: string): Terminal {
    const terminal = this.open.get(ptyId);
    if (!terminal) throw new Error("pty_not_found");
    return terminal;
  }

  /**
   * Numbers the events of each terminal separately, starting at 1, so their order can be told.
   */
  private emit(terminal: Terminal, fields: object): void {
    terminal.seq += 1;
    const { ptyId, seq, sessionId, windowId } = terminal;
    const payload = { type: "pty", ptyId, seq, sessionId, windowId, t: Date.now(), ...fields };
    this.publish({ type: "pty", payload });
  }
}
