/** Wires the presentational setup steps to the gate's state and flows. */
import { AuthV3ConnectStep } from "@zanvo/zoda/accountScreens/connectStep";
import {
  AuthV3CreateStep,
  AuthV3RecoveryStep,
  RecoveryWarningDialog,
} from "@zanvo/zoda/accountScreens/createSteps";
import { AuthV3EntryStep, type AuthV3EntryStepProps } from "@zanvo/zoda/accountScreens/entryStep";
import { normalizePairingCode } from "@zanvo/zoda/accountScreens/pairingCode";
import {
  ProtectionSection,
  type ProtectionSectionProps,
} from "@zanvo/zoda/accountScreens/protectionSection";
import { AuthV3RecoverStep } from "@zanvo/zoda/accountScreens/recoverStep";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import { devTestPairingEnabled } from "../authGateFailure";
import { isPairingOnlyAuthPlatform } from "../initialProfileRoute";
import {
  connectCloudZoda,
  findNearbyDevice,
  pairLocalDevelopmentServer,
} from "../setup/connectDevice";
import { createAccount, finishAccountSetup } from "../setup/createAccount";
import { recoverAccount } from "../setup/recoverAccount";
import { previousStep } from "./previousStep";
import { useRestoreAvailable } from "./restoreScreen";
import type { GateViewProps } from "./viewProps";

/**
 * Here `variant` is the view itself, "no-profiles" or "add-account", as Step passes it on.
 */
export interface EntryViewProps extends GateViewProps, Pick<AuthV3EntryStepProps, "variant"> {
  readonly onRestore: () => void;
}

export function EntryView({ session, state, variant, onRestore }: EntryViewProps): ReactElement {
  const { store, expectedServerUrl } = session;
  const pairingOnly = isPairingOnly();
  // The server is asked only for the entry step without profiles, and not in the pairing-only app.
  // In the other cases the hook still runs, as hooks must on each render, but gives false, and the
  // step then gets no restore action.
  const canRestore = useRestoreAvailable(
    expectedServerUrl,
    variant === "no-profiles" && !pairingOnly,
  );
  return (
    <AuthV3EntryStep
      variant={variant}
      pairingOnly={pairingOnly}
      hasAccounts={state.profiles.length > 0}
      onCreate={() => store.navigate("creating")}
      onConnect={() => {
        store.navigate("connecting");
        // In the pairing-only app the search starts together with the step. Elsewhere it waits
        // until the person asks for it in ConnectView.
        if (pairingOnly) void findNearbyDevice(session);
      }}
      onRecover={() => store.navigate("recovering")}
      onRestore={canRestore ? onRestore : undefined}
      onBack={goBack({ session, state })}
    />
  );
}

/**
 * Typed values go straight into the store's form and come back through `state`. createAccount is
 * handed nothing but the session, so the form has to be up to date before it is called.
 */
export function CreateView({ session, state }: GateViewProps): ReactElement {
  const { store } = session;
  const { form } = state;

  return (
    <AuthV3CreateStep
      accountName={form.accountName}
      serverUrl={form.serverUrl}
      {...protectionProps({ session, state })}
      onAccountName={(accountName) => store.editForm({ accountName })}
      onServerUrl={(serverUrl) => store.editForm({ serverUrl })}
      onBack={goBack({ session, state })}
      onCreate={() => void createAccount(session)}
    />
  );
}

/**
 * Shows the new recovery key and holds the person here until setup is finished. An error at this
 * point does not mean that creation failed, so its text says first that the account exists.
 */
export function RecoveryKeyView({ session, state }: GateViewProps): ReactElement | null {
  const { danger } = useZodaTheme();
  const { store } = session;
  const { form, newAccount, error } = state;
  // There is no key to show without a new account. The theme hook stays above this return, so that
  // the number of hooks is the same on each render.
  if (!newAccount) return null;
  // Continue calls this at once when the key is acknowledged. Otherwise it opens the warning
  // dialog, whose own continue button calls the same function, so acknowledging is not required to
  // go on.
  const finish = (): void => void finishAccountSetup(session);
  return (
    <>
      {error ? (
        <Text role="alert" style={[styles.createdLine, { color: danger }]}>
          {`Your account was created. ${error} Continue to finish setting it up.`}
        </Text>
      ) : null}
      {/* The vault refused the profile, and another protection may be the only way on. */}
      {!newAccount.stored && (
        <View style={styles.protection}>
          <ProtectionSection {...protectionProps({ session, state })} />
        </View>
      )}
      <AuthV3RecoveryStep
        accountName={newAccount.profile.accountName}
        recoveryKey={newAccount.recoveryKey}
        acknowledged={form.acknowledged}
        onAcknowledged={() => store.editForm({ acknowledged: !form.acknowledged })}
        onContinue={
          form.acknowledged ? finish : () => store.editForm({ recoveryWarningOpen: true })
        }
      />
      <RecoveryWarningDialog
        sheet
        visible={form.recoveryWarningOpen}
        onSaveFirst={() => store.editForm({ recoveryWarningOpen: false })}
        onContinue={finish}
      />
    </>
  );
}

/**
 * The name is kept in recoverName, apart from the accountName that CreateView edits, so typing in
 * one step does not change the other. The server URL is one field shared by both.
 */
export function RecoverView({ session, state }: GateViewProps): ReactElement {
  const { store } = session;
  const { form } = state;
  return (
    <AuthV3RecoverStep
      serverUrl={form.serverUrl}
      accountName={form.recoverName}
      recoveryKey={form.recoveryKey}
      onServerUrl={(serverUrl) => store.editForm({ serverUrl })}
      onAccountName={(recoverName) => store.editForm({ recoverName })}
      onRecoveryKey={(recoveryKey) => store.editForm({ recoveryKey })}
      onBack={goBack({ session, state })}
      onRecover={() => void recoverAccount(session)}
    />
  );
}

/**
 * The pairing code is normalized before it is stored, so the field shows the normalized text and
 * not the raw input. Whether development pairing is available is worked out on each render from
 * the form's server URL.
 */
export function ConnectView({ session, state }: GateViewProps): ReactElement {
  const { store } = session;
  return (
    <AuthV3ConnectStep
      pairingOnly={isPairingOnly()}
      zoda={state.form.pairingCode}
      connecting={state.connecting}
      verificationZoda={state.verificationZoda}
      developmentPairingAvailable={devTestPairingEnabled(state.form.serverUrl)}
      onZoda={(typed) => store.editForm({ pairingCode: normalizePairingCode(typed) })}
      onConnect={() => void connectCloudZoda(session)}
      onFindNearby={() => void findNearbyDevice(session)}
      onPairLocalServer={() => void pairLocalDevelopmentServer(session)}
      onBack={goBack({ session, state })}
      onRecover={() => store.navigate("recovering")}
    />
  );
}

/**
 * Used by CreateView and again by RecoveryKeyView after the vault has refused the profile. Both
 * edit the same form fields, so the second starts from the protection and PIN chosen in the first.
 */
function protectionProps({ session, state }: GateViewProps): ProtectionSectionProps {
  // A vault may lack supportsPasskeys; the optional call then gives undefined, and passkeys are
  // not offered.
  const { store, vault } = session;
  const { protection, pin, advancedOpen } = state.form;
  return {
    protection,
    pin,
    advancedOpen,
    passkeyOffered: vault.supportsPasskeys?.(),
    onProtection: (chosen) => store.editForm({ protection: chosen }),
    onPin: (typed) => store.editForm({ pin: typed }),
    // The new value is the opposite of the one in this render, so an open section closes and a
    // closed one opens.
    onAdvanced: () => store.editForm({ advancedOpen: !advancedOpen }),
  };
}

/**
 * The steps expect a function, while previousStep gives null where the way back leads out of the
 * gate, for example on the entry step without profiles. There the button does nothing.
 */
function goBack(props: GateViewProps): () => void {
  return previousStep(props) ?? (() => undefined);
}

/** A browser on a phone is still a browser: only the phone app counts as "android". */
function isPairingOnly(): boolean {
  // The check takes platform names, so the target "phone" is passed as "android" and any other
  // target as "web".
  return isPairingOnlyAuthPlatform(clientTarget() === "phone" ? "android" : "web");
}

const styles = StyleSheet.create({
  createdLine: {
    ...Typography.text(FONT_SIZES.body),
    lineHeight: 20,
    marginBottom: SPACING.xl,
    textAlign: "center",
  },
  protection: { marginBottom: SPACING["6xl"] },
});
