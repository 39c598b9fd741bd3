/** The outer layout of one message: avatar, header, content and footer. */
import { memo, type ReactNode } from "react";
import { type StyleProp, Text, View, type ViewStyle } from "react-native";
import { useAgentUiTheme } from "../runtime/agentUiTheme";
import { type AgentMessageFooterInput, useAgentMessageFooterParts } from "./footerParts";
import { type MessageFooterSlots, RevealedMessageFooter } from "./messageFooter";
import { agentMessageFrameStyles as styles } from "./messageFrameStyles";

/**
 * Typed over `unknown` so that `has` accepts the optional role without a cast. A role outside the
 * set shows no subtitle unless the caller passes one.
 */
const ROLES_WITH_SUBTITLE: ReadonlySet<unknown> = new Set(["supervisor", "reviewer", "worker"]);

export interface AgentMessageHeaderProps {
  readonly name: string;
  readonly role?: string;
  /** Replaces the role's subtitle; an empty text shows none. */
  readonly subtitle?: string | null;
  readonly inlineSubtitle?: boolean;
  readonly titleIcon?: ReactNode;
  readonly titleAccessory?: ReactNode;
}

export const AgentMessageHeader = memo(function AgentMessageHeader({
  name,
  role,
  subtitle,
  inlineSubtitle,
  titleIcon,
  titleAccessory,
}: AgentMessageHeaderProps) {
  const { colors, typography } = useAgentUiTheme();
  // `??` falls through to the role only on null or undefined. The role "worker" without a subtitle
  // gives "worker", while a subtitle of "" stays "" and is then dropped by the truthiness test
  // below.
  const shown = subtitle ?? (ROLES_WITH_SUBTITLE.has(role) ? role : null);
  const measures = inlineSubtitle ? styles.headerInlineRole : styles.headerRole;
  const subtitleText = shown ? (
    <Text numberOfLines={1} style={[typography.body, measures, { color: colors.textSecondary }]}>
      {shown}
    </Text>
  ) : null;
  return (
    <View style={styles.headerText}>
      <View style={styles.headerTitleRow}>
        {titleIcon ? <View style={styles.headerTitleIcon}>{titleIcon}</View> : null}
        <Text
          // Screen readers can then go from one speaker to the next.
          role="heading"
          aria-level={2}
          numberOfLines={1}
          style={[typography.label, styles.headerName, { color: colors.textBright ?? colors.text }]}
        >
          {name}
        </Text>
        {inlineSubtitle ? subtitleText : null}
        {titleAccessory ? <View style={styles.headerTitleAccessory}>{titleAccessory}</View> : null}
      </View>
      {inlineSubtitle ? null : subtitleText}
    </View>
  );
});

/**
 * Header, footer and slot props are flattened into one set. `now` is left out, so a caller of the
 * frame cannot set the clock that the footer's labels are measured against.
 */
export interface AgentMessageFrameProps
  extends AgentMessageHeaderProps,
    Omit<AgentMessageFooterInput, "now">,
    MessageFooterSlots {
  /** "compact" gives the content the full width, below the avatar. */
  readonly presentation?: "default" | "compact";
  readonly avatar?: ReactNode;
  readonly style?: StyleProp<ViewStyle>;
  readonly children?: ReactNode;
}

/**
 * Whatever is not destructured here lands in `slots` and is spread into the footer. A new prop
 * meant for the frame itself must therefore be named in this list, or it goes to the footer
 * instead.
 */
export const AgentMessageFrame = memo(function AgentMessageFrame({
  presentation,
  avatar,
  name,
  role,
  subtitle,
  inlineSubtitle,
  titleIcon,
  titleAccessory,
  isContinuation,
  showFooter,
  timestamp,
  footerTokens,
  style,
  children,
  ...slots
}: AgentMessageFrameProps) {
  const parts = useAgentMessageFooterParts({ showFooter, isContinuation, timestamp, footerTokens });
  // The chain yields the first truthy value, a string or a node, and serves only as a condition.
  // `footerTokens` is not among the conditions, and without a footer its minimum height takes no
  // space either.
  const hasFooter =
    parts.timestampLabel ||
    slots.footerMetadata ||
    slots.footerAccessory ||
    slots.footerLeadingAccessory;
  const footer = hasFooter ? <RevealedMessageFooter parts={parts} {...slots} /> : null;
  // A continuation keeps the empty column, so in the default layout its content still lines up
  // with that of the message above.
  const avatarColumn = <View style={styles.avatarColumn}>{isContinuation ? null : avatar}</View>;
  const header = isContinuation ? null : (
    <AgentMessageHeader {...{ name, role, subtitle, inlineSubtitle, titleIcon, titleAccessory }} />
  );

  // Both layouts keep the children at one place in the tree, so that a resize does not reset them.
  const isCompact = presentation === "compact";
  // A null header makes this null as well, so a compact continuation loses the avatar column along
  // with the name.
  const compactHeader = header && (
    <View style={styles.compactHeader}>
      {avatarColumn}
      {header}
    </View>
  );
  // React matches these children by position. The body is the second child in both layouts, and
  // inside it the header's slot holds null when compact, so `children` stays second there too.
  // Adding or removing a sibling in only one layout would remount the content and lose its state.
  return (
    <View
      testID={isCompact ? "agent-message-frame-compact" : undefined}
      style={[isCompact ? styles.compactFrame : styles.messageFrame, style]}
    >
      {isCompact ? compactHeader : avatarColumn}
      <View
        testID={isCompact ? "agent-message-frame-compact-body" : undefined}
        style={isCompact ? styles.compactBody : styles.messageFrameContent}
      >
        {isCompact ? null : header}
        {children}
        {footer}
      </View>
    </View>
  );
});
