/*
 * Renders the recovery form and reports each edit to the parent, which holds the values and does
 * the recovery. Text from either input first goes through one check for a copied recovery text,
 * which can fill both fields at once. The button and the Enter key share one condition, so neither
 * can start a recovery while one is running or while a field is blank.
 */
import { Button, Field } from "@zanvo/zoda/ui/controls/uiKit";
import { FormCancelButton } from "@zanvo/zoda/ui/forms/formSurface";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { View } from "react-native";
import { readRecoveryCopy } from "./copiedRecovery";
import { ServerLine } from "./serverLine";
import { AuthPageHeader } from "./setupSurface";
import { StepFooter } from "./stepFooter";

export interface AuthV3RecoverStepProps {
  readonly serverUrl: string;
  readonly serverLabel?: string;
  readonly serverEditable?: boolean;
  readonly accountName: string;
  readonly recoveryKey: string;
  readonly busy?: boolean;
  readonly onServerUrl: (serverUrl: string) => void;
  readonly onAccountName: (accountName: string) => void;
  readonly onRecoveryKey: (recoveryKey: string) => void;
  readonly onBack: () => void;
  readonly onRecover: () => void;
}

/** Recovers an account on this device from its name and recovery key. */
export function AuthV3RecoverStep({
  serverUrl,
  serverLabel,
  serverEditable,
  accountName,
  recoveryKey,
  busy = false,
  onServerUrl,
  onAccountName,
  onRecoveryKey,
  onBack,
  onRecover,
}: AuthV3RecoverStepProps): ReactElement {
  // Trimming only serves this check: a name of three spaces counts as blank, but the parent still
  // receives the text as typed. The server URL does not take part.
  const canRecover = !busy && accountName.trim() !== "" && recoveryKey.trim() !== "";
  // Undefined makes Enter do nothing in the cases where the button is disabled.
  const submit = canRecover ? onRecover : undefined;

  // Handles input from both fields; onText is the setter of the field that was typed in, used when
  // the text is not a recovery copy.
  function take(text: string, onText: (text: string) => void): void {
    const copy = readRecoveryCopy(text);
    // A copy may lack the account name. The name entered so far then stays, and only the key is
    // replaced.
    if (copy?.accountName) onAccountName(copy.accountName);
    if (copy) onRecoveryKey(copy.recoveryKey);
    else onText(text);
  }

  return (
    <View>
      <AuthPageHeader
        title="Recover your account"
        subtitle="Enter your account name and recovery key."
      />
      <View style={{ gap: SPACING.xl }}>
        <Field
          label="Account name"
          placeholder="Account name"
          accessibilityLabel="Account name"
          autoCapitalize="none"
          autoCorrect={false}
          value={accountName}
          onChangeText={(text) => take(text, onAccountName)}
          onSubmitEditing={submit}
          testID="authv3-recover-account-name-input"
        />
        <Field
          label="Recovery key"
          placeholder="XXXXXXXX-XXXXXXXX-…"
          accessibilityLabel="Recovery key"
          autoCapitalize="characters"
          autoCorrect={false}
          autoComplete="off"
          value={recoveryKey}
          onChangeText={(text) => take(text, onRecoveryKey)}
          onSubmitEditing={submit}
          testID="authv3-recover-key-input"
        />
        <ServerLine
          value={serverUrl}
          onChange={onServerUrl}
          label={serverLabel}
          editable={serverEditable}
        />
      </View>
      <StepFooter>
        <FormCancelButton label="Back" onPress={onBack} />
        <Button
          label={busy ? "Recovering…" : "Recover account"}
          variant="primary"
          disabled={!canRecover}
          onPress={onRecover}
        />
      </StepFooter>
    </View>
  );
}
