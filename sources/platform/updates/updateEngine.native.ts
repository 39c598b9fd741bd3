/*
 * Adapts `expo-updates` to the `UpdateEngine` interface. The state fields are copied once when the
 * module loads and describe the UI that is already running. Both start functions call straight
 * through, since a page's choice between stored and embedded UI has no counterpart in this script.
 */
import * as Updates from "expo-updates";
import type { UpdateEngine } from "./updateEngineTypes";

export type { DownloadedUiStage } from "./updateEngine.web";
export type { FetchedUpdate, OfferedUpdate, ReloadScreen, UpdateEngine } from "./updateEngineTypes";

export const updateEngine: UpdateEngine = {
  isEnabled: Updates.isEnabled,
  runtimeVersion: Updates.runtimeVersion,
  updateId: Updates.updateId,
  manifest: Updates.manifest,
  // An emergency launch and a disabled engine also run the embedded UI, but do not set the flag.
  isEmbeddedLaunch: Updates.isEmbeddedLaunch || Updates.isEmergencyLaunch || !Updates.isEnabled,
  setRequestHeaders: Updates.setUpdateRequestHeadersOverride,
  checkForUpdate: Updates.checkForUpdateAsync,
  fetchUpdate: Updates.fetchUpdateAsync,
  reload: (screen) => Updates.reloadAsync({ reloadScreenOptions: screen }),
};

export function startMobileUi(startEmbedded: () => void): void {
  startEmbedded();
}

export function startDownloadedUi(start: () => void): void {
  start();
}
