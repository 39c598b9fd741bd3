/*
 * Scans a QR code for a pairing code and offers typing or Wi‑Fi as alternatives. The camera is
 * mounted only once permission is granted; until then, the same frame explains what is missing and
 * offers a way to get it. Each text the camera reads is cleaned and checked: a valid code goes to
 * onCode and ends reading, and any other text leaves a message while scanning goes on.
 */
import { QrCodeCamera } from "@zanvo/zoda/platform/camera";
import { openAppSettings } from "@zanvo/zoda/platform/links";
import { ControlGlyph } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useRef, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { setupText } from "../accounts/setupPage";
import { LinkButton, PrimaryButton, SetupNotice } from "../accounts/setupPieces";
import { type CameraAccess, useCameraAccess } from "./cameraPermission";
import { ConnectCard } from "./connectCard";
import { isPairingCode } from "./pairingCodeText";

export interface PairingScanViewProps {
  /** Called once, with the first valid pairing code that is scanned. */
  readonly onCode: (code: string) => void;
  /**
   * The links for typing and Wi‑Fi stay available whatever the camera permission is.
   */
  readonly onTypeCode: () => void;
  readonly onWifi: () => void;
  readonly onCancel: () => void;
}

export function PairingScanView({
  onCode,
  onTypeCode,
  onWifi,
  onCancel,
}: PairingScanViewProps): ReactElement {
  const { info, muted, surface } = useZodaTheme();
  // Stays visible until the view goes away; further wrong codes set the same text again.
  const [message, setMessage] = useState<string | null>(null);
  // A ref changes at once, whereas state would change only with the next render, and the camera
  // could report the same code again before that.
  const isAccepted = useRef(false);
  const camera = useCameraAccess();

  function read(text: string): void {
    if (isAccepted.current) return;
    // Turns " abcdefgh23 " into "ABCDEFGH23", so spaces around the code and lower case do not
    // cause a rejection.
    const code = text.trim().toUpperCase();
    if (isPairingCode(code)) {
      // Set before onCode, so that a repeated read is ignored even while the callback runs. It is
      // not reset, so another scan needs a newly mounted view.
      isAccepted.current = true;
      onCode(code);
    } else {
      setMessage(
        "That QR code is not a Zanvo pairing code. Scan the code shown in Connect device.",
      );
    }
  }

  return (
    <ConnectCard
      title="Scan the QR code"
      copy="Point your camera at the pairing QR code shown in Zanvo on your computer."
    >
      <View style={[styles.frame, { borderColor: info, backgroundColor: surface }]}>
        {camera.permission?.granted ? (
          <QrCodeCamera testID="mobile-pairing-camera" onCode={read} />
        ) : (
          <MissingCamera {...camera} />
        )}
      </View>
      {message ? <SetupNotice tone="error" message={message} /> : null}
      {camera.hasRequestFailed ? (
        <SetupNotice
          tone="error"
          message="Camera access could not be requested. Enter the pairing code instead."
        />
      ) : null}
      <View style={styles.otherWays}>
        <LinkButton label="Use a code instead" onPress={onTypeCode} />
        <Text aria-hidden style={{ color: muted }}>
          ·
        </Text>
        <LinkButton label="Pair using Wi‑Fi" onPress={onWifi} />
      </View>
      <LinkButton label="Cancel" onPress={onCancel} />
    </ConnectCard>
  );
}

/**
 * Distinguishes three cases: with no permission state yet only the icon appears, a permission that
 * can still be requested gets the request button, and a locked one leads to the settings.
 */
function MissingCamera({ permission, request }: CameraAccess): ReactElement {
  const { muted } = useZodaTheme();
  // Compares with false exactly, so that a permission that is not yet known does not count as
  // locked.
  const isLocked = permission?.canAskAgain === false;
  return (
    <View style={styles.missing}>
      <ControlGlyph name="camera" size={24} color={muted} />
      {permission ? (
        <>
          <Text style={setupText.copy}>
            {isLocked
              ? "Camera access is off. Allow it in your device settings, or enter the code instead."
              : "Allow camera access to scan the pairing code."}
          </Text>
          {isLocked ? (
            <PrimaryButton label="Open phone settings" onPress={openAppSettings} />
          ) : (
            <PrimaryButton label="Allow camera access" onPress={request} />
          )}
        </>
      ) : null}
    </View>
  );
}

/**
 * The frame hides overflow so that the camera picture follows its rounded corners.
 */
const styles = StyleSheet.create({
  frame: {
    width: "100%",
    maxWidth: 300,
    aspectRatio: 1,
    overflow: "hidden",
    borderWidth: 2,
    borderRadius: RADIUS.card,
  },
  missing: {
    flex: 1,
    alignItems: "center",
    justifyContent: "center",
    gap: SPACING.xl,
    padding: SPACING["4xl"],
  },
  otherWays: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    justifyContent: "center",
    gap: SPACING.xs,
  },
});
