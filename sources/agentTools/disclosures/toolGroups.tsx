/** Several tool calls folded into one collapsible block. */
import { agentInlineToolFrameStyles } from "@zanvo/zoda/agentChat/messages/messageBody";
import { agentMessageRowStyles } from "@zanvo/zoda/agentChat/messages/messageRow";
import { memo, type ReactElement, type ReactNode, useMemo } from "react";
import { type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { type AgentChevronRenderer, AgentToolDisclosure } from "./toolDisclosure";

export interface AgentToolGroupBlockProps {
  readonly title: string;
  readonly children?: ReactNode;
  readonly renderChevron?: AgentChevronRenderer;
  /** Leaves out the placement in the transcript's tool column. */
  readonly bare?: boolean;
  /**
   * Moves the block up by 10, closer to the row above it. It has no effect on a bare block.
   */
  readonly isContinuation?: boolean;
  /**
   * Limits the content of the message row, so a bare block ignores it too.
   */
  readonly maxWidth?: number;
}

/**
 * Title, children and chevron renderer pass straight through to the disclosure; the other props
 * only decide the frame around it.
 */
export const AgentToolGroupBlock = memo(function AgentToolGroupBlock({
  bare,
  isContinuation,
  maxWidth,
  ...disclosure
}: AgentToolGroupBlockProps) {
  const block = <AgentToolDisclosure {...disclosure} />;
  if (bare) return block;
  return (
    <View style={[agentMessageRowStyles.row, isContinuation && styles.continuation]}>
      <View style={[agentMessageRowStyles.content, { maxWidth }]}>
        <View style={agentInlineToolFrameStyles.frame}>
          <View style={[agentInlineToolFrameStyles.content, styles.content]}>{block}</View>
        </View>
      </View>
    </View>
  );
});

/**
 * Gives each tool in a group its vertical spacing. The given style comes last and can override it.
 */
export const AgentToolGroupItem = memo(function AgentToolGroupItem({
  children,
  style,
}: {
  readonly children?: ReactNode;
  readonly style?: StyleProp<ViewStyle>;
}) {
  return <View style={[styles.item, style]}>{children}</View>;
});

/**
 * The children are left out because they are built from `tools`.
 */
export interface AgentToolBurstBlockProps<Entry>
  extends Omit<AgentToolGroupBlockProps, "children"> {
  readonly tools: readonly Entry[];
  /**
   * Keys must be unique and should follow the entry rather than its position, or an inserted entry
   * would take over the state of its neighbor.
   */
  readonly keyExtractor: (entry: Entry, position: number) => string;
  readonly renderTool: (entry: Entry, position: number) => ReactNode;
}

function ToolBurstBlock<Entry>({
  tools,
  keyExtractor,
  renderTool,
  ...block
}: AgentToolBurstBlockProps<Entry>): ReactElement {
  // `renderTool` runs for all entries even while the group is closed, though the elements it
  // returns are mounted only when it opens. Stable functions keep the items from being rebuilt on
  // each render. An empty list gives no children, which leaves the header disabled.
  const items = useMemo(
    () =>
      tools.map((entry, position) => (
        <AgentToolGroupItem key={keyExtractor(entry, position)}>
          {renderTool(entry, position)}
        </AgentToolGroupItem>
      )),
    [tools, keyExtractor, renderTool],
  );
  return <AgentToolGroupBlock {...block}>{items}</AgentToolGroupBlock>;
}

/** A group block built from a list. `memo` drops the type parameter. */
export const AgentToolBurstBlock = memo(ToolBurstBlock) as typeof ToolBurstBlock;

/**
 * The negative margin closes part of the gap between a continuation and the row before it.
 */
const styles = StyleSheet.create({
  continuation: { marginTop: -10 },
  content: { paddingBottom: 8 },
  item: { marginVertical: 2 },
});
