import type { ReactElement } from "react";
import { ConnectAccountForm } from "../pairing/connectAccountForm";
import type { PairingChannel } from "../pairing/pairingProgress";
import { CreateAccountForm } from "./createAccountForm";
import { RecoverAccountForm, type RecoverAccountFormProps } from "./recoverAccountForm";
import type { NewProfileHandlers } from "./setupAttempts";

export interface AccountSetupFormProps
  extends NewProfileHandlers,
    Pick<RecoverAccountFormProps, "locked"> {
  readonly mode: "create" | "recover" | "connect";
  /** Create the new account on the phone's own target. */
  readonly createOnPhone?: boolean;
  /** Leaves the form. */
  readonly onCancel: () => void;
  /** Called before every action that may start a pairing. */
  readonly onBeginPairing?: () => void;
  readonly onOpenRunHere?: () => Promise<void>;
  /**
   * After true, the parent must keep the form mounted until false or until the new profile is open.
   */
  readonly onRecoveryKeyPending?: (isPending: boolean) => void;
  /** A pairing link that the form asks the user to confirm on mount. */
  readonly initialPairingPayload?: string | undefined;
  /** The pairing channel that is selected initially. */
  readonly initialConnectChannel?: PairingChannel;
  /** Shown until the form has an error of its own. */
  readonly externalError?: string | undefined;
  readonly externalNotice?: string | undefined;
  readonly showBack?: boolean;
}

/** The form to create, recover or connect an account. Each flow ends with an unlocked profile. */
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
