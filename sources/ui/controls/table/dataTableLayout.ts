/** The layout values and styles shared by all rows of a data table. */
import { StyleSheet, type ViewStyle } from "react-native";
import { touchHeight } from "../../tokens/phoneDensity";
import { SPACING } from "../../tokens/spacingTokens";
import { PAGE_ROW_PADDING } from "../styles/controlScopes";

/** The size of the button that expands a row's details, and of its placeholder in other rows. */
export const TABLE_TOGGLE_SIZE = 28;
/** Between a row's body and the slots at its end. */
export const TABLE_SLOT_GAP = SPACING.sm;

export interface DataTableLayout {
  /** A narrow table is a list. */
  readonly isList: boolean;
  readonly actionsWidth: number;
  readonly toggleWidth: number;
  /** The total width of the slots at a row's end. */
  readonly trailingWidth: number;
  /** Whether rows without details reserve space for the expand button. */
  readonly keepsToggle: boolean;
  readonly styles: DataTableRowStyles;
}

export interface DataTableRowStyles {
  /** Horizontal padding of the table's content. */
  readonly inset: ViewStyle;
  readonly leading: ViewStyle;
  readonly line: ViewStyle;
  readonly body: ViewStyle;
}

export interface DataTableRowLook {
  readonly isList: boolean;
  /** Rendered directly on the page instead of in a card. */
  readonly isFlat: boolean;
  readonly isDense: boolean;
  readonly inPageContent: boolean;
  readonly inset: number;
  /** Null without a leading slot. */
  readonly leadingWidth: number | null;
}

export function dataTableRowStyles(look: DataTableRowLook): DataTableRowStyles {
  const { inset, leadingWidth } = look;
  return StyleSheet.create({
    inset: { paddingHorizontal: inset },
    leading: { width: leadingWidth ?? 0, marginLeft: inset },
    line: { paddingRight: inset },
    body: { ...rowHeight(look), paddingLeft: leadingWidth === null ? inset : 0 },
  });
}

function rowHeight({ isList, isFlat, isDense, inPageContent }: DataTableRowLook): ViewStyle {
  if (isList) return { minHeight: 56, paddingVertical: SPACING.sm };
  if (isFlat) {
    const isRoomy = inPageContent && !isDense;
    return { minHeight: touchHeight(36), paddingVertical: isRoomy ? PAGE_ROW_PADDING : 0 };
  }
  if (isDense) return { minHeight: touchHeight(40), paddingVertical: SPACING.xs };
  return { minHeight: 62, paddingVertical: SPACING.sm };
}
