/** One notification with its answer buttons and its controls to mark it read, open and delete it. */
import { ExtensionActionPlacement } from "@zanvo/zoda/extensions/placements/extensionActionPlacement";
import { EAST_ASIAN, visibleText } from "@zanvo/zoda/lib/visibleText";
import {
  HoverReveal,
  Interactive,
  StatusIndicator,
  useHoverRevealState,
  usePointerCanHover,
} from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import { type ReactElement, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { NotificationIcon } from "./notificationIcons";
import { AnswerButton, RowAge, RowControls, RowError, type RowProps } from "./rowParts";
import { actionVariant, missingAnswersHint, responseLabel } from "./rowText";
import { type NotificationRowOptions, useNotificationRow } from "./useNotificationRow";

/** With less room than this for the text, the age and the buttons move to a line of their own. */
const MIN_TEXT_WIDTH = 120;
/** What two or three answers have room for side by side on a phone. Longer ones get a line of their own each. */
const MAX_SHORT_ANSWERS = { two: 12, three: 9 };
/** These letters take the room of two others. */
const WIDE_LETTERS = new RegExp(`[${EAST_ASIAN}]`, "gu");

export interface ActionableNotificationRowProps extends NotificationRowOptions {
  /** Stacks the answer buttons. */
  readonly compact?: boolean;
  /** Starts as one line that a press expands. */
  readonly singleLine?: boolean;
  /** The extension that raised a local entry; its actions are offered under the row. */
  readonly localExtensionId?: string;
}

/**
 * The hook runs here, above the choice of layout, so a pending answer or an error survives when
 * the line expands. Calling it in each layout would start afresh on expanding. Nothing sets
 * expanded back to false: the row stays open until it is mounted anew.
 */
export function ActionableNotificationRow({
  compact = false,
  singleLine = false,
  localExtensionId,
  ...options
}: ActionableNotificationRowProps): ReactElement {
  const row = useNotificationRow(options);
  const [expanded, setExpanded] = useState(false);
  if (singleLine && !expanded)
    return <SingleLineRow row={row} onExpand={() => setExpanded(true)} />;
  return <FullRow row={row} compact={compact} localExtensionId={localExtensionId} />;
}

function FullRow({
  row,
  compact,
  localExtensionId,
}: RowProps & Pick<ActionableNotificationRowProps, "compact" | "localExtensionId">): ReactElement {
  const palette = useZodaTheme();
  // Where the pointer cannot hover, the controls keep a place of their own beside the age instead
  // of floating over it.
  const canHover = usePointerCanHover();
  const { revealed, bind } = useHoverRevealState();
  const { item, text } = row;
  const hint = missingAnswersHint(item);
  // A single answer uses the limit for two, and four or more use the limit for three.
  const maxLength = MAX_SHORT_ANSWERS[item.actions.length > 2 ? "three" : "two"];
  // Lengths are measured as displayed: seven East Asian letters count as 14 and exceed the limit
  // of 12. A label of 12 Latin letters still fits beside one other answer, but not beside two,
  // where 9 is the limit. One long label is enough to give every answer its own line.
  const hasLongAnswers = item.actions.some(
    (action) => responseLabel(action).replace(WIDE_LETTERS, "ww").length > maxLength,
  );
  // On hover the controls float over the age and the status, which turn transparent but keep their
  // room, so the titles do not shift. Long answers take precedence over compact when the layout of
  // the buttons is chosen. The hint, the notice about the source and the error follow below the
  // answers, so that they stand next to what they explain.
  return (
    <View {...bind} style={[styles.row, revealed && { backgroundColor: palette.hoverSoft }]}>
      <View style={styles.head}>
        <View style={styles.icon}>
          <NotificationIcon item={item} size={16} />
        </View>
        <RowTitles row={row} />
        <View style={[styles.line, styles.trailing]}>
          <View style={[styles.meta, canHover && revealed && styles.covered]}>
            <RowAge row={row} />
            {text.status && (
              <StatusIndicator {...text.status} numberOfLines={row.isWhole ? undefined : 1} />
            )}
          </View>
          <HoverReveal
            revealed={revealed}
            style={[
              styles.controls,
              canHover && [styles.floating, { backgroundColor: palette.card }],
            ]}
          >
            <RowControls row={row} />
          </HoverReveal>
        </View>
      </View>
      {item.actions.length > 0 && (
        <View
          style={
            hasLongAnswers ? styles.longAnswers : compact ? styles.stackedAnswers : styles.answers
          }
        >
          {item.actions.map((action) => (
            <AnswerButton
              key={action.id}
              row={row}
              action={action}
              label={responseLabel(action)}
              variant={actionVariant(action, item)}
              size="sm"
              wrapsLabel={hasLongAnswers}
              style={!compact && !hasLongAnswers && styles.growingAnswer}
            />
          ))}
        </View>
      )}
      {hint && <Text style={[Typography.text(12), { color: palette.text }]}>{hint}</Text>}
      {!row.sourceAvailable && (
        <Text style={[Typography.text(11), { color: palette.muted }]}>
          Saved notification. Responses are unavailable until this source refreshes.
        </Text>
      )}
      <RowError row={row} />
      {localExtensionId ? (
        <ExtensionActionPlacement
          placement="zoda.notifications"
          packageId={localExtensionId}
          eventId={item.id}
        />
      ) : null}
    </View>
  );
}

function RowTitles({ row }: RowProps): ReactElement {
  const palette = useZodaTheme();
  const { headline, subline } = row.text;
  // undefined sets no limit, so a row that must be read whole wraps over as many lines as it
  // needs.
  const numberOfLines = row.isWhole ? undefined : 1;
  // The user must be able to read a question as it is before answering it.
  const shown = row.waits ? visibleText : String;
  return (
    <View style={styles.titles}>
      <View style={styles.line}>
        <Text
          numberOfLines={numberOfLines}
          style={[
            styles.shrinking,
            Typography.text(13, "semiBold"),
            { color: row.isUnread ? palette.text : palette.textSubtle },
          ]}
        >
          {shown(headline)}
        </Text>
        {row.isUnread && <View style={[styles.unreadDot, { backgroundColor: palette.accent }]} />}
      </View>
      {subline !== "" && (
        <Text numberOfLines={numberOfLines} style={[Typography.text(12), { color: palette.muted }]}>
          {shown(subline)}
        </Text>
      )}
    </View>
  );
}

/**
 * Offers the answers beside the summary only while the row can respond; otherwise the user has to
 * expand it to see them. The age follows the same choice: it stands inside the summary, or after
 * the answers when there are some.
 */
function SingleLineRow({
  row,
  onExpand,
}: RowProps & { readonly onExpand: () => void }): ReactElement {
  const palette = useZodaTheme();
  const { item, text } = row;
  // The answers and controls are siblings of the pressable summary, not its children, so that a
  // press on one of them does not also expand the row. The error stands above the line, where it
  // stays visible without expanding.
  return (
    <View>
      <RowError row={row} />
      <View style={[styles.line, styles.wrapping]}>
        <Interactive
          accessibilityRole="button"
          accessibilityLabel={text.label}
          hoverFill="soft"
          style={[styles.line, styles.summary]}
          onPress={onExpand}
        >
          <NotificationIcon item={item} size={15} />
          <Text
            numberOfLines={1}
            style={[
              styles.filling,
              Typography.text(13),
              { color: row.isUnread ? palette.text : palette.textSubtle },
            ]}
          >
            {text.label}
          </Text>
          {!row.canRespond && <RowAge row={row} />}
        </Interactive>
        <View style={[styles.line, styles.wrapping, styles.trailing]}>
          {row.canRespond && (
            <>
              {item.actions.map((action) => (
                <AnswerButton
                  key={action.id}
                  row={row}
                  action={action}
                  label={action.label}
                  variant={actionVariant(action, item) === "danger" ? "ghost" : "secondary"}
                  size="xs"
                />
              ))}
              <RowAge row={row} />
            </>
          )}
          <View style={styles.controls}>
            <RowControls row={row} />
          </View>
        </View>
      </View>
    </View>
  );
}

/**
 * The head wraps when the titles cannot keep their minWidth of 120 beside the rest, and the
 * automatic left margin of trailing then holds the age and the controls at the right edge of the
 * new line. Growing answers start from a basis of 112, so two need 224 plus the gap to stand side
 * by side; in a narrower row the second one wraps and each fills its line.
 */
const styles = StyleSheet.create({
  row: { gap: SPACING.sm, paddingHorizontal: SPACING.md, paddingVertical: SPACING.m },
  head: { flexDirection: "row", flexWrap: "wrap", alignItems: "flex-start", gap: SPACING.sm },
  icon: { paddingTop: SPACING.xxs },
  titles: { flex: 1, minWidth: MIN_TEXT_WIDTH, gap: SPACING.xxs },
  line: { flexDirection: "row", alignItems: "center", gap: SPACING.s },
  shrinking: { flexShrink: 1 },
  filling: { flex: 1 },
  unreadDot: { width: 6, height: 6, borderRadius: RADIUS.pill },
  meta: { alignItems: "flex-end", gap: SPACING.xxs, flexShrink: 1 },
  // The floating controls would leave only fragments of the age and the status readable.
  covered: { opacity: 0 },
  wrapping: { flexWrap: "wrap" },
  trailing: { marginLeft: "auto", maxWidth: "100%" },
  controls: { flexDirection: "row", alignItems: "center" },
  floating: {
    position: "absolute",
    top: -SPACING.xs,
    right: -SPACING.xs,
    borderRadius: RADIUS.control,
  },
  answers: { flexDirection: "row", flexWrap: "wrap", gap: SPACING.s },
  longAnswers: { gap: SPACING.s },
  stackedAnswers: { alignItems: "flex-start", gap: SPACING.s },
  growingAnswer: { flexGrow: 1, flexBasis: 112 },
  summary: { flex: 1, minWidth: MIN_TEXT_WIDTH, padding: SPACING.s, borderRadius: RADIUS.control },
});
