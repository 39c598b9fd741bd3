/*
 * Looks up the companion's native module by name; the result is null if the installed app lacks
 * it.
 */
import { requireOptionalNativeModule } from "expo";
import type { TargetCompanion } from "./index.web";

export type { TargetCompanion };

export function targetCompanion(): TargetCompanion | null {
  return requireOptionalNativeModule<TargetCompanion>("ZanvoAndroidTargetCompanion");
}
