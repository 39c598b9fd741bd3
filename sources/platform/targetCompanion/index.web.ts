import { ZANVO_ZODA_SCHEME } from "@zanvo/zoda/lib/appLinks";
import { buildSettings } from "../buildSettings";

/** The door to "Zanvo Android Service", the app that runs a code server on the phone itself. */
export interface TargetCompanion {
  /** Only true means that it is installed. */
  isInstalled(): Promise<unknown>;
  /** Shows the app. It starts its server and then opens this app's Run here link. */
  open(): Promise<unknown>;
  /** The id of the build that goes with this app. Older packages do not know it. */
  getTargetPackage?(): Promise<unknown>;
}

const RUN_HERE_LINK = `${ZANVO_ZODA_SCHEME}:///run-here`;

/** In a page the companion counts as installed when the address says `?companion`. */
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

/** The same link could not come twice, and a page loaded anew would take it for its launch link. */
function forgetLink(): void {
  const { pathname, search } = globalThis.location;
  globalThis.history.replaceState(null, "", pathname + search);
}
