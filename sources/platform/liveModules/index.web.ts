/*
 * Reports both live modules as absent, since they are native phone code.
 */
import type { LiveNotificationModule, LiveSurfacesModule } from "./liveModuleTypes";

export function liveNotificationModule(): LiveNotificationModule | null {
  return null;
}

export function liveSurfacesModule(): LiveSurfacesModule | null {
  return null;
}
