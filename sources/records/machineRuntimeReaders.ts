/** Questions that screens and services ask of a machine's runtime state. */
import { finiteNumberOrNull } from "@zanvo/zoda/lib/records";
import type { MachineHealthStatus, MachineRuntimePhase, MachineRuntimeState } from "./machine";
import { deriveMachineRuntimeState, type MachineRuntimeSource } from "./machineRuntimeState";

/**
 * The readers accept a missing state, so callers need not check for one first.
 */
type MaybeState = MachineRuntimeState | null | undefined;

/**
 * The record type demands an entry for every phase. Phases that lead up to a running runtime, such
 * as "downloading", are already online.
 */
const PHASES: Readonly<
  Record<MachineRuntimePhase, { health: MachineHealthStatus; summary: string | null }>
> = {
  ready: { health: "online", summary: "Runtime ready" },
  busy: { health: "online", summary: "Runtime busy" },
  downloading: { health: "online", summary: "Downloading runtime" },
  downloaded: { health: "online", summary: "Runtime downloaded" },
  booting: { health: "online", summary: "Booting runtime" },
  degraded: { health: "degraded", summary: "Runtime degraded" },
  needs_setup: { health: "offline", summary: "Runtime setup required" },
  error: { health: "offline", summary: "Runtime error" },
  unavailable: { health: "offline", summary: "Runtime unavailable" },
  unknown: { health: "unknown", summary: null },
};

/**
 * Narrower than being online: a "booting" runtime is online but not ready. A "degraded" one is
 * both.
 */
export function machineRuntimeIsReady(state: MaybeState): boolean {
  return state?.phase === "ready" || state?.phase === "busy" || state?.phase === "degraded";
}

/**
 * A missing state is treated like the phase "unknown".
 */
export function machineRuntimeToHealthStatus(state: MaybeState): MachineHealthStatus {
  return PHASES[state?.phase ?? "unknown"].health;
}

/**
 * Health "unknown" counts as not online.
 */
export function machineRuntimeIsOnline(state: MaybeState): boolean {
  const health = machineRuntimeToHealthStatus(state);
  return health === "online" || health === "degraded";
}

/**
 * Blank text becomes null, so it does not pass for a screen in
 * `machineRuntimeSupportsScreenCapture`.
 */
export function machineRuntimeScreenUrl(state: MaybeState): string | null {
  return state?.endpoints?.screenUrl?.trim() || null;
}

export function machineRuntimeDaemonPort(state: MaybeState): number | null {
  return finiteNumberOrNull(state?.endpoints?.daemonPort);
}

export function machineRuntimeSupportsOperation(state: MaybeState, operation: string): boolean {
  return state?.capabilities?.operations?.[operation] === true;
}

/**
 * One sign is enough: a screen URL counts even when `capabilities.screen` is false.
 */
export function machineRuntimeSupportsScreenCapture(state: MaybeState): boolean {
  return (
    state?.capabilities?.screen === true ||
    machineRuntimeSupportsOperation(state, "screen.capture") ||
    machineRuntimeScreenUrl(state) !== null
  );
}

/**
 * The most specific text wins: the state's own message, then the last error in the phase "error",
 * then the download progress, and finally the fixed text of the phase.
 */
export function machineRuntimeSummary(state: MaybeState): string | null {
  if (!state) return null;
  if (state.message) return state.message;
  if (state.phase === "error" && state.lastError) return state.lastError;
  const percent = state.progress?.percent;
  if (state.phase === "downloading" && percent !== undefined) {
    // A `percent` of 0.456 gives "Downloading runtime (46%)", and 0 still shows as 0%.
    return `Downloading runtime (${Math.round(percent * 100)}%)`;
  }
  return PHASES[state.phase].summary;
}

/**
 * Derives the state first, so a machine without a stored one is judged by `active` and its daemon
 * status.
 */
export function machineIsOnline(machine: MachineRuntimeSource): boolean {
  return machineRuntimeIsOnline(deriveMachineRuntimeState(machine));
}

export function isMachineOnline(machine: MachineRuntimeSource | null | undefined): boolean {
  return machine ? machineIsOnline(machine) : false;
}
