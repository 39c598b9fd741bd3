/** Paths of the pages that belong to no project or session. */

import { lookUp } from "@zanvo/zoda/lib/records";
import { trimmedSegment } from "../routeSegments";
import {
  ANALYTICS_PATH,
  DEVICES_PATH,
  type HomeTab,
  MACHINES_PREFIX,
  MARKETPLACE_PATH,
  type MachineSection,
  type MarketplaceImportKind,
  type MarketplacePackageTab,
  type MarketplaceSection,
  NEW_PREFIX,
  PROJECTS_PREFIX,
  PROVIDERS_PREFIX,
  SETTINGS_PREFIX,
  ZODA_LAUNCHER_PATH,
} from "../routeVocabulary";

/**
 * The Record type makes the compiler demand a path for each HomeTab, so a new tab cannot be
 * forgotten here.
 */
const HOME_TAB_PATHS: Readonly<Record<HomeTab, string>> = {
  overview: ZODA_LAUNCHER_PATH,
  machines: MACHINES_PREFIX,
  devices: DEVICES_PATH,
  projects: PROJECTS_PREFIX,
  analytics: ANALYTICS_PATH,
};

export const launcherRoutePath = (): string => ZODA_LAUNCHER_PATH;
export const machinesRoutePath = (): string => MACHINES_PREFIX;
export const devicesRoutePath = (): string => DEVICES_PATH;
export const providersRoutePath = (): string => PROVIDERS_PREFIX;
export const analyticsRoutePath = (): string => ANALYTICS_PATH;

/**
 * Only trims, and sends blank input to the launcher. Whether the path names a known route is not
 * checked.
 */
export function normalizeClientRoutePath(path: string): string {
  return path.trim() || ZODA_LAUNCHER_PATH;
}

/**
 * Takes any string, so callers have to handle undefined for a name that is not a home tab.
 */
export function homeTabRoutePath(tab: string): string | undefined {
  return lookUp(HOME_TAB_PATHS, tab);
}

/**
 * The section is written out even when it is the default "overview", unlike the tab of a
 * marketplace package.
 */
export function machineRoutePath(machineId: string, section: MachineSection = "overview"): string {
  return `${MACHINES_PREFIX}/${trimmedSegment(machineId, "machineId")}/${section}`;
}

/**
 * The id is trimmed before it is encoded, so " d1 " and "d1" give the same path. A blank id throws
 * an error that names the field given as the second argument.
 */
export function deviceRoutePath(deviceId: string): string {
  return `${DEVICES_PATH}/${trimmedSegment(deviceId, "deviceId")}`;
}

export function providerAccountRoutePath(accountId: string): string {
  return `${PROVIDERS_PREFIX}/${trimmedSegment(accountId, "accountId")}`;
}

export function newAgentSessionRoutePath(agentPresetId: string): string {
  return `${NEW_PREFIX}/agent/${trimmedSegment(agentPresetId, "agentPresetId")}`;
}

export function settingsRoutePath(section: string): string {
  return `${SETTINGS_PREFIX}/${trimmedSegment(section, "settings section")}`;
}

export function marketplaceRoutePath(section: MarketplaceSection = "discover"): string {
  return `${MARKETPLACE_PATH}/${section}`;
}

/**
 * The kind comes from a closed union of words, so it goes into the path without encoding.
 */
export function marketplaceImportRoutePath(kind: MarketplaceImportKind): string {
  return `${MARKETPLACE_PATH}/import/${kind}`;
}

export function marketplacePackageRoutePath(
  packageId: string,
  tab: MarketplacePackageTab = "overview",
): string {
  const path = `${MARKETPLACE_PATH}/packages/${trimmedSegment(packageId, "packageId")}`;
  // The overview has no segment of its own, and the parser reads a package path without a tab as
  // "overview". Writing the tab would give one page two paths.
  return tab === "overview" ? path : `${path}/${tab}`;
}
