import { useActiveZodaPalette } from "@zanvo/zoda/ui/theme/activeZodaPaletteHook";
import type { ReactElement } from "react";
import { NativeAuthV3SetupScreen } from "../accounts/nativeAuthV3SetupScreen";
import { MobileUiAttemptPage } from "./mobileUiAttemptPage";
import { useMobileUiBootstrap } from "./mobileUiBootstrap";

/**
 * The app embedded in the installed package: it unlocks an account, then loads the full mobile UI.
 */
export function PairedMobileBootstrapApp(): ReactElement {
  useActiveZodaPalette();
  const bootstrap = useMobileUiBootstrap();
  if (!bootstrap.needsAccount) return <MobileUiAttemptPage bootstrap={bootstrap} />;
  return (
    <NativeAuthV3SetupScreen
      onUnlocked={bootstrap.openProfile}
      requireExplicitAccountSelection={bootstrap.requireExplicitAccountSelection}
    />
  );
}
