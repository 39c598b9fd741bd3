/** What one projection pass knows about each turn, and the stamps that follow from it. */
import type {
  CommandRuntimeState,
  WorkflowRailCompletion,
  WorkflowRailStart,
} from "@zanvo/zoda/records/storeMessage";
import type { DraftMessage } from "./envelopeMessage";
import { nonEmptyString } from "./fieldReaders";
import {
  GENERIC_TURN_END_TEXTS,
  isUserStoppedTurnEvent,
  isUserStopTerminalMessage,
  normalizeWireStatus,
  PERMISSION_GATE_TOOL,
  readSessionEnvelope,
  type TranscriptRows,
} from "./sessionEnvelope";
import {
  workflowCompletionFromCommandRuntime,
  workflowRoundFromCommandRuntime,
  workflowStartFromCommandRuntime,
} from "./workflowRail";

interface TurnFacts {
  lastEndSeq: number;
  userStopped: boolean;
  endedIncomplete: boolean;
  stopShown: boolean;
  errorShown: boolean;
  exhaustionShown: boolean;
  workflowStart: WorkflowRailStart | null;
  workflowCompletion: WorkflowRailCompletion | null;
  lastAnswer: DraftMessage | null;
  /** Null until the turn's first row. */
  isAside: boolean | null;
}

/** Agents answer it in a turn of its own, while they work on or wait. */
const SIDE_QUESTION = /^\s*\/btw\b/i;

export class TurnLedger {
  private readonly turns = new Map<string, TurnFacts>();
  private hasWorkflows = false;
  /** The user's last message asked on the side. Several such answers can follow it. */
  private isAskedAside = false;

  /** Looks ahead for how each turn ends, since that changes how its earlier messages are shown. */
  constructor(rows: TranscriptRows) {
    for (const row of rows) {
      const envelope = readSessionEnvelope(row?.content);
      const turn = nonEmptyString(envelope?.turn);
      if (!row || !envelope || turn === null) continue;
      const event = envelope.ev;
      if (isUserStoppedTurnEvent(event)) this.factsOf(turn).userStopped = true;
      if (event.t !== "turn-end") continue;
      const facts = this.factsOf(turn);
      facts.lastEndSeq = Math.max(facts.lastEndSeq, row.seq);
      if (normalizeWireStatus(event.status) !== "completed") facts.endedIncomplete = true;
    }
  }

  noteCommandRuntime(turn: string, patch: CommandRuntimeState): void {
    const facts = this.factsOf(turn);
    facts.workflowStart = workflowStartFromCommandRuntime(patch) ?? facts.workflowStart;
    facts.workflowCompletion =
      workflowCompletionFromCommandRuntime(patch) ?? facts.workflowCompletion;
    this.hasWorkflows = true;
  }

  /** The turn answers the last message before its first row, which may yield no message itself. */
  beginTurn(turn: string): TurnFacts {
    const facts = this.factsOf(turn);
    facts.isAside ??= this.isAskedAside;
    return facts;
  }

  /** Stamps the next message; false when it only repeats a stop notice and must be dropped. */
  admit(message: DraftMessage, rowSeq: number, runtime: CommandRuntimeState | null): boolean {
    if (message.kind === "user-text") this.isAskedAside = SIDE_QUESTION.test(message.text ?? "");
    if (!message.turn) return true;
    const facts = this.beginTurn(message.turn);
    if (facts.isAside) message.isAside = true;
    const isGate = message.kind === "tool-call" && message.tool?.name === PERMISSION_GATE_TOOL;
    if (isGate && facts.lastEndSeq > rowSeq) message.turnTerminal = true;

    if (facts.userStopped && isUserStopTerminalMessage(message)) {
      if (facts.stopShown) return false;
      facts.stopShown = true;
      message.kind = "agent-event";
      message.userStopped = true;
    }
    if (message.kind === "agent-error") {
      const explained = facts.errorShown || facts.exhaustionShown;
      if (explained && GENERIC_TURN_END_TEXTS.includes(message.text ?? "")) return false;
      facts.errorShown = true;
    }
    if (message.serviceZoda === "turn.exhausted") facts.exhaustionShown = true;
    if (message.kind === "agent-text" && !message.isThinking) facts.lastAnswer = message;

    const inLoop = message.kind !== "user-text" && facts.workflowStart?.command === "/loop";
    const round = inLoop ? workflowRoundFromCommandRuntime(runtime) : null;
    if (round) {
      message.workflowRound = round.round;
      message.workflowRoundCount = round.count;
    }
    return true;
  }

  /** Call it after the last `admit`: a workflow also marks the messages before its start. */
  stampWorkflows(messages: readonly DraftMessage[]): void {
    if (!this.hasWorkflows) return;
    for (const message of messages) {
      const facts = message.turn ? this.turns.get(message.turn) : undefined;
      if (!facts?.workflowStart && !facts?.workflowCompletion) continue;
      message.workflowRail = true;
      if (facts.workflowStart) message.workflowStart = facts.workflowStart;
      const succeeded = !facts.errorShown && !facts.endedIncomplete;
      if (facts.workflowCompletion && succeeded && message === facts.lastAnswer) {
        message.workflowCompletion = facts.workflowCompletion;
      }
    }
  }

  private factsOf(turn: string): TurnFacts {
    const known = this.turns.get(turn);
    if (known) return known;
    const facts: TurnFacts = {
      lastEndSeq: Number.NEGATIVE_INFINITY,
      userStopped: false,
      endedIncomplete: false,
      stopShown: false,
      errorShown: false,
      exhaustionShown: false,
      workflowStart: null,
      workflowCompletion: null,
      lastAnswer: null,
      isAside: null,
    };
    this.turns.set(turn, facts);
    return facts;
  }
}
