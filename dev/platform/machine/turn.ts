/** The steps that an agent's turn is made of, and the answers for which some of them wait. */
import { delay, raceWithSignal } from "@zanvo/zoda/lib/abort";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import type { PermissionAnswer, QuestionAnswer } from "../sessions/hostedAccount";
import { newId } from "../sessions/routes";
import { OpenRequests } from "./openRequests";
import { TurnRecord, type TurnRecordOptions } from "./turnRecord";

/** What lasts from one turn of a session to the next. */
export interface SessionMemory {
  gates: number;
  streamSeq: number;
  /** The tools that need no further permission. */
  readonly allowedTools: Set<string>;
}

export interface TurnOptions extends TurnRecordOptions {
  readonly accountId: string;
  readonly acceptedMessageId: string;
  readonly permissionMode: string | null;
  readonly paceMs: number;
  readonly memory: SessionMemory;
  /** Aborted when the user stops the turn. */
  readonly signal: AbortSignal;
  readonly onWait: () => void;
  /** The next message that the user sent during the turn, which then needs no turn of its own. */
  readonly hear: () => Promise<string | null>;
}

export interface ToolCall {
  readonly name: string;
  readonly args: object;
  /** Makes the call wait for the user's permission, and says what for. */
  readonly asks?: string;
  /** The call fails, and its result says why. The turn goes on. */
  readonly fails?: boolean;
  /** The id of the sub-agent that makes the call. */
  readonly subagent?: string;
  run(): Promise<unknown>;
}

export interface Question {
  readonly header: string;
  readonly question: string;
  /** An agent offers two or three choices. */
  readonly choices: readonly { id: string; label: string; description: string }[];
  readonly recommended_choice_id: string;
  readonly allow_custom_input: boolean;
}

interface Gate {
  readonly id: string;
  readonly name: "zoda_permission" | "zoda_plan_review";
  readonly title: string;
  readonly args: object;
  readonly description: string;
  readonly subagent?: string;
}

const WORDS_PER_PIECE = 3;
const MAX_PIECES = 40;
const HEARTBEAT_MS = 10_000;
const UNGUARDED_MODES = ["bypassPermissions", "yolo"];
const EDIT_TOOLS = ["znv_edit", "znv_write_file", "znv_apply_patch"];

const RECORDED_ANSWERS = {
  allow: { result: "approved", decision: "approved" },
  allow_for_session: { result: "approved", decision: "approved_for_session" },
  allow_all_edits: { result: "approved", decision: "approved", mode: "acceptEdits" },
  deny: { result: "denied", decision: "denied" },
  abort: { result: "denied", decision: "abort" },
} as const;

export class Turn {
  readonly record: TurnRecord;
  private readonly requests: OpenRequests;
  /** What the agent has written so far of a text that is not stored yet. */
  private unstored: { readonly text: string; readonly thinking: boolean } | null = null;

  constructor(private readonly options: TurnOptions) {
    this.record = new TurnRecord(options);
    this.requests = new OpenRequests(options.onWait);
  }

  /** The turn waits for an answer or a stop. */
  get waits(): boolean {
    return this.requests.blockTurn;
  }

  /** Runs the script between the turn's start and end rows, and notifies the user of the outcome. */
  async runAndNotify(script: () => Promise<void>): Promise<void> {
    const failure = await this.run(script);
    if (this.options.signal.aborted) return;
    await this.record.notify(
      failure === null
        ? { category: "session.completed", title: "Task finished" }
        : { category: "session.failed", title: "Task failed", body: failure },
    );
  }

  /** Returns why the script failed, or null. */
  private async run(script: () => Promise<void>): Promise<string | null> {
    const { accountId, session, acceptedMessageId, signal } = this.options;
    session.setAttention(null);
    const marker = Buffer.from(acceptedMessageId).toString("base64url");
    const binding = {
      accountId,
      sessionId: session.id,
      acceptedMessageId,
      turnId: this.record.turnId,
    };
    await this.record.write(
      { t: "turn-start", acceptedMessageId, zodaTurnBinding: { schemaVersion: 1, binding } },
      { localId: `daemon:code-turn-start:${marker}` },
    );
    let status = "completed";
    let failure: string | null = null;
    try {
      await script();
      await this.record.writeUsage();
    } catch (error) {
      if (this.unstored) await this.record.write({ t: "text", ...this.unstored });
      status = signal.aborted ? "cancelled" : "failed";
      failure = messageOf(error);
      const notice = signal.aborted
        ? { zoda: "turn.stopped", presentation: "warning", text: "Turn stopped before finishing." }
        : { zoda: "turn.failed", presentation: "error", text: failure };
      await this.record.write({ t: "service", ...notice });
      if (!signal.aborted) session.setAttention("error");
    }
    const zodaTurnReceipt = { schemaVersion: 1, binding, executionOutcome: status };
    await this.record.write(
      { t: "turn-end", status, zodaTurnReceipt },
      { localId: `daemon:code-turn-receipt:${marker}` },
    );
    return failure;
  }

  answer(requestId: string, answer: PermissionAnswer | QuestionAnswer): boolean {
    return this.requests.answer(requestId, answer);
  }

  /** Call it when a message arrives during the turn: it supersedes the agent's questions. */
  interrupt(): void {
    this.requests.supersedeQuestions();
  }

  /** The next message that the user has sent during the turn; null if there is none. */
  hear(): Promise<string | null> {
    return this.options.hear();
  }

  /** Streams the text, then stores it. */
  async say(text: string, thinking = false): Promise<void> {
    await this.stream(text, thinking);
    this.unstored = null;
    await this.record.write({ t: "text", text, thinking });
    this.record.countOutput(text);
  }

  /** What a sub-agent writes is stored at once. */
  async report(text: string, subagent: string): Promise<void> {
    await this.pause();
    await this.record.write({ t: "text", text, thinking: false }, { subagent });
  }

  /** Streams the text in pieces of a few words. */
  async stream(text: string, thinking = false): Promise<void> {
    const words = text.match(/\S+\s*/g) ?? [];
    const step = Math.max(WORDS_PER_PIECE, Math.ceil(words.length / MAX_PIECES));
    for (let sent = 0; sent < words.length; sent += step) {
      await this.pause();
      this.unstored = { text: words.slice(0, sent + step).join(""), thinking };
      await this.record.stream(this.unstored.text, thinking);
    }
  }

  /** False when the user refused the call. Every call gets an end, so that the history can be forked. */
  async callTool(tool: ToolCall): Promise<boolean> {
    const { name, args, subagent } = tool;
    const call = newId("call");
    const end = (fields: object) =>
      this.record.write({ t: "tool-call-end", call, name, ...fields }, { subagent });
    await this.pause();
    await this.record.write({ t: "tool-call-start", call, name, args }, { subagent });
    this.record.countOutput(JSON.stringify(args));
    try {
      const allowed = await this.askPermission(tool);
      await this.pause();
      await end(
        allowed
          ? { result: await tool.run(), isError: tool.fails }
          : { isError: true, result: "Denied." },
      );
      return allowed;
    } catch (error) {
      const stopped = this.options.signal.aborted;
      await end({ stopped, isError: !stopped, result: stopped ? "Stopped." : messageOf(error) });
      throw error;
    }
  }

  /** Settles once all steps have, so that nothing is written after the turn's end. */
  async together(steps: readonly (() => Promise<unknown>)[]): Promise<void> {
    const outcomes = await Promise.allSettled(this.requests.besideEachOther(steps));
    const failure = outcomes.find((outcome) => outcome.status === "rejected");
    if (failure) throw failure.reason;
  }

  async ask(question: Question): Promise<QuestionAnswer> {
    const call = newId("call");
    const ask = { call, name: "znv_ask" };
    await this.pause();
    const answered = this.requests.open<QuestionAnswer>(call, "state");
    await this.record.write({ t: "tool-call-start", ...ask, args: question });
    const answer = await this.untilAnswered(call, answered, question.question);
    const { state, choiceId, text } = answer ?? { state: "cancelled", choiceId: null, text: null };
    const result = JSON.stringify({ requestId: call, state, choiceId, text });
    await this.record.write({ t: "tool-call-end", ...ask, result });
    await this.pause();
    return { state, choiceId, text };
  }

  /** False when the user rejected the plan. */
  async reviewPlan(plan: string): Promise<boolean> {
    await this.pause();
    const approved = await this.passGate({
      id: this.gateId("plan"),
      name: "zoda_plan_review",
      title: "Plan",
      args: { plan },
      description: "Review the plan",
    });
    await this.pause();
    return approved;
  }

  async workUntilStopped(): Promise<never> {
    this.requests.idle();
    for (;;) {
      await delay(HEARTBEAT_MS, this.options.signal);
      this.options.session.setActivity("thinking");
    }
  }

  /** Throws once the turn is stopped. */
  async pause(steps = 1): Promise<void> {
    const { paceMs, signal } = this.options;
    if (paceMs > 0) await delay(steps * paceMs, signal);
    signal.throwIfAborted();
  }

  /** Writes a user's message and the turn that it led to, as if both had happened before. */
  async recall(message: string, script: (turn: Turn) => Promise<void>): Promise<void> {
    const { session, encryption } = this.options;
    const record = { role: "user", content: { type: "text", text: message }, meta: {} };
    const { id } = session.append(await encryption.encryptRaw(record), newId("local"));
    const turn = new Turn({ ...this.options, acceptedMessageId: id, paceMs: 0 });
    await turn.run(() => script(turn));
    this.options.signal.throwIfAborted();
  }

  private async askPermission({ name, args, asks, subagent }: ToolCall): Promise<boolean> {
    const { memory, permissionMode } = this.options;
    const isAllowed =
      memory.allowedTools.has(name) || UNGUARDED_MODES.includes(permissionMode ?? "");
    if (!asks || isAllowed) return true;
    const file = EDIT_TOOLS.includes(name) && "path" in args ? [args.path] : [];
    return this.passGate({
      id: this.gateId(name.replace("znv_", ""), ...file),
      name: "zoda_permission",
      title: name,
      args,
      description: asks,
      subagent,
    });
  }

  private gateId(...words: readonly unknown[]): string {
    this.options.memory.gates += 1;
    return ["zoda", ...words, this.options.memory.gates].join(":");
  }

  private async passGate({ id, name, subagent, ...asked }: Gate): Promise<boolean> {
    const gate = { call: id, name };
    // The gate opens before its row is written: a client may answer as soon as it sees the row.
    const answered = this.requests.open<PermissionAnswer>(id, "decision");
    await this.record.write({ t: "tool-call-start", ...gate, ...asked }, { subagent });
    const answer = await this.untilAnswered(id, answered, asked.description);
    const { decision, reason } = answer ?? { decision: "abort" };
    const { allowedTools } = this.options.memory;
    if (decision === "allow_for_session") allowedTools.add(asked.title);
    if (decision === "allow_all_edits") for (const tool of EDIT_TOOLS) allowedTools.add(tool);
    const permissions = { ...RECORDED_ANSWERS[decision], reason };
    await this.record.write({ t: "tool-call-end", ...gate, permissions }, { subagent });
    return permissions.result === "approved";
  }

  /** Null when the turn is stopped first. */
  private async untilAnswered<Answer>(
    requestId: string,
    answered: Promise<Answer>,
    body: string,
  ): Promise<Answer | null> {
    const { session, signal } = this.options;
    await this.record.notify({
      category: "session.awaitingApproval",
      title: "Approval needed",
      body,
      requestId,
    });
    session.setAttention("awaiting");
    session.setActivity("idle");
    this.requests.shown(requestId);
    const answer = await raceWithSignal(answered, signal).catch(() => null);
    this.requests.close(requestId);
    if (this.requests.isEmpty) {
      session.setAttention(null);
      session.setActivity("thinking");
    }
    return answer;
  }
}
