/*
 * Creates an account in two steps within one component. The first checks the input, calls the
 * server and keeps the result in `created`, which switches the view to the recovery key; the
 * second passes that result to `openNewProfile`. Both run through `start`, so they share one busy
 * flag and one error, and each asks `isCurrent` whether its attempt still counts. The parent hears
 * of a pending key before the creating request goes out, because from then on an account may exist
 * whose key has not been shown.
 */
import { randomAccountName } from "@zanvo/zoda/accountScreens/accountNames";
import { AuthV3CreateStep, AuthV3RecoveryStep } from "@zanvo/zoda/accountScreens/createSteps";
import { AuthV3SetupSurface, SetupError } from "@zanvo/zoda/accountScreens/setupSurface";
import { useStepBack } from "@zanvo/zoda/accountScreens/useStepBack";
import {
  createNativeAuthV3Account,
  type NativeAuthV3AccountResult,
} from "@zanvo/zoda/authV3/account/nativeAccount";
import {
  DEFAULT_STANDALONE_SERVER_URL,
  readConfiguredStandaloneServerUrl,
} from "@zanvo/zoda/authV3/account/serverConnectionDefaults";
import { isServerUnavailableError } from "@zanvo/zoda/authV3/account/serverUnavailable";
import { completeServerUrl } from "@zanvo/zoda/authV3/account/serverUrlPolicy";
import {
  isOnPhoneTargetProfile,
  ON_PHONE_ACCOUNT_CREATE_RETRY_MESSAGE,
  onPhoneAccountTargetConfig,
} from "@zanvo/zoda/authV3/nativeTargetStartup";
import { validatePin } from "@zanvo/zoda/authV3/vault/pinRule";
import type { ProfileProtection } from "@zanvo/zoda/authV3/vault/profileRecords";
import { abortError } from "@zanvo/zoda/lib/abort";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { plainErrorMessage } from "@zanvo/zoda/mobileUi/plainErrorMessage";
import { Button } from "@zanvo/zoda/ui/controls/uiKit";
import { type ReactElement, useState } from "react";
import { type NewProfileHandlers, openNewProfile, useSetupAttempts } from "./setupAttempts";

/**
 * The inherited handlers are not used here but passed on to `openNewProfile`.
 */
export interface CreateAccountFormProps extends NewProfileHandlers {
  readonly createOnPhone: boolean;
  readonly onCancel: () => void;
  readonly onOpenRunHere?: (() => void) | undefined;
  /**
   * Receives true just before the account is requested and false if the current attempt then
   * fails. Success sends no false from here, as the key is still waiting to be read.
   */
  readonly onRecoveryKeyPending?: ((isPending: boolean) => void) | undefined;
  readonly externalError?: string | undefined;
}

/** Creates the account on its server, shows its recovery key, and only then stores the profile. */
export function CreateAccountForm({
  createOnPhone,
  onCancel,
  onOpenRunHere,
  onRecoveryKeyPending,
  externalError,
  ...handlers
}: CreateAccountFormProps): ReactElement {
  const { busy, error, start, end } = useSetupAttempts();
  useStepBack(onCancel);
  // Passed as a function, so the setting is read once, on mount.
  const [configuredUrl, setConfiguredUrl] = useState(readConfiguredStandaloneServerUrl);
  // Kept apart from the editable name, so that clearing the field falls back to the name offered
  // first.
  const [offeredName] = useState(randomAccountName);
  const [accountName, setAccountName] = useState(offeredName);
  const [protection, setProtection] = useState<ProfileProtection>("device");
  const [pin, setPin] = useState("");
  const [advancedOpen, setAdvancedOpen] = useState(false);
  // Once set, the account exists on the server while its profile and key are held here until they
  // are stored. It is never reset, so there is no way back to the first step.
  const [created, setCreated] = useState<NativeAuthV3AccountResult | null>(null);
  const [acknowledged, setAcknowledged] = useState(false);

  const serverUrl = createOnPhone ? DEFAULT_STANDALONE_SERVER_URL : configuredUrl;
  // Follows from the address and not from `createOnPhone`, so typing the phone's own address has
  // the same effect.
  const isOnPhone = isOnPhoneTargetProfile({ serverUrl, transportPreference: "direct" });

  function create(): void {
    // Trimmed once, so the PIN that is checked is the PIN that is used: "0481 " becomes "0481" for
    // both.
    const chosenPin = pin.trim();
    start(async (isCurrent) => {
      // Validate now: the vault would reject the PIN only after the account already exists.
      if (protection === "pin") validatePin(chosenPin);
      const account = await createNativeAuthV3Account({
        ...(isOnPhone
          ? onPhoneAccountTargetConfig()
          : { serverUrl: completeServerUrl(serverUrl), transportPreference: "webrtc" }),
        accountName: accountName.trim() || offeredName,
        protection,
        pin: chosenPin,
        // Sees every request of the creation. The check for a current attempt comes first, so an
        // abandoned one neither reports a pending key nor sends anything more.
        fetchImpl: async (address, init) => {
          // If the user left during server discovery, do not create the account.
          if (!isCurrent()) throw abortError();
          // The only POST is the request that creates the account.
          if (init?.method === "POST") onRecoveryKeyPending?.(true);
          return fetch(address, init);
        },
      }).catch((failure: unknown) => {
        // An outdated attempt stays silent, as its false could cancel the true of a newer one.
        if (isCurrent()) onRecoveryKeyPending?.(false);
        throw failure;
      });
      // The user may have left while the server was answering; the result is then not shown.
      if (!isCurrent()) return;
      setCreated(account);
      end();
    }, creationErrorMessage);
  }

  function creationErrorMessage(failure: unknown): string {
    // An unreachable server gets the retry message only on the phone's own target, where starting
    // the service again can help. Other failures keep their own text.
    return isOnPhone && isServerUnavailableError(failure)
      ? ON_PHONE_ACCOUNT_CREATE_RETRY_MESSAGE
      : messageOf(failure);
  }

  // The retry button below compares this text with the retry message, so `plainErrorMessage` has
  // to leave that message unchanged.
  const shownError = error === null ? null : plainErrorMessage(error);
  // A failed store leaves `created` set, so the key stays visible with the error below it and
  // Continue can be pressed again.
  if (created) {
    return (
      <AuthV3SetupSurface variant="wide">
        <AuthV3RecoveryStep
          accountName={created.profile.accountName}
          recoveryKey={created.recoveryKey}
          acknowledged={acknowledged}
          busy={busy}
          onAcknowledged={() => setAcknowledged(!acknowledged)}
          onContinue={() =>
            start((isCurrent) => openNewProfile(created.profile, isCurrent, handlers))
          }
        />
        <SetupError message={shownError} />
      </AuthV3SetupSurface>
    );
  }
  return (
    <AuthV3SetupSurface>
      <AuthV3CreateStep
        accountName={accountName}
        serverUrl={serverUrl}
        serverLabel={isOnPhone ? "This phone · local target" : "Custom account server"}
        serverEditable={!createOnPhone}
        protection={protection}
        pin={pin}
        advancedOpen={advancedOpen}
        busy={busy}
        onAccountName={setAccountName}
        onServerUrl={setConfiguredUrl}
        onProtection={setProtection}
        onPin={setPin}
        onAdvanced={() => setAdvancedOpen(!advancedOpen)}
        onBack={onCancel}
        onCreate={create}
      />
      <SetupError message={shownError ?? externalError}>
        {shownError === ON_PHONE_ACCOUNT_CREATE_RETRY_MESSAGE && (
          <Button
            label="Run here again"
            variant="link"
            disabled={busy}
            onPress={() => onOpenRunHere?.()}
            style={{ alignSelf: "center" }}
            testID="retry-create-on-phone"
          />
        )}
      </SetupError>
    </AuthV3SetupSurface>
  );
}
