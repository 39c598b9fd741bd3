/*
 * Looks up the native module by name. `requireOptionalNativeModule` gives null instead of throwing
 * when the installed package lacks it, so callers must handle null.
 */
import { requireOptionalNativeModule } from "expo";
import type {
  BridgeEvent,
  ClearAcknowledgement,
  MobileUpdatesBridge,
  ReportedMobileUi,
} from "./mobileUpdatesBridge.web";

export type { BridgeEvent, ClearAcknowledgement, MobileUpdatesBridge, ReportedMobileUi };

export function mobileUpdatesBridge(): MobileUpdatesBridge | null {
  return requireOptionalNativeModule<MobileUpdatesBridge>("ZanvoMobileUpdatesBridge");
}
