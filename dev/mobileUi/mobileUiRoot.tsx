/** Unlocks one of the phone's profiles, then shows its account. */

import { nativeAccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import { rememberPendingRunHereIntent } from "@zanvo/zoda/mobileUi/launch/pendingRunHereIntent";
import { NativeAuthV3SetupScreen } from "@zanvo/zoda/phone/accounts/nativeAuthV3SetupScreen";
import { isRunHereLink } from "@zanvo/zoda/phone/runHere/runHereLink";
import { PhoneProviders } from "@zanvo/zoda/phone/startup/embeddedMobileRoot";
import { AboveKeyboard } from "@zanvo/zoda/platform/keyboard";
import { onLink } from "@zanvo/zoda/platform/links";
import { router } from "@zanvo/zoda/platform/router";
import { ShellSafeArea } from "@zanvo/zoda/shell/shellSafeArea";
import { useActiveZodaPalette } from "@zanvo/zoda/ui/theme/activeZodaPaletteHook";
import { type ReactElement, useCallback, useEffect, useState } from "react";
import { AccountScreen } from "./accountScreen";

/**
 * Holds the unlocked profile, which decides the screen: null shows the setup screen, and a profile
 * shows its account.
 */
export function MobileUiRoot(): ReactElement {
  useActiveZodaPalette();
  const [profile, setProfile] = useState<UnlockedAccountProfile | null>(null);
  // Never goes back to false while this component is mounted, so after the first close the setup
  // screen is told to require an explicit choice.
  const [hasClosedAccount, setHasClosedAccount] = useState(false);
  // Needs the empty dependency list: AccountScreen reconnects whenever this function changes its
  // identity.
  const closeAccount = useCallback((): void => {
    nativeAccountProfileVault.lock();
    // Leaves the closed account's route, so that the next account does not start on it.
    router.replace("/");
    // Set before the profile is cleared, so the setup screen already has the flag when it mounts.
    setHasClosedAccount(true);
    setProfile(null);
  }, []);

  // The companion app answers "Create on this phone" with a link.
  useEffect(() => onLink((link) => isRunHereLink(link) && rememberPendingRunHereIntent()), []);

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
