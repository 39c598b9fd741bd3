/** The entry of the local platform's mobile UI: what a paired phone downloads and restarts into. */
import "@zanvo/zoda/ui/theme/styleRuntimeSetup";

import { reconcileZanvoLiveAtStartup } from "@zanvo/zoda/liveActivity/pipeline/livePublisher";
import { followPairingLinks } from "@zanvo/zoda/phone/pairing/pairingLink";
import { mountAppRoot } from "@zanvo/zoda/platform/appRoot";
import { startDownloadedUi } from "@zanvo/zoda/platform/updates/updateEngine";
import { requireAimedPresses } from "@zanvo/zoda/ui/controls/aimedPress";
import { installSafeWebFontLoader } from "@zanvo/zoda/ui/controls/text/safeFontLoader";
import { startWithThemePref } from "@zanvo/zoda/ui/theme/zodaThemePreference";
import { MobileUiRoot } from "./mobileUiRoot";

installSafeWebFontLoader();
requireAimedPresses();
startWithThemePref();
followPairingLinks();
// No account is open yet, so a summary in the shade is left over from an earlier process.
reconcileZanvoLiveAtStartup({ signedIn: false });
startDownloadedUi(() => mountAppRoot(MobileUiRoot));
