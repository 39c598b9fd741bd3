/** The pieces from which a host composes the inside of a message. */
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { memo, type ReactNode, useState } from "react";
import {
  type StyleProp,
  StyleSheet,
  Text,
  type TextStyle,
  View,
  type ViewStyle,
} from "react-native";
import { useAgentUiTheme } from "../runtime/agentUiTheme";
import { useAgentDisclosure } from "../transcript/transcriptReader";

interface BoxProps {
  /**
   * In every component here that takes these props, the host's style comes last in the array and
   * so overrides the built-in one.
   */
  readonly children?: ReactNode;
  readonly style?: StyleProp<ViewStyle>;
}

/**
 * The background colour matters only for the "bubble" variant; a plain body ignores it.
 */
export const AgentMessageBody = memo(function AgentMessageBody({
  variant = "plain",
  bubbleBackgroundColor,
  style,
  children,
}: BoxProps & { readonly variant?: "plain" | "bubble"; readonly bubbleBackgroundColor?: string }) {
  const { colors } = useAgentUiTheme();
  // The theme's raised surface colour fills in only when the host passes no colour.
  const bubble = [styles.bubble, { backgroundColor: bubbleBackgroundColor ?? colors.surfaceHigh }];
  return <View style={[variant === "bubble" ? bubble : styles.plain, style]}>{children}</View>;
});

export const AgentReasoningToolList = memo(function AgentReasoningToolList(props: BoxProps) {
  return <View style={[styles.reasoningToolList, props.style]}>{props.children}</View>;
});

export const AgentReasoningChild = memo(function AgentReasoningChild(props: BoxProps) {
  return <View style={[styles.reasoningChild, props.style]}>{props.children}</View>;
});

export const AgentReasoningText = memo(function AgentReasoningText({
  childSpacing,
  style,
  children,
}: {
  /**
   * Adds the same top margin of 6 that AgentReasoningChild gives, for text that is not wrapped in
   * one.
   */
  readonly childSpacing?: boolean;
  readonly style?: StyleProp<TextStyle>;
  readonly children?: ReactNode;
}) {
  // The theme's body style comes after the local text style below, so any property it sets, such
  // as a font size, replaces the local one. The secondary colour follows and wins over both.
  const { colors, typography } = useAgentUiTheme();
  return (
    <Text
      style={[
        styles.reasoningText,
        typography.body,
        { color: colors.textSecondary },
        childSpacing && styles.reasoningChild,
        style,
      ]}
    >
      {children}
    </Text>
  );
});

export interface AgentReasoningDisclosureProps extends BoxProps {
  readonly title: string;
  /** Hides the content and disables the row, without forgetting that it was open. */
  readonly collapsed?: boolean;
  /** Turning this on later opens the disclosure; turning it off does not close it. */
  readonly initiallyExpanded?: boolean;
}

/**
 * The open state lives in useAgentDisclosure, while this component decides whether it may show.
 * The content is mounted only while the row can open and is expanded, so closing or collapsing
 * unmounts it and drops any state its children hold.
 */
export const AgentReasoningDisclosure = memo(function AgentReasoningDisclosure({
  title,
  collapsed,
  initiallyExpanded = false,
  style,
  children,
}: AgentReasoningDisclosureProps) {
  const { colors, typography } = useAgentUiTheme();
  const { isOpen: expanded, toggle, setOpen } = useAgentDisclosure(initiallyExpanded);
  // Remembers the prop's last seen value so that a change can be noticed during render. On the
  // first render the two are equal, and the hook's own argument sets the starting state.
  const [wasExpandedFirst, setExpandedFirst] = useState(initiallyExpanded);
  if (wasExpandedFirst !== initiallyExpanded) {
    // The new value must be recorded before anything else renders from it; without this the
    // condition would stay true and React would render in a loop. Going from true to false is
    // recorded too, so a later true opens the row again.
    setExpandedFirst(initiallyExpanded);
    if (initiallyExpanded) setOpen(true);
  }

  // Only undefined and null count as having no content. The stored open state is left alone here,
  // so a row that was open shows its content again once collapsed is turned off.
  const canOpen = children !== undefined && children !== null && !collapsed;
  const secondary = { color: colors.textSecondary };
  // Shared by the button and the plain row, which also use the same row style, so the title keeps
  // its place when the row gains or loses its toggle.
  const titleText = (
    <Text style={[styles.reasoningTitle, typography.body, secondary]}>{title}</Text>
  );
  return (
    <View style={[styles.reasoningBlock, style]}>
      {canOpen ? (
        <ControlPressable
          role="button"
          aria-expanded={expanded}
          hitSlop={8}
          onPress={toggle}
          style={styles.reasoningToggle}
        >
          {titleText}
          <Text aria-hidden style={[styles.reasoningChevron, secondary]}>
            {expanded ? "▾" : "›"}
          </Text>
        </ControlPressable>
      ) : (
        <View accessibilityRole="text" style={styles.reasoningToggle}>
          {titleText}
        </View>
      )}
      {canOpen && expanded && (
        <View style={[styles.reasoningBody, { borderLeftColor: colors.border }]}>{children}</View>
      )}
    </View>
  );
});

/**
 * The children are placed inside a Text, so they should be strings or other inline text. The box
 * takes style, and the lettering takes textStyle.
 */
export const AgentMessageLabelChip = memo(function AgentMessageLabelChip({
  style,
  textStyle,
  children,
}: BoxProps & { readonly textStyle?: StyleProp<TextStyle> }) {
  const { colors } = useAgentUiTheme();
  const fill = { backgroundColor: colors.surfaceHighest, borderColor: colors.border };
  return (
    <View style={[styles.labelChip, fill, style]}>
      <Text style={[styles.labelText, { color: colors.textSecondary }, textStyle]}>{children}</Text>
    </View>
  );
});

/**
 * The outer view carries the side margins and the inner one the inset, so style moves the whole
 * frame while contentStyle can change the inset alone.
 */
export const AgentInlineToolFrame = memo(function AgentInlineToolFrame({
  style,
  contentStyle,
  children,
}: BoxProps & { readonly contentStyle?: StyleProp<ViewStyle> }) {
  return (
    <View style={[agentInlineToolFrameStyles.frame, style]}>
      <View style={[agentInlineToolFrameStyles.content, contentStyle]}>{children}</View>
    </View>
  );
});

/**
 * The bubble and the chip align to the start, so they shrink to their content instead of filling
 * the row; the bubble stops growing at 600.
 */
const styles = StyleSheet.create({
  plain: { paddingVertical: 2 },
  bubble: {
    alignSelf: "flex-start",
    maxWidth: 600,
    borderRadius: 8,
    paddingHorizontal: 12,
    paddingVertical: 8,
  },
  reasoningToolList: { marginTop: 2 },
  reasoningChild: { marginTop: 6 },
  reasoningText: { fontSize: 12.5, lineHeight: 17, fontStyle: "italic" },
  reasoningBlock: { gap: 6 },
  reasoningToggle: {
    flexDirection: "row",
    alignItems: "center",
    alignSelf: "flex-start",
    gap: 6,
    minHeight: 28,
    maxWidth: "100%",
  },
  reasoningTitle: { fontSize: 12.5, flexShrink: 1 },
  reasoningChevron: { fontSize: 12 },
  reasoningBody: { gap: 4, paddingLeft: 14, borderLeftWidth: 1 },
  labelChip: {
    alignSelf: "flex-start",
    borderRadius: 999,
    borderWidth: 1,
    paddingHorizontal: 8,
    paddingVertical: 2,
  },
  labelText: { fontSize: 11, fontWeight: "700" },
});

/**
 * This is the same object the components above use, so changing an entry also changes it for
 * whoever imports it.
 */
export const agentMessageBodyStyles = styles;

/**
 * A minimum width of 0 lets the content shrink below its natural width, so that a long line need
 * not push the row wider.
 */
export const agentInlineToolFrameStyles = StyleSheet.create({
  frame: { flexDirection: "row", alignItems: "stretch", marginHorizontal: 16 },
  // The inset equals a message frame's avatar column (24) plus its gap (10).
  content: { flex: 1, minWidth: 0, paddingBottom: 4, paddingLeft: 34 },
});
