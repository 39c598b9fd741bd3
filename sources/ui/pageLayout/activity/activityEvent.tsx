/*
 * Draws one entry of an activity stream: an actor column beside a headline, with an optional
 * quote, step marks, change summary and action buttons below it. `ActivityEvent` builds that
 * content once and then wraps it in either a plain view or a pressable one, depending on `onPress`
 * and `actions`. The optional parts get test ids derived from the entry's own. Nothing here holds
 * state: what is drawn follows from the props and the theme.
 */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { StatusMark, type StatusMarkState } from "../../controls/feedback/statusMarks";
import { ControlPressable } from "../../controls/interaction";
import { listKeys } from "../../controls/lists/listKeys";
import { ControlIcon, ControlText, isActiveState } from "../../controls/text/controlText";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { boxStyles, centredRow } from "../boxStyles";

export interface ActivityStep {
  readonly label: string;
  /**
   * Picks the mark and is also its label, so this value itself is the text that stands for the
   * mark.
   */
  readonly state: StatusMarkState;
}

export interface ActivityChange {
  readonly branch: string;
  /**
   * Give both counts without a sign. `ChangeSummary` puts it in front, so 12 and 3 read +12 and
   * −3.
   */
  readonly added: number;
  readonly removed: number;
  readonly note?: string;
}

export interface ActivityEventProps {
  /** An avatar, as a rule. */
  readonly actor?: ReactNode;
  readonly who: string;
  /**
   * Set between single spaces in the headline, so it needs none of its own.
   */
  readonly verb: string;
  readonly what: string;
  readonly time: string;
  /**
   * An empty string counts as no quote, and no box is drawn for it.
   */
  readonly quote?: string;
  readonly steps?: readonly ActivityStep[];
  readonly change?: ActivityChange;
  readonly actions?: ReactNode;
  /** Ignored when there are actions, because buttons cannot be nested. */
  readonly onPress?: () => void;
  readonly testID?: string;
}

/** One entry of an activity stream, told as a sentence. */
export function ActivityEvent({
  actor,
  who,
  verb,
  what,
  time,
  quote,
  steps = [],
  change,
  actions,
  onPress,
  testID = "activity-event",
}: ActivityEventProps): ReactElement {
  const { text, textSubtle, textFaint, muted, panel, hoverSoft } = useZodaTheme();
  // The actor column is drawn even without an actor. Its fixed width keeps the texts of entries
  // lined up below one another.
  const content = (
    <>
      <View style={styles.actor}>{actor}</View>
      <View style={[boxStyles.fill, styles.body]}>
        <View style={styles.headLine}>
          <ControlText size={14} color={text} style={boxStyles.fill}>
            <Text style={boxStyles.semiBold}>{who}</Text>
            <Text style={{ color: textSubtle }}>{` ${verb} `}</Text>
            {what}
          </ControlText>
          <ControlText size={12} color={textFaint}>
            {time}
          </ControlText>
        </View>
        {quote ? (
          <View testID={`${testID}-quote`} style={[styles.quote, { backgroundColor: panel }]}>
            <ControlText size={13} color={muted}>
              {quote}
            </ControlText>
          </View>
        ) : null}
        {steps.length > 0 && <Steps steps={steps} testID={`${testID}-steps`} />}
        {change && <ChangeSummary {...change} testID={`${testID}-change`} />}
        {actions ? <View style={styles.actions}>{actions}</View> : null}
      </View>
    </>
  );
  if (!onPress || actions)
    return (
      <View testID={testID} style={styles.entry}>
        {content}
      </View>
    );
  // The label puts the headline into one string, such as "Mia closed Login form, 2h". Quote, steps
  // and change are not part of it. The arrow function around `onPress` keeps the press event from
  // reaching the caller.
  return (
    <ControlPressable
      role="button"
      aria-label={`${who} ${verb} ${what}, ${time}`}
      testID={testID}
      onPress={() => onPress()}
      style={(state) => [styles.entry, isActiveState(state) && { backgroundColor: hoverSoft }]}
    >
      {content}
    </ControlPressable>
  );
}

/**
 * The steps flow in a row and wrap as whole pairs of mark and label. A label too long for the full
 * width shrinks instead of running out of the entry.
 */
function Steps({
  steps,
  testID,
}: {
  readonly steps: readonly ActivityStep[];
  readonly testID: string;
}): ReactElement {
  // Nothing requires labels to be unique, so they do not serve as keys directly. The result is
  // matched to the steps by position, so it has to be built from the same list in the same order.
  const keys = listKeys(steps.map(({ label }) => label));
  return (
    <View testID={testID} style={styles.steps}>
      {steps.map(({ label, state }, index) => (
        <View key={keys[index]} style={styles.step}>
          <StatusMark state={state} label={state} />
          <ControlText size={13} style={boxStyles.shrink}>
            {label}
          </ControlText>
        </View>
      ))}
    </View>
  );
}

/**
 * The branch name gives way when space is short and is cut to one line. A count of 0 is still
 * shown, as +0 or −0, while an empty note is left out.
 */
function ChangeSummary({
  branch,
  added,
  removed,
  note,
  testID,
}: ActivityChange & { readonly testID: string }): ReactElement {
  const { success, danger, muted } = useZodaTheme();
  return (
    <View testID={testID} style={styles.change}>
      <View style={[styles.branch, boxStyles.shrink]}>
        <ControlIcon name="git-branch" size={14} />
        <ControlText size={13} numberOfLines={1} style={boxStyles.shrink}>
          {branch}
        </ControlText>
      </View>
      <ControlText size={13} color={success} style={boxStyles.mono}>{`+${added}`}</ControlText>
      <ControlText size={13} color={danger} style={boxStyles.mono}>{`−${removed}`}</ControlText>
      {note ? (
        <ControlText size={13} color={muted}>
          {note}
        </ControlText>
      ) : null}
    </View>
  );
}

/**
 * The entry's negative margin cancels its horizontal padding, so the content stays in line with
 * its surroundings while the hover background reaches past them. Change the two together.
 */
const styles = StyleSheet.create({
  entry: {
    flexDirection: "row",
    alignItems: "flex-start",
    gap: SPACING.md,
    paddingVertical: SPACING.sm,
    paddingHorizontal: SPACING.m,
    marginHorizontal: -SPACING.m,
    borderRadius: RADIUS.card,
  },
  actor: { width: 28 },
  body: { gap: SPACING.sm, paddingTop: SPACING.xs },
  headLine: { flexDirection: "row", alignItems: "baseline", gap: SPACING.sm },
  quote: { borderRadius: 8, paddingHorizontal: SPACING.md, paddingVertical: SPACING.m },
  steps: { flexDirection: "row", flexWrap: "wrap", columnGap: 18, rowGap: SPACING.s },
  step: { ...centredRow(7), maxWidth: "100%" },
  change: { ...centredRow(SPACING.m), flexWrap: "wrap" },
  branch: centredRow(SPACING.s),
  actions: { flexDirection: "row", flexWrap: "wrap", gap: SPACING.sm },
});
