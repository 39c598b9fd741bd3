/** The pure passes that fold a message list, oldest first, into runs, bursts and steps. */
import {
  type AgentBurstEntry,
  type AgentDisplayItem,
  type AgentToolCallMessage,
  asAgentText,
  isGroupedTools,
  isToolCallMessage,
} from "./displayItemTypes";
import { collectRun, foldItems, groupBase, type ItemPredicate, type Items } from "./foldItems";
import {
  getDisplayItemPresentationGroup,
  hasBlockedTool,
  isThinkingText,
  isToolItem,
  sameAgentAndGroup,
} from "./itemTraits";

/** Calls without a turn or round belong to one run when they follow each other this closely. */
const KEYLESS_RUN_WINDOW_MS = 1000;
const MIN_RUN_LENGTH = 3;
const MIN_BURST_LENGTH = 2;

/**
 * Only direct neighbours join, since nothing is skipped: a hidden item, a text or an unfinished
 * call between two calls ends the run.
 */
export function groupConsecutiveTools(messages: Items): AgentDisplayItem[] {
  return foldItems(messages, (first, start) => {
    if (!isFinishedCall(first)) return null;
    const tools = [first];
    // The accepted calls are adjacent, so `start + tools.length` is the next position: from 4 with
    // two calls collected, it looks at 6.
    for (
      let last = first, next = messages[start + 1];
      next;
      next = messages[start + tools.length]
    ) {
      if (!isFinishedCall(next) || !continuesRun(last, next)) break;
      tools.push(next);
      last = next;
    }
    // Null copies only `first`, and the walk tries again from the next call. Two equal calls thus
    // both come out unchanged.
    if (tools.length < MIN_RUN_LENGTH) return null;
    return {
      item: {
        kind: "grouped-tools",
        ...groupBase("group", first),
        toolName: first.tool.name,
        tools,
      },
      end: start + tools.length,
    };
  });
}

function isFinishedCall(item: AgentDisplayItem): item is AgentToolCallMessage {
  if (!isToolCallMessage(item) || hasBlockedTool(item)) return false;
  return item.tool.state === "completed" || item.tool.state === "error";
}

function continuesRun(last: AgentToolCallMessage, next: AgentToolCallMessage): boolean {
  if (next.tool.name !== last.tool.name || !sameAgentAndGroup(last, next)) return false;
  // Within a known turn or round the time between calls doesn't matter.
  if (getDisplayItemPresentationGroup(last) !== null) return true;
  // The gap is measured from the previous call, not from the first, so calls at 0, 900 and 1800 ms
  // form one run.
  return Math.abs(timeOfCall(next) - timeOfCall(last)) <= KEYLESS_RUN_WINDOW_MS;
}

function timeOfCall(call: AgentToolCallMessage): number {
  return call.tool.completedAt ?? call.createdAt;
}

/** Hidden items inside or right after a burst are dropped, also when the burst is a single call. */
export function groupAllToolBursts(
  items: Items,
  isHidden: ItemPredicate = () => false,
): AgentDisplayItem[] {
  return foldItems(items, (first, start) => {
    if (!isBurstEntry(first)) return null;
    const run = collectRun(items, start, isHidden, isBurstEntry);
    const entries = [first, ...run.members.filter(isBurstEntry)];
    // One entry is returned as itself, but the walk still jumps to `stoppedAt`. With a call at 3,
    // hidden items at 4 and 5 and a text at 6, both hidden items are dropped.
    if (entries.length < MIN_BURST_LENGTH) return { item: first, end: run.stoppedAt };
    return {
      item: { kind: "mixed-tools", ...groupBase("mixed", first), items: entries },
      end: run.stoppedAt,
    };
  });
}

function isBurstEntry(item: AgentDisplayItem): item is AgentBurstEntry {
  // A "mixed-tools" item is no entry, so bursts never nest. A "grouped-tools" item counts as one
  // entry, however many calls it holds.
  return (isToolCallMessage(item) || isGroupedTools(item)) && !hasBlockedTool(item);
}

function isUnblockedTool(item: AgentDisplayItem): boolean {
  return isToolItem(item) && !hasBlockedTool(item);
}

/** Unlike in the other passes, a hidden item ends the step. */
export function groupReasoningSteps(items: Items, isVisible: ItemPredicate): AgentDisplayItem[] {
  const isThought = (item: AgentDisplayItem) => isThinkingText(item) && isVisible(item);
  // Thoughts that led to no tool are not scanned again from each of them.
  let scannedUntil = 0;
  return foldItems(items, (first, start) => {
    const thinking = asAgentText(first);
    // A scan from any later thought of a failed run would stop at the same item, so all positions
    // before `scannedUntil` are copied at once. This keeps a long row of thoughts linear.
    if (start < scannedUntil || !thinking || !isThought(thinking)) return null;
    let hasTool = false;
    const run = collectRun(items, start, skipNothing, (next) => {
      // Further thoughts may join only before the first tool; a thought behind a tool begins a
      // step of its own. Those early thoughts are members too, so `tools` can start with thinking
      // texts.
      if (!isUnblockedTool(next)) return !hasTool && isThought(next);
      hasTool = true;
      return true;
    });
    scannedUntil = run.stoppedAt;
    if (!hasTool) return null;
    return {
      item: { kind: "reasoning-step", ...groupBase("step", first), thinking, tools: run.members },
      end: run.afterLastMember,
    };
  });
}

function skipNothing(): boolean {
  return false;
}

export function groupToolSteps(
  items: Items,
  isVisible: ItemPredicate = () => true,
): AgentDisplayItem[] {
  return foldItems(items, (first, start) => {
    const message = asAgentText(first);
    if (!message || message.isThinking === true || !isVisible(message)) return null;
    const run = collectRun(items, start, (next) => !isVisible(next), isUnblockedTool);
    // Without a tool, null keeps the hidden items behind the message in the list. With one,
    // `stoppedAt` drops the hidden items up to the item that ended the run.
    if (run.members.length === 0) return null;
    return {
      item: { kind: "tool-step", ...groupBase("tool-step", first), message, tools: run.members },
      end: run.stoppedAt,
    };
  });
}
