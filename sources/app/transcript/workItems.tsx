/** The work of a turn: reasoning, commentary, and tool calls in their groups. */
import {
  type AgentChatMessage,
  AgentDisclosureOwner,
  type AgentDisplayGroup,
  type AgentDisplayItem,
  AgentReasoningDisclosure,
  AgentToolBurstBlock,
  AgentToolGroupBlock,
  type AgentTurnWork,
  getAgentMixedToolsStatus,
  isDisplayGroup,
  isToolCallMessage,
  isTurnWork,
  isVisibleAgentDisplayItem,
  shouldShowAgentThinking,
  turnWorkLeadMessage,
  useAgentOpenedParts,
  useAgentTranscriptIsFollowing,
  useAgentUiSetting,
} from "@zanvo/zoda/agentChat";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { memo, type ReactElement, type ReactNode, useState } from "react";
import { StyleSheet, View } from "react-native";
import { hasEdited } from "./calls/editedFiles";
import { renderChevron, ToolRail } from "./calls/toolRail";
import { callsOf, entriesOf, isLoneCall, workTitle } from "./calls/workCalls";
import { MarkdownView } from "./markdown/markdownView";
import { ReasoningText } from "./reasoningText";
import { ToolCall } from "./toolCall";

export interface WorkItemProps {
  readonly item: AgentDisplayItem;
  /** The agent is still working on it. */
  readonly isLive?: boolean;
  /** The edited files of the whole turn are listed above. */
  readonly isBelowFiles?: boolean;
}

export const WorkItem = memo(function WorkItem({
  item,
  isLive = false,
  isBelowFiles = false,
}: WorkItemProps): ReactNode {
  if (isTurnWork(item)) return <TurnWork work={item} {...{ isLive, isBelowFiles }} />;
  return (
    <AgentDisclosureOwner value={identityOf(item)}>
      {isDisplayGroup(item) ? (
        <FoldedCalls group={item} />
      ) : isToolCallMessage(item) ? (
        <ToolCall tool={item.tool} />
      ) : (
        <WorkText message={item} />
      )}
    </AgentDisclosureOwner>
  );
});

/** Once the answer is there, the work behind it folds into one line. */
function TurnWork({
  work,
  isLive,
  isBelowFiles,
}: {
  readonly work: AgentTurnWork;
  readonly isLive: boolean;
  readonly isBelowFiles: boolean;
}): ReactElement {
  const isListed = useIsListed(isLive);
  const calls = work.items.flatMap(callsOf);
  if (isListed || !work.answer || calls.length === 0 || isLoneCall(work.items))
    return <WorkLines items={work.items} opensBursts={isListed} />;
  // These are only the edits since the agent's last text, and their number would contradict the list.
  const named = isBelowFiles ? calls.filter((call) => !hasEdited(call)) : calls;
  return (
    <AgentDisclosureOwner value={identityOf(work)}>
      <ToolRail status="work">
        <AgentToolGroupBlock
          bare
          title={workTitle(named) || "Last edits"}
          renderChevron={renderChevron}
        >
          <View style={styles.folded}>
            <WorkLines items={work.items} opensBursts />
          </View>
        </AgentToolGroupBlock>
      </ToolRail>
    </AgentDisclosureOwner>
  );
}

/** Work that was live folds only while the list follows. Else the reader may be in the middle of it. */
function useIsListed(isLive: boolean): boolean {
  const isFollowing = useAgentTranscriptIsFollowing();
  const [isListed, setListed] = useState(isLive);
  if (isListed !== isLive && (isLive || isFollowing)) setListed(isLive);
  return isListed;
}

function WorkLines({
  items,
  opensBursts,
}: {
  readonly items: readonly AgentDisplayItem[];
  /** Lists the calls of a burst instead of folding them: while they run, and inside another fold. */
  readonly opensBursts: boolean;
}): ReactNode {
  const openedParts = useAgentOpenedParts();

  /** Only the lines are rendered, not the groups around them, so regrouping leaves a line in place. */
  function linesOf(item: AgentDisplayItem): readonly AgentDisplayItem[] {
    if (!isDisplayGroup(item)) return [item];
    const isFold = item.kind === "grouped-tools" || (item.kind === "mixed-tools" && !opensBursts);
    return isFold && !wasOpenedUnfolded(item) ? [item] : entriesOf(item).flatMap(linesOf);
  }

  /** What the reader opened before its group formed must not vanish in the group. */
  function wasOpenedUnfolded(group: AgentDisplayGroup): boolean {
    return openedParts?.get(identityOf(group), "") === undefined && holdsOpened(group);
  }

  function holdsOpened(group: AgentDisplayGroup): boolean {
    return entriesOf(group).some(
      (entry) =>
        openedParts?.hasOpen(identityOf(entry)) || (isDisplayGroup(entry) && holdsOpened(entry)),
    );
  }

  return items.flatMap(linesOf).map((line) => <WorkItem key={identityOf(line)} item={line} />);
}

/** Unlike a group's own id, it stays the same when the group becomes part of another one. */
function identityOf(item: AgentDisplayItem): string {
  return isDisplayGroup(item) ? `${item.kind}:${turnWorkLeadMessage(item)?.id}` : item.id;
}

function FoldedCalls({ group }: { readonly group: AgentDisplayGroup }): ReactElement {
  const calls = { items: callsOf(group) };
  const status = getAgentMixedToolsStatus(calls);
  const wasStopped = calls.items.some(({ tool }) => tool.state === "stopped");
  return (
    <ToolRail status={status === "completed" && wasStopped ? "stopped" : status}>
      <AgentToolBurstBlock
        bare
        title={workTitle(calls.items)}
        tools={entriesOf(group)}
        keyExtractor={identityOf}
        renderTool={renderEntry}
        renderChevron={renderChevron}
      />
    </ToolRail>
  );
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
      <ReasoningText text={text} />
    </AgentReasoningDisclosure>
  );
}

const styles = StyleSheet.create({
  folded: { paddingHorizontal: SPACING.m },
  commentary: { paddingVertical: SPACING.xs },
});
