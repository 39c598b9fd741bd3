import type { ReactNode } from "react";
import type { RowIndicatorValue } from "../lists/rowIndicators";

export interface DropdownOption {
  readonly id: string;
  readonly label: string;
  readonly description?: string;
  /** Replaces the description on a tab without headings. */
  readonly tabDescription?: string;
  /** The heading that the option is listed under. */
  readonly section?: string;
  /** Hidden behind "More versions" until its section is expanded or the user searches. */
  readonly more?: boolean;
  /** The tabs that list the option; all of them by default. */
  readonly tabs?: readonly string[];
  /** Shows this provider's mark before the label. */
  readonly providerId?: string;
  /** The mark before the label, for an option without a provider. */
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
  /** The number of `more` options, whether listed or not; 0 while searching. */
  readonly moreCount: number;
}

export interface DropdownFilter {
  readonly query: string;
  /** Null shows the options of every tab. */
  readonly tab: string | null;
  /** The names of the expanded sections. */
  readonly expanded: ReadonlySet<string>;
}

export const isSearch = (query: string): boolean => query.trim() !== "";

/** The options to list, grouped by section. A search covers all tabs. */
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

/**
 * The option that Enter selects in the search field: the first enabled match, in the original
 * order.
 */
export function firstMatch(
  options: readonly DropdownOption[],
  sections: readonly DropdownSection[],
): DropdownOption | undefined {
  const listed = new Set(sections.flatMap((section) => section.options));
  return options.find((option) => listed.has(option) && !option.disabled);
}
