import type { ReactElement } from "react";
import { ConnectAccountForm } from "../pairing/connectAccountForm";
import type { PairingChannel } from "../pairing/pairingProgress";
import { CreateAccountForm } from "./createAccountForm";
import { RecoverAccountForm } from "./recoverAccountForm";
import type { NewProfileHandlers } from "./setupAttempts";

export interface AccountSetupFormProps extends NewProfileHandlers {
  readonly mode: "create" | "recover" | "connect";
  /** The new account lives on the phone's own target. */
  readonly createOnPhone?: boolean;
  /** Leaves the form. */
  readonly onCancel: () => void;
  /** Told before every action that may lead to a pairing. */
  readonly onBeginPairing?: () => void;
  readonly onOpenRunHere?: () => Promise<void>;
  /** From true until false, or until the new profile is open, nothing may take the form's place. */
  readonly onRecoveryKeyPending?: (isPending: boolean) => void;
  /** A pairing link, about which the form asks as soon as it opens. */
  readonly initialPairingPayload?: string | undefined;
  /** The way to the computer that is open at first. */
  readonly initialConnectChannel?: PairingChannel;
  /** Shown until the form has an error of its own. */
  readonly externalError?: string | undefined;
  readonly externalNotice?: string | undefined;
  readonly showBack?: boolean;
}

/** The three ways to a new profile on this phone. Each ends with the profile open. */
export function AccountSetupForm({
  mode,
  createOnPhone = false,
  onBeginPairing = () => undefined,
  initialConnectChannel = null,
  showBack = true,
  ...form
}: AccountSetupFormProps): ReactElement {
  if (mode === "create") return <CreateAccountForm {...form} createOnPhone={createOnPhone} />;
  if (mode === "recover") return <RecoverAccountForm {...form} />;
  return (
    <ConnectAccountForm
      {...form}
      onBeginPairing={onBeginPairing}
      initialConnectChannel={initialConnectChannel}
      showBack={showBack}
    />
  );
}
