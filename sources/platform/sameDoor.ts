/**
 * Each facility offers the same calls on the phone and in the browser. The type check fails here when
 * the two forms drift apart; nothing imports this module.
 */
import type * as memoryAccessibility from "./accessibility.memory";
import type * as nativeAccessibility from "./accessibility.native";
import type * as webAccessibility from "./accessibility.web";
import type * as memoryAlerts from "./alerts.memory";
import type * as nativeAlerts from "./alerts.native";
import type * as webAlerts from "./alerts.web";
import type * as appConfig from "./appConfig";
import type * as memoryAppConfig from "./appConfig.memory";
import type * as memoryCamera from "./camera.memory";
import type * as nativeCamera from "./camera.native";
import type * as webCamera from "./camera.web";
import type * as memoryDocuments from "./documents.memory";
import type * as nativeDocuments from "./documents.native";
import type * as webDocuments from "./documents.web";
import type * as memoryFonts from "./fonts.memory";
import type * as nativeFonts from "./fonts.native";
import type * as webFonts from "./fonts.web";
import type * as memoryKeyboard from "./keyboard.memory";
import type * as nativeKeyboard from "./keyboard.native";
import type * as webKeyboard from "./keyboard.web";
import type * as memoryLanPairing from "./lanPairing.memory";
import type * as nativeLanPairing from "./lanPairing.native";
import type * as webLanPairing from "./lanPairing.web";
import type * as nativeLinks from "./links.native";
import type * as webLinks from "./links.web";
import type * as memoryMobileUpdatesBridge from "./mobileUpdatesBridge.memory";
import type * as nativeMobileUpdatesBridge from "./mobileUpdatesBridge.native";
import type * as webMobileUpdatesBridge from "./mobileUpdatesBridge.web";
import type * as memorySecureStore from "./secureStore.memory";
import type * as nativeSecureStore from "./secureStore.native";
import type * as webSecureStore from "./secureStore.web";
import type * as memoryShareSheet from "./shareSheet.memory";
import type * as nativeShareSheet from "./shareSheet.native";
import type * as webShareSheet from "./shareSheet.web";
import type * as nativeSubtle from "./subtle.native";
import type * as webSubtle from "./subtle.web";
import type * as memoryTargetCompanion from "./targetCompanion.memory";
import type * as nativeTargetCompanion from "./targetCompanion.native";
import type * as webTargetCompanion from "./targetCompanion.web";
import type * as memoryUpdateEngine from "./updateEngine.memory";
import type * as nativeUpdateEngine from "./updateEngine.native";
import type * as webUpdateEngine from "./updateEngine.web";
import type * as nativeWebrtc from "./webrtc.native";
import type * as webWebrtc from "./webrtc.web";

/**
 * The constraint does the checking: `Phone extends Browser` compiles only if the first module's
 * exports are assignable to the second's. If the web form of the share sheet gained a function
 * that the native form lacks, the entry for that pair would stop compiling. The check runs one
 * way. A phone or memory form may export more, as the memory secure store does with
 * `memorySecureItems`, and its functions may take fewer parameters. Interfaces and type aliases
 * are not part of `typeof` a module, so differences between those show up only through the
 * functions and values that use them.
 */
type Door<Phone extends Browser, Browser> = [Phone, Browser];

/**
 * The web form is the reference in each pair except that of appConfig, whose memory form is held
 * against the plain module. Native and memory forms are never compared with each other, only with
 * that reference. Links, subtle and webrtc have a native pair but no memory pair. A facility is
 * checked only if it is listed, so a new one needs its type imports above and an entry here for
 * each form that replaces the reference. Keep the phone or memory form first: swapped arguments
 * would let a missing export pass and reject an extra one. The type-only imports load no module at
 * run time.
 */
export type Doors = [
  Door<typeof nativeLanPairing, typeof webLanPairing>,
  Door<typeof memoryLanPairing, typeof webLanPairing>,
  Door<typeof nativeAccessibility, typeof webAccessibility>,
  Door<typeof memoryAccessibility, typeof webAccessibility>,
  Door<typeof nativeAlerts, typeof webAlerts>,
  Door<typeof memoryAlerts, typeof webAlerts>,
  Door<typeof memoryAppConfig, typeof appConfig>,
  Door<typeof nativeDocuments, typeof webDocuments>,
  Door<typeof memoryDocuments, typeof webDocuments>,
  Door<typeof nativeCamera, typeof webCamera>,
  Door<typeof memoryCamera, typeof webCamera>,
  Door<typeof nativeFonts, typeof webFonts>,
  Door<typeof memoryFonts, typeof webFonts>,
  Door<typeof nativeKeyboard, typeof webKeyboard>,
  Door<typeof memoryKeyboard, typeof webKeyboard>,
  Door<typeof nativeLinks, typeof webLinks>,
  Door<typeof nativeMobileUpdatesBridge, typeof webMobileUpdatesBridge>,
  Door<typeof memoryMobileUpdatesBridge, typeof webMobileUpdatesBridge>,
  Door<typeof nativeSecureStore, typeof webSecureStore>,
  Door<typeof memorySecureStore, typeof webSecureStore>,
  Door<typeof nativeShareSheet, typeof webShareSheet>,
  Door<typeof memoryShareSheet, typeof webShareSheet>,
  Door<typeof nativeSubtle, typeof webSubtle>,
  Door<typeof nativeTargetCompanion, typeof webTargetCompanion>,
  Door<typeof memoryTargetCompanion, typeof webTargetCompanion>,
  Door<typeof nativeUpdateEngine, typeof webUpdateEngine>,
  Door<typeof memoryUpdateEngine, typeof webUpdateEngine>,
  Door<typeof nativeWebrtc, typeof webWebrtc>,
];
