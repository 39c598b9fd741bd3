/** The suggestion list: plain, or grouped under headings with a legend of keys. */
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { Fragment, type ReactElement, useLayoutEffect, useRef } from "react";
import { type ScrollView, StyleSheet, Text, View } from "react-native";
import { useAgentUiTheme, useCodeStyle } from "../../runtime/agentUiTheme";
import { useComposerText } from "../composerPrimitives";
import { FloatingOverlay } from "../floatingOverlay";
import type { SuggestionHeading } from "./suggestions";

/**
 * These heights are used twice, in the styles and in the sums for the list's height and scroll
 * position. A heading or legend drawn at another height would put the scrolling off.
 */
const HEADING_HEIGHT = 28;
const LEGEND_HEIGHT = 32;
const GROUP_PADDING = 8;

/**
 * Runs parallel to `suggestions`: the value at an index belongs to the suggestion at that index,
 * and undefined means it has none.
 */
type PerRow<Value> = readonly (Value | undefined)[];

export interface AgentInputAutocompleteProps {
  /** One element per suggestion, carrying the suggestion's key. */
  readonly suggestions: readonly ReactElement[];
  /**
   * Left out, it counts as -1, which highlights no row.
   */
  readonly selectedIndex?: number;
  readonly onSelect: (index: number) => void;
  readonly itemHeight: number;
  readonly headings?: PerRow<SuggestionHeading>;
  readonly heights?: PerRow<number>;
  readonly enterHints?: PerRow<boolean>;
  readonly keyLegend?: boolean;
  readonly maxHeight?: number;
}

/**
 * With the `u` flag a complete surrogate pair is read as one character outside the range, so an
 * emoji passes unchanged and only a lone half becomes U+FFFD.
 */
export function agentInputSuggestionTestId(key: string | number): string {
  // encodeURIComponent throws on half of a surrogate pair.
  const wellFormed = String(key).replace(/[\uD800-\uDFFF]/gu, "\uFFFD");
  return `agent-input-autocomplete-option-${encodeURIComponent(wellFormed)}`;
}

/** The list's height, in rows of `itemHeight`. */
export function agentInputAutocompleteRowCount(
  count: number,
  itemHeight: number,
  headings?: PerRow<SuggestionHeading>,
  heights?: PerRow<number>,
): number {
  // Two rows of 48, the first set to 64 and the second under a heading, come to 64 + 48 + 28 =
  // 140, or 3 rows after rounding up. The result is never below the number of suggestions, even
  // when their own heights are small.
  const total = heightOfRows(count, { itemHeight, headings, heights });
  return Math.max(count, Math.ceil(total / itemHeight));
}

/**
 * Adds up the first `count` rows, each with the heading above it, so passing an index plus one
 * gives the bottom edge of that row. A count of 0 gives 0.
 */
function heightOfRows(
  count: number,
  rows: Pick<AgentInputAutocompleteProps, "itemHeight" | "headings" | "heights">,
): number {
  let total = 0;
  for (let index = 0; index < count; index += 1) {
    total += rows.heights?.[index] ?? rows.itemHeight;
    if (rows.headings?.[index]) total += HEADING_HEIGHT;
  }
  return total;
}

export function AgentInputAutocomplete(props: AgentInputAutocompleteProps): ReactElement | null {
  const { suggestions, selectedIndex = -1, headings, keyLegend } = props;
  const { colors } = useAgentUiTheme();
  // One heading is enough to switch the whole list to the grouped look, with its own padding and a
  // higher default limit.
  const grouped = headings?.some(Boolean) ?? false;
  const { maxHeight = grouped ? 360 : 240 } = props;

  // Arrow keys move the highlight without moving the focus, so nothing else would scroll to it.
  const scroller = useRef<ScrollView>(null);
  // What is left for rows once the padding and legend are taken off: 360 - 16 - 32 = 312 for a
  // grouped list with a legend at the default height, 240 - 2 = 238 for a plain one.
  const visibleHeight =
    maxHeight - (grouped ? 2 * GROUP_PADDING : 2) - (keyLegend ? LEGEND_HEIGHT : 0);
  // Scrolls just far enough for the highlighted row's bottom edge to show. In a plain list of
  // 48-high rows, index 5 ends at 288, so the offset is 288 - 238 = 50; index 3 ends at 192 and
  // needs none.
  const scrollOffset = Math.max(0, heightOfRows(selectedIndex + 1, props) - visibleHeight);
  // Runs before the paint, so the highlight is not first drawn out of sight. It depends on the
  // offset alone: a render that leaves the offset as it was does not undo the user's own
  // scrolling.
  useLayoutEffect(() => {
    scroller.current?.scrollTo({ y: scrollOffset, animated: false });
  }, [scrollOffset]);

  // Must stay below the hooks, which have to run in the same order on every render.
  if (suggestions.length === 0) return null;
  const groupedLook = {
    bordered: false,
    maxWidth: 524,
    margin: { left: 10, bottom: 7 },
    backgroundColor: colors.popover,
  };
  return (
    <FloatingOverlay
      {...(grouped && groupedLook)}
      maxHeight={maxHeight}
      scrollRef={scroller}
      footer={keyLegend && <KeyLegend />}
    >
      <View style={grouped && [styles.group, keyLegend && styles.groupAboveLegend]}>
        {suggestions.map((element, index) => {
          // The heading is a sibling of the pressable row, so pressing it selects nothing. The
          // Enter hint needs both a hint for this index and the highlight on it.
          const heading = headings?.[index];
          const selected = index === selectedIndex;
          return (
            <Fragment key={element.key ?? index}>
              {heading && <Heading {...heading} />}
              <ControlPressable
                role="button"
                aria-selected={selected}
                testID={agentInputSuggestionTestId(element.key ?? index)}
                onPress={() => props.onSelect(index)}
                style={({ pressed }) => [
                  styles.row,
                  { height: props.heights?.[index] ?? props.itemHeight },
                  grouped && styles.groupedRow,
                  selected && { backgroundColor: colors.surfaceSelected },
                  pressed && { backgroundColor: colors.surfacePressed },
                ]}
              >
                <View style={styles.entry}>{element}</View>
                {selected && props.enterHints?.[index] && (
                  <View style={styles.enterHint}>
                    <Key label="Enter" />
                  </View>
                )}
              </ControlPressable>
            </Fragment>
          );
        })}
      </View>
    </FloatingOverlay>
  );
}

/**
 * The count is compared with undefined rather than tested for truth, so a count of 0 is still
 * shown.
 */
function Heading({ title, count }: SuggestionHeading): ReactElement {
  const text = useComposerText();
  return (
    <View style={styles.heading}>
      <Text style={[text.secondary, styles.headingTitle]}>{title}</Text>
      {count !== undefined && <Text style={[text.secondary, styles.small]}>{count}</Text>}
    </View>
  );
}

export function Key({ label }: { readonly label: string }): ReactElement {
  const { colors } = useAgentUiTheme();
  return (
    <View style={[styles.key, { backgroundColor: colors.surfaceHighest }]}>
      <Text style={[useCodeStyle(), styles.small, { color: colors.textSecondary }]}>{label}</Text>
    </View>
  );
}

/**
 * Names keys that `handleKey` in the composer's autocomplete hook takes; a change to either has to
 * be made in both.
 */
export function KeyLegend(): ReactElement {
  const text = useComposerText();
  return (
    <View testID="agent-input-autocomplete-legend" style={styles.legend}>
      <View style={styles.legendGroup}>
        <Key label="↑" />
        <Key label="↓" />
        <Text style={[text.secondary, styles.small]}>Move</Text>
      </View>
      <View style={styles.legendGroup}>
        <Key label="Esc" />
        <Text style={[text.secondary, styles.small]}>Dismiss</Text>
      </View>
    </View>
  );
}

/**
 * `as const` keeps the values as literal types, which the style types demand once this is spread
 * into them.
 */
const line = { flexDirection: "row", alignItems: "center" } as const;
const styles = StyleSheet.create({
  group: { padding: GROUP_PADDING },
  groupAboveLegend: { paddingBottom: 0 },
  heading: { ...line, height: HEADING_HEIGHT, gap: 8, paddingHorizontal: 8 },
  headingTitle: { fontSize: 12, fontWeight: "500" },
  small: { fontSize: 11 },
  row: { ...line, outlineOffset: -2 },
  groupedRow: { borderRadius: 6 },
  entry: { flex: 1, alignSelf: "stretch", justifyContent: "center" },
  enterHint: { marginRight: 9 },
  key: {
    minWidth: 18,
    alignItems: "center",
    borderRadius: 4,
    paddingHorizontal: 4,
    paddingVertical: 2,
  },
  legend: { ...line, height: LEGEND_HEIGHT, gap: 12, paddingHorizontal: 16 },
  legendGroup: { ...line, gap: 4 },
});

export { styles as agentInputAutocompleteStyles };
