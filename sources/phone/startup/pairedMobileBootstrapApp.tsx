import { useActiveZodaPalette } from "@zanvo/zoda/ui/theme/activeZodaPaletteHook";
import type { ReactElement } from "react";
import { NativeAuthV3SetupScreen } from "../accounts/nativeAuthV3SetupScreen";
import { MobileUiAttemptPage } from "./mobileUiAttemptPage";
import { useMobileUiBootstrap } from "./mobileUiBootstrap";

/** The app as it is installed: it opens an account and fetches the UI in which the person then works. */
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
