/*
 * Shows one view at a time for connecting this device to a computer. The parent owns the pairing
 * state (busy flag, code, messages) and hears each choice through callbacks, while help, the
 * scanner and the Run here view are opened and closed locally. ConnectView tests its conditions in
 * a fixed order: progress, help, Run here, scanner, code field, then the options. The back step
 * follows the same order for the local views. Choosing or leaving a way to pair first clears the
 * Run here message and calls onBeginPairing, then runs the action.
 */
import { useStepBack } from "@zanvo/zoda/accountScreens/useStepBack";
import { targetCompanion } from "@zanvo/zoda/platform/targetCompanion";
import { ZanvoMark } from "@zanvo/zoda/startupVisuals/zanvoMark";
import { Button } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, type ReactNode, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { SetupPage, setupText } from "../accounts/setupPage";
import {
  BackArrow,
  ConnectionIllustration,
  LinkButton,
  PrimaryButton,
  SetupNotice,
} from "../accounts/setupPieces";
import { type RunHereInstall, useRunHereInstall } from "../runHere/runHereInstall";
import { RunHereInstallView } from "../runHere/runHereInstallView";
import { ConnectCard, ConnectDevicePath } from "./connectCard";
import { PairingCodeView } from "./pairingCodeView";
import { type PairingChannel, PairingProgress } from "./pairingProgress";
import { PairingScanView } from "./pairingScanView";

export { PairingProgress } from "./pairingProgress";

export interface NativeDeviceConnectScreenProps {
  /** True while pairing; only the progress view is shown. */
  readonly busy: boolean;
  readonly channel: PairingChannel;
  /**
   * Progress text, shown only while busy and until there is a verification code to compare.
   */
  readonly status: string | null;
  /**
   * Once set during a pairing, this code takes the place of the search status in the progress
   * view.
   */
  readonly pairingVerificationZoda: string | null;
  /** The pairing code as typed or scanned. */
  readonly cloudPairZoda: string;
  /** Show the pairing code field. */
  readonly showCloudZoda: boolean;
  /**
   * Affects the options view only; the other views bring their own way out.
   */
  readonly showBack: boolean;
  /**
   * Appears in the options and code views, but not in the scanner, help or progress views.
   */
  readonly error: string | null;
  readonly notice: string | null;
  /** Cancels the running pairing, or leaves the screen if there is none. */
  readonly onCancel: () => void;
  /** Called before every action that may start a pairing. */
  readonly onBeginPairing: () => void;
  /** Called instead of opening the companion app directly. */
  readonly onOpenRunHere?: (() => Promise<void>) | undefined;
  /**
   * Receives the text after PairingCodeView has normalized it, not the raw input.
   */
  readonly onChangeCloudZoda: (code: string) => void;
  /**
   * Nothing here opens the code field; it appears when the parent answers by setting
   * showCloudZoda.
   */
  readonly onCloud: () => void;
  readonly onCloseCloud: () => void;
  /**
   * Carries no code, because the parent already holds it as cloudPairZoda.
   */
  readonly onRedeemCloud: () => void;
  /**
   * Gets a trimmed, upper-case code that has passed isPairingCode, without going through
   * cloudPairZoda.
   */
  readonly onScanZoda: (code: string) => void;
  readonly onWifi: () => void;
}

/** Offers the manual ways to pair with the user's computer, and Run here. */
export function NativeDeviceConnectScreen(screen: NativeDeviceConnectScreenProps): ReactElement {
  return (
    <SetupPage testID="mobile-pairing-screen">
      <ConnectView {...screen} />
    </SetupPage>
  );
}

/**
 * Stays mounted while busy, so the local flags outlive a pairing and the view they select can
 * return afterwards.
 */
function ConnectView(screen: NativeDeviceConnectScreenProps): ReactElement {
  const { notice, error } = screen;
  const [isHelpShown, setHelpShown] = useState(false);
  const [isScannerShown, setScannerShown] = useState(false);
  // openCompanion is hoisted and can be passed before its declaration, but it reads runHere
  // through begin, so it may run only after this assignment, for instance from a press.
  const runHere = useRunHereInstall(screen.onOpenRunHere ?? openCompanion);

  function begin(): void {
    runHere.clearMessage();
    screen.onBeginPairing();
  }
  async function openCompanion(): Promise<void> {
    begin();
    // Without a companion the optional call does nothing and the promise still resolves.
    await targetCompanion()?.open();
  }
  // Returns the handler that closes the visible local view, or null if there is none. Keep its
  // order in line with the returns below, or the back step would close a view other than the one
  // on display.
  function stepBack(): (() => void) | null {
    if (screen.busy) return null;
    if (isHelpShown) return () => setHelpShown(false);
    if (runHere.isShown) return runHere.hide;
    return isScannerShown ? () => setScannerShown(false) : null;
  }
  // Must stay above the early returns, since React needs the same hooks in the same order on every
  // render.
  useStepBack(stepBack());
  // Builds a press handler; begin and the action run only when that handler is called.
  const after = (action: () => void) => () => {
    begin();
    action();
  };
  const leaveScannerFor = (action: () => void) =>
    after(() => {
      // The scanner is tested before showCloudZoda, so if this flag stayed on, the scanner would
      // still cover the code field after onCloud.
      setScannerShown(false);
      action();
    });

  if (screen.busy) {
    return (
      <>
        <ZanvoMark />
        <PairingProgress
          channel={screen.channel}
          status={screen.status}
          verificationZoda={screen.pairingVerificationZoda}
          onCancel={screen.onCancel}
        />
      </>
    );
  }
  if (isHelpShown) return <HelpView onClose={() => setHelpShown(false)} />;
  if (runHere.isShown) return <RunHereInstallView install={runHere} />;
  if (isScannerShown) {
    // A scanned code is known only on arrival, so onCode builds its handler then and calls it at
    // once. Cancel has no action of its own, but still runs begin and closes the scanner.
    return (
      <PairingScanView
        onCode={(code) => leaveScannerFor(() => screen.onScanZoda(code))()}
        onTypeCode={leaveScannerFor(screen.onCloud)}
        onWifi={leaveScannerFor(screen.onWifi)}
        onCancel={leaveScannerFor(() => undefined)}
      />
    );
  }
  if (screen.showCloudZoda) {
    return (
      <PairingCodeView
        code={screen.cloudPairZoda}
        notice={notice}
        error={error}
        onChangeCode={screen.onChangeCloudZoda}
        onRedeem={after(screen.onRedeemCloud)}
        onClose={after(screen.onCloseCloud)}
      />
    );
  }
  // Help is the one option here that skips begin, as it starts no pairing.
  return (
    <OptionsView
      runHere={runHere}
      onScan={after(() => setScannerShown(true))}
      onWifi={after(screen.onWifi)}
      onCode={after(screen.onCloud)}
      onHelp={() => setHelpShown(true)}
    >
      {notice ? <SetupNotice message={notice} /> : null}
      {error ? <SetupNotice tone="error" message={error} /> : null}
      {screen.showBack ? (
        <BackArrow label="Back to accounts" onPress={after(screen.onCancel)} />
      ) : null}
    </OptionsView>
  );
}

function OptionsView({
  runHere,
  onScan,
  onWifi,
  onCode,
  onHelp,
  children,
}: {
  readonly runHere: RunHereInstall;
  readonly onScan: () => void;
  readonly onWifi: () => void;
  readonly onCode: () => void;
  readonly onHelp: () => void;
  /**
   * Notices and the back arrow, placed last in the card.
   */
  readonly children: ReactNode;
}): ReactElement {
  const { borderStrong } = useZodaTheme();
  return (
    <ConnectCard
      title="Connect this device"
      copy={
        <Text>
          {"On your computer, open Zanvo and choose\n"}
          <ConnectDevicePath />.
        </Text>
      }
    >
      <ConnectionIllustration />
      <View style={styles.buttons}>
        <PrimaryButton label="Scan QR code" onPress={onScan} testID="mobile-pairing-scan-qr" />
        <Button
          variant="ghost"
          size="sm"
          label="Run here"
          onPress={runHere.open}
          testID="mobile-run-here"
          style={styles.centred}
        />
      </View>
      {runHere.message ? <SetupNotice tone="error" message={runHere.message} /> : null}
      <View style={styles.otherWays}>
        <LinkButton label="Pair using Wi‑Fi" onPress={onWifi} testID="mobile-pairing-wifi" />
        <View style={[styles.divider, { backgroundColor: borderStrong }]} />
        <LinkButton label="Pair using code" onPress={onCode} testID="mobile-pairing-cloud" />
      </View>
      <LinkButton
        label="Need a hand?"
        accessibilityLabel="Get help connecting this device"
        onPress={onHelp}
      />
      {children}
    </ConnectCard>
  );
}

function HelpView({ onClose }: { readonly onClose: () => void }): ReactElement {
  const { info } = useZodaTheme();
  const openComputer = (
    <Text>
      {"Open "}
      <ConnectDevicePath />
      {" on your computer."}
    </Text>
  );
  // The const assertion keeps each entry a pair, so the destructuring below gets exact types. The
  // number doubles as the React key and must stay unique.
  const steps = [
    ["1. ", openComputer],
    ["2. ", "Scan the pairing QR code, or use Wi‑Fi or the 10-character code as a backup."],
    ["3. ", "Compare the verification code, then approve on the computer."],
  ] as const;
  return (
    <ConnectCard
      title="Connect from your computer"
      copy="Keep Zanvo open and unlocked on the computer you want to connect to this device."
    >
      <View style={styles.steps}>
        {steps.map(([number, text]) => (
          <Text key={number} style={[setupText.copy, styles.step]}>
            <Text style={[styles.stepNumber, { color: info }]}>{number}</Text>
            {text}
          </Text>
        ))}
      </View>
      <PrimaryButton label="Got it" accessibilityLabel="Close connection help" onPress={onClose} />
    </ConnectCard>
  );
}

/**
 * The divider has a height of its own because its row centres items instead of stretching them.
 */
const styles = StyleSheet.create({
  centred: { alignSelf: "center" },
  buttons: { alignSelf: "stretch", gap: SPACING.sm },
  otherWays: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    justifyContent: "center",
  },
  divider: { width: 1, height: 16 },
  steps: { alignSelf: "stretch", gap: SPACING.md },
  step: { textAlign: "left" },
  stepNumber: { fontWeight: "600" },
});
