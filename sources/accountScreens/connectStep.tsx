/*
 * Draws the step in which the user types the connection code from an unlocked device, looks for
 * devices nearby or turns to recovery instead. It holds no state: the parent passes the code and
 * the progress in, and edits and presses go back through callbacks. Once the parent supplies a
 * verification code, a card shows it for comparison with the other device.
 */
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Button, Card } from "@zanvo/zoda/ui/controls/uiKit";
import { FormCancelButton } from "@zanvo/zoda/ui/forms/formSurface";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import { CodeField } from "./codeField";
import { AuthPageHeader } from "./setupSurface";
import { StepFooter } from "./stepFooter";

export interface AuthV3ConnectStepProps {
  /** The device can only join an account that is open elsewhere. */
  readonly pairingOnly: boolean;
  /**
   * The field shows exactly this, so an edit stays visible only if the parent stores it and passes
   * it back.
   */
  readonly zoda: string;
  /**
   * Changes the labels of the connect and search buttons together, whichever of the two was
   * pressed.
   */
  readonly connecting: boolean;
  /** The user compares this with the code on the other device. */
  readonly verificationZoda?: string | null | undefined;
  /**
   * Adds the button that calls `onPairLocalServer`. Without it that callback can't be reached.
   */
  readonly developmentPairingAvailable?: boolean;
  /**
   * Gets the whole text of the field after each edit, with any separators still in it.
   */
  readonly onZoda: (zoda: string) => void;
  /**
   * Runs on the button and on Enter in the code field. Nothing here checks the code first, so it
   * may be empty or too short.
   */
  readonly onConnect: () => void;
  /**
   * Needs no code, so it can be called while the field is still empty.
   */
  readonly onFindNearby: () => void;
  readonly onPairLocalServer: () => void;
  readonly onBack: () => void;
  /**
   * Leaves for the way in that needs the account name and recovery key instead of a second device.
   */
  readonly onRecover: () => void;
}

/**
 * Connects this device to an account that is unlocked on another one. The buttons stay enabled
 * while it connects, so the parent must ignore repeated presses.
 */
export function AuthV3ConnectStep({
  pairingOnly,
  zoda,
  connecting,
  verificationZoda,
  developmentPairingAvailable = false,
  onZoda,
  onConnect,
  onFindNearby,
  onPairLocalServer,
  onBack,
  onRecover,
}: AuthV3ConnectStepProps): ReactElement {
  const { text, muted } = useZodaTheme();
  // The verification code is tested with a ternary because it may be an empty string. With `&&`
  // that string itself would become a child of the View, and React Native accepts text only inside
  // a Text.
  return (
    <View>
      <AuthPageHeader
        title={pairingOnly ? "Pair this device" : "Bring your account here"}
        subtitle="Connect to an account that is already unlocked on another device."
      />
      <View style={styles.body}>
        <Text style={[styles.instruction, { color: muted }]}>
          {"On that device, open "}
          <Text style={[styles.strong, { color: text }]}>Account → Connect a device</Text>, then
          enter its connection code here.
        </Text>
        <CodeField
          label="Connection code"
          placeholder="10-character code"
          autoCapitalize="characters"
          value={zoda}
          // No `maxLength`: it would truncate a pasted code before the parent removes its separators.
          onChangeText={onZoda}
          onSubmitEditing={onConnect}
        />
        <Button
          label={connecting ? "Connecting…" : "Connect"}
          variant="primary"
          onPress={onConnect}
          style={styles.stretched}
        />
        {verificationZoda ? <VerificationCard verificationZoda={verificationZoda} /> : null}
        <View style={styles.nearby}>
          <ControlText size={FONT_SIZES.sm} color={muted}>
            Using the same network?
          </ControlText>
          <Button
            label={connecting ? "Looking on Wi‑Fi…" : "Find nearby devices"}
            variant="link"
            onPress={onFindNearby}
            style={styles.centred}
          />
          {developmentPairingAvailable && (
            <Button
              label="Pair local server account"
              variant="link"
              onPress={onPairLocalServer}
              style={styles.centred}
            />
          )}
        </View>
      </View>
      <StepFooter spread>
        <FormCancelButton label="Back" onPress={onBack} />
        <FormCancelButton label="Use recovery instead" onPress={onRecover} />
      </StepFooter>
    </View>
  );
}

/**
 * Mounted only for a code that isn't empty. It has no button of its own, because the approval
 * happens on the existing device; the code is selectable so that it can be copied.
 */
function VerificationCard({ verificationZoda }: { readonly verificationZoda: string }) {
  const { textBright, muted } = useZodaTheme();
  return (
    <Card>
      <View style={styles.verification}>
        <ControlText size={FONT_SIZES.sm} color={muted}>
          Verification code
        </ControlText>
        <Text selectable style={[styles.verificationZoda, { color: textBright }]}>
          {verificationZoda}
        </Text>
        <ControlText color={muted} style={styles.note}>
          Compare this code on both devices, then approve on the existing device.
        </ControlText>
      </View>
    </Card>
  );
}

/**
 * The verification code uses the letter spacing of 6 that `CodeField` uses too. The two values are
 * set separately, so change both if the codes should keep looking alike.
 */
const styles = StyleSheet.create({
  body: { gap: SPACING.xl },
  instruction: { ...Typography.text(FONT_SIZES.base), lineHeight: 22, textAlign: "center" },
  strong: { fontWeight: "600" },
  stretched: { alignSelf: "stretch" },
  verification: { alignItems: "center", gap: SPACING.sm },
  verificationZoda: {
    ...Typography.text(FONT_SIZES.display),
    textAlign: "center",
    letterSpacing: 6,
  },
  note: { lineHeight: 20, textAlign: "center" },
  nearby: { alignItems: "center" },
  centred: { alignSelf: "center" },
});
