/*
 * Opens one locked account, with a PIN field if its protection asks for one and with a button
 * alone if not. The typed PIN is held in the panel's own state and handed to unlockProfile; the
 * outcome comes back through the gate's state, whose error also decides the button's label. Two
 * links lead away, to the chooser if there are several profiles and to recovery.
 */
import { parseLocalRuntimeFailure } from "@zanvo/zoda/accountAgent/localRuntimeFailure";
import { CodeField } from "@zanvo/zoda/accountScreens/codeField";
import { StepHeading } from "@zanvo/zoda/accountScreens/stepHeading";
import type { BrowserProfileHeader } from "@zanvo/zoda/browserVault/profileTypes";
import { Button, FormButtonScope, UserAvatar } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import { type ReactElement, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { unlockProfile } from "../profileUnlock";
import type { GateViewProps } from "./viewProps";

/**
 * The profile is passed beside the state because `state.selected` can be null; Step has ruled that
 * out before it draws the panel.
 */
export interface UnlockPanelProps extends GateViewProps {
  readonly profile: BrowserProfileHeader;
}

export function UnlockPanel({ session, state, profile }: UnlockPanelProps): ReactElement {
  const { muted } = useZodaTheme();
  // The PIN lives only as long as this panel, so the next lock never finds it filled in.
  const [pin, setPin] = useState("");
  const { accountName, accountId, protection } = profile;

  function unlock(): void {
    // The field is emptied before the attempt, so a wrong PIN has to be typed again in full. `pin`
    // still holds this render's value on the next line: with 1234 typed, the field is cleared and
    // unlockProfile receives 1234.
    setPin("");
    void unlockProfile(session, profile, pin);
  }

  return (
    <View style={styles.panel}>
      <View style={styles.greeting}>
        <UserAvatar name={accountName} seed={accountId} size={64} />
        <StepHeading title={`Welcome back, ${accountName}`} style={styles.title} />
        <Text style={[styles.hint, { color: muted }]}>
          {protection === "pin"
            ? "Enter your PIN to open this account."
            : "This account opens without a PIN."}
        </Text>
      </View>
      {protection === "pin" && (
        <CodeField
          label="PIN"
          accessibilityLabel="Account PIN"
          placeholder="••••"
          secureTextEntry
          keyboardType="number-pad"
          autoFocus
          value={pin}
          onChangeText={setPin}
          onSubmitEditing={unlock}
          testID="authv3-account-pin-unlock-input"
        />
      )}
      <FormButtonScope enabled={false}>
        <Button
          label={unlockLabel(profile, state.error)}
          variant="primary"
          onPress={unlock}
          style={styles.unlock}
        />
      </FormButtonScope>
      <View style={styles.links}>
        {state.profiles.length > 1 && (
          <Button
            label="Switch account"
            variant="link"
            onPress={() => session.store.navigate("chooser")}
          />
        )}
        <Button
          label="Recover account"
          variant="link"
          onPress={() => {
            // The name is filled in before the view changes, so the recovery step opens with this
            // account's name already there.
            session.store.editForm({ recoverName: accountName });
            session.store.navigate("recovering");
          }}
        />
      </View>
    </View>
  );
}

/**
 * A recognised local runtime failure comes before the kind of protection. A passkey profile with
 * such an error reads "Retry"; with another error, or with none, it reads "Use passkey".
 */
function unlockLabel({ protection }: BrowserProfileHeader, error: string | null): string {
  if (parseLocalRuntimeFailure(error)) return "Retry";
  return protection === "passkey" ? "Use passkey" : "Unlock";
}

const styles = StyleSheet.create({
  panel: { gap: SPACING["3xl"] },
  greeting: { alignItems: "center", gap: SPACING.md },
  title: { width: "100%" },
  hint: { ...Typography.text(FONT_SIZES.base), lineHeight: 22, textAlign: "center" },
  unlock: { alignSelf: "center", minWidth: 240 },
  links: { flexDirection: "row", flexWrap: "wrap", justifyContent: "center", gap: SPACING.sm },
});
