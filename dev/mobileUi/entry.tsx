/** The entry of the local platform's mobile UI: what a paired phone downloads and restarts into. */
import "@zanvo/zoda/ui/theme/styleRuntimeSetup";

import { followPairingLinks } from "@zanvo/zoda/phone/pairing/pairingLink";
import { mountAppRoot } from "@zanvo/zoda/platform/appRoot";
import { startDownloadedUi } from "@zanvo/zoda/platform/updates/updateEngine";
import { installSafeWebFontLoader } from "@zanvo/zoda/ui/controls/text/safeFontLoader";
import { startWithThemePref } from "@zanvo/zoda/ui/theme/zodaThemePreference";
import { MobileUiRoot } from "./mobileUiRoot";

installSafeWebFontLoader();
startWithThemePref();
followPairingLinks();
startDownloadedUi(() => mountAppRoot(MobileUiRoot));
