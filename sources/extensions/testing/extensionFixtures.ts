/** Builders of the server's extension records, and of states made from them. */
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import { buildExtensionState, type PlatformInstalledExtension } from "../state/stateLoading";
import type { PlatformExtensionState } from "../state/stateTypes";

export function provided(contractId: string, id: string, fields: UnknownRecord = {}) {
  return { id, type: `${contractId}@1`, runtime: "wasm", fields };
}

export function catalogItem(id: string, fields: UnknownRecord = {}) {
  return { id, name: id, install: { installable: true }, components: [], ...fields };
}

/** An enabled extension. */
export function installedItem(id: string, fields: UnknownRecord = {}): PlatformInstalledExtension {
  return {
    id,
    name: id,
    components: [],
    installPlan: { enabled: true, components: [] },
    ...fields,
  };
}

/** Spread into the fields of `installedItem`. */
export function granting(...capabilities: string[]) {
  return {
    runtimePolicy: { capabilityGrants: capabilities.map((capability) => ({ capability })) },
  };
}

export const DISABLED = { installPlan: { enabled: false, components: [] } };

export function stateWith(...installed: PlatformInstalledExtension[]): PlatformExtensionState {
  return buildExtensionState([], installed);
}

/** The two routes that a refresh reads, for `createRoutedHost`. */
export function extensionRoutes(...installed: PlatformInstalledExtension[]) {
  return {
    "GET /v1/extensions/catalog": { extensions: [] },
    "GET /v1/extensions/installed": { extensions: installed },
  };
}
