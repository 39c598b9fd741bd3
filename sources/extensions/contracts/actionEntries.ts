/** Fills in the defaults of an "action" provides entry. */
import { asArray, asRecord, firstString } from "@zanvo/zoda/lib/records";
import { cutText } from "@zanvo/zoda/lib/text";
import type { ContractEntry } from "./providesEntries";

/**
 * Limits only titles derived from an id; a title given by the entry is not cut here.
 */
const MAX_TITLE_LENGTH = 96;

export type ExtensionActionEntry = ContractEntry & {
  readonly slot?: string;
  readonly title: string;
  readonly command: string;
  readonly when?: string;
};

/**
 * The spread comes first so that the computed fields win over the raw ones. An entry with only the
 * id "com.vendor.openInBrowser" gets the title "Open In Browser" and its full id as command.
 */
export function toActionProvidesEntry(entry: ContractEntry): ExtensionActionEntry {
  return {
    ...entry,
    slot: firstString(
      entry.slot,
      asArray(entry.placements).find((id) => typeof id === "string"),
    ),
    title: firstString(entry.title) ?? humanizeProvidesId(entry.id),
    command: firstString(entry.command) ?? entry.id,
    when: firstString(entry.when, asRecord(entry.enablement).when),
  };
}

/** "com.vendor.openInBrowser" becomes "Open In Browser". */
export function humanizeProvidesId(id: string): string {
  // "x.sync_all-nowPlease" becomes "sync all nowPlease", then "sync all now Please".
  const words = id
    .slice(id.lastIndexOf(".") + 1)
    .replace(/[-_]+/g, " ")
    .replace(/([a-z0-9])([A-Z])/g, "$1 $2")
    .trim();
  // Reached when nothing is left after the last dot, as with "vendor.--".
  if (!words) return "Extension action";
  const title = words.replace(/\b\w/g, (first) => first.toUpperCase());
  return cutText(title, MAX_TITLE_LENGTH);
}
