import { AuthV3RecoverStep } from "@zanvo/zoda/accountScreens/recoverStep";
import { AuthV3SetupSurface, SetupError } from "@zanvo/zoda/accountScreens/setupSurface";
import { recoverNativeAuthV3Account } from "@zanvo/zoda/authV3/account/nativeAccount";
import { readConfiguredStandaloneServerUrl } from "@zanvo/zoda/authV3/account/serverConnectionDefaults";
import { isOnPhoneTargetProfile } from "@zanvo/zoda/authV3/nativeTargetStartup";
import { plainErrorMessage } from "@zanvo/zoda/mobileUi/plainErrorMessage";
import { type ReactElement, useState } from "react";
import { type NewProfileHandlers, openNewProfile, useSetupAttempts } from "./setupAttempts";

export interface RecoverAccountFormProps extends NewProfileHandlers {
  readonly onCancel: () => void;
}

export function RecoverAccountForm({
  onCancel,
  ...handlers
}: RecoverAccountFormProps): ReactElement {
  const { busy, error, start } = useSetupAttempts();
  const [serverUrl, setServerUrl] = useState(readConfiguredStandaloneServerUrl);
  const [accountName, setAccountName] = useState("");
  const [recoveryKey, setRecoveryKey] = useState("");

  // Run here recognizes the phone's own accounts by their direct transport.
  const isOnPhone = isOnPhoneTargetProfile({ serverUrl, transportPreference: "direct" });

  function recover(): void {
    start(async (isCurrent) => {
      const { profile } = await recoverNativeAuthV3Account({
        serverUrl,
        accountName,
        recoveryKey,
        protection: "device",
        transportPreference: isOnPhone ? "direct" : undefined,
      });
      if (isCurrent()) await openNewProfile(profile, isCurrent, handlers);
    });
  }

  return (
    <AuthV3SetupSurface variant="wide">
      <AuthV3RecoverStep
        serverUrl={serverUrl}
        accountName={accountName}
        recoveryKey={recoveryKey}
        busy={busy}
        onServerUrl={setServerUrl}
        onAccountName={setAccountName}
        onRecoveryKey={setRecoveryKey}
        onBack={onCancel}
        onRecover={recover}
      />
      <SetupError message={error === null ? null : plainErrorMessage(error)} />
    </AuthV3SetupSurface>
  );
}
