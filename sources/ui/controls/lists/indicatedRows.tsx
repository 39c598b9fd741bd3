/** List rows and menu items that can show a status or a project, session or machine indicator. */
import { type ReactElement, type ReactNode, useContext } from "react";
import { StyleSheet, View } from "react-native";
import { StatusMark, type StatusMarkState } from "../feedback/statusMarks";
import { ControlMenuItem, type ControlMenuItemProps } from "../menus/controlMenus";
import { hasContent } from "../slotContent";
import { ControlListRow, type ControlListRowProps, RowDetail } from "./listRow";
import { isRowIndicator, RowIndicatorContext, type RowIndicatorValue } from "./rowIndicators";

/**
 * `leading` is replaced because it may also be an indicator value, which is plain data and has to
 * be turned into an element first.
 */
export interface ListRowProps extends Omit<ControlListRowProps, "leading"> {
  readonly leading?: ReactNode | RowIndicatorValue;
  /** Shows this status mark instead of `leading`. */
  readonly status?: StatusMarkState;
  readonly statusLabel?: string;
}

/**
 * Chooses the leading part in this order: a status, an ordinary node, an indicator. A status wins
 * even over an indicator, and then the indicator's trailing part is not shown either.
 */
export function ListRow({ status, statusLabel, leading, ...row }: ListRowProps): ReactElement {
  // The components that draw an indicator come from the context, so its provider decides how one
  // looks.
  const { Leading, Trailing } = useContext(RowIndicatorContext);
  if (status) {
    const mark = (
      <View style={styles.status}>
        <StatusMark state={status} label={statusLabel} />
      </View>
    );
    return <ControlListRow {...row} leading={mark} />;
  }
  if (!isRowIndicator(leading)) return <ControlListRow {...row} leading={leading} />;
  // The row is spread first, so that `Trailing` replaces its `trailing` and takes that content in
  // as a child. `Trailing` is rendered even if the row has none.
  return (
    <ControlListRow
      {...row}
      leading={<Leading value={leading} />}
      trailing={
        <Trailing value={leading}>
          {hasContent(row.trailing) && <RowDetail>{row.trailing}</RowDetail>}
        </Trailing>
      }
    />
  );
}

export interface MenuItemProps extends ControlMenuItemProps {
  readonly leading?: RowIndicatorValue;
}

/**
 * Without an indicator the item is passed on unchanged. With one, the indicator replaces any
 * `iconContent` of the item, and the item's own trailing content moves inside `Trailing`.
 */
export function MenuItem({ leading, ...item }: MenuItemProps): ReactElement {
  const { Leading, Trailing } = useContext(RowIndicatorContext);
  if (!isRowIndicator(leading)) return <ControlMenuItem {...item} />;
  return (
    <ControlMenuItem
      {...item}
      iconContent={<Leading value={leading} />}
      trailing={<Trailing value={leading}>{item.trailing}</Trailing>}
    />
  );
}

const styles = StyleSheet.create({ status: { width: 16, alignItems: "center" } });
