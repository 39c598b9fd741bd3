/** The phone's widgets, tile and live updates. A missing or failing module gives false, never an error. */
import { asRecord } from "@zanvo/zoda/lib/records";
import { liveSurfacesModule } from "@zanvo/zoda/platform/liveModules";
import type { LiveSurfacesModule } from "@zanvo/zoda/platform/liveModules/liveModuleTypes";
import { isNonEmptyText } from "@zanvo/zoda/workflow/jsonValues";

/**
 * Compared with a string's length, so it counts UTF-16 units, not bytes.
 */
export const LIVE_SURFACES_MAX_SNAPSHOT_CHARS = 262_144;

export interface LiveSurfacesCapabilities {
  readonly liveUpdates: boolean;
  readonly assistantRoleHeld: boolean;
  readonly assistantRoleAvailable: boolean;
  readonly widgets: boolean;
  readonly tile: boolean;
}

/**
 * This runs while the module loads and works because normalizeCapabilities is a hoisted function
 * declaration; as a const arrow function it would not exist yet.
 */
export const NO_LIVE_SURFACES_CAPABILITIES = Object.freeze(normalizeCapabilities(null));

export function isLiveSurfacesAvailable(): boolean {
  return typeof liveSurfacesModule()?.setSnapshot === "function";
}

export async function setLiveSurfacesSnapshot(text: string): Promise<boolean> {
  if (!isNonEmptyText(text) || text.length > LIVE_SURFACES_MAX_SNAPSHOT_CHARS) return false;
  const taken = await callModule(async (module) => {
    await module.setSnapshot?.(text);
    // The module's own answer is ignored: finishing without an error is what counts as taken. A
    // throw or a rejection arrives below as undefined and gives false.
    return true;
  });
  return taken === true;
}

export async function getLiveSurfacesCapabilities(): Promise<LiveSurfacesCapabilities> {
  return normalizeCapabilities(await callModule((module) => module.getCapabilities?.()));
}

export async function requestAssistantRole(): Promise<boolean> {
  return (await callModule((module) => module.requestAssistantRole?.())) === true;
}

export async function openAppLink(link: string): Promise<boolean> {
  return (
    isNonEmptyText(link) && (await callModule((module) => module.openAppLink?.(link))) === true
  );
}

export function normalizeCapabilities(value: unknown): LiveSurfacesCapabilities {
  const flags = asRecord(value);
  // Nothing but a literal true switches a flag on, so 1 or "true" from the native side reads as
  // false.
  return {
    liveUpdates: flags.liveUpdates === true,
    assistantRoleHeld: flags.assistantRoleHeld === true,
    assistantRoleAvailable: flags.assistantRoleAvailable === true,
    widgets: flags.widgets === true,
    tile: flags.tile === true,
  };
}

async function callModule(call: (module: LiveSurfacesModule) => unknown): Promise<unknown> {
  const module = liveSurfacesModule();
  // The test for setSnapshot guards every call, so a module without it is not asked for its
  // capabilities either.
  if (!module || !isLiveSurfacesAvailable()) return undefined;
  try {
    // The await must stay inside the try. Returning the bare promise would let a rejection escape
    // the catch and reach the caller.
    return await call(module);
  } catch {
    return undefined;
  }
}
