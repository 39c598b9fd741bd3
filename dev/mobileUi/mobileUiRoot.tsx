/** Unlocks one of the phone's profiles, then shows its account. */

import { nativeAccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import { NativeAuthV3SetupScreen } from "@zanvo/zoda/phone/accounts/nativeAuthV3SetupScreen";
import { PhoneProviders } from "@zanvo/zoda/phone/startup/embeddedMobileRoot";
import { AboveKeyboard } from "@zanvo/zoda/platform/keyboard";
import { router } from "@zanvo/zoda/platform/router";
import { ShellSafeArea } from "@zanvo/zoda/shell/shellSafeArea";
import { useActiveZodaPalette } from "@zanvo/zoda/ui/theme/activeZodaPaletteHook";
import { type ReactElement, useCallback, useState } from "react";
import { AccountScreen } from "./accountScreen";

export function MobileUiRoot(): ReactElement {
  useActiveZodaPalette();
  const [profile, setProfile] = useState<UnlockedAccountProfile | null>(null);
  const [hasClosedAccount, setHasClosedAccount] = useState(false);
  const closeAccount = useCallback((): void => {
    nativeAccountProfileVault.lock();
    router.replace("/");
    setHasClosedAccount(true);
    setProfile(null);
  }, []);

  return (
    <PhoneProviders>
      {profile ? (
        <ShellSafeArea>
          <AboveKeyboard>
            <AccountScreen profile={profile} onClose={closeAccount} />
          </AboveKeyboard>
        </ShellSafeArea>
      ) : (
        <NativeAuthV3SetupScreen
          onUnlocked={setProfile}
          requireExplicitAccountSelection={hasClosedAccount}
        />
      )}
    </PhoneProviders>
  );
}
