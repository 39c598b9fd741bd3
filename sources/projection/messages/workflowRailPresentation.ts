/** Completes the workflow rail marks of a message list against the session's current runtime state. */
import { continueList } from "@zanvo/zoda/lib/continuedLists";
import type {
  StoreMessage,
  WorkflowRailCompletion,
  WorkflowRailStart,
} from "@zanvo/zoda/records/storeMessage";
import { keepSettledTurns } from "../settledTurns";
import { MESSAGE_TURNS } from "./messageTurns";
import { isUserMessage } from "./sessionEnvelope";
import { trimmedTurn } from "./turnRoutes";
import {
  workflowRoundFromCommandRuntime,
  workflowStartFromCommandRuntime,
  workflowStartFromUserMessage,
} from "./workflowRail";

interface Rail {
  start: WorkflowRailStart | null;
  completion: WorkflowRailCompletion | null;
  /** Positions in the message list. */
  lastAnswer?: number;
  lastMessage?: number;
}

export function applyWorkflowRailPresentation(
  messages: readonly StoreMessage[],
  runtime: unknown,
): readonly StoreMessage[] {
  // Without a running workflow, each turn's rail depends on that turn alone.
  const isRunning = workflowStartFromCommandRuntime(runtime) !== null;
  return isRunning ? presentRails(messages, runtime) : presentFinishedRails(messages, undefined);
}

const presentFinishedRails = keepSettledTurns<StoreMessage, readonly StoreMessage[], undefined>({
  rules: MESSAGE_TURNS,
  nothing: [],
  extend: (before, messages) => continueList(before, presentRails(messages, null)),
});

function presentRails(messages: readonly StoreMessage[], runtime: unknown): StoreMessage[] {
  const rails = collectRails(messages);
  const runtimeStart = workflowStartFromCommandRuntime(runtime);
  const activeTurn = runtimeStart && latestUserTurn(messages);
  const activeRail = activeTurn === null ? undefined : railOf(rails, activeTurn);
  if (activeRail && runtimeStart) activeRail.start = completeStart(activeRail.start, runtimeStart);
  const round =
    activeRail?.start?.command === "/loop" ? workflowRoundFromCommandRuntime(runtime) : null;
  const railAt = assignRails(messages, rails, activeTurn);

  return messages.map((message, index) => {
    const rail = railAt[index];
    if (!rail) return message;
    const finished = rail !== activeRail;
    const live = message.isStreaming === true || message.isActivityPlaceholder === true;
    return {
      ...message,
      workflowRail: true,
      workflowRailEnd: finished && !rail.completion && index === rail.lastMessage,
      workflowStart: rail.start,
      workflowCompletion: finished && index === rail.lastAnswer ? rail.completion : null,
      ...(round && !finished && live && message.workflowRound === undefined
        ? { workflowRound: round.round, workflowRoundCount: round.count }
        : {}),
    };
  });
}

function collectRails(messages: readonly StoreMessage[]): Map<string, Rail> {
  const rails = new Map<string, Rail>();
  for (const message of messages) {
    const turn = trimmedTurn(message);
    if (turn === null) continue;
    const start =
      message.workflowStart ??
      (isUserMessage(message) ? workflowStartFromUserMessage(message.meta) : null);
    if (!message.workflowRail && !start && !message.workflowCompletion) continue;
    const rail = railOf(rails, turn);
    rail.start = start ?? rail.start;
    rail.completion = message.workflowCompletion ?? rail.completion;
  }
  return rails;
}

function railOf(rails: Map<string, Rail>, turn: string): Rail {
  const rail = rails.get(turn) ?? { start: null, completion: null };
  rails.set(turn, rail);
  return rail;
}

function latestUserTurn(messages: readonly StoreMessage[]): string | null {
  const latest = messages.findLast((message) => isUserMessage(message) && trimmedTurn(message));
  return latest ? trimmedTurn(latest) : null;
}

function completeStart(own: WorkflowRailStart | null, running: WorkflowRailStart) {
  if (!own) return running;
  const lacksDetail = own.command === running.command && !own.detail && running.detail;
  return lacksDetail ? { ...own, detail: running.detail } : own;
}

/** Gives each message's rail, and notes on each rail where it ends. User messages are on no rail. */
function assignRails(
  messages: readonly StoreMessage[],
  rails: ReadonlyMap<string, Rail>,
  activeTurn: string | null,
): (Rail | undefined)[] {
  // Once the active turn has begun, messages without a turn (streaming text) belong to it.
  let impliedTurn: string | null = null;
  return messages.map((message, index) => {
    const turn = trimmedTurn(message) ?? impliedTurn;
    if (turn === activeTurn) impliedTurn = activeTurn;
    const rail = turn === null || isUserMessage(message) ? undefined : rails.get(turn);
    if (rail && !message.serviceDetails) {
      rail.lastMessage = index;
      if (message.kind === "agent-text" && !message.isThinking && !message.isActivityPlaceholder) {
        rail.lastAnswer = index;
      }
    }
    return rail;
  });
}
