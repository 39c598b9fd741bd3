/*
 * Answers questions about placements from the contract. An index by id is built once at load, and
 * the lookups and yes/no checks all go through it, so unknown ids and values that are not strings
 * give null or false instead of an error.
 */
import { EXTENSION_UI_PLACEMENT_CONTRACT, type ExtensionUiPlacement } from "./placementContract";

export const EXTENSION_UI_PLACEMENT_REGISTRY = EXTENSION_UI_PLACEMENT_CONTRACT.placements;
export const EXTENSION_UI_PLACEMENT_BUDGETS = EXTENSION_UI_PLACEMENT_CONTRACT.budgets;

/**
 * Must be initialized before the id lists below, whose filter already calls the lookups while the
 * module loads. A Map keeps insertion order, so those lists follow the contract's order.
 */
const placementsById = new Map(
  EXTENSION_UI_PLACEMENT_REGISTRY.map((placement) => [placement.id, placement]),
);

export const EXTENSION_UI_KNOWN_PLACEMENT_IDS = Object.freeze([...placementsById.keys()]);

/** Only the supported ones. */
export const EXTENSION_UI_PLACEMENT_IDS = Object.freeze(
  EXTENSION_UI_KNOWN_PLACEMENT_IDS.filter(isSupportedExtensionPlacement),
);

export function getExtensionPlacement(value: unknown): ExtensionUiPlacement | null {
  return typeof value === "string" ? (placementsById.get(value) ?? null) : null;
}

/**
 * "suite.entity.actions" is known but planned, so it gives null here and a record from
 * `getExtensionPlacement`.
 */
export function getSupportedExtensionPlacement(value: unknown): ExtensionUiPlacement | null {
  const placement = getExtensionPlacement(value);
  return placement?.status === "supported" ? placement : null;
}

export function isExtensionPlacement(value: unknown): boolean {
  return getExtensionPlacement(value) !== null;
}

export function isSupportedExtensionPlacement(value: unknown): boolean {
  return getSupportedExtensionPlacement(value) !== null;
}
