/** The slots at the end of a data table's rows: actions, menu and expand button. */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { CollapseChevronGlyph, CollapseChevronHost } from "../../motion/motionPrimitives";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { CONTROL_RADIUS } from "../../tokens/kitMetrics";
import { iconSize, touchHitSlop } from "../../tokens/phoneDensity";
import { ControlIconButton } from "../buttons/buttons";
import { Interactive } from "../interactive";
import { ControlIcon } from "../text/controlText";
import { type DataTableLayout, TABLE_TOGGLE_SIZE } from "./dataTableLayout";
import { TableChevron } from "./tableCells";

/**
 * For content that appears while the row is hovered or focused. Render it in a `HoverReveal`, which
 * always shows it on devices without hover.
 */
export interface RowRevealState {
  readonly hovered: boolean;
  readonly focused: boolean;
  readonly revealed: boolean;
}

export type RowSlot = (state: RowRevealState) => ReactNode;

/** The state of a row's expandable details. */
export interface RowToggle {
  readonly canExpand: boolean;
  readonly open: boolean;
  readonly toggle: () => void;
  /** The row has its own press handler. */
  readonly hasPress: boolean;
}

interface RowSlotsProps {
  readonly layout: DataTableLayout;
  readonly rowToggle: RowToggle;
  readonly reveal: RowRevealState;
  readonly menu?: RowSlot;
  /** In a list, these move into the row's details. */
  readonly actions?: RowSlot;
  readonly partID: (name: string) => string | undefined;
}

/** Null if the row has no trailing slots. */
export function rowSlots({
  layout,
  rowToggle,
  reveal,
  menu,
  actions,
  partID,
}: RowSlotsProps): ReactElement | null {
  const toggle = layout.isList
    ? listToggle(rowToggle, partID)
    : tableToggle(rowToggle, layout, partID);
  const tableActions = layout.isList ? undefined : actions;
  if (!tableActions && !menu && !toggle) return null;
  return (
    <>
      {tableActions && (
        <View testID={partID("actions")} style={[styles.actions, { width: layout.actionsWidth }]}>
          {tableActions(reveal)}
        </View>
      )}
      {menu && (
        <View testID={partID("menu")} style={layout.isList ? styles.centred : styles.menu}>
          {menu(reveal)}
        </View>
      )}
      {toggle}
    </>
  );
}

function tableToggle(
  { canExpand, open, toggle, hasPress }: RowToggle,
  { toggleWidth, keepsToggle }: DataTableLayout,
  partID: RowSlotsProps["partID"],
): ReactElement | null {
  if (canExpand) return <Disclosure open={open} onPress={toggle} testID={partID("toggle")} />;
  if (hasPress) {
    return (
      <View testID={partID("chevron")} style={[styles.atEnd, { width: toggleWidth }]}>
        <TableChevron />
      </View>
    );
  }
  return keepsToggle ? <View testID={partID("toggle-space")} style={styles.toggle} /> : null;
}

/** If pressing the row expands it, this is only an indicator rather than a button. */
function listToggle(
  { canExpand, open, toggle, hasPress }: RowToggle,
  partID: RowSlotsProps["partID"],
): ReactElement {
  if (canExpand && hasPress) {
    return (
      <ControlIconButton
        icon="ellipsis-horizontal"
        size="sm"
        expanded={open}
        accessibilityLabel={open ? "Hide row actions" : "Row actions"}
        onPress={toggle}
        testID={partID("toggle")}
      />
    );
  }
  const isMarked = hasPress || canExpand;
  return (
    <View testID={isMarked ? partID("chevron") : undefined} style={styles.listToggle}>
      {hasPress && <TableChevron />}
      {canExpand && <ControlIcon name={open ? "chevron-down" : "chevron-right"} />}
    </View>
  );
}

function Disclosure({
  open,
  onPress,
  testID,
}: {
  readonly open: boolean;
  readonly onPress: () => void;
  readonly testID: string | undefined;
}): ReactElement {
  const { textSubtle } = useZodaTheme();
  return (
    <Interactive
      hoverFill
      role="button"
      aria-label={open ? "Collapse details" : "Expand details"}
      aria-expanded={open}
      hitSlop={touchHitSlop(TABLE_TOGGLE_SIZE, 4)}
      onPress={onPress}
      testID={testID}
      style={styles.toggle}
    >
      <CollapseChevronHost open={open}>
        <CollapseChevronGlyph color={textSubtle} />
      </CollapseChevronHost>
    </Interactive>
  );
}

const styles = StyleSheet.create({
  actions: { flexDirection: "row", alignItems: "center", justifyContent: "flex-end" },
  centred: { alignItems: "center" },
  menu: { width: TABLE_TOGGLE_SIZE, alignItems: "center" },
  atEnd: { alignItems: "flex-end" },
  // The same width with or without a mark, so that the menus beside it line up.
  listToggle: { minWidth: iconSize(16), alignItems: "flex-end" },
  toggle: {
    width: TABLE_TOGGLE_SIZE,
    height: TABLE_TOGGLE_SIZE,
    alignItems: "center",
    justifyContent: "center",
    borderRadius: CONTROL_RADIUS,
  },
});
