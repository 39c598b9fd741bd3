/*
 * Splits and groups model options for display without changing the options themselves. The list
 * first separates favourites from the rest, then groups each part; both steps keep the incoming
 * order.
 */
import type { AgentModelOption } from "./pickerTypes";

export interface ModelOptionGroup {
  readonly key: string;
  readonly label: string;
  readonly options: readonly AgentModelOption[];
}

export interface ModelOptionGrouping {
  readonly standalone: readonly AgentModelOption[];
  readonly groups: readonly ModelOptionGroup[];
}

export function partitionFavoriteModelOptions(
  options: readonly AgentModelOption[],
  favoriteKeys: ReadonlySet<string>,
): { favorites: AgentModelOption[]; remaining: AgentModelOption[] } {
  return {
    favorites: options.filter(({ key }) => favoriteKeys.has(key)),
    remaining: options.filter(({ key }) => !favoriteKeys.has(key)),
  };
}

/** Null when no option but "auto" names its provider. */
export function groupModelOptionsByProvider(
  options: readonly AgentModelOption[],
): ModelOptionGrouping | null {
  const standalone: AgentModelOption[] = [];
  // A Map iterates in insertion order, so groups appear in the order of their first option.
  const groups = new Map<string, ModelOptionGroup & { options: AgentModelOption[] }>();
  for (const option of options) {
    if (option.key === "auto" || !option.providerLabel) {
      standalone.push(option);
      continue;
    }
    // The first option's spelling becomes the heading: "Acme" followed by " acme " gives one
    // group, "Acme".
    const label = option.providerLabel.trim();
    // With an account, the same label on two accounts makes two groups; without one, `providerId`
    // is preferred to the label.
    const account = option.integrationAccountId;
    // One account can offer the models of several providers under its own name.
    const key = (account ? `${account}:${label}` : (option.providerId ?? label))
      .trim()
      .toLowerCase();
    const group = groups.get(key);
    if (group) group.options.push(option);
    else groups.set(key, { key, label, options: [option] });
  }
  return groups.size > 0 ? { standalone, groups: [...groups.values()] } : null;
}
