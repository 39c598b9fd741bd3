/** Small transcript pieces that are not messages: notices, events, dividers and the check mark. */
import { memo, type ReactNode } from "react";
import {
  type StyleProp,
  StyleSheet,
  Text,
  type TextStyle,
  View,
  type ViewStyle,
} from "react-native";
import { useAgentUiTheme } from "../runtime/agentUiTheme";

/**
 * `style` goes to the outer view and `textStyle` to the text. In each piece `textStyle` comes
 * last, so it can override even the colour.
 */
interface TextPieceProps {
  readonly style?: StyleProp<ViewStyle>;
  readonly textStyle?: StyleProp<TextStyle>;
  /** Defaults to the theme's secondary text colour. */
  readonly textColor?: string;
}

type LineProps = TextPieceProps & { readonly children?: ReactNode };

/** A `data-…` attribute in web builds; the phone ignores it. */
function marker(name: string): object {
  // React Native's view props do not declare `dataSet`; the loose return type lets the result be
  // spread without a type error. On the web "agentSystemNotice" becomes
  // `data-agent-system-notice`, so renaming a marker changes what a selector must match.
  return { dataSet: { [name]: "true" } };
}

/**
 * The theme's body style comes after the notice's own text style, so a font size set by the theme
 * replaces the 12.5.
 */
export const AgentSystemNotice = memo(function AgentSystemNotice(props: LineProps) {
  const { colors, typography } = useAgentUiTheme();
  const color = props.textColor ?? colors.textSecondary;
  return (
    <View style={[agentSystemNoticeStyles.container, props.style]} {...marker("agentSystemNotice")}>
      <Text style={[agentSystemNoticeStyles.text, typography.body, { color }, props.textStyle]}>
        {props.children}
      </Text>
    </View>
  );
});

/**
 * Here the order is the opposite of the notice's: the event's own text style follows the theme's,
 * so its size of 13 holds in every theme.
 */
export const AgentTimelineEvent = memo(function AgentTimelineEvent(props: LineProps) {
  const { colors, typography } = useAgentUiTheme();
  const color = props.textColor ?? colors.textSecondary;
  return (
    <View style={[agentTimelineEventStyles.container, props.style]}>
      <Text style={[typography.body, agentTimelineEventStyles.text, { color }, props.textStyle]}>
        {props.children}
      </Text>
    </View>
  );
});

export interface AgentTimelineDividerProps extends TextPieceProps {
  readonly label?: string;
  /** Shown instead of `label`. */
  readonly segments?: readonly { readonly text: string; readonly strong?: boolean }[];
  readonly numberOfLines?: number;
  readonly lineColor?: string;
}

/**
 * Only missing `segments` give way to `label`. An empty array maps to an empty array, which `??`
 * keeps, so the divider then has no text. Segments are nested in the outer text, so they flow as
 * one paragraph and share its limit of lines.
 */
export const AgentTimelineDivider = memo(function AgentTimelineDivider({
  label,
  segments,
  numberOfLines = 2,
  lineColor,
  textColor,
  style,
  textStyle,
}: AgentTimelineDividerProps) {
  const { colors, typography } = useAgentUiTheme();
  const styles = agentTimelineDividerStyles;
  // One element used on both sides of the text; React mounts it as two separate views.
  const line = <View style={[styles.line, { backgroundColor: lineColor ?? colors.border }]} />;
  const color = textColor ?? colors.textSecondary;
  return (
    <View style={[styles.container, style]} {...marker("agentTimelineDivider")}>
      {line}
      <Text
        numberOfLines={numberOfLines}
        ellipsizeMode="tail"
        style={[typography.body, styles.label, { color }, textStyle]}
      >
        {segments?.map(({ text, strong }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: segments have no identity but their position
          <Text key={index} style={strong && styles.strong}>
            {text}
          </Text>
        )) ?? label}
      </Text>
      {line}
    </View>
  );
});

/**
 * Draws only the disc. The tick itself comes from `children`, and without them the disc is empty.
 */
export const AgentRailCheckMark = memo(function AgentRailCheckMark({
  size = 17,
  backgroundColor = "#34C759",
  children,
}: {
  readonly size?: number;
  readonly backgroundColor?: string;
  readonly children?: ReactNode;
}) {
  // The default size of 17 gives a radius of 8.5, a full circle.
  const disc = { width: size, height: size, borderRadius: size / 2, backgroundColor };
  return <View style={[checkMarkStyles.disc, disc]}>{children}</View>;
});

/**
 * `as const` keeps "center" a literal type; widened to string, it would not fit the style types
 * below.
 */
const centredBlock = { alignItems: "center", paddingHorizontal: 16, paddingVertical: 8 } as const;

export const agentSystemNoticeStyles = StyleSheet.create({
  container: centredBlock,
  text: { fontSize: 12.5, fontStyle: "italic", textAlign: "center", maxWidth: "100%" },
});

export const agentTimelineEventStyles = StyleSheet.create({
  container: centredBlock,
  text: { fontSize: 13, textAlign: "center", maxWidth: "100%" },
});

/**
 * In a row, the shared `alignItems` centres vertically, so the lines sit at mid-height of the
 * label. They split the width that the label leaves, and its limit of 78% keeps some for them.
 * `minHeight` outranks `height`, so a line is 1 unit thick even where a hairline is thinner.
 */
export const agentTimelineDividerStyles = StyleSheet.create({
  container: { ...centredBlock, flexDirection: "row", gap: 12 },
  line: { flex: 1, height: StyleSheet.hairlineWidth, minHeight: 1 },
  label: { fontSize: 11.5, fontWeight: "400", textAlign: "center", flexShrink: 1, maxWidth: "78%" },
  strong: { fontWeight: "600" },
});

const checkMarkStyles = StyleSheet.create({
  disc: { alignItems: "center", justifyContent: "center" },
});
