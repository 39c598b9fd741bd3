/*
 * Hands tests' own live modules to the client; both start as null, as if the device had neither.
 */
import type { LiveNotificationModule, LiveSurfacesModule } from "./liveModuleTypes";

/** Tests install the modules that they need. */
export const memoryLiveModules: {
  notification: LiveNotificationModule | null;
  surfaces: LiveSurfacesModule | null;
} = { notification: null, surfaces: null };

export function liveNotificationModule(): LiveNotificationModule | null {
  // Read at each call, so a later installation takes effect.
  return memoryLiveModules.notification;
}

export function liveSurfacesModule(): LiveSurfacesModule | null {
  return memoryLiveModules.surfaces;
}
