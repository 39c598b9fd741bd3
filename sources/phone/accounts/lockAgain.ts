import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/profileRecords";
import { nativeAccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";

/** Closes a profile that opened for nobody, unless another one has been opened in the meantime. */
export function lockAgain(unlocked: UnlockedAccountProfile): void {
  if (nativeAccountProfileVault.getUnlockedProfile() === unlocked) nativeAccountProfileVault.lock();
}
