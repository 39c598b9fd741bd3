import type { ExtensionManifest } from "../manifests/manifestTypes";

export interface PlatformExtensionState {
  readonly version: 1;
  /** The catalog's extensions, then the installed ones that it lacks. */
  readonly catalog: readonly ExtensionManifest[];
  /** By extension id. Ids come from publishers: read it with `lookUp`. */
  readonly extensions: Readonly<Record<string, InstalledExtensionRecord>>;
  /** False before the first load and after a failed one, which keeps the earlier data. */
  readonly loaded: boolean;
  readonly error?: string;
}

/** Fields of type `unknown` are passed on as the server sent them. */
export interface InstalledExtensionRecord {
  readonly installed: boolean;
  readonly enabled: boolean;
  readonly installedAt?: unknown;
  readonly installedVersion?: string;
  readonly status?: string;
  readonly runtimeStatus?: string;
  readonly runtimeMessage?: unknown;
  readonly healthStatus?: unknown;
  readonly processId?: unknown;
  readonly components: readonly InstalledComponentRecord[];
  readonly grantedCapabilities: readonly string[];
  readonly publisherTrustStatus?: unknown;
  readonly sourceKind?: string;
}

export interface InstalledComponentRecord {
  readonly componentId?: string;
  readonly cell?: string;
  readonly scope?: string;
  readonly enabled: boolean;
  /** "*" stands for every machine. */
  readonly machineIds: readonly string[];
  readonly installedAt?: unknown;
  readonly version?: unknown;
  readonly placement?: unknown;
  readonly targetMachines?: unknown;
}

export interface ExtensionInstallPlan {
  readonly extensionId: string;
  readonly enabled: boolean;
  readonly components: readonly InstalledComponentRecord[];
}
