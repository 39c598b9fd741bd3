/** The steps that an agent's turn is made of, each written as the rows and events that a daemon sends. */
import type { SessionEncryption } from "@zanvo/sync";
import { delay, raceWithSignal } from "@zanvo/zoda/lib/abort";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import {
  type NotificationRecord,
  relaySessionNotification,
} from "../notifications/hubNotifications";
import type { PermissionAnswer } from "../sessions/hostedAccount";
import { newId } from "../sessions/routes";
import type { StoredSession } from "../sessions/storedSession";

/** What lasts from one turn of a session to the next. */
export interface SessionMemory {
  gates: number;
  streamSeq: number;
  commandsAllowed: boolean;
}

export interface TurnOptions {
  readonly accountId: string;
  readonly session: StoredSession;
  readonly encryption: SessionEncryption;
  readonly acceptedMessageId: string;
  readonly model: string;
  readonly permissionMode: string | null;
  readonly paceMs: number;
  readonly memory: SessionMemory;
  /** Aborted when the user stops the turn. */
  readonly signal: AbortSignal;
  readonly onWait: () => void;
}

export interface ToolCall {
  readonly name: string;
  readonly args: object;
  /** Makes the call wait for the user's permission, and says what for. */
  readonly asks?: string;
  run(): Promise<unknown>;
}

const PROVIDER_ID = "local";
const WORDS_PER_PIECE = 3;
const MAX_PIECES = 40;
const HEARTBEAT_MS = 10_000;
const UNGUARDED_MODES = ["bypassPermissions", "yolo"];

const RECORDED_ANSWERS = {
  allow: { result: "approved", decision: "approved" },
  allow_for_session: { result: "approved", decision: "approved_for_session" },
  allow_all_edits: { result: "approved", decision: "approved", mode: "acceptEdits" },
  deny: { result: "denied", decision: "denied" },
  abort: { result: "denied", decision: "abort" },
} as const;

export class Turn {
  /** The turn waits for an answer or a stop. */
  waits = false;
  private readonly id = newId("turn");
  private openGate: { readonly id: string; resolve(answer: PermissionAnswer): void } | null = null;
  private writtenCharacters = 0;

  constructor(private readonly options: TurnOptions) {}

  /** Frames the script with the turn's start and its receipt. */
  async run(script: () => Promise<void>): Promise<void> {
    const { accountId, session, acceptedMessageId, signal } = this.options;
    const marker = Buffer.from(acceptedMessageId).toString("base64url");
    const binding = { accountId, sessionId: session.id, acceptedMessageId, turnId: this.id };
    await this.write(
      { t: "turn-start", acceptedMessageId, zodaTurnBinding: { schemaVersion: 1, binding } },
      `daemon:code-turn-start:${marker}`,
    );
    let status = "completed";
    try {
      await script();
      await this.writeUsage();
    } catch (error) {
      status = signal.aborted ? "cancelled" : "failed";
      const notice = signal.aborted
        ? { zoda: "turn.stopped", presentation: "warning", text: "Turn stopped before finishing." }
        : { zoda: "turn.failed", presentation: "error", text: messageOf(error) };
      await this.write({ t: "service", ...notice });
    }
    const zodaTurnReceipt = { schemaVersion: 1, binding, executionOutcome: status };
    await this.write(
      { t: "turn-end", status, zodaTurnReceipt },
      `daemon:code-turn-receipt:${marker}`,
    );
  }

  answer(requestId: string, answer: PermissionAnswer): boolean {
    if (this.openGate?.id !== requestId) return false;
    this.openGate.resolve(answer);
    this.openGate = null;
    this.waits = false;
    return true;
  }

  /** Streams the text, then stores it. */
  async say(text: string, thinking = false): Promise<void> {
    await this.stream(text, thinking);
    await this.write({ t: "text", text, thinking });
    this.writtenCharacters += text.length;
  }

  /** Each event carries the whole text so far. */
  async stream(text: string, thinking = false): Promise<void> {
    const { session, encryption, memory, model } = this.options;
    const words = text.match(/\S+\s*/g) ?? [];
    const step = Math.max(WORDS_PER_PIECE, Math.ceil(words.length / MAX_PIECES));
    for (let sent = 0; sent < words.length; sent += step) {
      await this.pause();
      memory.streamSeq += 1;
      const c = await encryption.encryptRaw({
        text: words.slice(0, sent + step).join(""),
        seq: memory.streamSeq,
        thinking,
        model,
        providerId: PROVIDER_ID,
        turn: this.id,
      });
      session.relay("stream", { c, t: Date.now() });
    }
  }

  /** False when the user refused the call. Every call gets an end, so that the history can be forked. */
  async callTool(tool: ToolCall): Promise<boolean> {
    const { name, args } = tool;
    const call = newId("call");
    const end = (fields: object) => this.write({ t: "tool-call-end", call, name, ...fields });
    await this.pause();
    await this.write({ t: "tool-call-start", call, name, args });
    try {
      const allowed = await this.askPermission(tool);
      await this.pause();
      await end(allowed ? { result: await tool.run() } : { isError: true, result: "Denied." });
      return allowed;
    } catch (error) {
      const stopped = this.options.signal.aborted;
      await end({ stopped, isError: !stopped, result: stopped ? "Stopped." : messageOf(error) });
      throw error;
    }
  }

  async workUntilStopped(): Promise<never> {
    this.startWaiting();
    for (;;) {
      await delay(HEARTBEAT_MS, this.options.signal);
      this.options.session.setActivity("thinking");
    }
  }

  private async askPermission({ name, args, asks }: ToolCall): Promise<boolean> {
    const { session, memory, signal, permissionMode } = this.options;
    if (!asks || memory.commandsAllowed || UNGUARDED_MODES.includes(permissionMode ?? "")) {
      return true;
    }
    memory.gates += 1;
    const id = `zoda:${name.replace("znv_", "")}:${memory.gates}`;
    const gate = { call: id, name: "zoda_permission" };
    // The gate opens before its row is written: a client may answer as soon as it sees the row.
    const answered = new Promise<PermissionAnswer>((resolve) => {
      this.openGate = { id, resolve };
    });
    await this.write({ t: "tool-call-start", ...gate, title: name, args, description: asks });
    await this.notify({
      category: "session.awaitingApproval",
      title: "Approval needed",
      body: asks,
      requestId: id,
    });
    session.setAttention("awaiting");
    session.setActivity("idle");
    if (this.openGate) this.startWaiting();

    const stop: PermissionAnswer = { decision: "abort" };
    const { decision, reason } = await raceWithSignal(answered, signal).catch(() => stop);
    this.answer(id, stop);
    memory.commandsAllowed = decision === "allow_for_session";
    const permissions = { ...RECORDED_ANSWERS[decision], reason };
    session.setAttention(null);
    session.setActivity("thinking");
    await this.write({ t: "tool-call-end", ...gate, permissions });
    return permissions.result === "approved";
  }

  /** The transcript keeps the notification; the hub takes it to clients that do not show the session. */
  private async notify(fields: Omit<NotificationRecord, "id">): Promise<void> {
    const { session, encryption } = this.options;
    const id = newId("evt");
    await relaySessionNotification(session, encryption, { id, ...fields });
    await this.write({ t: "notification", ...fields }, null, id);
  }

  private startWaiting(): void {
    this.waits = true;
    this.options.onWait();
  }

  /** Throws once the turn is stopped. */
  private async pause(): Promise<void> {
    const { paceMs, signal } = this.options;
    if (paceMs > 0) await delay(paceMs, signal);
    signal.throwIfAborted();
  }

  /** The counts are rough: four characters make a token, and the context grows with each row. */
  private writeUsage(): Promise<void> {
    const promptTokens = 1000 + 40 * this.options.session.messages.length;
    const completionTokens = Math.ceil(this.writtenCharacters / 4);
    const totalTokens = promptTokens + completionTokens;
    const window = 200_000;
    const usedPercent = Math.min(100, Math.round((100 * totalTokens) / window));
    return this.write({
      t: "usage",
      providerId: PROVIDER_ID,
      promptTokens,
      completionTokens,
      totalTokens,
      contextWindow: { used: totalTokens, window, usedPercent },
    });
  }

  private async write(ev: object, localId: string | null = null, id = newId("evt")): Promise<void> {
    const { session, encryption, model } = this.options;
    const envelope = {
      id,
      role: "agent",
      agent: "agent_root",
      time: Date.now(),
      turn: this.id,
      model,
      providerId: PROVIDER_ID,
      ev,
    };
    session.append(await encryption.encryptRaw({ role: "session", content: envelope }), localId);
  }
}
