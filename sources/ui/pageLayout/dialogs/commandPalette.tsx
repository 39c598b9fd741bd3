/*
 * Shows a search field above grouped results in a lightbox, and turns keys pressed in the field
 * into moving through the results and running one. `OpenPalette` flattens the groups into one list
 * for `useHighlight`, which returns the highlighted item and the key handler for the field. A row
 * finds out whether it is highlighted by comparing its item with that one. Clicks and Enter end in
 * the same `run`. The highlight is the only state here; typing goes out through `onQueryChange`
 * and comes back as new props.
 */
import { lookUp } from "@zanvo/zoda/lib/records";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { Fragment, type ReactElement, useState } from "react";
import { ScrollView, StyleSheet, type TextInputProps, View } from "react-native";
import { ControlSearchInput } from "../../controls/fields/textFields";
import { ControlMenuItem } from "../../controls/menus/controlMenus";
import { PageContentScope, UnifiedLookScope } from "../../controls/styles/controlScopes";
import { ControlText } from "../../controls/text/controlText";
import { Overlay } from "../../overlays/overlay";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { centredRow } from "../boxStyles";

export const COMMAND_PALETTE_WIDTH = 640;

const LABEL = "Command palette";
const DEFAULT_HINTS = ["↑ ↓ move", "Enter open"];
/**
 * Steps through the flat list of results. Neither may be 0, because a falsy direction is taken to
 * mean that no arrow key was pressed.
 */
const KEY_DIRECTIONS = { ArrowDown: 1, ArrowUp: -1 };

export interface CommandPaletteItem {
  /** Unique within the palette. */
  readonly id: string;
  readonly label: string;
  readonly icon?: string;
  readonly detail?: string;
  readonly shortcut?: string;
  readonly onPress: () => void;
}

export interface CommandPaletteGroup {
  /** Unique within the palette. */
  readonly label: string;
  readonly items: readonly CommandPaletteItem[];
}

export interface CommandPaletteProps {
  readonly visible: boolean;
  readonly query: string;
  readonly onQueryChange: (query: string) => void;
  /** Already filtered for the query. */
  readonly groups: readonly CommandPaletteGroup[];
  /**
   * Called when the user dismisses the palette, and also before a chosen item runs. The palette
   * stays until the caller clears `visible`.
   */
  readonly onClose: () => void;
  readonly placeholder?: string;
  readonly emptyLabel?: string;
  /**
   * Each text is also its React key, so no two may be the same. The hint for Esc is added after
   * these and need not be listed.
   */
  readonly hints?: readonly string[];
  /**
   * An upper limit, as a narrow window makes the panel smaller.
   */
  readonly width?: number;
  readonly testID?: string;
}

/** A search field above the matching commands. The caller owns the query and the results. */
export function CommandPalette(props: CommandPaletteProps): ReactElement | null {
  // Unmounting the open palette drops its highlight, so it starts at the first item when it is
  // shown again, even with the same query.
  return props.visible ? <OpenPalette {...props} /> : null;
}

function OpenPalette({
  query,
  onQueryChange,
  groups,
  onClose,
  placeholder = "Search or run a command",
  emptyLabel = "Nothing matches",
  hints = DEFAULT_HINTS,
  width = COMMAND_PALETTE_WIDTH,
  testID = "command-palette",
}: CommandPaletteProps): ReactElement {
  const { menu, muted, menuHint } = useZodaTheme();
  const window = useWindowSize();
  // Leaves 24 of the window's width free: at the default of 640, a window 400 wide gives a panel
  // of 376.
  const panelWidth = Math.min(width, window.width - 24);
  // In the order in which the rows are drawn, so that an arrow key reaches the next visible row
  // across the border of a group. Empty groups add nothing here and are not drawn either.
  const items = groups.flatMap((group) => group.items);
  // Closes first, so that whatever the item opens or changes comes after the palette's own
  // closing.
  const run = (item: CommandPaletteItem): void => {
    onClose();
    item.onPress();
  };
  const { highlighted, onKeyPress } = useHighlight(items, query, run);
  return (
    <Overlay
      variant="lightbox"
      top={Math.min(120, window.height / 8)}
      width={panelWidth}
      // On a narrow window the palette is wider than the lightbox's padding allows.
      panelStyle={{ maxWidth: panelWidth }}
      accessibilityLabel={LABEL}
      backdropLabel="Close command palette"
      onRequestClose={onClose}
    >
      <UnifiedLookScope>
        <PageContentScope enabled={false}>
          <View
            testID={testID}
            aria-label={LABEL}
            style={[styles.panel, { maxHeight: window.height * 0.7, backgroundColor: menu }]}
          >
            <View style={styles.search}>
              <ControlSearchInput
                autoFocus
                value={query}
                onChangeText={onQueryChange}
                placeholder={placeholder}
                testID={`${testID}-input`}
                onKeyPress={onKeyPress}
              />
            </View>
            <ScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={styles.results}>
              <View role="menu" aria-label="Results">
                {groups
                  .filter((group) => group.items.length > 0)
                  .map((group) => (
                    <Fragment key={group.label}>
                      <ControlText size={12} color={menuHint} style={styles.groupLabel}>
                        {group.label}
                      </ControlText>
                      {group.items.map((item) => (
                        <ResultRow
                          key={item.id}
                          item={item}
                          highlighted={item === highlighted}
                          testID={`${testID}-item-${item.id}`}
                          onPress={() => run(item)}
                        />
                      ))}
                    </Fragment>
                  ))}
              </View>
              {items.length === 0 && (
                <ControlText size={13} color={muted} style={styles.empty}>
                  {emptyLabel}
                </ControlText>
              )}
            </ScrollView>
            <HintRow hints={hints} testID={`${testID}-hints`} />
          </View>
        </PageContentScope>
      </UnifiedLookScope>
    </Overlay>
  );
}

/** The arrow keys move the highlight, wrapping at the ends, and Enter runs it. A new query starts at the top. */
function useHighlight(
  items: readonly CommandPaletteItem[],
  query: string,
  run: (item: CommandPaletteItem) => void,
) {
  // The query is kept beside the index to tell which results the index was chosen for.
  const [highlight, setHighlight] = useState({ query, index: 0 });
  // Setting the state during rendering makes React render again before anything is shown, so the
  // old index never appears with the new query. This ends after one round, because the stored
  // query then equals the current one.
  if (highlight.query !== query) setHighlight({ query, index: 0 });
  // Results can shrink while the query stays the same, so the index is capped: index 4 with 3
  // items left becomes 2. Without items it is −1, and `highlighted` is undefined.
  const index = Math.min(highlight.index, items.length - 1);
  const highlighted = items[index];

  const onKeyPress: TextInputProps["onKeyPress"] = (event) => {
    const { nativeEvent } = event;
    // An input method uses the same keys to choose its words.
    if ("isComposing" in nativeEvent && nativeEvent.isComposing) return;
    const direction = lookUp(KEY_DIRECTIONS, nativeEvent.key);
    // Other keys leave before the default action is prevented, so typing still reaches the field.
    if (!direction && nativeEvent.key !== "Enter") return;
    // Even without results: the default action of Enter takes the focus out of the field.
    event.preventDefault();
    // Also keeps the modulo below from running with a length of 0.
    if (!highlighted) return;
    // Adding the length avoids a negative remainder. With 3 items, up from 0 gives (0 − 1 + 3) % 3
    // = 2, and down from 2 gives (2 + 1 + 3) % 3 = 0.
    if (direction)
      setHighlight({ query, index: (index + direction + items.length) % items.length });
    else run(highlighted);
  };
  return { highlighted, onKeyPress };
}

/**
 * Used as a ref callback, which React also calls with null when the row lets go of it; the
 * `instanceof` check turns that away. The build is tested first because `Element` is a browser
 * global. With "nearest", a row that is already in full view does not move.
 */
function scrollIntoView(row: unknown): void {
  if (!isNativeBuild && row instanceof Element) row.scrollIntoView?.({ block: "nearest" });
}

function ResultRow({
  item,
  highlighted,
  onPress,
  testID,
}: {
  readonly item: CommandPaletteItem;
  readonly highlighted: boolean;
  readonly onPress: () => void;
  readonly testID: string;
}): ReactElement {
  // React calls the ref when it changes from undefined to the function, which is the moment the
  // row becomes highlighted. The function must keep its identity: one created inline would scroll
  // the list back at each render.
  return (
    <View ref={highlighted ? scrollIntoView : undefined}>
      <ControlMenuItem
        label={item.label}
        icon={item.icon}
        inlineDetail={item.detail}
        shortcut={item.shortcut}
        selected={highlighted}
        selectionMark="none"
        testID={testID}
        onPress={onPress}
      />
    </View>
  );
}

function HintRow({
  hints,
  testID,
}: {
  readonly hints: readonly string[];
  readonly testID: string;
}): ReactElement {
  const { textFaint, surface2 } = useZodaTheme();
  // The closing hint stands outside the list, and its automatic margin pushes it to the far end of
  // the row.
  return (
    <View testID={testID} style={[styles.hints, { borderTopColor: surface2 }]}>
      {hints.map((hint) => (
        <ControlText key={hint} size={12} color={textFaint}>
          {hint}
        </ControlText>
      ))}
      <ControlText size={12} color={textFaint} style={styles.atEnd}>
        Esc close
      </ControlText>
    </View>
  );
}

const styles = StyleSheet.create({
  panel: { borderRadius: 12, overflow: "hidden", elevation: 12 },
  search: { padding: SPACING.md, paddingBottom: SPACING.xs },
  results: { paddingHorizontal: SPACING.s, paddingBottom: SPACING.s },
  groupLabel: { paddingHorizontal: SPACING.m, paddingTop: SPACING.m, paddingBottom: SPACING.xs },
  empty: { padding: SPACING.xl },
  hints: { ...centredRow(14), height: 40, paddingHorizontal: 18, borderTopWidth: 1 },
  atEnd: { marginLeft: "auto" },
});
