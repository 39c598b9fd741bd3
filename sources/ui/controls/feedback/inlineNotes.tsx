/** Notices that stay on a page, and small notes inside forms and rows. */
import { lookUp } from "@zanvo/zoda/lib/records";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { Children, type ReactElement, type ReactNode, useRef, useState } from "react";
import { StyleSheet, Text, View, type ViewProps } from "react-native";
import { Overlay } from "../../overlays/overlay";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { CONTROL_RADIUS } from "../../tokens/kitMetrics";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES, FontWeights, Typography } from "../../tokens/typeScale";
import { ControlButton, ControlIconButton } from "../buttons/buttons";
import { listKeys } from "../lists/listKeys";
import { ControlListRow, LIST_ROW_METRICS } from "../lists/listRow";
import { type AnchorRectangle, useWindowPlace } from "../menus/windowPlace";
import { hasContent, isTextContent } from "../slotContent";
import { NoticeActionScope } from "../styles/controlScopes";
import type { PaletteColor } from "../styles/paletteColor";
import { ControlIcon, ControlText } from "../text/controlText";
import { DisplayText, type DisplayTone } from "../text/displayText";
import { ControlNotice } from "./notices";

export interface NoticeAction {
  readonly label: string;
  readonly onPress: () => void;
  readonly disabled?: boolean;
  /**
   * Also the source of the button's React key; without it the label is used.
   */
  readonly testID?: string;
}

/**
 * Leaving the tone out gives the look of a warning. Only "danger" makes the notice an alert.
 */
export type PersistentNoticeTone = "warning" | "danger";

export interface PersistentNoticeProps {
  readonly title: string;
  readonly description?: string;
  readonly tone?: PersistentNoticeTone;
  /** The first action is the primary one. */
  readonly actions?: readonly NoticeAction[];
  /** Makes the notice collapsible: a single row that shows its body while `expanded`. */
  readonly onToggle?: () => void;
  /**
   * Held by the caller, which must change it in response to `onToggle`. Without `onToggle` it has
   * no effect and the body is always in view.
   */
  readonly expanded?: boolean;
  readonly toggleTestID?: string;
  /**
   * The collapsible form also derives `-icon` and `-body` ids from it.
   */
  readonly testID?: string;
}

/**
 * Takes one of two forms, chosen by whether `onToggle` is given: a plain `ControlNotice` with
 * everything in view, or a list row with `PersistentNoticeBody` under it while expanded. Both sit
 * in the same kind of live region, so changes are announced alike.
 */
export function PersistentNotice({
  title,
  description,
  tone,
  actions = [],
  onToggle,
  expanded = false,
  toggleTestID,
  testID,
}: PersistentNoticeProps): ReactElement {
  const palette = useZodaTheme();
  const isDanger = tone === "danger";
  // An alert role implies an assertive live region; the explicit "polite" keeps a danger notice
  // from interrupting speech.
  const region: ViewProps = { role: isDanger ? "alert" : undefined, "aria-live": "polite" };
  // The wrapper is the live region here, so `ControlNotice` is told not to be one as well. The
  // selected colour replaces its tone's background, which leaves the tone visible in the icon
  // only.
  if (!onToggle) {
    return (
      <View {...region}>
        <ControlNotice
          live={false}
          testID={testID}
          surface={palette.selected}
          tone={isDanger ? "danger" : "warning"}
          icon="exclamation-triangle"
          title={title}
          detail={description}
          action={
            actions.length > 0 && (
              <View style={styles.plainActions}>
                <NoticeActions actions={actions} />
              </View>
            )
          }
        />
      </View>
    );
  }
  // The title is cut to one line while collapsed and wraps freely once expanded. It is passed
  // again as the accessibility label, so the whole title is read out even when it is cut.
  return (
    <View
      {...region}
      testID={testID}
      style={[styles.folding, { backgroundColor: palette.selected }]}
    >
      <ControlListRow
        title={title}
        accessibilityLabel={title}
        titleNumberOfLines={expanded ? null : 1}
        expanded={expanded}
        onPress={onToggle}
        testID={toggleTestID}
        leading={<PersistentNoticeIcon tone={tone} testID={testID && `${testID}-icon`} />}
        trailing={
          <ControlIcon
            name={expanded ? "chevron-up" : "chevron-down"}
            size={FONT_SIZES.sm}
            color={palette.textTertiary}
          />
        }
      />
      {expanded && (
        <PersistentNoticeBody
          description={description}
          actions={actions}
          testID={testID && `${testID}-body`}
        />
      )}
    </View>
  );
}

export function PersistentNoticeIcon({
  tone,
  testID,
}: Pick<PersistentNoticeProps, "tone" | "testID">): ReactElement {
  const palette = useZodaTheme();
  // Hidden from assistive technology, because the icon adds only colour and shape to a title that
  // is read anyway.
  return (
    <View testID={testID} aria-hidden>
      <ControlIcon
        name="exclamation-triangle"
        size={FONT_SIZES.lg}
        color={tone === "danger" ? palette.danger : palette.warn}
      />
    </View>
  );
}

export function PersistentNoticeBody({
  description,
  actions = [],
  testID,
}: Pick<PersistentNoticeProps, "description" | "actions" | "testID">): ReactElement | null {
  const palette = useZodaTheme();
  // Without this, a notice that has nothing to unfold would still show the body's bottom padding
  // as a blank strip.
  if (!description && actions.length === 0) return null;
  return (
    <View testID={testID} style={styles.body}>
      {description ? (
        <ControlText size={FONT_SIZES.body} color={palette.muted} style={styles.description}>
          {description}
        </ControlText>
      ) : null}
      <NoticeActions actions={actions} />
    </View>
  );
}

/**
 * Lays out the buttons for both forms of the notice. The order of the actions sets their look: the
 * first is primary and the others are ghost buttons, so reordering them changes which one stands
 * out.
 */
function NoticeActions({ actions }: { readonly actions: readonly NoticeAction[] }): ReactNode {
  // `PersistentNoticeBody` calls this without checking the list, and an empty row would add a gap
  // below its description.
  if (actions.length === 0) return null;
  // Keys are worked out for the whole list at once, since two actions may have the same label.
  // They follow the ids or labels rather than positions.
  const keys = listKeys(actions.map(({ testID, label }) => testID ?? label));
  return (
    <NoticeActionScope>
      <View style={styles.actions}>
        {actions.map((action, index) => (
          <ControlButton
            key={keys[index]}
            {...action}
            size="xs"
            variant={index === 0 ? "primary" : "ghost"}
          />
        ))}
      </View>
    </NoticeActionScope>
  );
}

export interface PersistentNoticeMoreProps {
  readonly label: string;
  readonly accessibilityLabel?: string;
  readonly onPress?: () => void;
  readonly testID?: string;
}

/** A row that links to the full list of notices. */
export function PersistentNoticeMore({ label, ...row }: PersistentNoticeMoreProps): ReactElement {
  // The title comes after the spread, so nothing in `row` can replace the visible label.
  return <ControlListRow {...row} title={label} />;
}

export interface SettingsNoticeProps {
  readonly title: string;
  readonly detail: string;
  /**
   * Centred vertically at the end of the row. When it has no content its wrapper is left out too,
   * so that the row's gap does not take width from the text.
   */
  readonly trailing?: ReactNode;
  readonly testID?: string;
}

/**
 * A card with an icon, a bold title and a detail below it. It is not a live region, so a change to
 * its text is not announced.
 */
export function SettingsNotice({
  title,
  detail,
  trailing,
  testID,
}: SettingsNoticeProps): ReactElement {
  const palette = useZodaTheme();
  return (
    <View testID={testID} style={[styles.settings, { backgroundColor: palette.card }]}>
      <View style={styles.icon}>
        <ControlIcon name="info-circle" color={palette.textSubtle} />
      </View>
      <View style={[styles.freeWidth, { gap: SPACING.xxs }]}>
        <ControlText
          size={FONT_SIZES.xs}
          color={palette.textSubtle}
          style={[styles.settingsText, styles.settingsTitle]}
        >
          {title}
        </ControlText>
        <ControlText size={FONT_SIZES.xs} color={palette.muted} style={styles.settingsText}>
          {detail}
        </ControlText>
      </View>
      {hasContent(trailing) && <View style={styles.settingsTrailing}>{trailing}</View>}
    </View>
  );
}

/**
 * Limits a note's tone to these palette colours; `satisfies` makes the compiler reject an entry
 * that is not a palette colour, while the literal keys still define the type of `tone`.
 */
const NOTE_COLORS = {
  accent: "accent",
  success: "success",
  warn: "warn",
  danger: "danger",
} as const satisfies Record<string, PaletteColor>;

export interface NoteProps {
  readonly icon: string;
  readonly title: string;
  readonly tone?: keyof typeof NOTE_COLORS;
  /**
   * Text is wrapped in muted body text. If any child is text, all the children go into that one
   * wrapper, so "Words" followed by 3 reads as "Words3"; children without text are rendered as
   * they are and keep their own style.
   */
  readonly children?: ReactNode;
  readonly testID?: string;
}

export function Note({ icon, title, tone = "accent", children, testID }: NoteProps): ReactElement {
  const palette = useZodaTheme();
  // May be undefined for a tone outside the table, in which case the icon is given no colour
  // instead of the render failing.
  const color = lookUp(NOTE_COLORS, tone);
  return (
    <View testID={testID} style={styles.note}>
      <View style={styles.icon}>
        <ControlIcon name={icon} size={18} color={color && palette[color]} />
      </View>
      <View style={styles.freeWidth}>
        <ControlText size={14} color={palette.text} numberOfLines={1} style={styles.noteTitle}>
          {title}
        </ControlText>
        {Children.toArray(children).some(isTextContent) ? (
          <ControlText size={FONT_SIZES.body} color={palette.muted}>
            {children}
          </ControlText>
        ) : (
          children
        )}
      </View>
    </View>
  );
}

export interface CompactRowWarningProps {
  readonly message: string;
  readonly tone?: DisplayTone;
  readonly testID?: string;
}

/**
 * A one-line warning for a dense row. `tone` affects only the message; the icon keeps the warning
 * colour. The message has an id of its own, derived from `testID`, so that its text can be found
 * apart from the icon.
 */
export function CompactRowWarning({
  message,
  tone = "secondary",
  testID,
}: CompactRowWarningProps): ReactElement {
  const { warn } = useZodaTheme();
  return (
    <View testID={testID} style={styles.rowWarning}>
      <ControlIcon name="exclamation-triangle" size={FONT_SIZES.xs} color={warn} />
      <DisplayText role="meta" tone={tone} numberOfLines={1} testID={testID && `${testID}-message`}>
        {message}
      </DisplayText>
    </View>
  );
}

/**
 * Stands in as the anchor while the button's place is not known. Its y of 0 counts as high in the
 * window, so the popover would open below it.
 */
const WINDOW_CORNER: AnchorRectangle = { x: 0, y: 0, width: 0, height: 0 };

export interface InfoHintProps {
  readonly text: string;
  readonly accessibilityLabel: string;
  readonly testID?: string;
}

/** An info button that opens a short explanation in a popover. */
export function InfoHint({ text, accessibilityLabel, testID }: InfoHintProps): ReactElement {
  const palette = useZodaTheme();
  // Refers to the view around the button, whose place in the window anchors the popover.
  const box = useRef<View>(null);
  const [open, setOpen] = useState(false);
  const anchor = useWindowPlace(box, open) ?? WINDOW_CORNER;
  // The popover opens towards the larger part of the window. In a window 800 high, a button at y
  // 200 opens it below and one at 500 opens it above.
  const isLowInWindow = anchor.y > useWindowSize().height / 2;

  // `collapsable={false}` keeps the wrapper as a real native view; it has no style, so Android
  // could otherwise flatten it away and leave nothing to measure.
  return (
    <View ref={box} collapsable={false}>
      <ControlIconButton
        icon="info-circle"
        size="sm"
        accessibilityLabel={accessibilityLabel}
        expanded={open}
        onPress={() => setOpen(true)}
        testID={testID}
      />
      {open && (
        <Overlay
          anchor={anchor}
          placement={isLowInWindow ? "above" : "below"}
          width={260}
          chrome
          testID={testID && `${testID}-popover`}
          accessibilityLabel={accessibilityLabel}
          backdropLabel={null}
          panelStyle={styles.hint}
          onRequestClose={() => setOpen(false)}
        >
          <Text style={[styles.hintText, { color: palette.text }]}>{text}</Text>
        </Overlay>
      )}
    </View>
  );
}

/**
 * `minWidth: 0` recurs because a flex item on the web will not shrink below the width of its
 * content by default, so long text would push its neighbours out of the row.
 */
const styles = StyleSheet.create({
  freeWidth: { flex: 1, minWidth: 0 },
  plainActions: { marginTop: SPACING.s, flexShrink: 1, minWidth: 0 },
  folding: { minWidth: 0, borderRadius: RADIUS.xs },
  // Aligned with the title of the row above.
  body: {
    gap: SPACING.sm,
    paddingLeft: LIST_ROW_METRICS.paddingX + FONT_SIZES.lg + LIST_ROW_METRICS.gap,
    paddingRight: LIST_ROW_METRICS.paddingX,
    paddingBottom: SPACING.m,
  },
  description: { lineHeight: FONT_SIZES.body * 1.45 },
  actions: { flexDirection: "row", flexWrap: "wrap", gap: SPACING.sm },
  // Aligns an icon with the first line of the text beside it.
  icon: { marginTop: SPACING.xxs },
  settings: {
    flexDirection: "row",
    alignItems: "flex-start",
    gap: SPACING.m,
    minHeight: 64,
    paddingVertical: SPACING.md,
    paddingHorizontal: SPACING.xl,
    borderRadius: CONTROL_RADIUS,
  },
  settingsText: { lineHeight: FONT_SIZES.xs * 1.6 },
  settingsTitle: { fontWeight: FontWeights.bold },
  settingsTrailing: { alignSelf: "center" },
  note: {
    flexDirection: "row",
    alignItems: "flex-start",
    gap: SPACING.md,
    marginVertical: SPACING.xl,
  },
  noteTitle: { fontWeight: FontWeights.semiBold },
  rowWarning: { flexDirection: "row", alignItems: "center", flexShrink: 0, gap: SPACING.xs },
  hint: { padding: SPACING.md },
  hintText: { ...Typography.text(FONT_SIZES.sm), lineHeight: 18 },
});
