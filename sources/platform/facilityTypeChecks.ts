/**
 * Checks at compile time that the forms of each facility (phone, browser, tests) have the same type.
 * Nothing imports this module.
 */

import type * as memoryAccessibility from "./accessibility/index.memory";
import type * as nativeAccessibility from "./accessibility/index.native";
import type * as webAccessibility from "./accessibility/index.web";
import type * as memoryAlerts from "./alerts/index.memory";
import type * as nativeAlerts from "./alerts/index.native";
import type * as webAlerts from "./alerts/index.web";
import type * as appConfig from "./appConfig";
import type * as memoryAppConfig from "./appConfig/index.memory";
import type * as nativeBase64 from "./base64/index.native";
import type * as webBase64 from "./base64/index.web";
import type * as memoryCamera from "./camera/index.memory";
import type * as nativeCamera from "./camera/index.native";
import type * as webCamera from "./camera/index.web";
import type * as nativeSubtle from "./crypto/subtle.native";
import type * as webSubtle from "./crypto/subtle.web";
import type * as memoryDocuments from "./documents/index.memory";
import type * as nativeDocuments from "./documents/index.native";
import type * as webDocuments from "./documents/index.web";
import type * as memoryFonts from "./fonts/index.memory";
import type * as nativeFonts from "./fonts/index.native";
import type * as webFonts from "./fonts/index.web";
import type * as memoryKeyboard from "./keyboard/index.memory";
import type * as nativeKeyboard from "./keyboard/index.native";
import type * as webKeyboard from "./keyboard/index.web";
import type * as memoryLanPairing from "./lanPairing/index.memory";
import type * as nativeLanPairing from "./lanPairing/index.native";
import type * as webLanPairing from "./lanPairing/index.web";
import type * as nativeLinks from "./links/index.native";
import type * as webLinks from "./links/index.web";
import type * as memoryLiveModules from "./liveModules/index.memory";
import type * as nativeLiveModules from "./liveModules/index.native";
import type * as webLiveModules from "./liveModules/index.web";
import type * as nativeLocale from "./locale/index.native";
import type * as webLocale from "./locale/index.web";
import type * as memoryNotifications from "./notifications/index.memory";
import type * as nativeNotifications from "./notifications/index.native";
import type * as webNotifications from "./notifications/index.web";
import type * as memorySecureStore from "./secureStore/index.memory";
import type * as nativeSecureStore from "./secureStore/index.native";
import type * as webSecureStore from "./secureStore/index.web";
import type * as memoryShareSheet from "./shareSheet/index.memory";
import type * as nativeShareSheet from "./shareSheet/index.native";
import type * as webShareSheet from "./shareSheet/index.web";
import type * as memoryTargetCompanion from "./targetCompanion/index.memory";
import type * as nativeTargetCompanion from "./targetCompanion/index.native";
import type * as webTargetCompanion from "./targetCompanion/index.web";
import type * as memoryMobileUpdatesBridge from "./updates/mobileUpdatesBridge.memory";
import type * as nativeMobileUpdatesBridge from "./updates/mobileUpdatesBridge.native";
import type * as webMobileUpdatesBridge from "./updates/mobileUpdatesBridge.web";
import type * as memoryUpdateEngine from "./updates/updateEngine.memory";
import type * as nativeUpdateEngine from "./updates/updateEngine.native";
import type * as webUpdateEngine from "./updates/updateEngine.web";
import type * as nativeWebrtc from "./webrtc/index.native";
import type * as webWebrtc from "./webrtc/index.web";

/**
 * The constraint does the checking: a row compiles only if the first module's type is assignable
 * to the second's. A form that lacks an export, or gives it an incompatible signature, therefore
 * stops the type check. Extra exports pass, which lets a test form add its own controls: the
 * memory fonts module exports `memoryFonts` and `memoryFontLoader` beside the two functions that
 * it shares with the web form. The resulting pair of types is of no further use. The first
 * parameter takes the test forms as well as the phone's.
 */
type SameType<Phone extends Browser, Browser> = [Phone, Browser];

/**
 * Holds one row for each pair of forms, with the form that sets the contract in second place. That
 * is the web form, except for the app configuration, whose memory form is held against the regular
 * module. Base64, links, locale, subtle and WebRTC have a phone row but no memory row. A new form
 * is checked only once it is imported above and given a row here. `typeof` on a module covers its
 * exported values and not its exported types, so an interface such as `DocumentFile` is compared
 * only where a function's signature uses it.
 */
export type FacilityChecks = [
  SameType<typeof nativeLocale, typeof webLocale>,
  SameType<typeof nativeLanPairing, typeof webLanPairing>,
  SameType<typeof memoryLanPairing, typeof webLanPairing>,
  SameType<typeof nativeAccessibility, typeof webAccessibility>,
  SameType<typeof memoryAccessibility, typeof webAccessibility>,
  SameType<typeof nativeAlerts, typeof webAlerts>,
  SameType<typeof memoryAlerts, typeof webAlerts>,
  SameType<typeof memoryAppConfig, typeof appConfig>,
  SameType<typeof nativeBase64, typeof webBase64>,
  SameType<typeof nativeDocuments, typeof webDocuments>,
  SameType<typeof memoryDocuments, typeof webDocuments>,
  SameType<typeof nativeCamera, typeof webCamera>,
  SameType<typeof memoryCamera, typeof webCamera>,
  SameType<typeof nativeFonts, typeof webFonts>,
  SameType<typeof memoryFonts, typeof webFonts>,
  SameType<typeof nativeKeyboard, typeof webKeyboard>,
  SameType<typeof memoryKeyboard, typeof webKeyboard>,
  SameType<typeof nativeLiveModules, typeof webLiveModules>,
  SameType<typeof memoryLiveModules, typeof webLiveModules>,
  SameType<typeof nativeNotifications, typeof webNotifications>,
  SameType<typeof memoryNotifications, typeof webNotifications>,
  SameType<typeof nativeLinks, typeof webLinks>,
  SameType<typeof nativeMobileUpdatesBridge, typeof webMobileUpdatesBridge>,
  SameType<typeof memoryMobileUpdatesBridge, typeof webMobileUpdatesBridge>,
  SameType<typeof nativeSecureStore, typeof webSecureStore>,
  SameType<typeof memorySecureStore, typeof webSecureStore>,
  SameType<typeof nativeShareSheet, typeof webShareSheet>,
  SameType<typeof memoryShareSheet, typeof webShareSheet>,
  SameType<typeof nativeSubtle, typeof webSubtle>,
  SameType<typeof nativeTargetCompanion, typeof webTargetCompanion>,
  SameType<typeof memoryTargetCompanion, typeof webTargetCompanion>,
  SameType<typeof nativeUpdateEngine, typeof webUpdateEngine>,
  SameType<typeof memoryUpdateEngine, typeof webUpdateEngine>,
  SameType<typeof nativeWebrtc, typeof webWebrtc>,
];
