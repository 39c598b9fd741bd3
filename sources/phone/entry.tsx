import "@zanvo/zoda/ui/theme/styleRuntimeSetup";

import { describeLaunchedMobileUi } from "@zanvo/zoda/mobileUi/launchedMobileUi";
import { mountAppRoot } from "@zanvo/zoda/platform/appRoot";
import { startMobileUi } from "@zanvo/zoda/platform/updateEngine";
import { installSafeWebFontLoader } from "@zanvo/zoda/ui/controls/safeFontLoader";
import { startWithThemePref } from "@zanvo/zoda/ui/theme/zodaThemePreference";
import { enableScreens } from "react-native-screens";
import { EmbeddedMobileRoot } from "./embeddedMobileRoot";
import { followPairingLinks } from "./pairingLink";

installSafeWebFontLoader();
enableScreens();
startWithThemePref();
followPairingLinks();
startMobileUi(() => mountAppRoot(EmbeddedMobileRoot), describeLaunchedMobileUi);
