/** Lists the approval gates of a transcript that still wait for the user, and those that are settled. */
import { nullableString } from "@zanvo/zoda/lib/records";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import { type Draft, setIfPresent } from "../messages/fieldReaders";
import { isGateTool } from "../messages/sessionEnvelope";
import { guardedToolOfGateId, isPlanGateId, splitGateId } from "./gateIds";
import {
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

interface TrackedGate {
  readonly first: ToolMessage;
  readonly order: number;
  readonly later: ToolMessage[];
  settled: boolean;
}

/** Oldest first. Of several gates that ask for the same thing only the latest is listed. */
export function pendingPermissionGates(
  messages: readonly StoreMessage[],
  now = Date.now(),
): PendingPermissionGate[] {
  const waiting = trackGates(messages)
    .filter(({ settled }) => !settled)
    .map(describeGate)
    .filter(({ expiresAt }) => expiresAt === undefined || expiresAt > now);

  const latestByKey = new Map<string, { id: string; sequence: number }>();
  for (const { id } of waiting) {
    const { key, sequence } = splitGateId(id);
    if (sequence > (latestByKey.get(key)?.sequence ?? -1)) latestByKey.set(key, { id, sequence });
  }
  return waiting
    .filter(({ id }) => latestByKey.get(splitGateId(id).key)?.id === id)
    .sort((left, right) => left.createdAt - right.createdAt);
}

/** Gates that were answered or whose turn ended; one that merely lapsed is not settled. */
export function resolvedPermissionGateIds(messages: readonly StoreMessage[]): string[] {
  return trackGates(messages)
    .filter(({ settled }) => settled)
    .map(({ first }) => first.tool.id);
}

function trackGates(messages: readonly StoreMessage[]): TrackedGate[] {
  const gates = new Map<string, TrackedGate>();
  messages.forEach((message, order) => {
    if (!isToolMessage(message)) return;
    const { id, name } = message.tool;
    const gate = gates.get(id);
    if (gate) {
      gate.later.push(message);
      gate.settled ||= settlesGate(message);
    } else if (isGateTool(name) || isPlanGateId(id)) {
      gates.set(id, { first: message, order, later: [], settled: settlesGate(message) });
    }
  });

  const tracked = [...gates.values()];
  if (tracked.every(({ settled }) => settled)) return tracked;
  const terminalTurns = findTerminalTurns(messages);
  for (const gate of tracked) {
    gate.settled ||= turnEndedAfter(terminalTurns, gate.first.turn, gate.order);
  }
  return tracked;
}

function settlesGate(message: ToolMessage): boolean {
  return (
    eventKindOf(message) === "tool-call-end" ||
    hasFinishedState(message) ||
    message.turnTerminal === true
  );
}

function describeGate({ first, later }: TrackedGate): PendingPermissionGate {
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
