/*
 * Moves between three steps: entering the PIN, a choice of ways out when it is forgotten, and
 * recovery with the key. The current step is local state, whereas the PIN and the busy flag live
 * in the `screen` store, so changing steps leaves typed digits alone. Unlocking and removal are
 * handed to the stored-profile functions together with `screen`; recovery reports through the
 * inherited handlers instead.
 */
import { useStepBack } from "@zanvo/zoda/accountScreens/useStepBack";
import type { AccountProfileHeader } from "@zanvo/zoda/authV3/vault/profileRecords";
import { ZanvoMark } from "@zanvo/zoda/startupVisuals/zanvoMark";
import { type ReactElement, useState } from "react";
import { Text } from "react-native";
import { NativePhonePinUnlock } from "./nativePhonePinUnlock";
import { RecoverAccountForm } from "./recoverAccountForm";
import type { NewProfileHandlers } from "./setupAttempts";
import { SetupPage, setupText } from "./setupPage";
import { BackArrow, LinkButton, PrimaryButton } from "./setupPieces";
import type { SetupScreen, SetupState } from "./setupScreenState";
import { removeProfile, unlockProfile } from "./storedProfiles";

/**
 * Whatever `PinPage` does not destructure by name is collected into `handlers` and passed to the
 * recovery form, so a prop added here must be destructured too unless that form should get it.
 */
export interface PinPageProps extends NewProfileHandlers {
  readonly screen: SetupScreen;
  readonly state: SetupState;
  readonly profile: AccountProfileHeader;
  /**
   * Shown on the PIN step only; the other two steps do not receive it.
   */
  readonly error: string | null;
}

/** Opens the phone's only account with its PIN, or with the recovery key when that is forgotten. */
export function PinPage({
  screen,
  state: { pin, busy },
  profile,
  error,
  ...handlers
}: PinPageProps): ReactElement {
  const [step, setStep] = useState<"pin" | "forgotten" | "recover">("pin");
  if (step === "forgotten") {
    return (
      <ForgottenPin
        accountName={profile.accountName}
        onRecover={() => setStep("recover")}
        onRemove={() =>
          void removeProfile(
            screen,
            profile,
            "Pair this phone again from Zanvo Zoda on your desktop.",
          )
        }
        onBack={() => setStep("pin")}
      />
    );
  }
  // Passing the profile as `locked` fills in its server and name. Cancelling goes back one step,
  // to the choice, not to the PIN.
  if (step === "recover") {
    return (
      <RecoverAccountForm {...handlers} locked={profile} onCancel={() => setStep("forgotten")} />
    );
  }
  // The empty options ask for neither biometric variant, so this is a plain PIN unlock of the
  // given profile.
  return (
    <NativePhonePinUnlock
      profile={profile}
      pin={pin}
      busy={busy}
      error={error}
      onChangePin={(typed) => screen.change({ pin: typed })}
      onUnlock={() => void unlockProfile(screen, {}, profile)}
      onForgotPin={() => setStep("forgotten")}
    />
  );
}

interface ForgottenPinProps {
  readonly accountName: string;
  readonly onRecover: () => void;
  readonly onRemove: () => void;
  readonly onBack: () => void;
}

function ForgottenPin({
  accountName,
  onRecover,
  onRemove,
  onBack,
}: ForgottenPinProps): ReactElement {
  // Shares its callback with the back arrow, so both return to the PIN step.
  useStepBack(onBack);
  return (
    <SetupPage>
      <ZanvoMark />
      <Text role="heading" style={setupText.title}>
        Forgot your PIN?
      </Text>
      <Text style={setupText.copy}>
        {`Your recovery key opens ${accountName} again. Until then, everything stays as it is.`}
      </Text>
      <PrimaryButton label="Use recovery key" onPress={onRecover} />
      <LinkButton label="Remove account from this phone" aimedAt={accountName} onPress={onRemove} />
      <BackArrow onPress={onBack} />
    </SetupPage>
  );
}
