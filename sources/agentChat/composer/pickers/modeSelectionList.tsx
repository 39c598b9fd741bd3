/** A picker's options. The model list adds search, favourites and provider groups. */
import { Fragment, type ReactElement, type ReactNode, useState } from "react";
import { ScrollView, StyleSheet, Text, View } from "react-native";
import { useComposerText } from "../composerPrimitives";
import { ModelFilter, type ModelTab } from "./modelFilter";
import {
  groupModelOptionsByProvider,
  type ModelOptionGroup,
  partitionFavoriteModelOptions,
} from "./modelOptionGroups";
import { OptionRow } from "./optionRow";
import type { AgentModelOption, ChromePickerTarget } from "./pickerTypes";

/**
 * `selectedKey` is compared with `selectionKey ?? key` in the model list but with `key` alone in
 * the other variants, so a host must pass the matching one. `labelForOption` applies to rows
 * outside a provider group; grouped rows build their label with `nestedLabel`.
 */
export interface ModeSelectionListProps {
  readonly variant?: ChromePickerTarget;
  readonly options: readonly AgentModelOption[];
  readonly selectedKey: string;
  readonly onSelect: (option: AgentModelOption) => void;
  readonly labelForOption?: (option: AgentModelOption) => string;
  readonly emptyText?: string;
}

/**
 * Indexed by variant; a null entry leaves out the footer text altogether.
 */
const FOOTERS = {
  model: "Changing this does not change future-session defaults.",
  reasoning: "Available levels depend on the selected model.",
  permission: null,
};

/**
 * The order matters as well as the membership: `matchesQuery` joins these fields with spaces, so a
 * query can run from the end of one into the start of the next. With modelLabel "Big" and
 * providerLabel "Acme", "big acme" is found.
 */
const SEARCHED_FIELDS = [
  "name",
  "modelLabel",
  "providerLabel",
  "description",
  "key",
  "providerId",
  "fullProviderLabel",
  "accountLabel",
] as const satisfies (keyof AgentModelOption)[];

/** Favourites are not stored: they last while the picker is open. */
function readFavoriteModelKeys(): ReadonlySet<string> {
  return new Set();
}

/**
 * Options are first narrowed by tab and search, then split into favourites and the rest, and each
 * part is grouped by provider. Filtering comes first, so a group without a match gets no heading.
 */
export function ModeSelectionList(props: ModeSelectionListProps): ReactElement {
  const { variant = "model", options } = props;
  const isModelList = variant === "model";
  const text = useComposerText();
  // Passed as a function, not called here, so React runs it for the first render only.
  const [favorites, setFavorites] = useState(readFavoriteModelKeys);
  const [search, setSearch] = useState("");
  const [tab, setTab] = useState<ModelTab>("all");

  // `matchesQuery` lowercases the option but not the query, so this must stay lowercased. Trimming
  // makes a search of blanks count as no search.
  const query = search.trim().toLocaleLowerCase();
  // An empty query matches every option, because every string includes the empty string.
  const shown = options.filter(
    (option) => (tab === "all" || favorites.has(option.key)) && matchesQuery(option, query),
  );

  function toggleFavorite(key: string): void {
    // React skips a state update that gets the same object, so the change is made on a copy.
    const next = new Set(favorites);
    // `delete` returns false when the key was absent, and only then is it added.
    if (!next.delete(key)) next.add(key);
    setFavorites(next);
  }

  function renderOption(option: AgentModelOption, nested: boolean): ReactElement {
    // Favourites go by `key`, so entries of one model on several accounts share a bookmark, while
    // `selectionKey` keeps their React keys and checked states apart.
    const { key, selectionKey = key } = option;
    // The "auto" row gets no favourite button: grouping leaves it standalone, so it is never
    // nested.
    const favorite = { isSet: favorites.has(key), toggle: () => toggleFavorite(key) };
    return (
      <OptionRow
        key={selectionKey}
        variant={variant}
        option={option}
        label={nested ? nestedLabel(option) : (props.labelForOption?.(option) ?? option.name)}
        checked={props.selectedKey === (isModelList ? selectionKey : key)}
        nested={nested}
        onSelect={() => props.onSelect(option)}
        favorite={nested || (isModelList && key !== "auto") ? favorite : undefined}
      />
    );
  }

  // Runs once for "favorites" and once for "remaining", in that order, so bookmarked models come
  // first. A provider with models in both parts has a heading in each.
  function renderPart([name, part]: [string, AgentModelOption[]]): ReactElement {
    // Null means that there is nothing to group, and the whole part is then rendered as a flat
    // list.
    const grouping = groupModelOptionsByProvider(part);
    return (
      <Fragment key={name}>
        {(grouping?.standalone ?? part).map((option) => renderOption(option, false))}
        {grouping?.groups.map((group) => (
          <View key={`${name}:${group.key}`}>
            <GroupHeader group={group} />
            {group.options.map((option) => renderOption(option, true))}
          </View>
        ))}
      </Fragment>
    );
  }

  function emptyText(): string | undefined {
    if (tab === "favorites") return "No favorite models yet. Bookmark a model to save it here.";
    // Without a query the "all" tab hides nothing, so the host's text appears only when `options`
    // itself is empty.
    return query ? "No models match your search." : props.emptyText;
  }

  return (
    <>
      {isModelList && (
        <ModelFilter search={search} onSearchChange={setSearch} tab={tab} onTabChange={setTab} />
      )}
      <ModelListScroll enabled={isModelList}>
        {shown.length > 0 ? (
          <View role="radiogroup" style={styles.rows}>
            {Object.entries(partitionFavoriteModelOptions(shown, favorites)).map(renderPart)}
          </View>
        ) : (
          <Text aria-live="polite" style={[text.secondary, styles.empty]}>
            {emptyText()}
          </Text>
        )}
        {FOOTERS[variant] && (
          <Text style={[text.secondary, styles.footer]}>{FOOTERS[variant]}</Text>
        )}
      </ModelListScroll>
    </>
  );
}

/** Scrolls only the models, so that the header, the search field and the tabs stay in place. */
export function ModelListScroll(props: { enabled: boolean; children?: ReactNode }): ReactNode {
  // The other pickers get their rows back without a wrapper, so any scrolling is up to what
  // surrounds them.
  if (!props.enabled) return props.children;
  // With taps set to "always", a press on a row works at once while the search keyboard is open,
  // instead of being spent on closing it.
  return (
    <ScrollView
      testID="composer-model-list"
      showsVerticalScrollIndicator={false}
      keyboardShouldPersistTaps="always"
    >
      {props.children}
    </ScrollView>
  );
}

/**
 * The heading borrows the mark of the group's first option, as a group has none of its own.
 */
function GroupHeader({ group }: { readonly group: ModelOptionGroup }): ReactElement {
  const text = useComposerText();
  return (
    <View style={styles.groupHeader}>
      {group.options[0]?.mark}
      <Text numberOfLines={1} style={[text.label, styles.groupLabel]}>
        {group.label}
      </Text>
    </View>
  );
}

function matchesQuery(option: AgentModelOption, query: string): boolean {
  // Drops null, undefined and empty fields, so that they add no stray spaces to the joined text.
  const searched = SEARCHED_FIELDS.map((field) => option[field]).filter(Boolean);
  return searched.join(" ").toLocaleLowerCase().includes(query);
}

function nestedLabel({ modelLabel, name, accountLabel }: AgentModelOption): string {
  // modelLabel "Big" with accountLabel " Work " gives "Big · Work". A missing or blank account
  // leaves no separator behind.
  return [modelLabel ?? name, accountLabel?.trim()].filter(Boolean).join(" · ");
}

const styles = StyleSheet.create({
  rows: { paddingVertical: 6 },
  groupHeader: {
    flexDirection: "row",
    alignItems: "center",
    gap: 8,
    paddingHorizontal: 16,
    paddingTop: 12,
    paddingBottom: 4,
  },
  groupLabel: { flexShrink: 1, fontSize: 10, textTransform: "uppercase", letterSpacing: 0.7 },
  empty: { fontSize: 13, padding: 16 },
  footer: { fontSize: 11, paddingHorizontal: 16, paddingBottom: 12 },
});
