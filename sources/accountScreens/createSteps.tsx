/** The two steps of creating an account: name and protection, then the recovery key. */
import { canCopyText, canShareText, copyText, shareText } from "@zanvo/zoda/platform/shareSheet";
import { hasCoarsePointer } from "@zanvo/zoda/platform/windowSize";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Button, Card, Checkbox, ControlGlyph, Field, Note } from "@zanvo/zoda/ui/controls/uiKit";
import { FormCancelButton } from "@zanvo/zoda/ui/forms/formSurface";
import { StandardModal } from "@zanvo/zoda/ui/overlays/standardModal";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import { type ReactElement, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { recoveryCopy } from "./copiedRecovery";
import { ProtectionSection, type ProtectionSectionProps } from "./protectionSection";
import { ServerLine } from "./serverLine";
import { AuthPageHeader } from "./setupSurface";
import { StepFooter } from "./stepFooter";

const LOST_KEY_WARNING =
  "You can continue without saving it, but losing access could mean losing this account.";

/**
 * Extends the props of the protection section, so whoever renders this step also supplies the
 * protection, the PIN and their callbacks.
 */
export interface AuthV3CreateStepProps extends ProtectionSectionProps {
  /**
   * May be empty: the field is marked optional, and nothing here holds back the creation.
   */
  readonly accountName: string;
  readonly serverUrl: string;
  readonly serverLabel?: string;
  /**
   * Handed on as it is, so if it is left out, `ServerLine` decides.
   */
  readonly serverEditable?: boolean;
  /**
   * Blocks the create button and Enter in the fields. Back stays available.
   */
  readonly busy?: boolean;
  readonly onAccountName: (accountName: string) => void;
  readonly onServerUrl: (serverUrl: string) => void;
  readonly onBack: () => void;
  readonly onCreate: () => void;
}

/**
 * Draws step 1 of 3 and holds no state. What isn't named in the parameters is collected in
 * `protection` and passed to the section whole, so a prop added to `ProtectionSectionProps` gets
 * there without a change here.
 */
export function AuthV3CreateStep({
  accountName,
  serverUrl,
  serverLabel,
  serverEditable,
  busy = false,
  onAccountName,
  onServerUrl,
  onBack,
  onCreate,
  ...protection
}: AuthV3CreateStepProps): ReactElement {
  // Enter in a field bypasses the button and its `disabled`, so it needs its own guard against a
  // second creation. The name field and the protection section share this handler.
  const submit = busy ? undefined : onCreate;
  // The name field gives up the focus on Enter only with a coarse pointer, where that puts the
  // on-screen keyboard away. Otherwise the focus stays, so that a refused name can be corrected at
  // once.
  return (
    <View>
      <AuthPageHeader
        title="Your Zanvo account"
        subtitle="A name to make it yours."
        step={{ index: 1, total: 3 }}
      />
      <Field
        label="Account name"
        hint="Optional. You can change it later."
        placeholder="Account name"
        accessibilityLabel="Account name"
        autoCapitalize="none"
        value={accountName}
        onChangeText={onAccountName}
        onSubmitEditing={submit}
        blurOnSubmit={hasCoarsePointer()}
        testID="authv3-account-name-input"
      />
      <ServerLine
        value={serverUrl}
        onChange={onServerUrl}
        label={serverLabel}
        editable={serverEditable}
      />
      <ProtectionSection {...protection} onSubmit={submit} />
      <StepFooter>
        <FormCancelButton label="Back" onPress={onBack} />
        <Button
          label={busy ? "Creating…" : "Create account"}
          variant="primary"
          disabled={busy}
          onPress={onCreate}
        />
      </StepFooter>
    </View>
  );
}

export interface AuthV3RecoveryStepProps {
  /**
   * Shown in the instructions and copied along with the key, because recovery asks for both.
   */
  readonly accountName: string;
  /**
   * If it is empty, the key and its buttons are left out, and the user can still continue.
   */
  readonly recoveryKey: string;
  /**
   * Sets only the check mark. Continue stays enabled without it, so the parent must handle a press
   * that comes before the key is confirmed.
   */
  readonly acknowledged: boolean;
  readonly busy?: boolean;
  /**
   * Carries no value: it reports a press, and the parent passes the new state back in
   * `acknowledged`.
   */
  readonly onAcknowledged: () => void;
  readonly onContinue: () => void;
}

/**
 * Draws step 2 of 3. There is no way back here, only Continue, which `busy` disables while the
 * parent finishes.
 */
export function AuthV3RecoveryStep({
  accountName,
  recoveryKey,
  acknowledged,
  busy = false,
  onAcknowledged,
  onContinue,
}: AuthV3RecoveryStepProps): ReactElement {
  const { accent, text, muted } = useZodaTheme();
  const continueLabel = busy ? "Finishing…" : "Continue";
  return (
    <View>
      <AuthPageHeader
        title="Keep a way back in"
        subtitle="Your recovery key is the one thing to save."
        step={{ index: 2, total: 3 }}
      />
      <Card gap={SPACING.md}>
        <View style={styles.keyHeading}>
          <ControlGlyph name="key" size={20} color={accent} />
          <ControlText size={FONT_SIZES.base} color={text} style={styles.strong}>
            Recovery key
          </ControlText>
        </View>
        <ControlText color={muted} style={styles.prose}>
          {`To get back in, enter the account name “${accountName}” and this key.`}
        </ControlText>
        {recoveryKey ? <RecoveryKey accountName={accountName} recoveryKey={recoveryKey} /> : null}
      </Card>
      <View style={styles.confirmation}>
        <Checkbox
          label="I've saved the key somewhere I can find again."
          checked={acknowledged}
          onPress={onAcknowledged}
          testID="authv3-recovery-confirm"
        />
      </View>
      <Note tone="warn" icon="shield-alt" title="Zanvo can’t retrieve this for you">
        {LOST_KEY_WARNING}
      </Note>
      <StepFooter>
        <Button
          label={continueLabel}
          accessibilityLabel={continueLabel}
          variant="primary"
          disabled={busy}
          onPress={onContinue}
        />
      </StepFooter>
    </View>
  );
}

/**
 * Mounted only while there is a key. Sharing and copying are offered according to what the
 * platform can do; if it can do neither, the key can still be selected by hand.
 */
function RecoveryKey({
  accountName,
  recoveryKey,
}: Pick<AuthV3RecoveryStepProps, "accountName" | "recoveryKey">): ReactElement {
  const { textBright } = useZodaTheme();
  // Separate from `isCopied`, so sharing the key doesn't claim that it was copied as well. Both
  // last until the component is unmounted.
  const [isShared, setIsShared] = useState(false);
  const [isCopied, setIsCopied] = useState(false);
  return (
    <>
      <Text selectable testID="authv3-recovery-key" style={[styles.key, { color: textBright }]}>
        {recoveryKey}
      </Text>
      <View style={styles.keyActions}>
        {canShareText() && (
          <Button
            label={isShared ? "Key shared" : "Share key"}
            variant="secondary"
            size="sm"
            onPress={async () => {
              // False, as after a dismissed sheet, leaves the label alone, so nobody believes that
              // the key was saved. Only the key is shared, without the name.
              if (await shareText(recoveryKey)) setIsShared(true);
            }}
            testID="authv3-recovery-key-copy"
          />
        )}
        {canCopyText() && (
          <Button
            label={isCopied ? "Key copied" : "Copy key"}
            variant="secondary"
            size="sm"
            onPress={async () => {
              // Copies two lines, such as "Ada" and then the key, which `readRecoveryCopy` can
              // split again when they are pasted as a whole. A refused copy keeps the label "Copy
              // key".
              if (await copyText(recoveryCopy(accountName, recoveryKey))) setIsCopied(true);
            }}
          />
        )}
      </View>
    </>
  );
}

export interface RecoveryWarningDialogProps {
  readonly visible: boolean;
  /** Slide in from the bottom instead of fading in. */
  readonly sheet: boolean;
  /**
   * Also runs when the dialog is closed in another way, so it must be harmless and lead back to
   * the key.
   */
  readonly onSaveFirst: () => void;
  /**
   * Runs only on the button that names the risk.
   */
  readonly onContinue: () => void;
}

/** Asks for confirmation before the user continues without saving the key. Closing it cancels. */
export function RecoveryWarningDialog({
  visible,
  sheet,
  onSaveFirst,
  onContinue,
}: RecoveryWarningDialogProps): ReactElement {
  const { text } = useZodaTheme();
  // Closing shares its handler with "Save recovery first", so dismissing the dialog can never
  // count as consent. That button is also the primary one, while continuing is kept less
  // prominent.
  return (
    <StandardModal
      visible={visible}
      size="sm"
      animationType={sheet ? "slide" : "fade"}
      icon="exclamation-triangle"
      title="Continue without a backup?"
      subtitle="Zanvo can’t show the recovery key again after you continue."
      onClose={onSaveFirst}
      footer={
        <>
          <Button
            label="Continue without backup"
            variant="ghost"
            onPress={onContinue}
            testID="authv3-continue-without-backup"
          />
          <Button
            label="Save recovery first"
            variant="primary"
            onPress={onSaveFirst}
            testID="authv3-save-recovery-first"
          />
        </>
      }
    >
      <ControlText size={FONT_SIZES.base} color={text} style={styles.prose}>
        If every connected device becomes unavailable, you’ll need the recovery key to regain
        access.
      </ControlText>
    </StandardModal>
  );
}

/**
 * A recovery key is long enough to wrap on a phone, so it gets fixed-width letters and a line
 * height of 26 for a size of 16, which keeps the lines apart.
 */
const styles = StyleSheet.create({
  prose: { lineHeight: 20 },
  strong: { fontWeight: "600" },
  keyHeading: { flexDirection: "row", alignItems: "center", gap: SPACING.sm },
  key: { ...Typography.mono(), fontSize: 16, lineHeight: 26, letterSpacing: 0.5 },
  keyActions: { flexDirection: "row", flexWrap: "wrap", gap: SPACING.sm },
  confirmation: { marginTop: SPACING.xl },
});
