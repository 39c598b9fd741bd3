import type { SessionEncryption } from "@zanvo/sync";
import {
  type NotificationRecord,
  relaySessionNotification,
} from "../notifications/hubNotifications";
import { newId } from "../sessions/routes";
import type { StoredSession } from "../sessions/storedSession";

export interface TurnRecordOptions {
  readonly session: StoredSession;
  readonly encryption: SessionEncryption;
  readonly model: string;
  readonly memory: { streamSeq: number };
}

interface RowFields {
  readonly localId?: string;
  readonly id?: string;
  readonly subagent?: string;
}

const PROVIDER_ID = "local";

/** Writes what happens in a turn as the rows and events that a daemon sends. */
export class TurnRecord {
  readonly turnId = newId("turn");
  private writtenCharacters = 0;

  constructor(private readonly options: TurnRecordOptions) {}

  async write(ev: object, { localId, id = newId("evt"), subagent }: RowFields = {}): Promise<void> {
    const { session, encryption, model } = this.options;
    const envelope = {
      id,
      role: "agent",
      agent: subagent ?? "agent_root",
      subagent,
      time: Date.now(),
      turn: this.turnId,
      model,
      providerId: PROVIDER_ID,
      ev,
    };
    session.append(await encryption.encryptRaw({ role: "session", content: envelope }), localId);
  }

  /** Each event carries the whole text so far. */
  async stream(text: string, thinking: boolean): Promise<void> {
    const { session, encryption, memory, model } = this.options;
    memory.streamSeq += 1;
    const c = await encryption.encryptRaw({
      text,
      seq: memory.streamSeq,
      thinking,
      model,
      providerId: PROVIDER_ID,
      turn: this.turnId,
    });
    session.relay("stream", { c, t: Date.now() });
  }

  /** The transcript keeps the notification; the hub takes it to clients that do not show the session. */
  async notify(fields: Omit<NotificationRecord, "id">): Promise<void> {
    const { session, encryption } = this.options;
    const id = newId("evt");
    await relaySessionNotification(session, encryption, { id, ...fields });
    await this.write({ t: "notification", ...fields }, { id });
  }

  /** Adds what the model wrote to the usage of its current call. */
  countOutput(text: string): void {
    this.writtenCharacters += text.length;
  }

  /**
   * Records one call of the model. The counts are rough: four characters make a token, and the context
   * grows with each row.
   */
  async writeUsage(): Promise<void> {
    const promptTokens = 1000 + 40 * this.options.session.messages.length;
    const completionTokens = Math.ceil(this.writtenCharacters / 4);
    this.writtenCharacters = 0;
    const totalTokens = promptTokens + completionTokens;
    const window = 200_000;
    const usedPercent = Math.min(100, Math.round((100 * totalTokens) / window));
    await this.write({
      t: "usage",
      providerId: PROVIDER_ID,
      promptTokens,
      completionTokens,
      totalTokens,
      contextWindow: { used: totalTokens, window, usedPercent },
    });
  }
}
