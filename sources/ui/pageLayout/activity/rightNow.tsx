/*
 * Stacks what is running, what is waiting and today's figures in one panel without any state of
 * its own. The space for running entries is laid out in every case, while the other blocks depend
 * on their own props and do not affect one another.
 */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { KeyValueList, type KeyValueListRow } from "../../controls/lists/keyValueList";
import { MiniBarChart, type MiniBarPoint } from "../../controls/text/displayText";
import { SectionHeading } from "../../controls/text/sectionHeading";
import { SPACING } from "../../tokens/spacingTokens";
import { GroupLabel } from "../headings/groupLabel";

export interface RightNowProps {
  readonly running?: ReactNode;
  /** Its label shows even when this is an empty list. */
  readonly waiting?: ReactNode;
  /**
   * Not counted from `waiting`, so the caller has to keep the two in step. It has no effect
   * without `waiting`.
   */
  readonly waitingCount?: number;
  readonly today?: { readonly label: string; readonly points: readonly MiniBarPoint[] };
  readonly facts?: readonly KeyValueListRow[];
  readonly title?: string;
  readonly testID?: string;
}

/** A panel of what is running, what is waiting for the user, and today's figures. */
export function RightNow({
  running,
  waiting,
  waitingCount,
  today,
  facts = [],
  title = "Right now",
  testID = "right-now",
}: RightNowProps): ReactElement {
  // One label heads both the chart and the facts, so either of them brings it up. Empty `facts`
  // count as none, but a `today` without points still shows the label and the chart.
  return (
    <View testID={testID} style={styles.panel}>
      <SectionHeading first title={title} />
      <View style={styles.rows}>{running}</View>
      {waiting ? (
        <>
          <GroupLabel label="Waiting on you" count={waitingCount} />
          <View style={styles.rows}>{waiting}</View>
        </>
      ) : null}
      {(today || facts.length > 0) && <GroupLabel label="Today so far" />}
      {today && <MiniBarChart label={today.label} points={today.points} />}
      {facts.length > 0 && <KeyValueList density="panel" rows={facts} />}
    </View>
  );
}

const styles = StyleSheet.create({ panel: { gap: SPACING.m }, rows: { gap: SPACING.xs } });
