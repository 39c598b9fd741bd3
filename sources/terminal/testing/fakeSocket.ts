/*
 * Stands in for a WebSocket: open, receive and close set the state and synchronously call the
 * handler that is assigned at that moment, while send merely records its calls.
 */
import { vi } from "vitest";
import type { TerminalSocket } from "../inputStream";

/** A socket that the test opens and feeds. */
export class FakeSocket implements TerminalSocket {
  readyState: TerminalSocket["readyState"] = 0;
  onopen: TerminalSocket["onopen"] = null;
  onmessage: TerminalSocket["onmessage"] = null;
  onerror: TerminalSocket["onerror"] = null;
  onclose: TerminalSocket["onclose"] = null;
  readonly send = vi.fn();

  open(): void {
    this.readyState = 1;
    this.emit(this.onopen, {});
  }

  receive(data: string): void {
    this.emit(this.onmessage, { data });
  }

  close(): void {
    // Skips the closing state 2, and fires onclose on every call.
    this.readyState = 3;
    this.emit(this.onclose, {});
  }

  /**
   * An event whose handler is still null is lost, not queued.
   */
  private emit(handler: CallableFunction | null, event: object): void {
    if (handler) Reflect.apply(handler, this, [event]);
  }
}
