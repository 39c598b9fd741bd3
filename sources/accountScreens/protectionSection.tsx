/*
 * Renders the choice of how a new profile is opened on this device: directly, with a PIN or with a
 * passkey. The parent owns the protection, the PIN text and whether the advanced part is open;
 * user input only reaches it through the callbacks. The switch covers just "pin" and "device",
 * while the segmented choice behind "Advanced" also has the passkey if that is offered. The PIN
 * field follows the protection value, so it appears whichever control selected "pin".
 */
import { passkeyProfileProtectionSupported } from "@zanvo/zoda/authV3/vault/passkeys";
import type { ProfileProtection } from "@zanvo/zoda/authV3/vault/profileRecords";
import { hasCoarsePointer } from "@zanvo/zoda/platform/windowSize";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Button, ChoiceGroup, FormControl, Toggle } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { BUTTON_PADDING_X } from "@zanvo/zoda/ui/tokens/controlMetrics";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";
import { CodeField } from "./codeField";

/**
 * Used both as the visible text and as the switch's accessibility label, so that the two cannot
 * drift apart.
 */
const REQUIRE_PIN = "Require a PIN on this device";
const PROTECT_PROFILE = "Protect this account profile";

/**
 * Each id must be a valid ProfileProtection. The segmented choice casts the chosen id to that
 * type, so the compiler would not report a wrong one there.
 */
const PROTECTIONS = [
  { id: "device", label: "No PIN" },
  { id: "pin", label: "Set PIN" },
] as const;
/**
 * Kept out of the list above because it is appended only when passkeys are offered.
 */
const PASSKEY_PROTECTION = { id: "passkey", label: "Passkey" } as const;

export interface ProtectionSectionProps {
  readonly protection: ProfileProtection;
  /**
   * The field's label states the four-digit minimum, but this section does not check the length
   * itself.
   */
  readonly pin: string;
  readonly advancedOpen: boolean;
  /** Defaults to whether the platform supports passkeys. Pass false if the vault does not. */
  readonly passkeyOffered?: boolean;
  /**
   * Called by both controls. The switch reports "pin" when turned on and "device" when turned off.
   * With "passkey" selected it shows as off, so turning it on and off again ends at "device", not
   * back at "passkey".
   */
  readonly onProtection: (protection: ProfileProtection) => void;
  readonly onPin: (pin: string) => void;
  readonly onAdvanced: () => void;
  /** Enter in the PIN field. */
  readonly onSubmit?: () => void;
}

/**
 * Chooses how this device protects the new profile. The switch and the segmented choice set the
 * same value.
 */
export function ProtectionSection({
  protection,
  pin,
  advancedOpen,
  passkeyOffered = passkeyProfileProtectionSupported(),
  onProtection,
  onPin,
  onAdvanced,
  onSubmit,
}: ProtectionSectionProps): ReactElement {
  const { border, text, muted } = useZodaTheme();
  const options = passkeyOffered ? [...PROTECTIONS, PASSKEY_PROTECTION] : PROTECTIONS;
  return (
    <View style={[styles.section, { borderTopColor: border }]}>
      <View style={styles.setting}>
        <View style={styles.settingText}>
          <ControlText size={FONT_SIZES.base} color={text}>
            {REQUIRE_PIN}
          </ControlText>
          <ControlText size={FONT_SIZES.sm} color={muted} style={styles.prose}>
            {protection === "passkey"
              ? "Your passkey opens this account here."
              : "Without one, this account opens automatically here."}
          </ControlText>
        </View>
        <Toggle
          accessibilityLabel={REQUIRE_PIN}
          value={protection === "pin"}
          onChange={(isOn) => onProtection(isOn ? "pin" : "device")}
        />
      </View>
      <Button
        label="Advanced"
        variant="link"
        size="sm"
        accessibilityState={{ expanded: advancedOpen }}
        onPress={onAdvanced}
        style={styles.advanced}
      />
      {advancedOpen && (
        <FormControl label={PROTECT_PROFILE}>
          <ChoiceGroup
            variant="segmented"
            accessibilityLabel={PROTECT_PROFILE}
            value={protection}
            options={options}
            onChange={(id) => onProtection(id as ProfileProtection)}
          />
        </FormControl>
      )}
      {protection === "pin" && (
        <CodeField
          label="PIN (at least 4 digits)"
          accessibilityLabel="Create account PIN"
          placeholder="••••"
          secureTextEntry
          keyboardType="number-pad"
          value={pin}
          onChangeText={onPin}
          onSubmitEditing={onSubmit}
          // A refused PIN is corrected here. Only a touch keyboard has to go, because it hides the reason.
          blurOnSubmit={hasCoarsePointer()}
          testID="authv3-account-pin-create-input"
        />
      )}
    </View>
  );
}

/**
 * The text beside the switch takes the free width with flex: 1, so a long sentence wraps instead
 * of pushing the switch out of the row.
 */
const styles = StyleSheet.create({
  section: { gap: SPACING.md, marginTop: SPACING.md, paddingTop: SPACING.xl, borderTopWidth: 1 },
  setting: { flexDirection: "row", alignItems: "center", gap: SPACING.xl },
  settingText: { flex: 1, gap: SPACING.xxs },
  prose: { lineHeight: 20 },
  // Cancels the button's padding, so that its label aligns with the section's left edge.
  advanced: { marginLeft: -BUTTON_PADDING_X.sm },
});
