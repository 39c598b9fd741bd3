// The entry point of the installed phone app.

import "@zanvo/zoda/ui/theme/styleRuntimeSetup";

import { describeLaunchedMobileUi } from "@zanvo/zoda/mobileUi/launch/launchedMobileUi";
import { mountAppRoot } from "@zanvo/zoda/platform/appRoot";
import { startMobileUi } from "@zanvo/zoda/platform/updates/updateEngine";
import { requireAimedPresses } from "@zanvo/zoda/ui/controls/aimedPress";
import { installSafeWebFontLoader } from "@zanvo/zoda/ui/controls/text/safeFontLoader";
import { startWithThemePref } from "@zanvo/zoda/ui/theme/zodaThemePreference";
import { enableScreens } from "react-native-screens";
import { followPairingLinks } from "./pairing/pairingLink";
import { EmbeddedMobileRoot } from "./startup/embeddedMobileRoot";

// These calls run while the module loads, ahead of `startMobileUi`, so they are done before the
// root is mounted from here.
installSafeWebFontLoader();
requireAimedPresses();
enableScreens();
startWithThemePref();
followPairingLinks();
// Mounting is wrapped in a function, so `startMobileUi` decides when it happens; a direct call
// here would mount at once.
startMobileUi(() => mountAppRoot(EmbeddedMobileRoot), describeLaunchedMobileUi);
