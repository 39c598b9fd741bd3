/** The frame around one tool call, and the section and error block that go inside it. */
import { useAgentUiTheme } from "@zanvo/zoda/agentChat/runtime/agentUiTheme";
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { memo, type ReactElement, type ReactNode } from "react";
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from "react-native";
import { ScrollingOutput } from "./scrollingOutput";
import { parseAgentToolUseError } from "./toolUseErrors";

export interface AgentToolFrameProps {
  readonly title: string;
  readonly statusText?: string | null;
  readonly description?: string | null;
  readonly icon?: ReactNode;
  /**
   * Placed last in the header as it is, without the wrapper that the icon and the elapsed time
   * get.
   */
  readonly statusIndicator?: ReactNode;
  readonly elapsedIndicator?: ReactNode;
  readonly children?: ReactNode;
  /**
   * Stands below the content and outside its padding, so it must bring its own spacing.
   */
  readonly footer?: ReactNode;
  /** The header can be pressed only with both `pressable` and `onPress`. */
  readonly pressable?: boolean;
  readonly onPress?: () => void;
  /** Square corners, tighter margins and no clipping. */
  readonly commandLayout?: boolean;
  /**
   * Drops the padding around `children`, for content that should reach the frame's edges.
   */
  readonly contentFlush?: boolean;
  readonly textColor?: string;
  readonly secondaryTextColor?: string;
  readonly style?: StyleProp<ViewStyle>;
}

/**
 * `memo` compares props shallowly, so a parent that passes newly created elements or style objects
 * makes the frame render again each time.
 */
export const AgentToolFrame = memo(function AgentToolFrame({
  title,
  statusText,
  description,
  icon,
  statusIndicator,
  elapsedIndicator,
  children,
  footer,
  pressable,
  onPress,
  commandLayout = false,
  contentFlush = false,
  textColor,
  secondaryTextColor,
  style,
}: AgentToolFrameProps) {
  const { colors, typography } = useAgentUiTheme();
  const secondary = { color: secondaryTextColor ?? colors.textSecondary };
  // Built once and then placed either inside the pressable or directly in the frame, so both forms
  // look the same. The status is nested in the title's `Text`, which lets the two share one line
  // and be cut off together when the title is long.
  const header = (
    <View style={styles.header}>
      {icon ? <View style={styles.icon}>{icon}</View> : null}
      <View style={styles.grow}>
        <Text
          numberOfLines={1}
          style={[typography.body, styles.title, { color: textColor ?? colors.text }]}
        >
          {title}
          {statusText ? <Text style={styles.status}>{` ${statusText}`}</Text> : null}
        </Text>
        {description ? (
          <Text numberOfLines={1} style={[typography.body, styles.description, secondary]}>
            {description}
          </Text>
        ) : null}
      </View>
      {elapsedIndicator ? <View style={styles.elapsed}>{elapsedIndicator}</View> : null}
      {statusIndicator}
    </View>
  );
  // Only the header goes inside the pressable, so a press on the content or the footer does not
  // call `onPress`. The caller's `style` comes last and therefore overrides the frame's own
  // values.
  return (
    <View style={[commandLayout ? styles.commandFrame : styles.frame, style]}>
      {pressable && onPress ? (
        <ControlPressable
          role="button"
          onPress={onPress}
          style={({ pressed }) => [styles.pressTarget, pressed && styles.pressed]}
        >
          {header}
        </ControlPressable>
      ) : (
        header
      )}
      {children ? <View style={!contentFlush && styles.content}>{children}</View> : null}
      {footer}
    </View>
  );
});

export interface AgentToolErrorProps {
  readonly message: string;
  /**
   * Each colour falls back to the theme separately; border and text both default to its danger
   * colour.
   */
  readonly colors?: Partial<Readonly<Record<"background" | "border" | "text", string>>>;
  /** Shown only for a message with tool-use error markup. */
  readonly warningIcon?: ReactNode;
}

/**
 * The outer box holds the border and the height limit, and `ScrollingOutput` scrolls within it
 * once the message is higher than the box. The text shown is the one extracted from tool-use error
 * markup. If that comes out empty, the raw message is shown instead, so the block does not lose
 * its text.
 */
export function AgentToolError({
  message,
  colors,
  warningIcon,
}: AgentToolErrorProps): ReactElement {
  // Kept whole rather than destructured, because the `colors` prop already takes that name.
  const theme = useAgentUiTheme();
  const { isToolUseError, errorMessage } = parseAgentToolUseError(message);
  const fill = {
    backgroundColor: colors?.background ?? theme.colors.surfacePressed,
    borderColor: colors?.border ?? theme.colors.danger,
  };
  const color = colors?.text ?? theme.colors.danger;
  return (
    <View style={[styles.error, fill]}>
      <ScrollingOutput label="Error message" contentContainerStyle={styles.errorContent}>
        {isToolUseError && warningIcon}
        <Text selectable style={[theme.typography.body, styles.errorText, { color }]}>
          {errorMessage || message}
        </Text>
      </ScrollingOutput>
    </View>
  );
}

export interface AgentToolSectionProps {
  readonly title?: string;
  readonly children?: ReactNode;
  /** Reaches over the frame's content inset, from edge to edge. */
  readonly fullWidth?: boolean;
  readonly titleColor?: string;
  readonly dotColor?: string;
  readonly style?: StyleProp<ViewStyle>;
}

/**
 * A titled block for use within a frame's content. Without a title the dot is left out too, and
 * only the children remain.
 */
export const AgentToolSection = memo(function AgentToolSection({
  title,
  children,
  fullWidth,
  titleColor,
  dotColor,
  style,
}: AgentToolSectionProps) {
  const { colors, typography } = useAgentUiTheme();
  // `fullWidth` works through a negative margin of 12 that cancels the 12 of padding in
  // `styles.content`, so it relies on a frame without `contentFlush`. The section head has its own
  // padding of 12, which keeps the title off the edge when the section is widened.
  return (
    <View style={[styles.section, fullWidth && styles.fullWidth, style]}>
      {title ? (
        <View style={styles.sectionHead}>
          <View style={[styles.dot, { backgroundColor: dotColor ?? colors.textSecondary }]} />
          <Text
            style={[
              typography.body,
              styles.sectionTitle,
              { color: titleColor ?? colors.textSecondary },
            ]}
          >
            {title}
          </Text>
        </View>
      ) : null}
      {children}
    </View>
  );
});

/**
 * Shared by the header, the content, the error block and the section head, and negated in
 * `fullWidth`. Keep them on this one constant: if the content padding changed alone, a full-width
 * section would stop short of the frame's edge or reach past it.
 */
const INSET = 12;

/**
 * The frame clips its content to the rounded corners, so `pressTarget` draws its outline 2
 * inwards, where the clipping cannot cut it off. `minWidth: 0` lets the text column shrink, so
 * that a long title is truncated instead of pushing the indicators out. The phone layout test
 * expects the error box's height of 115.
 */
const styles = StyleSheet.create({
  frame: { width: "100%", borderRadius: 14, marginVertical: 5, overflow: "hidden" },
  commandFrame: { width: "100%", marginVertical: 2 },
  header: {
    flexDirection: "row",
    alignItems: "center",
    gap: 8,
    paddingHorizontal: INSET,
    paddingVertical: 11,
  },
  pressTarget: { outlineOffset: -2 },
  pressed: { opacity: 0.8 },
  icon: { width: 28, height: 28, borderRadius: 10, alignItems: "center", justifyContent: "center" },
  grow: { flex: 1, minWidth: 0 },
  title: { fontSize: 13, lineHeight: 18, fontWeight: "500" },
  status: { fontSize: 12, fontWeight: "400", opacity: 0.3 },
  description: { fontSize: 12, lineHeight: 17, marginTop: 2 },
  elapsed: { marginLeft: 8 },
  content: { paddingHorizontal: INSET, paddingVertical: 8 },
  error: {
    borderWidth: 1,
    borderRadius: 6,
    marginBottom: 12,
    maxHeight: 115,
    overflow: "hidden",
  },
  errorContent: { flexDirection: "row", alignItems: "flex-start", gap: 8, padding: INSET },
  errorText: { flex: 1, minWidth: 0, fontSize: 13 },
  section: { marginBottom: 12 },
  fullWidth: { marginHorizontal: -INSET },
  sectionHead: {
    flexDirection: "row",
    alignItems: "center",
    gap: 6,
    marginBottom: 6,
    paddingHorizontal: INSET,
  },
  dot: { width: 6, height: 6, borderRadius: 3 },
  sectionTitle: {
    flexShrink: 1,
    fontSize: 11,
    fontWeight: "800",
    letterSpacing: 0.5,
    textTransform: "uppercase",
  },
});
