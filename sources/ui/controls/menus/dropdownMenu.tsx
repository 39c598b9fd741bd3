/*
 * Draws the menu: heading, search field, tabs, sectioned list, actions and footer, with a height
 * limit for the parts that can grow. The query, the tab and the expanded sections are its state,
 * and each render derives the listed sections from them through `dropdownSections`, so no filtered
 * result can go stale. A search overrides the open tab without forgetting it. Choosing an option
 * or an action dismisses the menu first and reports to the owner afterwards.
 */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { type ReactElement, type ReactNode, useEffect, useRef, useState } from "react";
import { ScrollView, StyleSheet, Text, type TextInput, View, type ViewStyle } from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES, Typography } from "../../tokens/typeScale";
import { ProviderLineMark } from "../feedback/avatars";
import { ControlTabs } from "../fields/tabs";
import { ControlField } from "../fields/textFields";
import { MenuItem } from "../lists/indicatedRows";
import { listKeys } from "../lists/listKeys";
import { isRowIndicator } from "../lists/rowIndicators";
import { ControlMenu, MenuDivider, MenuLabel } from "./controlMenus";
import {
  type DropdownOption,
  type DropdownSection,
  dropdownSections,
  firstMatch,
  isSearch,
} from "./dropdownOptions";

/**
 * A filter above the list. Searching suspends it, and pressing a tab ends the search.
 */
export interface DropdownTab {
  /**
   * Matched against the `tabs` of each option.
   */
  readonly id: string;
  readonly label: string;
  /** Keeps the section headings while the tab is open. */
  readonly grouped?: boolean;
  /**
   * Defaults to the id with a prefix: the tab "work" gets "dropdown-tab:work".
   */
  readonly testID?: string;
}

/**
 * An extra row below the list, which closes the menu when pressed.
 */
export interface DropdownAction {
  readonly label: string;
  /**
   * Without one, the row shows "plus".
   */
  readonly icon?: "settings" | "plus";
  readonly accent?: boolean;
  /**
   * Called after the menu's `onDismiss`.
   */
  readonly onPress: () => void;
  readonly testID?: string;
}

export interface DropdownMenuProps {
  /** The heading; it also names the search field and the tabs. */
  readonly label: string;
  /** The id of the chosen option. */
  readonly value?: string;
  /**
   * Their order decides the order of the rows within a section and which match Enter selects. Ids
   * must be unique, since they serve as row keys and identify the choice.
   */
  readonly options: readonly DropdownOption[];
  /** Not called for the option that is chosen already. */
  readonly onChange: (id: string) => void;
  /**
   * Called before `onChange` or an action's `onPress`, and also when the option pressed is the
   * chosen one already.
   */
  readonly onDismiss: () => void;
  readonly actions?: readonly DropdownAction[];
  /** Long menus are searchable regardless. */
  readonly searchable?: boolean;
  /**
   * Placed after the actions, outside the scrolling list.
   */
  readonly footer?: ReactNode;
  /** A roomy menu that can always be searched. */
  readonly spacious?: boolean;
  readonly tabs?: readonly DropdownTab[];
  /**
   * Read only when the menu mounts; the first tab is the default.
   */
  readonly initialTab?: string;
  readonly nativeID?: string;
  readonly testID?: string;
}

/** Menus with more options than this can be searched. */
const LONG_MENU = 12;
/**
 * Shown whenever no section lists an option, so an empty `options` array leads to it too.
 */
const NO_MATCHES = "No matches";

/**
 * The parts are nested, so each height is smaller than the one before: the menu lies in the
 * popover, and the list in the menu.
 */
export interface DropdownMenuLimits {
  readonly popover: number;
  readonly menu: number;
  readonly list: number;
}

/** The maximum heights of a menu's parts in a window of this height. */
export function dropdownMenuLimits(
  windowHeight: number,
  spacious = false,
  hasTabs = false,
): DropdownMenuLimits {
  // A regular popover leaves 120 of the window free and stays within 340 to 640; a spacious one
  // takes 60% and stays within 300 to 480. In a window 700 high that gives 580 and 420.
  const popover = spacious
    ? Math.max(300, Math.min(480, Math.round(0.6 * windowHeight)))
    : Math.max(340, Math.min(640, windowHeight - 120));
  const menu = popover - 20;
  // Room for the parts around the list. With a popover of 420, a spacious menu is 400 high and its
  // list 250, or 210 with tabs. Tabs do not change the popover's height, which is why `Dropdown`
  // can leave out that argument.
  const aroundList = spacious ? 150 + (hasTabs ? 40 : 0) : 120;
  return { popover, menu, list: menu - aroundList };
}

/** The dropdown's menu. Its search, tab and expanded sections reset when it unmounts. */
export function DropdownMenu({
  label,
  value,
  options,
  onChange,
  onDismiss,
  actions = [],
  searchable = false,
  footer,
  spacious = false,
  tabs = [],
  initialTab,
  nativeID,
  testID,
}: DropdownMenuProps): ReactElement {
  const menu = useRef<View>(null);
  const field = useRef<TextInput>(null);
  const [query, setQuery] = useState("");
  // Later changes to `initialTab` or `tabs` do not move the selection.
  const [tabId, setTabId] = useState(initialTab ?? tabs[0]?.id ?? "");
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());

  // Spaces alone are not a search, so they leave the tab in force.
  const searching = isSearch(query);
  // `tabId` keeps its value during a search, so clearing the field brings the tab back.
  const isTabbed = tabs.length > 0 && !searching;
  // Headings appear without tabs, during a search, and on a tab marked `grouped`. Any other tab
  // shows one run of rows.
  const isGrouped = !isTabbed || tabs.some((tab) => tab.id === tabId && tab.grouped);
  const sections = dropdownSections(options, { query, tab: isTabbed ? tabId : null, expanded });
  // Undefined outside a search, so Enter in an empty field chooses nothing. It is an element of
  // `options` itself, which lets the rows find it by identity.
  const match = searching ? firstMatch(options, sections) : undefined;
  const hasSearch = searchable || spacious || options.length > LONG_MENU;
  const limits = dropdownMenuLimits(useWindowSize().height, spacious, tabs.length > 0);

  // In a browser the arrow keys need the focus inside the menu. A search field takes it
  // automatically.
  const takesFocus = useRef(!isNativeBuild && !hasSearch);
  // Runs once, on mount. The ref keeps the answer of the first render, so a search field that
  // appears later does not matter.
  useEffect(() => {
    if (takesFocus.current) menu.current?.focus();
  }, []);

  // Actions have no id, so their keys come from the test id or the label. The rows look them up by
  // index, which ties this list to the order of `actions`.
  const actionKeys = listKeys(actions.map((action) => action.testID ?? action.label));

  // Shared by a press on a row and Enter in the search field. Choosing the current option again
  // only closes the menu.
  const choose = (option: DropdownOption): void => {
    onDismiss();
    if (option.id !== value) onChange(option.id);
  };
  const toggleSection = (name: string): void => {
    // React compares state by identity, so changing the old set in place would not cause a render.
    const next = new Set(expanded);
    // `delete` returns false if the name was absent, which makes one line do both: "Alpha" is
    // removed from a set that has it, and added to one that does not.
    if (!next.delete(name)) next.add(name);
    setExpanded(next);
  };

  return (
    <ControlMenu
      ref={menu}
      nativeID={nativeID}
      testID={testID}
      accessibilityLabel={label}
      onDismiss={onDismiss}
      style={[styles.menu, { maxHeight: limits.menu }, spacious && styles.spaciousMenu]}
    >
      <View style={spacious && styles.inset}>
        <MenuLabel>{label}</MenuLabel>
      </View>
      {hasSearch && (
        <View style={spacious && styles.apart}>
          <ControlField
            ref={field}
            autoFocus
            accessibilityLabel={`Search ${label.toLowerCase()}`}
            placeholder="Search"
            value={query}
            onChangeText={setQuery}
            blurOnSubmit={false}
            onSubmitEditing={() => match && choose(match)}
          />
        </View>
      )}
      {tabs.length > 0 && (
        <View style={[styles.apart, spacious && { paddingHorizontal: SPACING.xs }]}>
          <ScrollView
            horizontal
            showsHorizontalScrollIndicator={false}
            keyboardShouldPersistTaps="handled"
          >
            <ControlTabs
              label={`${label} accounts`}
              size="sm"
              value={isTabbed ? tabId : ""}
              tabs={tabs.map((tab) => ({
                id: tab.id,
                label: tab.label,
                testID: tab.testID ?? `dropdown-tab:${tab.id}`,
              }))}
              onChange={(id) => {
                setTabId(id);
                // A remaining query would keep the search in force, and the tab just pressed would
                // not take effect.
                setQuery("");
                // The press may have taken the focus from the field. Without a search field the
                // ref is null and nothing happens.
                field.current?.focus();
              }}
            />
          </ScrollView>
        </View>
      )}
      <ScrollView
        keyboardShouldPersistTaps="handled"
        style={[styles.list, { maxHeight: limits.list }]}
        contentContainerStyle={spacious && styles.spaciousList}
      >
        {sections.map((section) => (
          <DropdownSectionRows
            key={section.name}
            section={section}
            value={value}
            match={match}
            hasHeading={isGrouped && section.name !== ""}
            onTab={isTabbed && !isGrouped}
            spacious={spacious}
            isExpanded={expanded.has(section.name)}
            onToggle={() => toggleSection(section.name)}
            onChoose={choose}
          />
        ))}
        {sections.every((section) => section.options.length === 0) && (
          <MenuLabel>{NO_MATCHES}</MenuLabel>
        )}
      </ScrollView>
      {actions.length > 0 && <MenuDivider />}
      {actions.map(({ accent, icon, onPress, ...action }, index) => (
        <MenuItem
          key={actionKeys[index]}
          {...action}
          tone={accent ? "accent" : undefined}
          icon={icon === "settings" ? "settings" : "plus"}
          onPress={() => {
            onDismiss();
            onPress();
          }}
        />
      ))}
      {footer}
    </ControlMenu>
  );
}

/**
 * Lists one section: its heading, its options, and a row that expands or collapses the further
 * versions. The state stays in `DropdownMenu`, so the rows only report presses.
 */
function DropdownSectionRows({
  section: { name, options, moreCount },
  value,
  match,
  hasHeading,
  onTab,
  spacious,
  isExpanded,
  onToggle,
  onChoose,
}: {
  /**
   * May have no options and still a `moreCount`, if all of them are hidden; the expanding row is
   * then the way to reach them.
   */
  readonly section: DropdownSection;
  readonly value: string | undefined;
  /**
   * Highlighted to show what Enter would choose.
   */
  readonly match: DropdownOption | undefined;
  readonly hasHeading: boolean;
  /** True for the list of a tab without headings. */
  readonly onTab: boolean;
  readonly spacious: boolean;
  readonly isExpanded: boolean;
  readonly onToggle: () => void;
  readonly onChoose: (option: DropdownOption) => void;
}): ReactElement {
  const rowStyle: ViewStyle | false = spacious && styles.spaciousRow;
  return (
    <>
      {hasHeading && (
        <View style={spacious && styles.heading}>
          <MenuLabel alignWithItemIcon={spacious}>{name}</MenuLabel>
        </View>
      )}
      {options.map((option) => {
        // A row indicator goes to the item's `leading`, while a provider's mark or any other node
        // goes to `iconContent`.
        const { providerId, leading } = option;
        const mark = providerId ? <ProviderLineMark providerId={providerId} /> : leading;
        return (
          <MenuItem
            key={option.id}
            testID={option.testID}
            label={option.label}
            accessibilityLabel={option.accessibilityLabel}
            accessibilityRole="menuitemradio"
            selected={option.id === value}
            disabled={option.disabled}
            description={(onTab && option.tabDescription) || option.description}
            leading={isRowIndicator(leading) ? leading : undefined}
            iconContent={isRowIndicator(mark) ? undefined : mark}
            trailing={
              option.count === undefined ? (
                option.trailing
              ) : (
                <>
                  <MenuCount>{option.count}</MenuCount>
                  {option.trailing}
                </>
              )
            }
            highlighted={option === match}
            style={rowStyle}
            onPress={() => onChoose(option)}
          />
        );
      })}
      {moreCount > 0 && (
        <MenuItem
          testID={`dropdown-more-versions:${name}`}
          label={isExpanded ? "Fewer versions" : "More versions"}
          icon={isExpanded ? "chevron-up" : "chevron-down"}
          accessibilityState={{ expanded: isExpanded }}
          trailing={<MenuCount>{moreCount}</MenuCount>}
          style={rowStyle}
          onPress={onToggle}
        />
      )}
    </>
  );
}

/**
 * The small number at the end of a row: an option's own count, or the number of further versions,
 * which stays the same when they are expanded.
 */
function MenuCount({ children }: { readonly children: number }): ReactElement {
  // Fainter text would be unreadable on the highlight.
  const { menuHint } = useZodaTheme();
  return <Text style={[styles.count, { color: menuHint }]}>{children}</Text>;
}

const styles = StyleSheet.create({
  // In a short window the list shrinks, so that the parts around it stay reachable.
  menu: { width: "100%", minWidth: 230, flexShrink: 1 },
  spaciousMenu: { padding: SPACING.md },
  inset: { paddingLeft: SPACING.xs },
  apart: { paddingVertical: SPACING.xs },
  list: { flexGrow: 0, flexShrink: 1 },
  spaciousList: { gap: SPACING.xxs, paddingBottom: SPACING.xs },
  heading: { paddingLeft: SPACING.xs, paddingTop: SPACING.sm },
  spaciousRow: { minHeight: 44, paddingHorizontal: SPACING.md },
  count: Typography.text(FONT_SIZES.xs),
});
