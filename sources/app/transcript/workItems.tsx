/** The work of a turn: reasoning, commentary, and tool calls in their groups. */
import {
  type AgentChatMessage,
  type AgentDisplayItem,
  AgentReasoningDisclosure,
  AgentReasoningText,
  AgentToolBurstBlock,
  type AgentToolCallMessage,
  AgentToolGroupBlock,
  type AgentTurnWork,
  getAgentGroupedToolsLabel,
  getAgentGroupedToolsStatus,
  getAgentMixedToolsLabel,
  getAgentMixedToolsStatus,
  isDisplayGroup,
  isToolCallMessage,
  isVisibleAgentDisplayItem,
  shouldShowAgentThinking,
  useAgentUiSetting,
} from "@zanvo/zoda/agentChat";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { memo, type ReactElement, type ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { MarkdownView } from "./markdownView";
import { ToolCall } from "./toolCall";
import { renderChevron, ToolRail } from "./toolRail";

/** Once the answer is there, the work behind it folds into one line. */
export function TurnWork({
  work,
  isLive,
}: {
  readonly work: AgentTurnWork;
  readonly isLive: boolean;
}): ReactElement {
  const calls = work.items.flatMap(callsOf);
  // A lone call is one line already.
  const isLoneCall = work.items.length === 1 && work.items[0] === calls[0];
  if (!work.answer || calls.length === 0 || isLoneCall)
    return <>{renderItems(work.items, isLive)}</>;
  return (
    <ToolRail status="work">
      <AgentToolGroupBlock
        bare
        title={getAgentMixedToolsLabel({ items: calls })}
        renderChevron={renderChevron}
      >
        <View style={styles.folded}>{renderItems(work.items, true)}</View>
      </AgentToolGroupBlock>
    </ToolRail>
  );
}

function callsOf(item: AgentDisplayItem): AgentToolCallMessage[] {
  if (!isDisplayGroup(item)) return isToolCallMessage(item) ? [item] : [];
  const entries: readonly AgentDisplayItem[] = "items" in item ? item.items : item.tools;
  return entries.flatMap(callsOf);
}

function renderItems(items: readonly AgentDisplayItem[], opensBursts: boolean): ReactNode {
  return items.map((item) => <WorkItem key={item.id} item={item} opensBursts={opensBursts} />);
}

export interface WorkItemProps {
  readonly item: AgentDisplayItem;
  /** Lists the calls of a burst instead of folding them: while they run, and inside another fold. */
  readonly opensBursts?: boolean;
}

export const WorkItem = memo(function WorkItem({
  item,
  opensBursts = false,
}: WorkItemProps): ReactNode {
  if (!isDisplayGroup(item)) {
    return isToolCallMessage(item) ? <ToolCall tool={item.tool} /> : <WorkText message={item} />;
  }
  switch (item.kind) {
    case "grouped-tools":
      return (
        <FoldedCalls
          title={getAgentGroupedToolsLabel(item)}
          status={getAgentGroupedToolsStatus(item)}
          entries={item.tools}
        />
      );
    case "mixed-tools":
      if (opensBursts) return renderItems(item.items, true);
      return (
        <FoldedCalls
          title={getAgentMixedToolsLabel(item)}
          status={getAgentMixedToolsStatus(item)}
          entries={item.items}
        />
      );
    case "reasoning-step":
      return renderItems([item.thinking, ...item.tools], opensBursts);
    case "tool-step":
      return renderItems([item.message, ...item.tools], opensBursts);
    case "turn-work":
      return <TurnWork work={item} isLive={opensBursts} />;
  }
});

function FoldedCalls({
  title,
  status,
  entries,
}: {
  readonly title: string;
  readonly status: string;
  readonly entries: readonly AgentDisplayItem[];
}): ReactElement {
  return (
    <ToolRail status={status}>
      <AgentToolBurstBlock
        bare
        title={title}
        tools={entries}
        keyExtractor={idOf}
        renderTool={renderEntry}
        renderChevron={renderChevron}
      />
    </ToolRail>
  );
}

function idOf(item: AgentDisplayItem): string {
  return item.id;
}

function renderEntry(item: AgentDisplayItem): ReactElement {
  return (
    <View style={styles.folded}>
      <WorkItem item={item} />
    </View>
  );
}

function WorkText({ message }: { readonly message: AgentChatMessage }): ReactNode {
  const display = useAgentUiSetting("zodaThinkingDisplay", null);
  // Hidden reasoning can still lead the work of its turn.
  if (
    !isVisibleAgentDisplayItem(message, shouldShowAgentThinking({ zodaThinkingDisplay: display }))
  )
    return null;
  const text = message.text ?? "";
  if (!message.isThinking) {
    return (
      <View style={styles.commentary}>
        <MarkdownView text={text} />
      </View>
    );
  }
  return (
    <AgentReasoningDisclosure title="Reasoning" initiallyExpanded={display === "full"}>
      <AgentReasoningText>{text.trim()}</AgentReasoningText>
    </AgentReasoningDisclosure>
  );
}

const styles = StyleSheet.create({
  folded: { paddingHorizontal: SPACING.m },
  commentary: { paddingVertical: SPACING.xs },
});
