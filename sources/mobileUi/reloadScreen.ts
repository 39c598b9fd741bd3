import { mobileUpdatesBridge } from "@zanvo/zoda/platform/updates/mobileUpdatesBridge";
import { type ReloadScreen, updateEngine } from "@zanvo/zoda/platform/updates/updateEngine";
import { ZODA_THEME } from "@zanvo/zoda/ui/theme/zodaTheme";
import { STARTUP_ARTWORK, STARTUP_MARK_IMAGE } from "./startupArtwork";

/** Starts the app into the update downloaded last, behind the device's own screen where it has one. */
export async function reloadIntoDownloadedUpdate(): Promise<void> {
  const isCovered = await showReloadScreen();
  try {
    await updateEngine.reload(startupReloadOptions());
  } catch (error) {
    if (isCovered) await hideReloadScreen();
    throw error;
  }
}

export function startupReloadOptions(): ReloadScreen {
  return { backgroundColor: ZODA_THEME.background, fade: true };
}

async function showReloadScreen(): Promise<boolean> {
  try {
    const shown = await mobileUpdatesBridge()?.showUpdateReloadScreen?.(
      ZODA_THEME.background,
      STARTUP_MARK_IMAGE,
      STARTUP_ARTWORK,
    );
    return shown === true;
  } catch {
    return false;
  }
}

async function hideReloadScreen(): Promise<void> {
  try {
    await mobileUpdatesBridge()?.hideUpdateReloadScreen?.();
  } catch {
    // The reload's own failure is what the person has to see.
  }
}
