/** Decides when the host's embedded target runtime serves an operation instead of the code server. */
import type { Machine, MachineRuntimeState } from "@zanvo/zoda/records/machine";
import { machineRuntimeSupportsOperation } from "@zanvo/zoda/records/machineRuntimeReaders";
import {
  deriveMachineRuntimeState,
  normalizeMachineRuntimeState,
} from "@zanvo/zoda/records/machineRuntimeState";
import { getDefaultZanvoZodaHost, getOptionalDefaultZanvoZodaHost } from "./defaultHost";
import type { ZanvoZodaHost } from "./hostTypes";
import type { EmbeddedExecutionTarget, ZanvoZodaTargetRuntime } from "./targetRuntime";

export const TARGET_OPERATION_SESSION_START = "session.start.local";
export const TARGET_OPERATION_SESSION_RESUME = "session.resume.local";
export const TARGET_OPERATION_LLM_MODELS = "llm.models.local";

export type TargetMode = "userMachine" | "embedded";

type MaybeId = string | null | undefined;

/**
 * Resolves to the host's runtime or to null; a failed machine lookup also gives null instead of
 * rejecting. The id is not compared with the embedded target here: the machine's runtime state
 * alone decides.
 */
export async function resolveTargetRuntimeForMachine(
  machineId: MaybeId,
  operation: string,
  host: ZanvoZodaHost = getDefaultZanvoZodaHost(),
): Promise<ZanvoZodaTargetRuntime | null> {
  if (!machineId || !host.targetRuntime) return null;
  const state = await findRuntimeState(host, machineId);
  return machineRuntimeSupportsOperation(state, operation) ? host.targetRuntime : null;
}

/**
 * Accepts only the environment of the host's embedded target, then asks about that target's own
 * machine.
 */
export async function resolveTargetRuntimeForExecutionEnvironment(
  executionEnvironmentId: MaybeId,
  operation: string,
  host: ZanvoZodaHost = getDefaultZanvoZodaHost(),
): Promise<ZanvoZodaTargetRuntime | null> {
  const environmentId = executionEnvironmentId?.trim();
  const target = host.targetRuntime?.embeddedTarget;
  // The blank check must come first. Without a target the right side is undefined, which would
  // equal an undefined id, and reading `target.machineId` would then throw. An id of only spaces
  // is trimmed to "" and rejected as well.
  if (!environmentId || target?.executionEnvironmentId !== environmentId) return null;
  return resolveTargetRuntimeForMachine(target.machineId, operation, host);
}

export async function resolveTargetRuntimeForSession(
  sessionId: string,
  operation: string,
  executionEnvironmentId?: MaybeId,
  host: ZanvoZodaHost = getDefaultZanvoZodaHost(),
): Promise<ZanvoZodaTargetRuntime | null> {
  // The store is read only if the argument is null or undefined. An empty string counts as given,
  // so it skips the session's own environment and ends in null.
  const environmentId =
    executionEnvironmentId ??
    host.store?.getSnapshot().sessions.get(sessionId)?.executionEnvironmentId;
  return resolveTargetRuntimeForExecutionEnvironment(environmentId, operation, host);
}

/** Reads only the stored runtime state: a machine without one supports nothing. */
export function machineSupportsTargetOperation(
  machine: Pick<Machine, "runtimeState"> | null | undefined,
  operation: string,
): boolean {
  // No host is consulted, so true does not mean that a runtime is present to do the work.
  return machineRuntimeSupportsOperation(
    normalizeMachineRuntimeState(machine?.runtimeState),
    operation,
  );
}

export function getEmbeddedExecutionTarget(): EmbeddedExecutionTarget | null {
  // Read anew on each call, so the answer follows a change of the default host.
  return getOptionalDefaultZanvoZodaHost()?.targetRuntime?.embeddedTarget ?? null;
}

export function hasEmbeddedExecutionTarget(): boolean {
  return getEmbeddedExecutionTarget() !== null;
}

export function targetModeForMachineId(machineId: MaybeId): TargetMode {
  const target = getEmbeddedExecutionTarget();
  // Without a target, every id is "userMachine", null included.
  return target && target.machineId === machineId ? "embedded" : "userMachine";
}

export function machineIdForTargetMode(mode: TargetMode): string | null {
  return targetOfMode(mode)?.machineId ?? null;
}

export function labelForTargetMode(mode: TargetMode): string {
  // The fallback covers both a missing target and a target without a label.
  return mode === "embedded" ? (targetOfMode(mode)?.label ?? "Embedded runtime") : "User machine";
}

export function descriptionForTargetMode(mode: TargetMode): string | null {
  return targetOfMode(mode)?.description ?? null;
}

export function defaultCwdForTargetMode(mode: TargetMode): string {
  return mode === "embedded" ? (targetOfMode(mode)?.defaultCwd ?? "/") : "~";
}

export function targetModeSupportsTypedPath(mode: TargetMode): boolean {
  return targetOfMode(mode)?.supportsTypedPath === true;
}

export function machineIdSupportsTypedPath(machineId: MaybeId): boolean {
  return targetModeSupportsTypedPath(targetModeForMachineId(machineId));
}

export function isEmbeddedExecutionMachine(machineId: MaybeId): boolean {
  return targetModeForMachineId(machineId) === "embedded";
}

/**
 * Gives null for "userMachine", so the embedded target's details never describe a user's own
 * machine.
 */
function targetOfMode(mode: TargetMode): EmbeddedExecutionTarget | null {
  return mode === "embedded" ? getEmbeddedExecutionTarget() : null;
}

async function findRuntimeState(
  host: ZanvoZodaHost,
  machineId: string,
): Promise<MachineRuntimeState | null> {
  // A machine in the store settles the matter, whatever its state; the host is asked for its list
  // only when the store lacks the id.
  const stored = host.store?.getSnapshot().machines.get(machineId);
  if (stored) return deriveMachineRuntimeState(stored);
  try {
    // Awaited inside the `try`, so that a rejected listing is caught too. A host that cannot list
    // leaves `listed` undefined.
    const listed = await host.machines?.listMachines?.();
    return normalizeMachineRuntimeState(listed?.find(({ id }) => id === machineId)?.runtimeState);
  } catch {
    return null;
  }
}
