/*
 * Describes a machine and its runtime state, and lists the kinds and phases such a state may have.
 * The lists exist at run time because stored text is checked against them, and the union types are
 * derived from them so that the two cannot drift apart.
 */
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import type { StoreRow } from "./storeRow";

/**
 * Stored text that matches none of these is read as "unknown".
 */
export const MACHINE_RUNTIME_KINDS = [
  "daemon",
  "browser-sandbox",
  "container",
  "remote",
  "unknown",
] as const;

/**
 * A new phase also needs an entry in the `PHASES` table of the readers, which must cover the whole
 * union to compile.
 */
export const MACHINE_RUNTIME_PHASES = [
  "unknown",
  "unavailable",
  "needs_setup",
  "downloading",
  "downloaded",
  "booting",
  "ready",
  "busy",
  "degraded",
  "error",
] as const;

export type MachineRuntimeKind = (typeof MACHINE_RUNTIME_KINDS)[number];
export type MachineRuntimePhase = (typeof MACHINE_RUNTIME_PHASES)[number];
export type MachineHealthStatus = "online" | "degraded" | "offline" | "unknown";

export interface MachineRuntimeProgress {
  readonly phase?: string;
  readonly loadedBytes?: number;
  readonly totalBytes?: number;
  /** A fraction: 1 means done. */
  readonly percent?: number;
  readonly etaSeconds?: number;
}

export interface MachineRuntimeCapabilities {
  readonly files?: boolean;
  readonly terminal?: boolean;
  readonly hostFs?: boolean;
  readonly sync?: boolean;
  readonly screen?: boolean;
  readonly audio?: boolean;
  /**
   * Keyed by operation id, such as "screen.capture". A missing operation counts as unsupported,
   * just like false.
   */
  readonly operations?: Readonly<Record<string, boolean>>;
  /** Why an operation is unavailable. Only a state derived from the daemon state has these. */
  readonly operationReasons?: Readonly<Record<string, string>>;
}

export interface MachineRuntimeEndpoints {
  readonly daemonPort?: number;
  readonly screenUrl?: string;
}

export interface MachineRuntimeState {
  readonly kind: MachineRuntimeKind;
  readonly phase: MachineRuntimePhase;
  readonly message?: string;
  readonly version?: string;
  readonly progress?: MachineRuntimeProgress;
  readonly capabilities?: MachineRuntimeCapabilities;
  readonly endpoints?: MachineRuntimeEndpoints;
  readonly lastError?: string;
  /**
   * Milliseconds since the epoch.
   */
  readonly updatedAt: number;
}

/** A computer or sandbox on which agents run, with its encrypted fields decrypted. */
export interface Machine {
  readonly id: string;
  readonly seq: number;
  readonly createdAt: number;
  readonly updatedAt: number;
  /** Lower comes first. */
  readonly priority?: number | null;
  /**
   * When the runtime state is derived, anything but true gives the phase "unavailable", whatever
   * status the daemon last reported.
   */
  readonly active: boolean;
  readonly activeAt: number;
  readonly metadata: UnknownRecord | null;
  readonly metadataVersion?: number;
  readonly daemonState?: UnknownRecord | null;
  readonly daemonStateVersion?: number;
  /**
   * When present, it is used instead of `daemonState` and `active`.
   */
  readonly runtimeState?: MachineRuntimeState | null;
  readonly runtimeStateVersion?: number;
}

export type MachineRow = StoreRow<Machine>;

export interface MachineSummary {
  readonly id: string;
  readonly host: string;
  readonly name: string;
  readonly os: string | null;
  readonly status: MachineHealthStatus;
  readonly daemonPort: number | null;
  readonly runtimeState: MachineRuntimeState;
}
