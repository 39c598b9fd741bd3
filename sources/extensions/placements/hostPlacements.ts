/** The placements that this client mounts. Loading fails if the contract does not support one. */
import { isOneOf } from "@zanvo/zoda/lib/records";
import { isSupportedExtensionPlacement } from "./placementRegistry";

/**
 * The keys are the names that client code uses, and the values are contract ids. The check runs
 * while this module loads, so listing a planned placement such as "suite.entity.actions" would
 * make every import of it fail.
 */
export const HOST_PLACEMENTS = publishedPlacements({
  shellStripStatus: "shell.strip.status",
  drawerStrip: "drawer.strip",
  mobileSidebar: "mobile.sidebar",
  zodaSidebar: "zoda.sidebar",
  zodaSidebarFooter: "zoda.sidebar.footer",
  extensionSettings: "settings.extensions",
  extensionSettingsHeader: "settings.extensions.header",
  messageContextMenu: "context-menu.message",
  projectContextMenu: "context-menu.project",
  fileContextMenu: "context-menu.file",
  navigationPrimary: "suite.nav.primary",
  commandPalette: "command-palette",
  messageFooter: "zoda.message.footer",
  zodaMainPanel: "zoda.main-panel",
  zodaStatus: "zoda.status",
  zodaComposer: "zoda.composer",
  zodaBottomPanel: "zoda.bottom-panel",
  zodaNotifications: "zoda.notifications",
});

/** The placements that hold whole surfaces. */
export const HOST_SLOTS = Object.freeze({
  zodaSidebar: HOST_PLACEMENTS.zodaSidebar,
  zodaSidebarFooter: HOST_PLACEMENTS.zodaSidebarFooter,
  extensionSettings: HOST_PLACEMENTS.extensionSettings,
  extensionSettingsHeader: HOST_PLACEMENTS.extensionSettingsHeader,
});

export const HOST_SLOT_IDS = Object.freeze(Object.values(HOST_SLOTS));

export type HostSlotId = (typeof HOST_SLOT_IDS)[number];

/**
 * Being a host placement is not enough: "zoda.composer" is mounted but is not one of the slots.
 */
export function isHostSlotId(value: unknown): value is HostSlotId {
  return isOneOf(HOST_SLOT_IDS, value);
}

/**
 * The `const` type parameter keeps each id as a literal type, which makes `HostSlotId` a union of
 * the slot ids and not just `string`. Returns the given table itself, frozen, or throws at the
 * first id that is not supported.
 */
export function publishedPlacements<const Table extends Record<string, string>>(
  table: Table,
): Readonly<Table> {
  for (const id of Object.values(table)) {
    if (!isSupportedExtensionPlacement(id))
      throw new Error(`Extension slot is not published: ${id}`);
  }
  return Object.freeze(table);
}
