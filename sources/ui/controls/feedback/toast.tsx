/*
 * Draws a toast as a compact pill or a full-width card. The chosen layout looks up its tone in one
 * shared table, which supplies the glyph, the colour and how urgently the text is announced. Both
 * layouts put the live region on their outer view and hand the action and dismiss buttons to a
 * common component. No state is kept here: presses, hovering and focus are passed to the caller's
 * handlers, and the toast stays until the caller stops rendering it.
 */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View, type ViewProps } from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { byDensity, touchHeight, touchHitSlop } from "../../tokens/phoneDensity";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES } from "../../tokens/typeScale";
import { ControlPressable } from "../interaction";
import {
  ControlIcon,
  type ControlInteractionState,
  ControlText,
  useControlAppearance,
} from "../text/controlText";

/** Per tone: the glyph for each layout, its palette colour, and the live region's politeness. */
const TONES = {
  neutral: { pill: undefined, card: "info", color: "muted", live: "polite" },
  info: { pill: undefined, card: "info", color: "info", live: "polite" },
  success: { pill: "check", card: "check-circle", color: "success", live: "polite" },
  warn: { pill: "warning", card: "warning", color: "warn", live: "polite" },
  danger: { pill: "alert-circle", card: "alert-circle", color: "danger", live: "assertive" },
} as const;

/**
 * Derived from the table, so a new entry there becomes a valid tone without another edit.
 */
export type ToastTone = keyof typeof TONES;

/**
 * A toast mounts together with its text, which browsers announce only for the alert and status
 * roles.
 */
function liveRegion(live: "polite" | "assertive"): ViewProps {
  // The role is added for browsers only; native builds get the politeness setting alone.
  if (isNativeBuild) return { "aria-live": live };
  return { "aria-live": live, role: live === "assertive" ? "alert" : "status" };
}

interface ToastContent {
  readonly title: string;
  readonly detail?: string;
  /**
   * Falls back to neutral, which has no glyph in a pill but an info glyph in a card.
   */
  readonly tone?: ToastTone;
  /** The action button renders only if both this and `onAction` are given. */
  readonly actionLabel?: string;
  readonly onAction?: () => void;
  /**
   * The dismiss button appears only when this is given. Pressing it just calls the handler;
   * removing the toast is up to the caller.
   */
  readonly onDismiss?: () => void;
  readonly testID?: string;
}

export interface ToastCardProps
  extends ToastContent,
    Pick<ViewProps, "onPointerEnter" | "onPointerLeave" | "onFocus" | "onBlur"> {
  /** Makes the text a button. */
  readonly onPress?: () => void;
  /**
   * Has an effect only together with `onPress`, as does `pressLabel`.
   */
  readonly pressRole?: "button" | "link";
  /**
   * Accessible name of the pressable text; the title is used when it is missing. Pass one if the
   * detail should be part of the name.
   */
  readonly pressLabel?: string;
  /**
   * Used by the card layout. A pill replaces it with the default, "Dismiss" and the title.
   */
  readonly dismissLabel?: string;
  /** Rendered in a strip along the bottom edge. */
  readonly progress?: ReactNode;
}

export interface ToastProps extends ToastCardProps {
  readonly layout?: "pill" | "card";
}

/** A toast. It has no timer: the caller decides how long it stays. */
export function Toast({ layout = "pill", ...toast }: ToastProps): ReactElement {
  // Both layouts receive the same props, but a pill does not read the card's own ones: `onPress`,
  // `progress` and the pointer and focus handlers do nothing there.
  return layout === "card" ? <ToastCard {...toast} /> : <ToastPill {...toast} />;
}

/**
 * Puts title and detail on one text run, joined by a dot. The buttons are told to ignore any
 * `dismissLabel`, which can still be present at run time because the parent passes on everything
 * it was given.
 */
function ToastPill(toast: ToastContent): ReactElement {
  const palette = useZodaTheme();
  const tone = TONES[toast.tone ?? "neutral"];
  // Must match the conditions under which the buttons render below. It decides whether the text is
  // the last item and needs extra space before the rounded end.
  const hasButtons = Boolean((toast.actionLabel && toast.onAction) || toast.onDismiss);
  return (
    <View
      testID={toast.testID}
      {...liveRegion(tone.live)}
      style={[styles.pill, { backgroundColor: palette.surface3 }]}
    >
      {tone.pill && <ControlIcon name={tone.pill} color={palette[tone.color]} />}
      <ControlText
        controlLabel
        size={FONT_SIZES.body}
        color={palette.text}
        style={[styles.pillText, !hasButtons && styles.lastInPill]}
      >
        {toast.detail ? `${toast.title} · ${toast.detail}` : toast.title}
      </ControlText>
      <ToastButtons {...toast} dismissLabel={undefined} />
    </View>
  );
}

/**
 * Lays out glyph, text and buttons in a row, with an optional progress strip over the bottom edge.
 * The press props are taken out first, so what is left can go to the buttons unchanged.
 */
function ToastCard({
  onPress,
  pressRole = "button",
  pressLabel,
  progress,
  ...toast
}: ToastCardProps): ReactElement {
  const palette = useZodaTheme();
  const { title, detail, testID } = toast;
  const tone = TONES[toast.tone ?? "neutral"];
  // Built once and used either inside a pressable or directly in the row. Whichever element is the
  // row's direct child must take the free width, so the body has that style only when there is no
  // `onPress`.
  const body = (
    <View style={[styles.body, !onPress && styles.freeWidth]}>
      <ControlText
        controlLabel
        size={FONT_SIZES.body}
        color={palette.text}
        numberOfLines={1}
        style={styles.cardTitle}
      >
        {title}
      </ControlText>
      {detail ? (
        <ControlText size={FONT_SIZES.sm} color={palette.textSubtle} numberOfLines={2}>
          {detail}
        </ControlText>
      ) : null}
    </View>
  );
  // Hover and focus handlers sit on the outer view so that they cover the buttons as well as the
  // text. The buttons are siblings of the pressable body, not children, so pressing one does not
  // also press the body.
  return (
    <View
      testID={testID}
      {...liveRegion(tone.live)}
      onPointerEnter={toast.onPointerEnter}
      onPointerLeave={toast.onPointerLeave}
      onFocus={toast.onFocus}
      onBlur={toast.onBlur}
      style={[styles.card, { backgroundColor: palette.surface3 }]}
    >
      <View style={styles.cardGlyph}>
        <ControlIcon name={tone.card} color={palette[tone.color]} />
      </View>
      {onPress ? (
        <ControlPressable
          role={pressRole}
          aria-label={pressLabel ?? title}
          testID={testID && `${testID}-body`}
          onPress={() => onPress()}
          style={styles.freeWidth}
        >
          {body}
        </ControlPressable>
      ) : (
        body
      )}
      <ToastButtons {...toast} />
      {progress ? <View style={styles.progress}>{progress}</View> : null}
    </View>
  );
}

/** The title's line height, within which the glyph is centred. */
const CARD_TITLE_LINE = 20;
/**
 * Height of both buttons, and the width of the dismiss button, which makes it a circle.
 */
const BUTTON_HEIGHT = byDensity(26, 32);
/**
 * Extends the touch area beyond the drawn button. Its 32 repeats the second height above, so
 * change the two together.
 */
const BUTTON_HIT_SLOP = touchHitSlop(32);

/**
 * Renders the action, the dismiss button, both or neither, in that order. The fragment makes them
 * direct children of the toast's row, so the row's gap applies to them. Test ids are derived from
 * the toast's own: "toast" gives "toast-action" and "toast-dismiss", and no id gives none.
 */
function ToastButtons({
  title,
  actionLabel,
  onAction,
  onDismiss,
  dismissLabel = `Dismiss ${title}`,
  testID,
}: ToastContent & Pick<ToastCardProps, "dismissLabel">): ReactElement {
  const { palette, fill } = useControlAppearance();
  // Called with the current interaction state, so the background follows hovering and pressing.
  // The handlers are wrapped in arrow functions so that callers receive no press event.
  const fillFor = (state: ControlInteractionState) => ({ backgroundColor: fill(state) });
  return (
    <>
      {actionLabel && onAction ? (
        <ControlPressable
          role="button"
          aria-label={actionLabel}
          testID={testID && `${testID}-action`}
          hitSlop={BUTTON_HIT_SLOP}
          onPress={() => onAction()}
          style={(state) => [styles.action, fillFor(state)]}
        >
          <ControlText controlLabel size={FONT_SIZES.sm} color={palette.accentText}>
            {actionLabel}
          </ControlText>
        </ControlPressable>
      ) : null}
      {onDismiss && (
        <ControlPressable
          role="button"
          aria-label={dismissLabel}
          testID={testID && `${testID}-dismiss`}
          hitSlop={BUTTON_HIT_SLOP}
          onPress={() => onDismiss()}
          style={(state) => [styles.dismiss, fillFor(state)]}
        >
          <ControlIcon name="close" size={12} color={palette.textSecondary} />
        </ControlPressable>
      )}
    </>
  );
}

/**
 * The card is the positioned parent of the progress strip, and its hidden overflow trims the strip
 * to the rounded corners. The strip ignores pointer events, so it does not block presses on what
 * it overlaps.
 */
const styles = StyleSheet.create({
  pill: {
    flexDirection: "row",
    alignItems: "center",
    alignSelf: "flex-start",
    maxWidth: "100%",
    gap: SPACING.m,
    minHeight: touchHeight(36),
    paddingLeft: SPACING.md,
    paddingRight: SPACING.s,
    borderRadius: RADIUS.pill,
  },
  // The margin keeps multi-line text clear of the rounded ends.
  pillText: { flexShrink: 1, minWidth: 0, marginVertical: SPACING.s },
  lastInPill: { marginRight: SPACING.s },
  card: {
    flexDirection: "row",
    alignItems: "flex-start",
    width: "100%",
    gap: SPACING.m,
    paddingVertical: SPACING.m,
    paddingLeft: SPACING.md,
    paddingRight: SPACING.s,
    borderRadius: RADIUS.card,
    overflow: "hidden",
  },
  cardTitle: { fontWeight: "600", lineHeight: CARD_TITLE_LINE },
  cardGlyph: { height: CARD_TITLE_LINE, justifyContent: "center" },
  body: { gap: SPACING.xxs },
  // Use only in the card's row: in a column, `flex: 1` gives zero height on a phone.
  freeWidth: { flex: 1, minWidth: 0 },
  progress: {
    position: "absolute",
    left: 0,
    right: 0,
    bottom: 0,
    height: 2,
    pointerEvents: "none",
  },
  action: {
    height: BUTTON_HEIGHT,
    justifyContent: "center",
    paddingHorizontal: SPACING.m,
    borderRadius: RADIUS.pill,
  },
  dismiss: {
    width: BUTTON_HEIGHT,
    height: BUTTON_HEIGHT,
    alignItems: "center",
    justifyContent: "center",
    borderRadius: RADIUS.pill,
  },
});
