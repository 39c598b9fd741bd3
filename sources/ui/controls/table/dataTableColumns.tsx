/** Renders a data table row's cells, as columns or as a list entry. */
import type { ReactElement, ReactNode } from "react";
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES, Typography } from "../../tokens/typeScale";
import { Slot } from "../slot";
import { isTextContent } from "../slotContent";
import { paletteStyles } from "../styles/paletteStyles";
import { columnFlex, type DataTableColumn, TABLE_CELL_GAP } from "./columnFitting";

export interface DataTableCell<Row> {
  readonly column: DataTableColumn<Row>;
  readonly content: ReactNode;
}

/** A column's size and flex, shared by its cells and its heading. */
export function columnStyle<Row>({ width, flex }: DataTableColumn<Row>): StyleProp<ViewStyle> {
  // A fixed width takes precedence over flex, and the column does not shrink when space is short.
  if (width !== undefined) return [styles.cell, { width, flexShrink: 0 }];
  const share = columnFlex({ flex });
  // The base style already grows by 1, so only another share needs an override. With a flex basis
  // of 0, growth follows the shares and not the length of the text, which keeps headings and cells
  // of different rows aligned.
  return [styles.cell, styles.flexible, share !== 1 && { flexGrow: share }];
}

/** The cells of a row, for a box that is as wide as the columns. */
export function CellsInColumns<Row>({
  cells,
}: {
  readonly cells: readonly DataTableCell<Row>[];
}): ReactNode {
  // Read once per row and shared by its cells, so a theme change reaches them all together.
  const ink = inkStyles(useZodaTheme());
  return cells.map(({ column, content }) => {
    const isAtEnd = column.align === "end";
    if (isTextContent(content)) {
      // The column style sits directly on the text, without a wrapping view. Text is aligned
      // through textAlign, which has no effect on the views used for other content below.
      const text = [columnStyle(column), styles.cellText, ink.text, isAtEnd && styles.textAtEnd];
      return (
        <Text key={column.id} numberOfLines={2} style={text}>
          {content}
        </Text>
      );
    }
    // Content that is not plain text is aligned by its box. Starting at flex-start also keeps it
    // from being stretched to the column's width.
    return (
      <View key={column.id} style={[columnStyle(column), isAtEnd ? styles.atEnd : styles.atStart]}>
        {isAtEnd ? <Slot>{content}</Slot> : content}
      </View>
    );
  });
}

export interface CellsAsListProps {
  readonly lead: ReactNode;
  /**
   * An empty string leaves out the second line altogether.
   */
  readonly summary: string;
  readonly summaryTestID?: string;
}

/** One cell as a title, above a line that summarizes the others. */
export function CellsAsList({ lead, summary, summaryTestID }: CellsAsListProps): ReactElement {
  const ink = inkStyles(useZodaTheme());
  // A lead that is not text is rendered as it is, so it brings its own styling and truncation.
  return (
    <View style={styles.list}>
      {isTextContent(lead) ? (
        <Text numberOfLines={1} style={[styles.leadText, ink.text]}>
          {lead}
        </Text>
      ) : (
        lead
      )}
      {summary ? (
        <Text testID={summaryTestID} numberOfLines={1} style={[styles.summary, ink.muted]}>
          {summary}
        </Text>
      ) : null}
    </View>
  );
}

/** A cell after the label of its column. */
export function LabelledCell<Row>({ column, content }: DataTableCell<Row>): ReactElement {
  const ink = inkStyles(useZodaTheme());
  // The label keeps its size up to 45% of the line and is then cut off; the content takes the
  // remaining width and aligns to the end.
  return (
    <View style={styles.labelled}>
      <Text numberOfLines={1} style={[styles.label, ink.muted]}>
        {column.label}
      </Text>
      <View style={styles.labelledContent}>
        {isTextContent(content) ? (
          <Text numberOfLines={2} style={[styles.cellText, ink.text, styles.textAtEnd]}>
            {content}
          </Text>
        ) : (
          <Slot>{content}</Slot>
        )}
      </View>
    </View>
  );
}

/**
 * Only colours depend on the palette. Sizes and spacing live in the static styles below.
 */
const inkStyles = paletteStyles(({ text, muted }) =>
  StyleSheet.create({ text: { color: text }, muted: { color: muted } }),
);

/**
 * The gap between columns is padding inside each cell, so it is part of a column's width and
 * applies to headings too. Tabular figures give digits equal width, so numbers line up from row to
 * row.
 */
const styles = StyleSheet.create({
  cell: { minWidth: 0, overflow: "hidden", paddingRight: TABLE_CELL_GAP },
  flexible: { flexGrow: 1, flexShrink: 1, flexBasis: 0 },
  atStart: { alignItems: "flex-start" },
  atEnd: { alignItems: "flex-end" },
  textAtEnd: { textAlign: "right" },
  cellText: { ...Typography.text(14), fontVariant: ["tabular-nums"] },
  list: { gap: SPACING.xxs, alignItems: "flex-start" },
  leadText: Typography.text(14, "semiBold"),
  summary: { ...Typography.text(FONT_SIZES.sm), fontVariant: ["tabular-nums"] },
  labelled: { flexDirection: "row", justifyContent: "space-between", gap: SPACING.md },
  label: { ...Typography.text(FONT_SIZES.sm), flexShrink: 0, maxWidth: "45%" },
  labelledContent: { flex: 1, minWidth: 0, alignItems: "flex-end" },
});
