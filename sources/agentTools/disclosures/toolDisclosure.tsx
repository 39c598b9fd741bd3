/** The expandable one-line header on which all tool disclosures are built. */
import { useAgentUiTheme } from "@zanvo/zoda/agentChat/runtime/agentUiTheme";
import { useAgentDisclosure } from "@zanvo/zoda/agentChat/transcript/transcriptReader";
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { ControlSpinner } from "@zanvo/zoda/ui/controls/text/controlText";
import { Children, memo, type ReactNode } from "react";
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from "react-native";

/** Only "running" has a look of its own: it adds a spinner. */
export type AgentToolTone = "neutral" | "running" | "error";

/** Whatever it returns is shown, nothing included. */
export type AgentChevronRenderer = (state: {
  /**
   * False while the header is disabled, even if the stored state is open.
   */
  readonly expanded: boolean;
  readonly disabled: boolean;
}) => ReactNode;

export interface AgentToolDisclosureProps {
  readonly title: string;
  /**
   * Stands before the title, in the group that takes up the free width.
   */
  readonly leading?: ReactNode;
  /**
   * Stands at the far end of the header, after the spinner. It is inside the pressable area, so a
   * press on it belongs to the header unless it handles the press itself.
   */
  readonly trailing?: ReactNode;
  /** The body; without one the header is disabled. */
  readonly children?: ReactNode;
  /** Read only when the disclosure first shows. */
  readonly defaultExpanded?: boolean;
  /** Tells the disclosures of one message apart. */
  readonly part?: string;
  /**
   * "running" also marks the header as busy for assistive technology.
   */
  readonly tone?: AgentToolTone;
  readonly renderChevron?: AgentChevronRenderer;
  readonly style?: StyleProp<ViewStyle>;
}

/**
 * The header toggles a state held by `useAgentDisclosure`, and the body is mounted only while that
 * state is open. Local state inside the children is therefore lost on closing; whatever must
 * survive belongs in the component that renders this one.
 */
export const AgentToolDisclosure = memo(function AgentToolDisclosure({
  title,
  leading,
  trailing,
  children,
  defaultExpanded,
  part,
  tone = "neutral",
  renderChevron,
  style,
}: AgentToolDisclosureProps) {
  const { colors, typography } = useAgentUiTheme();
  const { isOpen, toggle } = useAgentDisclosure(defaultExpanded, part);
  // `Children.toArray` drops null, undefined and booleans, so conditional children that come to
  // nothing count as no body. An element whose component renders nothing still counts as one.
  const disabled = Children.toArray(children).length === 0;
  // The stored state may be open before there is a body. The header then looks closed, and the
  // body shows as soon as children arrive.
  const expanded = isOpen && !disabled;
  const secondary = { color: colors.textSecondary };
  return (
    <View style={style}>
      <ControlPressable
        role="button"
        disabled={disabled}
        aria-expanded={disabled ? undefined : expanded}
        aria-busy={tone === "running"}
        onPress={toggle}
        style={({ pressed }) => [
          styles.header,
          pressed && { backgroundColor: colors.surfacePressed },
        ]}
      >
        <View style={styles.titleGroup}>
          {leading}
          <Text numberOfLines={1} style={[styles.title, typography.label, secondary]}>
            {title}
          </Text>
          {renderChevron ? (
            renderChevron({ expanded, disabled })
          ) : (
            <Text aria-hidden style={[styles.chevron, secondary]}>
              {expanded ? "⌄" : "›"}
            </Text>
          )}
        </View>
        {tone === "running" && (
          <View style={styles.spinner}>
            <ControlSpinner size="small" color={colors.accent} />
          </View>
        )}
        {trailing}
      </ControlPressable>
      {expanded && <View>{children}</View>}
    </View>
  );
});

/**
 * The title may shrink and its group has no minimum width, so a long title is cut to one line and
 * leaves room for the chevron and the trailing part. Scaling does not change layout, so the
 * spinner gets a fixed box of 12 to reserve only the space it should take.
 */
const styles = StyleSheet.create({
  header: {
    minHeight: 38,
    flexDirection: "row",
    alignItems: "center",
    gap: 8,
    paddingHorizontal: 10,
    borderRadius: 6,
    outlineOffset: -2,
  },
  titleGroup: { flex: 1, minWidth: 0, flexDirection: "row", alignItems: "center", gap: 8 },
  title: { fontSize: 13, fontWeight: "500", flexShrink: 1 },
  chevron: { fontSize: 14, fontWeight: "700" },
  spinner: {
    width: 12,
    height: 12,
    alignItems: "center",
    justifyContent: "center",
    transform: [{ scale: 0.6 }],
  },
});
