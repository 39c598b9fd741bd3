/** Questions about an extension state. "Installed" always means installed and enabled. */
import { lookUp } from "@zanvo/zoda/lib/records";
import { grantedSetHoldsCapability } from "../grants/capabilityDecision";
import type { ExtensionManifest } from "../manifests/manifestTypes";
import type {
  ExtensionInstallPlan,
  InstalledExtensionRecord,
  PlatformExtensionState as State,
} from "./stateTypes";

/**
 * Entries in both lists must be lower case and trimmed, because `isListed` normalises the reported
 * status but not the list.
 */
const BLOCKED_STATUSES = [
  "installed-not-active",
  "installed-not-started",
  "start-blocked",
  "disabled",
  "quarantined",
  "uninstalled",
];
const STOPPED_RUNTIME_STATUSES = [
  "stopped",
  "stopping",
  "failed",
  "error",
  "crashed",
  "exited",
  "disabled",
];

export function isExtensionInstalled(state: State, extensionId: string): boolean {
  return enabledRecord(state, extensionId) !== null;
}

export function isExtensionStarted(state: State, extensionId: string): boolean {
  const record = enabledRecord(state, extensionId);
  // A missing status does not block: `isListed` reads it as an empty text, which neither list
  // contains. An enabled extension that reports nothing therefore counts as started.
  return (
    record !== null &&
    !isListed(BLOCKED_STATUSES, record.status) &&
    !isListed(STOPPED_RUNTIME_STATUSES, record.runtimeStatus)
  );
}

/** An extension without a component for target machines is active everywhere. */
export function isExtensionActiveForMachine(
  state: State,
  extensionId: string,
  machineId?: string | null,
): boolean {
  const record = enabledRecord(state, extensionId);
  const manifest = state.catalog.find(({ id }) => id === extensionId);
  if (!record || !manifest) return false;
  const targets = manifest.components?.filter(({ cell }) => cell === "target");
  if (!targets?.length) return true;
  // With a target component the answer depends on the machine, so without one it is no.
  if (!machineId) return false;
  // One deployment must meet all three conditions: switched on, belonging to a target component of
  // the manifest, and meant for this machine or for `*`. An enabled server component on the same
  // machine does not make the extension active there.
  return record.components.some(
    ({ componentId, enabled, machineIds }) =>
      enabled &&
      targets.some(({ id }) => id === componentId) &&
      (machineIds.includes("*") || machineIds.includes(machineId)),
  );
}

/** Whether some extension declares the capability. For access, ask `extensionHoldsCapability`. */
export function hasInstalledCapability(
  state: State,
  capability: string,
  machineId?: string | null,
): boolean {
  // Without a machine the declaration is enough, even if the target component is deployed nowhere.
  return getInstalledExtensions(state).some(
    ({ id, capabilities }) =>
      capabilities?.includes(capability) &&
      (!machineId || isExtensionActiveForMachine(state, id, machineId)),
  );
}

/** Whether the account has granted the capability to the extension. */
export function extensionHoldsCapability(
  state: State,
  extensionId: string,
  capability: string,
): boolean {
  // For an extension that is absent or disabled the granted set is `undefined`, so a grant stored
  // in a disabled record is not passed on.
  return grantedSetHoldsCapability(
    enabledRecord(state, extensionId)?.grantedCapabilities,
    capability,
  );
}

/** Also for a disabled extension. */
export function getExtensionInstallPlan(
  state: State,
  extensionId: string,
): ExtensionInstallPlan | null {
  const record = lookUp(state.extensions, extensionId);
  if (!record?.installed) return null;
  return { extensionId, enabled: record.enabled, components: record.components };
}

export function getInstalledExtensions(state: State): ExtensionManifest[] {
  return state.catalog.filter(({ id }) => isExtensionInstalled(state, id));
}

/**
 * The other queries go through this check, except the install plan, which must also describe a
 * disabled extension.
 */
function enabledRecord(state: State, extensionId: string): InstalledExtensionRecord | null {
  const record = lookUp(state.extensions, extensionId);
  return record?.installed && record.enabled ? record : null;
}

function isListed(statuses: readonly string[], status = ""): boolean {
  return statuses.includes(status.trim().toLowerCase());
}
