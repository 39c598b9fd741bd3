/*
 * Opens a menu at a point in the window and lets the user walk into submenus, whose rows replace
 * the current ones in the same panel. `OpenMenu` is mounted only while there is a point, so the
 * path of entered submenus lasts for one opening. That path is stored as ids and resolved against
 * the current `entries` at each render. The level, the Back row and the estimated height follow
 * from the part that resolves.
 */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { type ReactElement, type ReactNode, useEffect, useRef, useState } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { listKeys } from "../../controls/lists/listKeys";
import { ControlMenu, ControlMenuItem } from "../../controls/menus/controlMenus";
import type { AnchorRectangle } from "../../controls/menus/windowPlace";
import { UnifiedLookScope } from "../../controls/styles/controlScopes";
import { ControlIcon, ControlText } from "../../controls/text/controlText";
import { panelFocusStyle } from "../../overlays/overlayFocus";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { touchHeight } from "../../tokens/phoneDensity";
import { SPACING } from "../../tokens/spacingTokens";
import { FloatingPanel } from "./floatingPanel";

export const CONTEXT_MENU_WIDTH = 250;
/**
 * Feeds the height estimate and does not set the height of any row.
 */
const ROW_HEIGHT = touchHeight(36);

export interface ContextMenuItem {
  /** Unique within its level. */
  readonly id: string;
  readonly label: string;
  readonly icon?: string;
  readonly shortcut?: string;
  readonly destructive?: boolean;
  readonly disabled?: boolean;
  /** See `ControlPressable`. */
  readonly aimedAt?: string;
  /** Opens in place of the current level; `onPress` is then ignored. */
  readonly submenu?: readonly ContextMenuEntry[];
  readonly onPress?: () => void;
}

export type ContextMenuEntry = ContextMenuItem | "divider";

export interface ContextMenuProps {
  /** In window coordinates. The menu is closed without it. */
  readonly at: { readonly x: number; readonly y: number } | null | undefined;
  readonly entries: readonly ContextMenuEntry[];
  /**
   * Called on dismissal and before an entry runs. The menu stays open until the caller clears
   * `at`.
   */
  readonly onClose: () => void;
  readonly title?: string;
  readonly width?: number;
  /**
   * The title stands in when this is missing, and "Actions" when there is no title either.
   */
  readonly accessibilityLabel?: string;
  readonly testID?: string;
}

export function ContextMenu({ at, ...menu }: ContextMenuProps): ReactElement | null {
  // The point becomes a rectangle without size, because the panel is placed against a rectangle. A
  // different point while the menu is open keeps the entered submenu, as the component stays
  // mounted.
  return at ? <OpenMenu {...menu} anchor={{ ...at, width: 0, height: 0 }} /> : null;
}

function OpenMenu({
  anchor,
  entries,
  onClose,
  title,
  width = CONTEXT_MENU_WIDTH,
  accessibilityLabel,
  testID = "context-menu",
}: Omit<ContextMenuProps, "at"> & { readonly anchor: AnchorRectangle }): ReactElement {
  const { menuHint, surface2 } = useZodaTheme();
  // May hold ids that have stopped resolving since `entries` changed, so the rendering goes by
  // `entered` instead.
  const [submenuPath, setSubmenuPath] = useState<readonly string[]>([]);
  const entered = enteredSubmenus(entries, submenuPath);
  const enteredIds = entered.map(({ id }) => id);
  // The innermost submenu that is entered. For the path a, b this is the item b, and its submenu
  // is the level shown; with an empty path it is undefined and the top level shows.
  const parent = entered.at(-1);
  const level = parent?.submenu ?? entries;
  // Dividers have no id and pass the same word each time, so a level with two of them repeats it.
  // The keys are matched to the entries by position.
  const keys = listKeys(level.map((entry) => (entry === "divider" ? entry : entry.id)));
  // An upper estimate is enough for choosing the side, and is known before the first frame.
  const height = (level.length + (parent || title ? 1 : 0)) * ROW_HEIGHT + 2 * SPACING.sm;

  function press(item: ContextMenuItem): void {
    if (item.submenu) {
      // An id that no longer resolves would stop the walk before it reaches this one.
      setSubmenuPath([...enteredIds, item.id]);
      return;
    }
    // Closes first, so that whatever the entry opens comes after the menu's own closing. An entry
    // without `onPress` just closes the menu.
    onClose();
    item.onPress?.();
  }

  // The key of `MenuLevel` changes with the entered ids, so each level is mounted afresh, starts
  // at its top and takes the focus again. JSON keeps paths apart that a plain join could mix up,
  // such as the single id "a,b" and the two ids "a" and "b". The caption belongs to the top level;
  // in a submenu the Back row stands in its place.
  return (
    <UnifiedLookScope>
      <FloatingPanel
        anchor={anchor}
        width={width}
        height={height}
        offset={0}
        animationType="none"
        onRequestClose={onClose}
      >
        <ControlMenu
          testID={testID}
          width={width}
          accessibilityLabel={accessibilityLabel ?? title ?? "Actions"}
          style={styles.menu}
        >
          <MenuLevel key={JSON.stringify(enteredIds)}>
            {parent && (
              <ControlMenuItem
                label={parent.label}
                icon="chevron-left"
                testID={`${testID}-back`}
                onPress={() => setSubmenuPath(submenuPath.slice(0, -1))}
              />
            )}
            {!parent && title ? (
              <ControlText size={12} color={menuHint} numberOfLines={1} style={styles.caption}>
                {title}
              </ControlText>
            ) : null}
            {level.map((entry, index) =>
              entry === "divider" ? (
                <View key={keys[index]} style={[styles.divider, { backgroundColor: surface2 }]} />
              ) : (
                <ControlMenuItem
                  key={keys[index]}
                  label={entry.label}
                  icon={entry.icon}
                  shortcut={entry.shortcut}
                  destructive={entry.destructive}
                  disabled={entry.disabled}
                  aimedAt={entry.aimedAt}
                  trailing={entry.submenu && <ControlIcon name="chevron-right" size={14} />}
                  testID={`${testID}-item-${entry.id}`}
                  onPress={() => press(entry)}
                />
              ),
            )}
          </MenuLevel>
        </ControlMenu>
      </FloatingPanel>
    </UnifiedLookScope>
  );
}

/** The rows of one level. It takes the focus, because the arrow keys work only from inside the menu. */
function MenuLevel({ children }: { readonly children: ReactNode }): ReactElement {
  const rows = useRef<View>(null);
  // Runs once for each mounted level. After a change of level the pressed row is gone, and the
  // focus with it, so the new rows have to take it.
  useEffect(() => {
    if (!isNativeBuild) rows.current?.focus();
  }, []);
  // A `tabIndex` of −1 lets code focus the group without making it a stop for the Tab key.
  return (
    <ScrollView>
      <View ref={rows} role="group" tabIndex={-1} style={[panelFocusStyle, styles.rows]}>
        {children}
      </View>
    </ScrollView>
  );
}

/** Follows the path for as long as its ids still name submenus. Outermost first. */
function enteredSubmenus(
  entries: readonly ContextMenuEntry[],
  [id, ...rest]: readonly string[],
): ContextMenuItem[] {
  // At the end of the path `id` is undefined and matches no entry, which ends the recursion. An id
  // that is gone or has lost its submenu ends it too: if b no longer exists, the path a, b, c
  // gives just a.
  const item = entries.filter((entry) => entry !== "divider").find((entry) => entry.id === id);
  return item?.submenu ? [item, ...enteredSubmenus(item.submenu, rest)] : [];
}

/**
 * The menu may shrink below the height of its rows, which then scroll inside it.
 */
const styles = StyleSheet.create({
  // The padding is inside the scroll view, which would otherwise clip the rows' focus rings.
  menu: { flexShrink: 1, maxWidth: "100%", padding: 0 },
  rows: { padding: SPACING.sm },
  caption: { paddingHorizontal: SPACING.sm, paddingTop: SPACING.s, paddingBottom: SPACING.xs },
  divider: { height: 1, marginVertical: SPACING.s },
});
