/*
 * Renders one record as a line with a body and optional slots around it, followed by content below
 * and a collapsible details area. In column mode the body shows the cells that fit and the details
 * take the hidden ones; in list mode the cells are first split into a title, a summary and extras.
 * That split also decides whether the row can expand at all. The open state lives in the row and
 * is changed by the toggle slot or, in a list row without its own press action, by pressing the
 * body.
 */
import { type ReactElement, type ReactNode, useRef, useState } from "react";
import {
  type AccessibilityState,
  type GestureResponderEvent,
  type StyleProp,
  StyleSheet,
  View,
  type ViewStyle,
} from "react-native";
import { Collapse } from "../../motion/motionPrimitives";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { useAreaAttention } from "../buttons/hoverReveal";
import { contextMenuHandler } from "../interaction";
import { Interactive } from "../interactive";
import { RowDetail } from "../lists/listRow";
import { type PressPoint, pressPoint } from "../menus/pressPoint";
import { hasContent } from "../slotContent";
import { paletteStyles } from "../styles/paletteStyles";
import { cellText, isActionColumn, summaryValue } from "./columnFitting";
import { CellsAsList, CellsInColumns, type DataTableCell, LabelledCell } from "./dataTableColumns";
import { type DataTableLayout, TABLE_SLOT_GAP } from "./dataTableLayout";
import { type RowRevealState, type RowSlot, rowSlots } from "./dataTableSlots";

export interface DataTableRowActionProps {
  readonly accessibilityLabel?: string;
  readonly accessibilityState?: AccessibilityState;
  /**
   * Merged onto the pressable body; the zanvoTableRow entry is added last and cannot be
   * overridden.
   */
  readonly dataSet?: Readonly<Record<string, string>>;
  readonly testID?: string;
}

export interface DataTableRowProps<Row> {
  readonly row: Row;
  readonly layout: DataTableLayout;
  readonly cells: readonly DataTableCell<Row>[];
  /** Cells whose columns did not fit; they are shown in the row's details. */
  readonly hiddenCells: readonly DataTableCell<Row>[];
  readonly onPress?: () => void;
  readonly onSecondaryAction?: (point: PressPoint) => void;
  readonly details?: ReactNode;
  readonly initiallyOpen: boolean;
  readonly leading?: RowSlot;
  readonly menu?: RowSlot;
  readonly actions?: RowSlot;
  readonly below?: ReactNode;
  readonly actionProps?: DataTableRowActionProps;
  readonly testID?: string;
}

/**
 * List rows do not depend on hover or focus to reveal their slots, so they use this constant
 * state.
 */
const LIST_REVEAL: RowRevealState = { hovered: false, focused: false, revealed: true };

/** A record as a line of columns, or in a narrow table as a title over a summary of the rest. */
export function DataTableRow<Row>(props: DataTableRowProps<Row>): ReactElement {
  const { layout, cells, onPress, details, leading, menu, actions, below, testID } = props;
  const colors = rowColors(useZodaTheme());
  const { hovered, focused, bind } = useAreaAttention();
  // The prop is only the initial value. Later changes to it have no effect until the row is
  // mounted again under another key.
  const [open, setOpen] = useState(props.initiallyOpen);
  const line = useRef<View>(null);
  const partID = (name: string) => testID && `${testID}-${name}`;

  const list = layout.isList ? listContent(props) : null;
  // List mode always supplies its own array, even an empty one, so the hidden cells are used only
  // in column mode.
  const extraCells = list?.extraCells ?? props.hiddenCells.filter(isFilled);
  // Extra cells alone make a row expandable only if it has no press action and the list summary,
  // if there is one, does not already show them in full. Details or list actions make even a
  // pressable row expandable, and the extra cells then appear there too.
  const canExpand =
    hasContent(details) ||
    (!onPress && extraCells.length > 0 && !list?.isSummaryComplete) ||
    hasContent(list?.actions);
  const toggle = () => setOpen(!open);
  // A list row with nothing else to do on press becomes one large toggle. In column mode,
  // expanding is left to the toggle slot.
  const togglesOnPress = layout.isList && canExpand && !onPress;

  const reveal = list ? LIST_REVEAL : { hovered, focused, revealed: hovered || focused };
  const trailing = rowSlots({
    layout,
    rowToggle: { canExpand, open, toggle, hasPress: onPress !== undefined },
    reveal,
    menu,
    actions,
    partID,
  });
  const isSelected = props.actionProps?.accessibilityState?.selected === true;

  // The leading and trailing slots are siblings of the body, not children, so their controls are
  // not nested inside the row's button. Hover and focus are tracked on the whole line, so moving
  // from the body to a slot stays within one area, and only if there is a slot to reveal.
  return (
    <View testID={testID} style={[styles.row, colors.row]}>
      <View
        {...((leading || menu || actions) && bind)}
        ref={line}
        testID={partID("line")}
        style={[styles.line, layout.styles.line, isSelected && [styles.selected, colors.selected]]}
      >
        {leading && (
          <View testID={partID("leading")} style={[styles.leading, layout.styles.leading]}>
            {leading(reveal)}
          </View>
        )}
        <RowBody
          actionProps={props.actionProps}
          press={togglesOnPress ? toggle : onPress}
          expanded={togglesOnPress ? open : undefined}
          openMenu={
            props.onSecondaryAction &&
            ((event) => props.onSecondaryAction?.(pressPoint(event, line.current)))
          }
          testID={partID("press")}
          style={[
            styles.body,
            !list && styles.columns,
            layout.styles.body,
            trailing && styles.besideSlots,
          ]}
        >
          {list ? (
            <CellsAsList {...list} summaryTestID={partID("summary")} />
          ) : (
            <CellsInColumns cells={cells} />
          )}
        </RowBody>
        {trailing}
      </View>
      {hasContent(below) && (
        <View testID={partID("below")} style={[styles.below, layout.styles.inset]}>
          <RowDetail numberOfLines={0}>{below}</RowDetail>
        </View>
      )}
      {canExpand && (
        <Collapse open={open}>
          <View testID={partID("details")} style={[styles.details, layout.styles.inset]}>
            {extraCells.map((cell) => (
              <LabelledCell key={cell.column.id} {...cell} />
            ))}
            <RowDetail numberOfLines={0}>{details}</RowDetail>
            {hasContent(list?.actions) && (
              <View testID={partID("actions")} style={styles.detailActions}>
                {list?.actions}
              </View>
            )}
          </View>
        </Collapse>
      )}
    </View>
  );
}

const isFilled = <Row,>({ content }: DataTableCell<Row>): boolean => hasContent(content);

/** A longer summary is truncated, so the details repeat its content. */
const SUMMARY_LENGTH = 44;

/** Splits a list row's content into its title, summary and details. */
function listContent<Row>({ row, cells, actions }: DataTableRowProps<Row>) {
  // The title is the first column that is not an action column, even if its cell is empty. A row
  // with only action columns uses its first cell, and a row without cells has no title.
  const lead = cells.find(({ column }) => !isActionColumn(column)) ?? cells[0];
  // Empty cells are dropped here, so they neither add a label to the details nor make the summary
  // incomplete.
  const others = cells.filter((cell) => cell !== lead && isFilled(cell));
  const extraCells = others.filter(({ column }) => !isActionColumn(column));
  // A column's own summary wins unless it is null or undefined. An empty string is kept, which
  // omits the cell from the line but marks the summary as incomplete.
  const parts = extraCells.map(
    ({ column, content }) => column.summary?.(row) ?? summaryValue(column.label, cellText(content)),
  );
  const summary = parts.filter(Boolean).join(" · ");

  const actionCells = others.filter(({ column }) => isActionColumn(column));
  // The actions are rendered here with the constant reveal state, since they go into the details,
  // where hovering the line plays no part.
  const ownActions = actions?.(LIST_REVEAL);
  const hasActions = actionCells.length > 0 || hasContent(ownActions);
  // Parts "Active", "" and "12 kB" give "Active · 12 kB", which is short enough but incomplete, so
  // the details are still needed. With no extra cells the summary is empty and counts as complete.
  return {
    lead: lead?.content,
    summary,
    isSummaryComplete: parts.every(Boolean) && summary.length <= SUMMARY_LENGTH,
    extraCells,
    actions: hasActions && (
      <>
        {actionCells.map(({ column, content }) => (
          <View key={column.id}>
            <RowDetail>{content}</RowDetail>
          </View>
        ))}
        {ownActions}
      </>
    ),
  };
}

/** The main part of a row; a button if the row is pressable. */
function RowBody({
  actionProps = {},
  press,
  expanded,
  openMenu,
  testID,
  style,
  children,
}: {
  readonly actionProps: DataTableRowActionProps | undefined;
  readonly press: (() => void) | undefined;
  /**
   * Undefined means that pressing does not toggle the row; the caller's accessibility state then
   * decides what is announced.
   */
  readonly expanded: boolean | undefined;
  readonly openMenu: ((event: GestureResponderEvent) => void) | undefined;
  readonly testID: string | undefined;
  readonly style: StyleProp<ViewStyle>;
  readonly children: ReactNode;
}): ReactElement {
  // Without a press action the body is a plain view, so the action props, the test ID and the
  // secondary action are not applied to it.
  if (!press) return <View style={style}>{children}</View>;
  const { accessibilityState: state = {}, accessibilityLabel, dataSet } = actionProps;
  // The press handler is wrapped so that the event is not passed on as an argument. Long press and
  // context menu share one handler, and the context menu prop is added only if there is something
  // to open.
  return (
    <Interactive
      role="button"
      aria-label={accessibilityLabel}
      accessibilityState={{ ...state, expanded: expanded ?? state.expanded }}
      disabled={state.disabled}
      onPress={() => press()}
      onLongPress={openMenu}
      {...(openMenu && { onContextMenu: contextMenuHandler(openMenu) })}
      dataSet={{ ...dataSet, zanvoTableRow: "true" }}
      testID={actionProps.testID ?? testID}
      style={[style, styles.pressable]}
    >
      {children}
    </Interactive>
  );
}

const rowColors = paletteStyles(({ border, selected }) =>
  StyleSheet.create({ row: { borderTopColor: border }, selected: { backgroundColor: selected } }),
);

/**
 * The body needs a minimum width of 0 so that long text is cut off instead of pushing the trailing
 * slots out of the line.
 */
const styles = StyleSheet.create({
  row: { borderTopWidth: 1 },
  line: { flexDirection: "row", alignItems: "center" },
  selected: { borderRadius: 9 },
  leading: { flexDirection: "row", alignItems: "center", flexShrink: 0 },
  body: { flex: 1, minWidth: 0, justifyContent: "center" },
  // Inset the focus ring, which neighbours and the table's edge would clip.
  pressable: { outlineOffset: -2 },
  columns: { flexDirection: "row", alignItems: "center", justifyContent: "flex-start" },
  // Padding rather than margin, so that the gap is pressable.
  besideSlots: { paddingRight: TABLE_SLOT_GAP },
  below: { paddingBottom: 14 },
  details: { gap: SPACING.s, paddingBottom: SPACING.md },
  detailActions: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    justifyContent: "flex-end",
    gap: SPACING.md,
  },
});
