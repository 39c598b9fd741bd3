/** Renders an agent's markdown. It loads nothing and interprets no markup: an image shows as its text. */
import {
  type MarkdownBlock,
  type MarkdownList,
  type MarkdownListItem,
  type MarkdownSpans,
  type MarkdownTable,
  useAgentUiTheme,
} from "@zanvo/zoda/agentChat";
import { clamp } from "@zanvo/zoda/lib/numbers";
import { startsRightToLeft } from "@zanvo/zoda/lib/textDirection";
import { spellOutHidden } from "@zanvo/zoda/lib/visibleText";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { ControlGlyph } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { memo, type ReactElement, useCallback, useContext, useState } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { CodeBlock } from "./codeBlock";
import { createLimitedParser } from "./markdownLimits";
import { BodyText, InRequest, MarkdownText, shownTarget } from "./markdownText";
import { byPosition, inParts, textParts } from "./nodeParts";

/**
 * Sizes for levels 1 to 3. A deeper heading finds no entry and keeps the size of body text.
 */
const HEADING_SIZES = [20, 17, 15];
/** The screen's own title and sections come first in the outline. */
const HEADING_LEVEL_OFFSET = 2;
const ROUGH_LETTER_WIDTH = 8;

export const MarkdownView = memo(function MarkdownView({ text }: { readonly text: string }) {
  // The parser lives as long as the component, because it remembers blocks and their view counts
  // from one call to the next. Created anew on each render, it would have to start over whenever
  // the text grows.
  const [parse] = useState(createLimitedParser);
  const blocks = parse(text);
  // Null means that the text exceeds a limit. It then appears with its markup unread, still in
  // pieces, so that a very long one does not become a single text node.
  if (!blocks) return <View>{inParts(textParts(text), renderPlainText)}</View>;
  // The style is given twice on purpose: the first 32 blocks are direct children of this view,
  // while later groups sit in views of their own and need the same gap.
  return <View style={styles.blocks}>{inParts(blocks, renderBlock, styles.blocks)}</View>;
});

function renderPlainText(text: string): ReactElement {
  return <BodyText>{text}</BodyText>;
}

/**
 * Like the other render functions at this level, it must keep its identity, which `inParts`
 * compares to decide whether a group renders again.
 */
function renderBlock(block: MarkdownBlock): ReactElement {
  return <Block block={block} />;
}

/**
 * When one block of a group changes, the whole group renders again. `memo` then skips its other
 * blocks, as long as the parser hands back the same objects for them.
 */
const Block = memo(function Block({ block }: { readonly block: MarkdownBlock }): ReactElement {
  const { colors } = useAgentUiTheme();
  switch (block.type) {
    case "text":
      return <MarkdownText spans={block.content} />;
    case "header":
      return <Heading level={block.level} spans={block.content} />;
    case "zoda-block":
      // Characters that are invisible or reverse the text are written out before display: U+202E
      // appears as "<U+202E>". Otherwise a command could read differently from what it contains.
      return <CodeBlock text={spellOutHidden(block.content)} language={block.language} />;
    case "mermaid":
      return <CodeBlock text={spellOutHidden(block.content)} language="mermaid" />;
    case "horizontal-rule":
      return <View role="separator" style={[styles.rule, { backgroundColor: colors.border }]} />;
    case "options":
      // Options are bare strings, so they are wrapped as list items to share the list's layout.
      return <List list={{ type: "list", items: block.items.map(plainItem) }} />;
    case "image":
      return (
        <View style={styles.image}>
          <ControlGlyph name="file" size={14} />
          <BodyText style={[styles.grow, { color: colors.textSecondary }]}>
            {block.alt ? `${block.alt} (${block.url})` : block.url}
          </BodyText>
        </View>
      );
    case "list":
    case "numbered-list":
      return <List list={block} />;
    case "table":
      return <Table table={block} />;
    // Quotes and lists call back into `renderBlock` for their content. This nesting stays shallow
    // because the parser returns null for text nested beyond its depth limit.
    case "blockquote":
      return (
        <View style={[styles.blocks, styles.quote, { borderColor: colors.border }]}>
          {inParts(block.content, renderBlock, styles.blocks)}
        </View>
      );
  }
});

function Heading({
  level,
  spans,
}: {
  readonly level: number;
  readonly spans: MarkdownSpans;
}): ReactElement {
  // Level 1 gives 20 and level 3 gives 15. The level announced to assistive technology is shifted
  // by two and capped at 6: level 1 becomes 3, and levels 4 and deeper all become 6.
  const fontSize = HEADING_SIZES[level - 1];
  return (
    <MarkdownText
      spans={spans}
      role="heading"
      aria-level={Math.min(6, level + HEADING_LEVEL_OFFSET)}
      style={[styles.heading, fontSize !== undefined && { fontSize, lineHeight: fontSize + 8 }]}
    />
  );
}

/**
 * The empty `styles` and the null `url` make `renderSpan` treat the text as plain, apart from code
 * in backticks.
 */
function plainItem(text: string): MarkdownListItem {
  return { spans: [{ styles: [], text, url: null }], children: [] };
}

function List({ list }: { readonly list: MarkdownList }): ReactElement {
  return (
    <View role="list" style={styles.list}>
      {inParts<MarkdownListItem>(list.items, renderListItem, styles.list)}
    </View>
  );
}

function renderListItem(item: MarkdownListItem): ReactElement {
  return <ListItem item={item} />;
}

const ListItem = memo(function ListItem({ item }: { readonly item: MarkdownListItem }) {
  const { colors } = useAgentUiTheme();
  const direction = directionOf(item.spans);
  // Only the browser's columns have entries for `ltr` and `rtl`. On the phone the lookup gives
  // undefined, which a style array ignores, and the row's own gap separates marker and text.
  const itemText = [columns.itemText, columns[direction]];
  return (
    <View role="listitem" style={[columns.item, { direction }]}>
      <BodyText style={[styles.marker, columns.marker, { color: colors.textSecondary }]}>
        {"number" in item ? `${item.number}.` : "•"}
      </BodyText>
      {item.children.length === 0 ? (
        <MarkdownText spans={item.spans} style={itemText} />
      ) : (
        <View style={itemText}>
          <MarkdownText spans={item.spans} style={columns.firstText} />
          <View style={[styles.list, styles.nested]}>{inParts(item.children, renderBlock)}</View>
        </View>
      )}
    </View>
  );
});

/** The bullet stands on the side where the text begins. */
function directionOf(spans: MarkdownSpans): "ltr" | "rtl" {
  // The spans are joined first, so that the item's text is judged as a whole and not by its first
  // span. Nested blocks do not count.
  return startsRightToLeft(spans.map(({ text }) => text).join("")) ? "rtl" : "ltr";
}

type Cells = readonly MarkdownSpans[];

function Table({ table: { headers, rows } }: { readonly table: MarkdownTable }): ReactElement {
  const { colors } = useAgentUiTheme();
  const wraps = useContext(InRequest);
  // Joined into a string because `memo` and `useCallback` compare by identity: a new array would
  // differ on each render, while equal strings match. A row added at the end thus leaves earlier
  // groups alone unless it widens a column, which renders all rows again.
  const widths = columnWidths([headers, ...rows]).join(" ");
  const renderRow = useCallback((cells: Cells) => <Row cells={cells} widths={widths} />, [widths]);
  const content = (
    <View role="table" style={[styles.table, { borderColor: colors.border }]}>
      <Row cells={headers} widths={widths} isHeader />
      {inParts(rows, renderRow, styles.rows)}
    </View>
  );
  // In a request the table gets no scroller, as columns beyond the edge could go unnoticed. Its
  // rows wrap their cells onto further lines instead.
  if (wraps) return content;
  // The tab index lets the keyboard focus the scroller and move it sideways.
  return (
    <ScrollView
      horizontal
      tabIndex={0}
      style={styles.tableScroller}
      contentContainerStyle={styles.unstretched}
    >
      {content}
    </ScrollView>
  );
}

interface RowProps {
  readonly cells: Cells;
  /** The widths of the columns, separated by blanks. */
  readonly widths: string;
  readonly isHeader?: boolean;
}

const Row = memo(function Row({ cells, widths, isHeader = false }: RowProps) {
  const { colors } = useAgentUiTheme();
  // Read here and not passed as a prop: a change of context reaches the row even though it is
  // memoized.
  const wraps = useContext(InRequest);
  // Turns "72 280" back into the numbers 72 and 280, one for each column.
  const widthOf = widths.split(" ").map(Number);
  const fill = isHeader
    ? { backgroundColor: colors.surfaceHighest }
    : [styles.bodyRow, { borderColor: colors.border }];
  return (
    <View role="row" style={[wraps ? styles.wrapping : columns.tableRow, fill]}>
      {byPosition(cells, (spans, column) => (
        <MarkdownText
          spans={spans}
          role={isHeader ? "columnheader" : "cell"}
          style={[
            styles.cell,
            !wraps && columns.cell,
            isHeader && styles.columnHeader,
            { width: widthOf[column] },
          ]}
        />
      ))}
    </View>
  );
});

/** There is no table layout on the phone, so each column is sized by its longest cell. */
function columnWidths(rows: readonly (readonly MarkdownSpans[])[]): number[] {
  // Holds the longest text length found so far for each column. Rows may differ in length: a short
  // one leaves the later columns as they are, and one longer than the header adds columns.
  const letters: number[] = [];
  for (const cells of rows) {
    cells.forEach((spans, column) => {
      // The target shown behind a link takes up room too, so it counts along with the span's text.
      const length = spans.reduce(
        (sum, span) => sum + span.text.length + shownTarget(span).length,
        0,
      );
      letters[column] = Math.max(letters[column] ?? 0, length);
    });
  }
  // Five letters give 5 × 8 + 32 = 72. One letter gives 40, which is raised to 64, and 40 letters
  // give 352, which is cut to 280, where the text wraps.
  return letters.map((count) => clamp(count * ROUGH_LETTER_WIDTH + 32, 64, 280));
}

const styles = StyleSheet.create({
  blocks: { gap: SPACING.m },
  grow: { flex: 1, minWidth: 0 },
  heading: { fontWeight: "600", marginTop: SPACING.xs },
  rule: { height: 1, marginVertical: SPACING.xs },
  image: { flexDirection: "row", alignItems: "center", gap: SPACING.s },
  quote: { borderLeftWidth: 3, paddingLeft: SPACING.md },
  list: { gap: SPACING.xs },
  marker: { textAlign: "center" },
  nested: { marginTop: SPACING.xs },
  tableScroller: { flexGrow: 0 },
  // A browser would lay out every row of a stretched table twice, whichever of them changed.
  unstretched: { alignItems: "flex-start" },
  table: { borderWidth: 1, borderRadius: 8, overflow: "hidden" },
  rows: { flexDirection: "column" },
  wrapping: { flexDirection: "row", flexWrap: "wrap" },
  bodyRow: { borderTopWidth: 1 },
  cell: { maxWidth: "100%", paddingHorizontal: SPACING.m, paddingVertical: SPACING.s },
  columnHeader: { fontWeight: "600" },
});

/**
 * A minimum in both layouts: a longer marker such as "1000." widens its column, since a table cell
 * grows with its content.
 */
const MARKER_WIDTH = 16;

/**
 * The phone has no table layout. A browser copies only the cells of one as a line with tabs, and it copies
 * widths in percent as points, which would not fit where one pastes.
 */
const columns: Readonly<Record<string, object>> = isNativeBuild
  ? {
      item: { flexDirection: "row", gap: SPACING.s },
      marker: { minWidth: MARKER_WIDTH },
      itemText: styles.grow,
      tableRow: { flexDirection: "row" },
    }
  : {
      item: { display: "table", minWidth: "100%" },
      // The marker of a nested item would break like the text around it.
      marker: { display: "table-cell", width: MARKER_WIDTH, wordBreak: "normal" },
      itemText: { display: "table-cell", wordBreak: "break-word" },
      // A drag that begins in the gap before the text must not take the marker's tab along.
      ltr: { paddingLeft: SPACING.s },
      rtl: { paddingRight: SPACING.s },
      // A block would begin a new line behind the marker.
      firstText: { display: "inline-block", minWidth: "100%", verticalAlign: "top" },
      tableRow: { display: "block" },
      cell: { display: "table-cell", wordBreak: "break-word" },
    };
