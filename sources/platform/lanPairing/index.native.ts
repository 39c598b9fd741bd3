/*
 * Looks up the app's native pairing listener.
 */
import { requireOptionalNativeModule } from "expo";
import type { LanPairingListener } from "./index.web";

export type { LanPairingListener };

export function lanPairingListener(): LanPairingListener | null {
  const module = requireOptionalNativeModule<LanPairingListener>("ZanvoLanPairing");
  // A missing module, or one without `listen`, gives null.
  return typeof module?.listen === "function" ? module : null;
}
