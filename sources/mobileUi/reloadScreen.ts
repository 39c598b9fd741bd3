import { mobileUpdatesBridge } from "@zanvo/zoda/platform/updates/mobileUpdatesBridge";
import { type ReloadScreen, updateEngine } from "@zanvo/zoda/platform/updates/updateEngine";
import { ZODA_THEME } from "@zanvo/zoda/ui/theme/zodaTheme";
import { STARTUP_ARTWORK, STARTUP_MARK_IMAGE } from "./startupArtwork";

/** Reloads into the last downloaded update, behind the native reload screen if there is one. */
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
    // Ignore this failure: the user needs to see the reload's own error.
  }
}
