import { nativeAccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";

/** Locks a profile whose unlock is no longer needed, unless another one has been unlocked since. */
export function lockAgain(unlocked: UnlockedAccountProfile): void {
  if (nativeAccountProfileVault.getUnlockedProfile() === unlocked) nativeAccountProfileVault.lock();
}
