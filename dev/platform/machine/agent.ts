/** Runs the turns of one session, one after the other. */
import { EventEmitter, once } from "node:events";
import type { SessionEncryption } from "@zanvo/sync";
import { asRecord, nullableString } from "@zanvo/zoda/lib/records";
import type { AgentLink, PermissionAnswer, QuestionAnswer } from "../sessions/hostedAccount";
import type { MessageQueue } from "../sessions/messageQueue";
import { DEFAULT_MODEL } from "../sessions/models";
import type { MessageRow, StoredSession } from "../sessions/storedSession";
import { runScript } from "./agentScripts";
import { type SessionMemory, Turn } from "./turn";
import type { Workbench } from "./workbench";

export interface AgentOptions extends Workbench {
  readonly accountId: string;
  readonly paceMs: number;
  readonly session: StoredSession;
  readonly queue: MessageQueue;
  readonly openEncryption: () => Promise<SessionEncryption>;
}

const MAX_TITLE_LENGTH = 60;

export class Agent implements AgentLink {
  /**
   * Messages that were accepted but that no turn has taken yet.
   */
  private readonly inbox: MessageRow[] = [];
  /**
   * Ids stay here for good, so a message that is delivered twice runs once.
   */
  private readonly acceptedIds = new Set<string>();
  /**
   * Emits "turn ended" after each turn, and "paused" when a turn waits or the work runs out. Any
   * number of callers may be waiting, hence no listener limit.
   */
  private readonly events = new EventEmitter().setMaxListeners(0);
  private readonly memory: SessionMemory;
  /**
   * Set from the first message until the inbox is empty. `turn` is missing while a turn is still
   * being prepared.
   */
  private running: { readonly stop: AbortController; turn?: Turn } | null = null;
  /** The permission mode that the client told the agent. It overrides the one in the metadata. */
  private chosenMode: string | null = null;
  private closed = false;

  constructor(private readonly options: AgentOptions) {
    // The gates of a fork are numbered past those of its copied history.
    const gates = options.session.forkOrigin?.copiedHistoryFence ?? 0;
    this.memory = { gates, streamSeq: 0, allowedTools: new Set() };
  }

  accept(message: MessageRow): void {
    if (this.closed || this.acceptedIds.has(message.id)) return;
    this.acceptedIds.add(message.id);
    this.inbox.push(message);
    // The message stays in the inbox, where the interrupted turn or the next one picks it up. When
    // idle, `work` sets `running` before its first await, so a second message cannot start a
    // second loop.
    if (this.running) this.running.turn?.interrupt();
    else void this.work();
  }

  answer(requestId: string, answer: PermissionAnswer | QuestionAnswer): boolean {
    const accepted = this.running?.turn?.answer(requestId, answer) ?? false;
    // The turn takes the answer first, and then the whole turn is stopped, not just the tool that
    // asked.
    if (accepted && "decision" in answer && answer.decision === "abort") this.running?.stop.abort();
    return accepted;
  }

  setPermissionMode(mode: string): void {
    this.chosenMode = mode;
  }

  /** The permission mode for the next turn. */
  async permissionMode(): Promise<string | null> {
    const encryption = await this.options.openEncryption();
    const metadata = asRecord(await encryption.decryptRaw(this.options.session.metadata));
    return this.chosenMode ?? nullableString(metadata.currentOperatingModeZoda);
  }

  async stop(): Promise<void> {
    if (!this.running) return this.options.session.setActivity("stopped");
    this.running.stop.abort();
    // The turn ends asynchronously after the abort, so a listener added here still catches the
    // event.
    await once(this.events, "turn ended");
  }

  async close(): Promise<void> {
    // Set before the stop, so no message can slip in while the last turn ends. The emptied inbox
    // then lets the loop finish.
    this.closed = true;
    this.inbox.length = 0;
    if (this.running) await this.stop();
  }

  async settled(): Promise<void> {
    // A turn that waits for the user counts as settled, unless it has been stopped: then it is
    // still busy until it ends.
    const isBusy = () =>
      this.running && (!this.running.turn?.waits || this.running.stop.signal.aborted);
    while (isBusy()) await once(this.events, "paused");
  }

  private async work(): Promise<void> {
    const { session, queue } = this.options;
    for (let message = this.inbox.shift(); message; message = this.inbox.shift()) {
      const stop = new AbortController();
      this.running = { stop };
      session.setActivity("thinking");
      // A failed turn is logged and the loop goes on, so one error does not block later messages.
      await this.runTurn(message, stop.signal).catch((error) => console.error("[agent]", error));
      session.setActivity(stop.signal.aborted ? "stopped" : "idle");
      this.events.emit("turn ended");
      // After a stop the queue stays as it is: the user wanted the agent to halt.
      const next = this.inbox.length === 0 && !stop.signal.aborted && queue.list()[0];
      // `running` is still set, so this only adds to the inbox and the loop takes it next. One
      // queued message is sent per turn, and only when no direct message waits.
      if (next) this.accept(queue.send(next.id));
    }
    // Nothing is awaited between the last look into the inbox and this line, so no accepted
    // message is left behind.
    this.running = null;
    this.events.emit("paused");
  }

  private async runTurn(message: MessageRow, signal: AbortSignal): Promise<void> {
    const { accountId, paceMs, session } = this.options;
    const encryption = await this.options.openEncryption();
    const { text, meta } = await readMessage(message, encryption);
    await this.nameAfter(text, encryption);
    const turn = new Turn({
      accountId,
      paceMs,
      session,
      encryption,
      signal,
      acceptedMessageId: message.id,
      model: nullableString(meta.model) ?? DEFAULT_MODEL,
      permissionMode: await this.permissionMode(),
      memory: this.memory,
      onWait: () => this.events.emit("paused"),
      // Gives a waiting message to the turn in progress. It then gets no turn of its own, and just
      // its text is used, not its model.
      hear: async () => {
        const next = this.inbox.shift();
        return next ? (await readMessage(next, encryption)).text : null;
      },
    });
    // Attached once the preparation is done. A message accepted earlier had no turn to interrupt
    // and waits in the inbox.
    if (this.running) this.running.turn = turn;
    const workbench = session.placement.kind === "zoda" ? this.options : null;
    await turn.runAndNotify(() => runScript(turn, text, workbench));
  }

  /** Makes the message the title of a session that has none. */
  private async nameAfter(text: string, encryption: SessionEncryption) {
    const { session } = this.options;
    // Read before the awaits below, so that the comparison at the end notices a write made in the
    // meantime.
    const version = session.metadataVersion;
    const metadata = asRecord(await encryption.decryptRaw(session.metadata));
    if (metadata.title || !metadata.flavor) return;
    // Trimming first keeps leading blank lines from giving an empty title. Only the first line
    // counts, cut to 60 characters.
    const title = text.trim().split("\n", 1)[0]?.slice(0, MAX_TITLE_LENGTH);
    const named = await encryption.encryptMetadata({ ...metadata, title });
    // A client that wrote meanwhile wins.
    if (session.metadataVersion === version) session.writeMetadata(named, version);
  }
}

async function readMessage({ content }: MessageRow, encryption: SessionEncryption) {
  const record = asRecord(await encryption.decryptRaw(content.c));
  const text = nullableString(asRecord(record.content).text) ?? "";
  return { text, meta: asRecord(record.meta) };
}
