/** The search field and the tabs above the model list. */

import { frameShowsFocus } from "@zanvo/zoda/ui/controls/fields/textFields";
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { type ReactElement, useState } from "react";
import { StyleSheet, Text, TextInput, View } from "react-native";
import { useAgentUiTheme } from "../../runtime/agentUiTheme";
import { AgentIcon } from "../../shared/agentIcon";
import { ComposerButton, useComposerText } from "../composerPrimitives";

/**
 * `as const` keeps the keys as literals, from which `ModelTab` is derived. The model list treats
 * every tab other than "all" as the favourites, so a further entry here needs its own case there.
 */
const TABS = [
  { key: "all", label: "All models" },
  { key: "favorites", label: "Favorites" },
] as const;

export type ModelTab = (typeof TABS)[number]["key"];

export interface ModelFilterProps {
  /**
   * The text exactly as typed. The list trims and lowercases its own copy, so the field never
   * changes under the user's cursor.
   */
  readonly search: string;
  readonly onSearchChange: (search: string) => void;
  readonly tab: ModelTab;
  readonly onTabChange: (tab: ModelTab) => void;
}

/**
 * Search text and tab belong to the parent: typing, clearing and pressing a tab only report the
 * new value, and the display follows once the parent passes it back. Focus is the one state kept
 * here.
 */
export function ModelFilter(props: ModelFilterProps): ReactElement {
  const { search, onSearchChange, tab } = props;
  const { colors } = useAgentUiTheme();
  const text = useComposerText();
  const [focused, setFocused] = useState(false);
  // The border belongs to the frame around the icon, the input and the clear button, so the
  // input's focus has to be tracked in state to colour it.
  const borderColor = focused ? colors.accent : colors.border;
  // The clear button tests the raw text, so it also appears for a search of blanks. `blurOnSubmit`
  // is off so that submitting keeps the field focused.
  return (
    <View style={styles.filter}>
      <View style={[styles.search, { backgroundColor: colors.surfaceHighest, borderColor }]}>
        <AgentIcon name="search" size={18} />
        <TextInput
          aria-label="Find a model or account"
          placeholder="Find a model or account"
          placeholderTextColor={colors.textSecondary}
          autoCapitalize="none"
          autoCorrect={false}
          blurOnSubmit={false}
          value={search}
          onChangeText={onSearchChange}
          onFocus={() => setFocused(true)}
          onBlur={() => setFocused(false)}
          style={[text.primary, styles.field, frameShowsFocus]}
        />
        {search !== "" && (
          <ComposerButton label="Clear model search" hitSlop={8} onPress={() => onSearchChange("")}>
            <AgentIcon name="clear" />
          </ComposerButton>
        )}
      </View>
      <View role="tablist" style={styles.tabs}>
        {TABS.map(({ key, label }) => (
          <ControlPressable
            key={key}
            role="tab"
            aria-selected={key === tab}
            onPress={() => props.onTabChange(key)}
            style={[styles.tab, key === tab && { borderBottomColor: colors.accent }]}
          >
            <Text style={[key === tab ? text.accent : text.secondary, styles.tabText]}>
              {label}
            </Text>
          </ControlPressable>
        ))}
      </View>
    </View>
  );
}

/**
 * Each tab has a transparent bottom border from the start; selecting one only changes its colour,
 * so the labels don't shift.
 */
const styles = StyleSheet.create({
  filter: { paddingHorizontal: 16, paddingTop: 12, gap: 4 },
  search: {
    height: 42,
    flexDirection: "row",
    alignItems: "center",
    gap: 8,
    paddingHorizontal: 12,
    borderWidth: 1,
    borderRadius: 8,
  },
  field: { flex: 1, minWidth: 0, alignSelf: "stretch", padding: 0, fontSize: 14 },
  tabs: { flexDirection: "row", gap: 20 },
  tab: {
    minHeight: 40,
    justifyContent: "center",
    borderBottomWidth: 2,
    borderBottomColor: "transparent",
  },
  tabText: { fontSize: 13 },
});
