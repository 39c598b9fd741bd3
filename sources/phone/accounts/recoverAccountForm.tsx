/*
 * Collects a server address, an account name and a recovery key, then recovers the account and has
 * the resulting profile stored and opened. The fields are local state, while `useSetupAttempts`
 * supplies the busy flag, the error and the check that the form still wants the result. Success
 * leaves through the handlers, and failure stays on the form as a plain message.
 */
import { AuthV3RecoverStep } from "@zanvo/zoda/accountScreens/recoverStep";
import { AuthV3SetupSurface, SetupError } from "@zanvo/zoda/accountScreens/setupSurface";
import { useStepBack } from "@zanvo/zoda/accountScreens/useStepBack";
import { recoverNativeAuthV3Account } from "@zanvo/zoda/authV3/account/nativeAccount";
import { readConfiguredStandaloneServerUrl } from "@zanvo/zoda/authV3/account/serverConnectionDefaults";
import { completeServerUrl } from "@zanvo/zoda/authV3/account/serverUrlPolicy";
import { isOnPhoneTargetProfile } from "@zanvo/zoda/authV3/nativeTargetStartup";
import type { AccountProfileHeader } from "@zanvo/zoda/authV3/vault/profileRecords";
import { plainErrorMessage } from "@zanvo/zoda/mobileUi/plainErrorMessage";
import { type ReactElement, useState } from "react";
import { type NewProfileHandlers, openRecoveredProfile, useSetupAttempts } from "./setupAttempts";

export interface RecoverAccountFormProps extends NewProfileHandlers {
  /** The stored profile whose PIN may be forgotten. */
  readonly locked?: Pick<AccountProfileHeader, "accountName" | "serverUrl"> | undefined;
  readonly onCancel: () => void;
}

export function RecoverAccountForm({
  locked,
  onCancel,
  ...handlers
}: RecoverAccountFormProps): ReactElement {
  const { busy, error, start } = useSetupAttempts();
  useStepBack(onCancel);
  // `readConfiguredStandaloneServerUrl` is passed uncalled, so React runs it for the first render
  // only. A later change of `locked` does not reset the fields.
  const [serverUrl, setServerUrl] = useState(
    locked?.serverUrl ?? readConfiguredStandaloneServerUrl,
  );
  // The locked profile only supplies a starting value; the name still has its setter and can be
  // edited.
  const [accountName, setAccountName] = useState(locked?.accountName ?? "");
  const [recoveryKey, setRecoveryKey] = useState("");

  // Run here recognizes the phone's own accounts by their direct transport.
  const isOnPhone = isOnPhoneTargetProfile({ serverUrl, transportPreference: "direct" });

  // The work is an async function, so even a synchronous throw from `completeServerUrl` becomes a
  // rejection that the attempt turns into an error message.
  function recover(): void {
    start(async (isCurrent) => {
      const { profile } = await recoverNativeAuthV3Account({
        serverUrl: completeServerUrl(serverUrl),
        accountName,
        recoveryKey,
        protection: "device",
        transportPreference: isOnPhone ? "direct" : undefined,
      });
      // If the form closed during recovery, nothing is stored. `isCurrent` is passed on because
      // storing takes time too: a profile stored after closing is locked again instead of opened.
      if (isCurrent()) await openRecoveredProfile(profile, isCurrent, handlers);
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
