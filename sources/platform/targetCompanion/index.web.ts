import { ZANVO_ZODA_SCHEME } from "@zanvo/zoda/lib/appLinks";
import { buildSettings } from "../buildSettings";

/**
 * The interface to "Zanvo Android Service", the app that runs a code server on the phone itself.
 */
export interface TargetCompanion {
  /** Treat any result other than `true` as not installed. */
  isInstalled(): Promise<unknown>;
  /** Opens the companion app, which starts its server and then opens this app's Run here link. */
  open(): Promise<unknown>;
  /** The package id of the companion build that matches this app. Missing in older packages. */
  getTargetPackage?(): Promise<unknown>;
}

const RUN_HERE_LINK = `${ZANVO_ZODA_SCHEME}:///run-here`;

/** In a page, the companion counts as installed when the URL has `?companion`. */
const pageCompanion: TargetCompanion = {
  isInstalled: async () => new URLSearchParams(globalThis.location.search).has("companion"),
  async open() {
    forgetLink();
    globalThis.addEventListener("hashchange", forgetLink, { once: true });
    globalThis.location.hash = `link=${encodeURIComponent(RUN_HERE_LINK)}`;
  },
  getTargetPackage: async () => buildSettings.companionPackage,
};

/** Null where the installed package has no such module. */
export function targetCompanion(): TargetCompanion | null {
  return buildSettings.runAsPhone ? pageCompanion : null;
}

/**
 * Removes the link from the URL. Otherwise the same link would not fire `hashchange` again, and a
 * reload would treat it as the launch link.
 */
function forgetLink(): void {
  const { pathname, search } = globalThis.location;
  globalThis.history.replaceState(null, "", pathname + search);
}
