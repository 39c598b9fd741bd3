/*
 * Maps a short set of props onto the general tool disclosure: a dot or an icon goes before the
 * title, and the description and content become the body. Open state, chevron and disabling are
 * left to that component.
 */
import { useAgentUiTheme } from "@zanvo/zoda/agentChat/runtime/agentUiTheme";
import { memo, type ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { AgentToolDisclosure, type AgentToolDisclosureProps } from "./toolDisclosure";

export interface AgentMinimalToolDisclosureProps
  extends Pick<
    AgentToolDisclosureProps,
    "title" | "tone" | "trailing" | "renderChevron" | "defaultExpanded"
  > {
  /** Puts a dot before the title, in place of both `icon` and `trailing`. */
  readonly leadingStatusColor?: string | null;
  readonly icon?: ReactNode;
  /**
   * An empty string counts as no description.
   */
  readonly description?: string | null;
  readonly expandableContent?: ReactNode;
}

/** A tool call as one line. Without a description or content it cannot be opened. */
export const AgentMinimalToolDisclosure = memo(function AgentMinimalToolDisclosure({
  leadingStatusColor,
  icon,
  trailing,
  description,
  expandableContent,
  ...disclosure
}: AgentMinimalToolDisclosureProps) {
  const { colors, typography } = useAgentUiTheme();
  // A color such as "red" gives the dot and drops `trailing`; null or an empty color gives the
  // icon and keeps it.
  const ends = leadingStatusColor
    ? { leading: <View style={[styles.dot, { backgroundColor: leadingStatusColor }]} /> }
    : { leading: icon, trailing };
  // Absent parts become null, which the disclosure does not count as a body, so its header is
  // disabled.
  return (
    <AgentToolDisclosure {...disclosure} {...ends}>
      {description ? (
        <Text style={[typography.body, styles.description, { color: colors.textSecondary }]}>
          {description}
        </Text>
      ) : null}
      {expandableContent ? <View style={styles.content}>{expandableContent}</View> : null}
    </AgentToolDisclosure>
  );
});

/**
 * A radius of half the width, 3.5 of 7, makes the dot round.
 */
const styles = StyleSheet.create({
  dot: { width: 7, height: 7, borderRadius: 3.5 },
  description: {
    fontSize: 12,
    lineHeight: 17,
    paddingHorizontal: 10,
    paddingTop: 2,
    paddingBottom: 6,
  },
  content: { paddingHorizontal: 10, paddingBottom: 10 },
});
