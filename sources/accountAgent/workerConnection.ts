import {
  getAccountHttpTransport,
  sendNativeAccountHttp,
} from "@zanvo/zoda/authV3/account/accountHttpTransport";
import { withTimeLimit } from "@zanvo/zoda/lib/abort";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { hasDesktopShell } from "@zanvo/zoda/platform/target";
import { PORT_RESET } from "./agentErrors";
import type { AccountWorkerPort } from "./workerPort";
import {
  type AccountSessionSnapshot,
  type NativeFetchEvent,
  parseWorkerMessage,
  WORKER_OPERATION_FAILED,
  type WorkerCommand,
  type WorkerReply,
} from "./workerProtocol";

export interface WorkerConnectionListener {
  /** Called for any message at all. */
  onSignOfLife(): void;
  onSnapshot(snapshot: AccountSessionSnapshot): void;
}

interface PendingCall {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/**
 * One port to the worker, from its opening to its closing. A reconnection makes a new instance, so
 * nothing that began on an old port can reach the new one.
 */
export class WorkerConnection {
  private readonly pending = new Map<number, PendingCall>();
  private readonly stopListening: () => void;
  private readonly nativeHttpConfigured: Promise<void> | null;
  private nativeHttpOrigin: string | null = null;
  private closed = false;

  constructor(
    private readonly port: AccountWorkerPort,
    private readonly listener: WorkerConnectionListener,
  ) {
    this.stopListening = port.subscribe((data) => this.receive(data));
    this.nativeHttpConfigured = hasDesktopShell() ? this.configureNativeHttp() : null;
    // The calls that wait for the configuration report its failure.
    this.nativeHttpConfigured?.catch(() => undefined);
  }

  get isDedicated(): boolean {
    return this.port.isDedicated;
  }

  async call(id: number, request: WorkerCommand, timeoutMs: number): Promise<unknown> {
    if (this.nativeHttpConfigured) await this.nativeHttpConfigured;
    if (this.closed) throw new Error(PORT_RESET);
    const reply = new Promise<unknown>((resolve, reject) => {
      this.pending.set(id, { resolve, reject });
      try {
        this.port.post({ id, ...request });
      } catch (error) {
        reject(error instanceof Error ? error : new Error(messageOf(error)));
      }
    });
    try {
      return await withTimeLimit(
        reply,
        timeoutMs,
        () => new Error(`Account session RPC timed out: ${request.command}`),
      );
    } finally {
      this.pending.delete(id);
    }
  }

  /** Posts a command at once and ignores its outcome, for a port that is about to close. */
  notify(id: number, request: WorkerCommand): void {
    quietly(() => this.port.post({ id, ...request }));
  }

  /** Rejects every waiting call with `reason`. A dedicated worker stops, and its account closes with it. */
  close(reason: string): void {
    this.closed = true;
    this.stopListening();
    quietly(() => this.port.post({ command: "disconnect" }));
    quietly(() => this.port.close());
    for (const call of this.pending.values()) call.reject(new Error(reason));
    this.pending.clear();
  }

  private receive(data: unknown): void {
    this.listener.onSignOfLife();
    const message = parseWorkerMessage(data);
    if (!message) return;
    if ("id" in message) this.settle(message);
    else if (message.event === "state") this.listener.onSnapshot(message.snapshot);
    else quietly(() => this.relayNativeFetch(message));
  }

  private settle({ id, ok, result, error }: WorkerReply): void {
    const call = this.pending.get(id);
    if (ok) call?.resolve(result);
    else call?.reject(new Error(error || WORKER_OPERATION_FAILED));
  }

  private async configureNativeHttp(): Promise<void> {
    const transport = await getAccountHttpTransport();
    if (this.closed) throw new Error(PORT_RESET);
    this.nativeHttpOrigin = transport?.origin ?? null;
    this.port.post({ command: "configure-native-http", origin: this.nativeHttpOrigin });
  }

  /** A worker cannot call the desktop shell, so the window sends the request on its behalf. */
  private async relayNativeFetch({ requestId, request }: NativeFetchEvent): Promise<void> {
    if (this.nativeHttpOrigin === null) return;
    const outcome = await sendNativeAccountHttp(request).then(
      (response) => ({ response }),
      () => ({ error: "Native account request failed." }),
    );
    if (!this.closed) this.port.post({ command: "native-fetch-response", requestId, ...outcome });
  }
}
