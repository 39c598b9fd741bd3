/** What the installed extensions contribute, in catalog order. An empty filter matches everything. */
import { asArray } from "@zanvo/zoda/lib/records";
import { type ExtensionActionEntry, toActionProvidesEntry } from "../contracts/actionEntries";
import {
  CONTRACT_IDS,
  type ContractEntry,
  type ContractId,
  contractsEntries,
  UI_SURFACE_CONTRACT_IDS,
} from "../contracts/providesEntries";
import { getInstalledExtensions } from "./extensionQueries";
import type { PlatformExtensionState as State } from "./stateTypes";

/** `extensionId` is always the manifest's id, whatever the entry itself claims. */
export type Contributed<Entry = ContractEntry> = Entry & { readonly extensionId: string };

/**
 * Use this where entries need a contract's own shape: `adapt` turns each raw entry into it, and
 * the placement is then tested on the adapted entry, so an adapter must keep `slot` and
 * `placements` for the filter to find.
 */
export function installedProvidesEntries<Entry extends ContractEntry>(
  state: State,
  contractId: ContractId,
  placement: string | undefined,
  adapt: (entry: ContractEntry) => Entry,
): Contributed<Entry>[] {
  // The id is set again after `adapt`, whose result may lack it or carry the one that the entry
  // claimed.
  return contributions(state, [contractId])
    .map((entry) => ({ ...adapt(entry), extensionId: entry.extensionId }))
    .filter((entry) => isPlacedIn(entry, placement));
}

export function getInstalledActions(
  state: State,
  placement?: string,
): Contributed<ExtensionActionEntry>[] {
  return installedProvidesEntries(state, CONTRACT_IDS.action, placement, toActionProvidesEntry);
}

export function getInstalledSidebarViews(state: State, placement?: string): Contributed[] {
  return contributions(state, [CONTRACT_IDS.sidebarView]).filter((view) =>
    isPlacedIn(view, placement),
  );
}

export function getInstalledSettingsPanels(state: State, placement?: string): Contributed[] {
  return contributions(state, [CONTRACT_IDS.settingsPanel]).filter((panel) =>
    isPlacedIn(panel, placement),
  );
}

/**
 * A patch names a single target, which is compared as a whole; there is no list to search.
 */
export function getInstalledViewPatches(state: State, target?: string): Contributed[] {
  return contributions(state, [CONTRACT_IDS.viewPatch]).filter(
    (patch) => !target || patch.target === target,
  );
}

/** A surface's `slot` does not count as a placement. */
export function getInstalledUiSurfaces(state: State, placement?: string): Contributed[] {
  // A surface without a text `uiTier` is left out even when no placement is asked for.
  return contributions(state, UI_SURFACE_CONTRACT_IDS).filter(
    ({ uiTier, placements }) => typeof uiTier === "string" && lists(placements, placement),
  );
}

export function getInstalledThemes(state: State): Contributed[] {
  return contributions(state, [CONTRACT_IDS.theme]);
}

/**
 * A skill whose `scopes` is a plain text instead of a list matches no particular scope, but is
 * still returned when no scope is given.
 */
export function getInstalledSkills(state: State, scope?: string): Contributed[] {
  return contributions(state, [CONTRACT_IDS.skill]).filter(({ scopes }) => lists(scopes, scope));
}

export function getInstalledTools(state: State, scope?: string): Contributed[] {
  return contributions(state, [CONTRACT_IDS.tool]).filter(({ scopes }) => lists(scopes, scope));
}

/**
 * The manifest's id is written after the entry's own fields, so an entry with `extensionId:
 * "trusted"` in extension `e` comes out as `e`. Disabled extensions are already gone at this
 * point, so callers need not check again.
 */
function contributions(state: State, contractIds: readonly ContractId[]): Contributed[] {
  return getInstalledExtensions(state).flatMap(({ id, provides }) =>
    contractsEntries(provides, contractIds).map((entry) => ({ ...entry, extensionId: id })),
  );
}

/**
 * Either field is enough: `slot: "here"` matches `here` without a list, and so does `placements:
 * ["x", "here"]` without a slot. With no placement wanted, the second test accepts the entry.
 */
function isPlacedIn(entry: ContractEntry, placement: string | undefined): boolean {
  return entry.slot === placement || lists(entry.placements, placement);
}

/**
 * `undefined` and an empty text both mean no filter, and are answered before the list is looked
 * at, so an entry without a list passes too.
 */
function lists(list: unknown, wanted: string | undefined): boolean {
  return !wanted || asArray(list).includes(wanted);
}
