/** What the live summary's publisher and its actions use of the device, replaceable as a whole. */
import { isLiveSessionNativeEligible } from "@zanvo/zoda/notifications/live/liveSessionRequest";
import { liveNotificationModule, liveSurfacesModule } from "@zanvo/zoda/platform/liveModules";
import type { LiveNotificationModule } from "@zanvo/zoda/platform/liveModules/liveModuleTypes";
import { isZanvoLiveConnectionLost } from "./liveConnection";

export interface ZanvoLiveDeps {
  /** Null switches the summary notification off. */
  readonly native?: LiveNotificationModule | null;
  /** Null switches the widgets and the tile off. */
  readonly setSnapshot?: ((text: string) => Promise<unknown>) | null;
  readonly isEligible?: (() => boolean) | null;
  readonly now?: (() => number) | null;
}

let overrides: ZanvoLiveDeps = {};

/** Drops earlier overrides. */
export function configureZanvoLive(next: ZanvoLiveDeps): void {
  overrides = { ...next };
}

export const liveDependencies = {
  native: (): LiveNotificationModule | null =>
    overrides.native === undefined ? liveNotificationModule() : overrides.native,
  setSnapshot: async (text: string): Promise<unknown> =>
    overrides.setSnapshot === undefined
      ? liveSurfacesModule()?.setSnapshot?.(text)
      : overrides.setSnapshot?.(text),
  isEligible: (): boolean =>
    !isZanvoLiveConnectionLost() && (overrides.isEligible?.() ?? isLiveSessionNativeEligible()),
  now: (): number => overrides.now?.() ?? Date.now(),
};
