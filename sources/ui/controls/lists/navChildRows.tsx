/** The nested rows under a navigation entry, with an optional guide line. */
import type { ReactElement, ReactNode } from "react";
import { type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { ControlListRow, LIST_ROW_METRICS } from "./listRow";
import { treeGuideBox, treeGuideLeftUnderMark } from "./treeGuide";

export const NAV_CHILD_ROW_HEIGHT = 32;
/** The indent of a child's title relative to its parent's, when a guide line is shown. */
export const NAV_CHILD_INDENT = 16;
/** Relative to the child's row, which starts one pixel to the right of the parent's title. */
const GUIDED_TITLE_LEFT = NAV_CHILD_INDENT - 1;

export interface NavChildRow {
  readonly id: string;
  readonly label: string;
  readonly subtitle?: ReactNode;
  readonly current?: boolean;
  readonly onPress?: () => void;
  readonly testID?: string;
}

export interface NavChildRowsProps {
  readonly rows: readonly NavChildRow[];
  /** The width of the parent row's leading mark. */
  readonly leadingInset: number;
  /** Shows a vertical guide line from the parent's mark along the rows. */
  readonly guide?: boolean;
  readonly style?: StyleProp<ViewStyle>;
  readonly testID?: string;
}

export function NavChildRows({
  rows,
  leadingInset,
  guide = false,
  style,
  testID,
}: NavChildRowsProps): ReactElement {
  const palette = useZodaTheme();
  const { paddingX, gap } = LIST_ROW_METRICS;
  const guidedSpace = GUIDED_TITLE_LEFT - paddingX - gap;
  const space = guide
    ? { width: Math.max(0, guidedSpace), marginRight: Math.min(0, guidedSpace) }
    : { width: leadingInset };
  return (
    <View testID={testID} role="list" style={style}>
      {guide && (
        <View
          testID={testID && `${testID}-guide`}
          aria-hidden
          style={[
            styles.guide,
            treeGuideBox(treeGuideLeftUnderMark(paddingX, leadingInset)),
            { backgroundColor: palette.treeLine },
          ]}
        />
      )}
      <View style={guide && { marginLeft: paddingX + leadingInset + gap + 1 }}>
        {rows.map(({ id, label, current = false, ...row }) => (
          <View key={id} role="listitem">
            <ControlListRow
              {...row}
              title={label}
              subtitleLayout="centred"
              minHeight={NAV_CHILD_ROW_HEIGHT}
              current={current}
              currentFontWeight={guide ? "600" : undefined}
              leading={guide || leadingInset > 0 ? <View style={space} /> : undefined}
            />
          </View>
        ))}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  guide: { position: "absolute", top: 0, bottom: 0, pointerEvents: "none" },
});
