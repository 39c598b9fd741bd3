/*
 * Lets the user type or paste a pairing code and submit it. The parent holds the code: each edit
 * is normalized and handed up through onChangeCode, then comes back as the code prop, from which
 * completeness is worked out again. The button and the keyboard's submit key share one function,
 * so both obey the same check.
 */
import { CodeField } from "@zanvo/zoda/accountScreens/codeField";
import { normalizePairingCode } from "@zanvo/zoda/accountScreens/pairingCode";
import type { ReactElement } from "react";
import { Keyboard, StyleSheet, Text, View } from "react-native";
import { setupText } from "../accounts/setupPage";
import { LinkButton, PrimaryButton, SetupNotice } from "../accounts/setupPieces";
import { ConnectCard, ConnectDevicePath } from "./connectCard";
import { isPairingCode } from "./pairingCodeText";

export interface PairingCodeViewProps {
  /**
   * Must be updated by the parent after onChangeCode, or the field keeps its old text.
   */
  readonly code: string;
  readonly notice: string | null;
  readonly error: string | null;
  readonly onChangeCode: (code: string) => void;
  /**
   * Called only with a complete code in the code prop.
   */
  readonly onRedeem: () => void;
  readonly onClose: () => void;
}

export function PairingCodeView({
  code,
  notice,
  error,
  onChangeCode,
  onRedeem,
  onClose,
}: PairingCodeViewProps): ReactElement {
  // Checks form only: "ABCDEFGH23" passes, while "ABCDEFGH10" fails because 1 and 0 are not in the
  // alphabet.
  const isComplete = isPairingCode(code);

  function redeem(): void {
    // The disabled button does not stop the keyboard's submit key, which calls this function
    // directly.
    if (!isComplete) return;
    Keyboard.dismiss();
    onRedeem();
  }

  return (
    <ConnectCard
      title="Enter pairing code"
      copy={
        <Text>
          {"Create a code on your computer under\n"}
          <ConnectDevicePath />.
        </Text>
      }
    >
      <View style={styles.wide}>
        <CodeField
          testID="mobile-pairing-cloud-code"
          label=""
          accessibilityLabel="Pairing code"
          value={code}
          // No `maxLength`: it would truncate a pasted code before its spaces are removed.
          onChangeText={(text) => onChangeCode(normalizePairingCode(text))}
          onSubmitEditing={redeem}
          placeholder="••••••"
          autoFocus
          autoCapitalize="characters"
          keyboardType="visible-password"
          returnKeyType="go"
        />
      </View>
      <Text style={setupText.copy}>
        Enter all 10 letters and numbers. Devices can use different networks.
      </Text>
      {notice ? <SetupNotice message={notice} /> : null}
      {error ? <SetupNotice tone="error" message={error} /> : null}
      <PrimaryButton
        label="Connect"
        trailingIcon="arrow-right"
        disabled={!isComplete}
        onPress={redeem}
        testID="mobile-pairing-cloud-submit"
      />
      <LinkButton label="Choose another way" onPress={onClose} />
    </ConnectCard>
  );
}

const styles = StyleSheet.create({
  wide: { alignSelf: "stretch" },
});
