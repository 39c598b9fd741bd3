/*
 * Provides a general card, its content without the box, and a card that asks the user to act.
 * `ControlCard` picks the box, a plain view or a button, and passes the remaining props on to
 * `ControlCardContent`, which builds the header and places the children below it. Colours that
 * depend on state come from `useControlAppearance`, so `disabled` affects both the box and the
 * text in it. `NeedsYouCard` is built separately, with fixed colours and its own button.
 */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES } from "../../tokens/typeScale";
import { ControlButton, type ControlButtonProps } from "../buttons/buttons";
import { StatusMark } from "../feedback/statusMarks";
import { ControlPressable } from "../interaction";
import { Slot } from "../slot";
import { UnifiedLookScope } from "../styles/controlScopes";
import {
  ControlIcon,
  type ControlInteractionState,
  ControlText,
  useControlAppearance,
} from "../text/controlText";

export interface ControlCardContentProps {
  /**
   * Without a title there is no header, so the subtitle, icon and badge are not rendered either.
   */
  readonly title?: string;
  readonly subtitle?: string;
  readonly icon?: string;
  readonly badge?: ReactNode;
  readonly disabled?: boolean;
  readonly children?: ReactNode;
}

export interface ControlCardProps extends ControlCardContentProps {
  readonly selected?: boolean;
  /** Either one makes the card a button. */
  readonly onPress?: () => void;
  readonly onLongPress?: () => void;
  /** Takes the free space of the row or column. */
  readonly fill?: boolean;
  /** Replaces the card's padding on all sides. */
  readonly padding?: number;
  readonly gap?: number;
  readonly accessibilityLabel?: string;
  readonly testID?: string;
}

/**
 * The props not named here are the content's own. `title` and `disabled` are among them, because
 * the box and the content both need them.
 */
export function ControlCard({
  selected = false,
  onPress,
  onLongPress,
  fill = false,
  padding,
  gap = SPACING.s,
  accessibilityLabel,
  testID,
  ...content
}: ControlCardProps): ReactElement {
  const appearance = useControlAppearance();
  const { title, disabled = false } = content;
  // A function, because the pressable calls it with its current interaction state. `??` lets a
  // `padding` of 0 count as given, where `||` would fall back to the defaults.
  const boxStyle = (state: ControlInteractionState): ViewStyle[] => [
    styles.card,
    {
      gap,
      paddingVertical: padding ?? 14,
      paddingHorizontal: padding ?? SPACING.xl,
      backgroundColor: appearance.fill(state, selected, disabled, appearance.palette.card),
    },
    ...(fill ? [styles.filling] : []),
  ];
  // Without a handler there is no interaction state, so the style is worked out once for an empty
  // one. `selected` and `disabled` still affect the fill, but `accessibilityLabel` is not used.
  if (!onPress && !onLongPress) {
    return (
      <View testID={testID} style={boxStyle({})}>
        <ControlCardContent {...content} />
      </View>
    );
  }
  // The handlers are wrapped so that callers do not receive the press event. A missing one stays
  // undefined, so a card with just `onLongPress` has no press handler. The label replaces the
  // content as the button's name, so a subtitle or badge is not part of it.
  return (
    <ControlPressable
      role="button"
      aria-label={accessibilityLabel ?? title}
      aria-selected={selected}
      disabled={disabled}
      onPress={onPress && (() => onPress())}
      onLongPress={onLongPress && (() => onLongPress())}
      testID={testID}
      style={boxStyle}
    >
      <ControlCardContent {...content} />
    </ControlPressable>
  );
}

/** A card's content without its box, for use in another container. */
export function ControlCardContent({
  title,
  subtitle,
  icon,
  badge,
  disabled = false,
  children,
}: ControlCardContentProps): ReactElement {
  const { foreground } = useControlAppearance();
  // An empty title counts as none. The children are rendered either way.
  return (
    <>
      {title ? (
        <View style={styles.header}>
          {icon ? <ControlIcon name={icon} color={foreground({}, disabled)} /> : null}
          <View style={styles.titles}>
            <CardTitle disabled={disabled}>{title}</CardTitle>
            {subtitle ? <CardDescription>{subtitle}</CardDescription> : null}
          </View>
          <Slot>{badge}</Slot>
        </View>
      ) : null}
      {children}
    </>
  );
}

export interface CardTextProps {
  readonly children?: ReactNode;
  readonly numberOfLines?: number;
}

/**
 * `disabled` is taken out here because it selects the colour. The other props go to the text
 * first, so they cannot replace its size or colour.
 */
export function CardTitle({
  disabled = false,
  ...text
}: CardTextProps & { readonly disabled?: boolean }): ReactElement {
  const { foreground } = useControlAppearance();
  return (
    <ControlText {...text} controlLabel size={FONT_SIZES.body} color={foreground({}, disabled)} />
  );
}

export function CardDescription(text: CardTextProps): ReactElement {
  const { textSecondary } = useZodaTheme();
  return (
    <ControlText {...text} size={FONT_SIZES.sm} color={textSecondary} style={styles.description} />
  );
}

export interface NeedsYouCardProps {
  readonly title: string;
  readonly detail?: string;
  /**
   * The variant and size are not offered, since the card sets them itself.
   */
  readonly action: Pick<
    ControlButtonProps,
    "label" | "onPress" | "disabled" | "loading" | "testID"
  >;
  readonly testID?: string;
}

/** A card for work that is waiting for the user. */
export function NeedsYouCard({
  title,
  detail,
  action,
  testID = "needs-you",
}: NeedsYouCardProps): ReactElement {
  const palette = useZodaTheme();
  // The scope surrounds the whole card, so it also applies to the status mark and the button. The
  // mark has a label because it is an image that would otherwise have no words. The action is
  // spread before the fixed variant and size, so these win.
  return (
    <UnifiedLookScope>
      <View testID={testID} style={[styles.needsYou, { backgroundColor: palette.chipOn }]}>
        <View style={styles.needsYouTitle}>
          <StatusMark state="needs-you" label="Needs you" />
          <ControlText size={14} color={palette.text} style={styles.strong}>
            {title}
          </ControlText>
        </View>
        {detail ? (
          <ControlText size={FONT_SIZES.body} color={palette.muted}>
            {detail}
          </ControlText>
        ) : null}
        <View style={styles.needsYouAction}>
          <ControlButton {...action} variant="attention" size="sm" />
        </View>
      </View>
    </UnifiedLookScope>
  );
}

const styles = StyleSheet.create({
  card: { borderRadius: RADIUS.control },
  // `flex: 1` would collapse a card to zero height in a column without a fixed height.
  filling: { flexGrow: 1, flexShrink: 1, minWidth: 0 },
  header: { flexDirection: "row", alignItems: "center", gap: SPACING.m },
  titles: { flex: 1, minWidth: 0, gap: SPACING.xs },
  description: { lineHeight: FONT_SIZES.sm * 1.5 },
  needsYou: { gap: SPACING.sm, padding: SPACING.xl, borderRadius: RADIUS.card },
  needsYouTitle: { flexDirection: "row", alignItems: "center", gap: SPACING.sm },
  strong: { fontWeight: "600", flexShrink: 1 },
  needsYouAction: { flexDirection: "row" },
});
