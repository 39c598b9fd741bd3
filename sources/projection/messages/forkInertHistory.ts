/** Marks the history that a fork copied as inert: nothing in it runs or can be answered. */
import { asRecord, lookUp } from "@zanvo/zoda/lib/records";
import type { StoreMessage, StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import type { TurnUsageEntry } from "@zanvo/zoda/records/usage";
import type { Draft } from "./fieldReaders";
import { isGateTool } from "./sessionEnvelope";

/** A message id in the source session, to the id of its copy in this session. */
export type ForkMessageIdMap = Readonly<Record<string, string>>;

/**
 * Returns new message objects in the same order and leaves the given ones unchanged. Without usage
 * or an id map, no retry source is set.
 */
export function makeForkHistoryInert(
  messages: readonly StoreMessage[],
  turnUsage: ReadonlyMap<string, Pick<TurnUsageEntry, "acceptedMessageId">> = new Map(),
  forkMessageIdMap: ForkMessageIdMap = {},
): StoreMessage[] {
  // A retry source must be a user message within this same history, so an id that maps to anything
  // else is ignored.
  const userIds = new Set(messages.filter(({ kind }) => kind === "user-text").map(({ id }) => id));
  const unrecorded = callsWithoutOutcome(messages);
  return messages.map((message) => {
    const copy: Draft<StoreMessage> = { ...message, historicalFork: true, turnTerminal: true };
    // Usage names the accepted message by its id in the source session. If turn "t" accepted "a"
    // and the map holds a → b, the copy gets "b", provided that "b" is among the user messages.
    const accepted = message.turn ? turnUsage.get(message.turn)?.acceptedMessageId : undefined;
    const retrySource = accepted && lookUp(forkMessageIdMap, accepted);
    if (retrySource && userIds.has(retrySource)) copy.retrySourceMessageId = retrySource;
    if (message.kind === "tool-call" && message.tool)
      copy.tool = inertTool(message.tool, unrecorded);
    return copy;
  });
}

/**
 * Names are gathered in a first pass, so that the second can tell a gate's end from that of an
 * ordinary call.
 */
function callsWithoutOutcome(messages: readonly StoreMessage[]): Set<string> {
  const events = messages.map(
    (message) => message.sessionEnvelope?.ev ?? asRecord(message.content),
  );
  const toolNames = new Map<string, string>();
  for (const { t, call, name } of events) {
    if (t === "tool-call-start" && typeof call === "string" && typeof name === "string") {
      toolNames.set(call, name);
    }
  }
  const unrecorded = new Set(toolNames.keys());
  for (const { t, call, result } of events) {
    if (t !== "tool-call-end" || typeof call !== "string") continue;
    // An empty string is a recorded result. A gate is settled by any end, even one without a
    // result.
    if (result != null || isGateTool(toolNames.get(call))) unrecorded.delete(call);
  }
  return unrecorded;
}

function inertTool(tool: StoreToolCall, unrecorded: ReadonlySet<string>): StoreToolCall {
  const copy = { ...tool };
  if (unrecorded.has(tool.id)) {
    copy.state = "outcome-unrecorded";
    copy.outcomeUnrecorded = true;
  }
  // A permission that was already decided keeps its status. The replacement is a new object
  // because `copy` is shallow and still shares the original permission.
  if (tool.permission?.status === "pending" || tool.permission?.status === "expired") {
    copy.permission = { ...tool.permission, status: "cancelled" };
  }
  return copy;
}
