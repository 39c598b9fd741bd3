/** Lists the approval gates of a transcript that still wait for the user, and those that are settled. */
import { asRecord, nullableString, stringifyJson, textOf } from "@zanvo/zoda/lib/records";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import { type Draft, setIfPresent } from "../messages/fieldReaders";
import { isGateTool } from "../messages/sessionEnvelope";
import { namesInput } from "../messages/toolValues";
import { trimmedTurn } from "../messages/turnRoutes";
import { guardedToolOfGateId, isPlanGateId, splitGateId } from "./gateIds";
import { latestTurn, turnOfOutput, turnOfOwnOutput } from "./latestTurn";
import { inputUnderWay } from "./toolApprovals";
import {
  asksAnew,
  eventKindOf,
  findTerminalTurns,
  hasFinishedState,
  isToolMessage,
  type ToolMessage,
  turnEndedAfter,
} from "./toolCallGroups";

export interface PendingPermissionGate {
  readonly id: string;
  /** The guarded tool: "zoda_plan_review", a "znv_" name, or "tool" when the id does not say. */
  readonly toolName: string;
  readonly toolInput: unknown;
  readonly toolDescription?: string;
  readonly agentId?: string;
  readonly createdAt: number;
  readonly expiresAt?: number;
}

/** A gate with every message about it. */
export interface TrackedGate {
  readonly first: ToolMessage;
  readonly order: number;
  readonly later: ToolMessage[];
  settled: boolean;
}

/** Oldest first. Of several gates that ask for the very same thing only the latest is listed. */
export function pendingPermissionGates(
  messages: readonly StoreMessage[],
  now = Date.now(),
): PendingPermissionGate[] {
  return pendingGates(trackGates(messages), now).map(toPendingGate);
}

/** Gates that were answered or whose turn ended; one that merely lapsed is not settled. */
export function resolvedPermissionGateIds(messages: readonly StoreMessage[]): string[] {
  return settledGateIds(trackGates(messages));
}

export function settledGateIds(gates: readonly TrackedGate[]): string[] {
  return gates.filter(({ settled }) => settled).map(({ first }) => first.tool.id);
}

export function pendingGates(gates: readonly TrackedGate[], now: number): TrackedGate[] {
  const latest = new Map<string, TrackedGate>();
  for (const gate of gates) {
    if (gate.settled || (toPendingGate(gate).expiresAt ?? Infinity) <= now) continue;
    const request = requestOf(gate);
    const known = latest.get(request);
    if (!known || sequenceOf(gate) > sequenceOf(known)) latest.set(request, gate);
  }
  return [...latest.values()].sort((left, right) => left.first.createdAt - right.first.createdAt);
}

/**
 * A restarted agent asks again under a new number; several agents or commands ask at the same time.
 * Gates without an input can stand for different commands.
 */
function requestOf(gate: TrackedGate): string {
  const { id, toolInput, agentId } = toPendingGate(gate);
  const input = namesInput(toolInput) ? stringifyJson(toolInput) : undefined;
  return JSON.stringify([splitGateId(id).key, agentId, input ?? id]);
}

function sequenceOf({ first }: TrackedGate): number {
  return splitGateId(first.tool.id).sequence;
}

/** With `isLeft`, the agent has answered a later message after `messages`, in another turn. */
export function trackGates(messages: readonly StoreMessage[], isLeft = false): TrackedGate[] {
  const gates = new Map<string, TrackedGate>();
  messages.forEach((message, order) => {
    if (!isToolMessage(message)) return;
    const { id, name } = message.tool;
    const gate = gates.get(id);
    if (gate && !asksAnew(message, gate.first)) {
      gate.later.push(message);
      gate.settled ||= settlesGate(message);
    } else if (isGateTool(name) || isPlanGateId(id)) {
      gates.set(id, { first: message, order, later: [], settled: settlesGate(message) });
    }
  });

  const tracked = [...gates.values()];
  if (tracked.every(({ settled }) => settled)) return tracked;
  const terminalTurns = findTerminalTurns(messages);
  const leftBehind = findLeftBehind(messages, isLeft);
  for (const gate of tracked) {
    gate.settled ||=
      turnEndedAfter(terminalTurns, gate.first.turn, gate.order) ||
      leftBehind(gate.later.at(-1) ?? gate.first);
  }
  return tracked;
}

/**
 * An agent that was restarted no longer waits for what it had asked, and no row says so. It shows once the
 * agent has answered a later message in another turn. A message during the turn itself ends nothing, nor
 * does a turn of the session's own agent end the requests of sub-agents that work in turns of their own.
 */
function findLeftBehind(
  messages: readonly StoreMessage[],
  isLeft: boolean,
): (request: ToolMessage) => boolean {
  const latest = isLeft ? null : latestTurn(messages, turnOfOwnOutput);
  const answered = new Set(isLeft ? messages : earlierThanInput(latest, messages));
  const ownTurns = new Set(messages.map(turnOfOutput));
  return (request) => {
    const turn = trimmedTurn(request);
    return turn !== null && turn !== latest && ownTurns.has(turn) && answered.has(request);
  };
}

/** What stands before the message that the turn answers. */
function earlierThanInput(
  turn: string | null,
  messages: readonly StoreMessage[],
): readonly StoreMessage[] {
  const start = messages.findIndex((message) => trimmedTurn(message) === turn);
  const input = messages.slice(0, start).findLastIndex(({ kind }) => kind === "user-text");
  return messages.slice(0, Math.max(input, 0));
}

function settlesGate(message: ToolMessage): boolean {
  return (
    eventKindOf(message) === "tool-call-end" ||
    hasFinishedState(message) ||
    message.turnTerminal === true
  );
}

export function toPendingGate({ first, later }: TrackedGate): PendingPermissionGate {
  const { id, input, permission } = first.tool;
  const gate: Draft<PendingPermissionGate> = {
    id,
    toolName: guardedToolOfGateId(id),
    toolInput: input ?? first.tool.arguments ?? null,
    createdAt: first.createdAt,
  };
  if (permission?.expiresAt && permission.expiresAt > 0) gate.expiresAt = permission.expiresAt;
  for (const { tool, agent } of [first, ...later]) {
    gate.toolInput ??= tool.input ?? null;
    if (!gate.toolDescription) {
      setIfPresent(gate, "toolDescription", nullableString(tool.description));
    }
    if (!gate.agentId) setIfPresent(gate, "agentId", agent);
  }
  return gate;
}

/** A row of its own for a gate that stands at none of the `calls`. */
export function gateRow(gate: TrackedGate, calls: readonly StoreMessage[]): StoreMessage {
  const { id, toolName, toolInput, toolDescription, agentId, createdAt, expiresAt } =
    toPendingGate(gate);
  // The id gives only the kind of tool, and a repeated start replaces what the first asked for.
  const start = [gate.first, ...gate.later].findLast(
    (message) => eventKindOf(message) === "tool-call-start",
  );
  const name = textOf(asRecord(start?.content), "title") ?? toolName;
  const description = nullableString(start?.tool.description) ?? toolDescription;
  const named = start?.tool.input ?? toolInput;
  const guarded = { guardedTool: name, turn: gate.first.turn ?? null, agent: agentId ?? null };
  const input = namesInput(named) ? named : (inputUnderWay(calls, guarded) ?? named);
  return {
    id,
    seq: gate.first.seq,
    createdAt,
    kind: "tool-call",
    agent: agentId,
    tool: {
      id,
      name,
      state: "running",
      input,
      permission: { id, status: "pending", expiresAt, description, arguments: input },
    },
  };
}
