/*
 * Looks up the app's two live modules by their native names; a build that does not contain one
 * gives null for it.
 */
import { requireOptionalNativeModule } from "expo";
import type { LiveNotificationModule, LiveSurfacesModule } from "./liveModuleTypes";

export function liveNotificationModule(): LiveNotificationModule | null {
  return requireOptionalNativeModule<LiveNotificationModule>("ZanvoLiveNotification");
}

export function liveSurfacesModule(): LiveSurfacesModule | null {
  return requireOptionalNativeModule<LiveSurfacesModule>("ZanvoLiveSurfaces");
}
