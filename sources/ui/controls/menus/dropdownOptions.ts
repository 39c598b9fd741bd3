import type { ReactNode } from "react";
import type { RowIndicatorValue } from "../lists/rowIndicators";

export interface DropdownOption {
  readonly id: string;
  readonly label: string;
  readonly description?: string;
  /** In place of the description on a tab without headings. */
  readonly tabDescription?: string;
  /** The heading under which the option stands. */
  readonly section?: string;
  /** A further version: out of sight until its section is unfolded or somebody searches. */
  readonly more?: boolean;
  /** The tabs that list the option; all of them unless given. */
  readonly tabs?: readonly string[];
  /** The provider's mark stands before the label. */
  readonly providerId?: string;
  /** The same for what has no provider. */
  readonly leading?: ReactNode | RowIndicatorValue;
  readonly trailing?: ReactNode;
  readonly count?: number;
  readonly disabled?: boolean;
  readonly accessibilityLabel?: string;
  readonly testID?: string;
}

export interface DropdownSection {
  /** Empty for options without a section. */
  readonly name: string;
  readonly options: readonly DropdownOption[];
  /** How many further versions there are, listed or not; 0 while searching. */
  readonly moreCount: number;
}

export interface DropdownFilter {
  readonly query: string;
  /** Null shows the options of every tab. */
  readonly tab: string | null;
  /** The names of the unfolded sections. */
  readonly expanded: ReadonlySet<string>;
}

export const isSearch = (query: string): boolean => query.trim() !== "";

/** What a menu lists, by section. A search goes through everything, whatever the tab. */
export function dropdownSections(
  options: readonly DropdownOption[],
  { query, tab, expanded }: DropdownFilter,
): DropdownSection[] {
  const words = query.trim().toLowerCase();
  const isListed = (option: DropdownOption): boolean => {
    if (words) {
      return [option.label, option.description, option.section].some((text) =>
        text?.toLowerCase().includes(words),
      );
    }
    if (option.more && !expanded.has(option.section ?? "")) return false;
    return tab === null || !option.tabs || option.tabs.includes(tab);
  };

  const sections = new Map<string, { options: DropdownOption[]; moreCount: number }>();
  const sectionOf = ({ section = "" }: DropdownOption) => {
    const found = sections.get(section) ?? { options: [], moreCount: 0 };
    sections.set(section, found);
    return found;
  };
  for (const option of options.filter(isListed)) sectionOf(option).options.push(option);
  const versions = words ? [] : options.filter((option) => option.more);
  for (const option of versions) sectionOf(option).moreCount += 1;
  return [...sections].map(([name, section]) => ({ name, ...section }));
}

/** What Enter in the search field chooses: the first match that can be chosen, in the options' own order. */
export function firstMatch(
  options: readonly DropdownOption[],
  sections: readonly DropdownSection[],
): DropdownOption | undefined {
  const listed = new Set(sections.flatMap((section) => section.options));
  return options.find((option) => listed.has(option) && !option.disabled);
}
