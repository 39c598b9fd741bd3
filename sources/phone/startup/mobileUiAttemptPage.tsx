/*
 * Turns the state of the start-up hook into one of three pages: a download offer, a failure or the
 * progress of the running attempt. The buttons call back into that hook, whose state change then
 * selects the next page. The sole state kept here is whether the technical details are open. The
 * offer and the failure share one layout and the same way back to the accounts.
 */
import { useStepBack } from "@zanvo/zoda/accountScreens/useStepBack";
import { MobileUiDownloadStatus } from "@zanvo/zoda/mobileUi/mobileUiDownloadStatus";
import { plainErrorMessage } from "@zanvo/zoda/mobileUi/plainErrorMessage";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import {
  StartupCenter,
  ZanvoStartupLoadingIndicator,
} from "@zanvo/zoda/startupVisuals/startupVisuals";
import { Button } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import { type ReactElement, type ReactNode, useState } from "react";
import { ScrollView, StyleSheet, Text, View } from "react-native";
import { SetupPage, setupText } from "../accounts/setupPage";
import { PrimaryButton } from "../accounts/setupPieces";
import { BootstrapProgressBar } from "./bootstrapProgressBar";
import type { MobileUiBootstrap } from "./mobileUiBootstrap";
import { StartupPageFooter } from "./startupFooter";

/** An error this short that is already shown verbatim gets no "Technical details" section. */
const SHORT_ERROR_LENGTH = 60;

/** The page shown while the mobile UI opens, or after it failed to. */
export function MobileUiAttemptPage({
  bootstrap,
}: {
  readonly bootstrap: MobileUiBootstrap;
}): ReactElement {
  const { error, isDownloadOffered } = bootstrap;
  // Checked before the error, so an offer wins if both are set.
  if (isDownloadOffered) return <DownloadOffer {...bootstrap} />;
  // Compares with null, so that an error with an empty message still shows the failure page.
  // Passing the error again narrows its type to string.
  if (error !== null) return <Failure {...bootstrap} error={error} />;
  return <Opening {...bootstrap} />;
}

/**
 * Shows the indeterminate bar until the download reports progress, then swaps it for the
 * download's own status with a cancel button. The status text is a polite live region, so a screen
 * reader announces changes without interrupting.
 */
function Opening({ status, download }: MobileUiBootstrap): ReactElement {
  const { background } = useZodaTheme();
  const { height } = useWindowSize();
  return (
    <ScrollView style={{ backgroundColor: background }} contentContainerStyle={styles.page}>
      <StartupCenter pageHeight={height}>
        <ZanvoStartupLoadingIndicator size={60} />
        <Text role="heading" style={setupText.title}>
          Opening Zanvo Zoda…
        </Text>
        <Text aria-live="polite" style={setupText.copy}>
          {status}
        </Text>
        {download.progress ? (
          <MobileUiDownloadStatus progress={download.progress} onCancel={download.cancel} />
        ) : (
          <BootstrapProgressBar />
        )}
      </StartupCenter>
      <StartupPageFooter />
    </ScrollView>
  );
}

/**
 * Shown after an attempt ended as "cancelled". The download button records the user's consent and
 * starts a new attempt, which then does not ask again.
 */
function DownloadOffer({ confirmDownload, backToAccounts }: MobileUiBootstrap): ReactElement {
  return (
    <Message
      title="Download Zanvo Zoda"
      text="The app is not on this phone yet. Download it to open this account."
    >
      <PrimaryButton label="Download" onPress={confirmDownload} />
      <BackToAccounts onPress={backToAccounts} />
    </Message>
  );
}

function Failure({
  error,
  retry,
  backToAccounts,
}: MobileUiBootstrap & { readonly error: string }): ReactElement {
  // The raw error is kept beside the plain one. Details appear if the raw text is longer than 60
  // characters or was reworded: a verbatim error of 60 characters gets none, one of 61 does, and
  // so does a short "fetch failed" that is shown in other words.
  const plainError = plainErrorMessage(error);
  return (
    <Message title="Mobile app unavailable" text={plainError}>
      <PrimaryButton label="Try again" onPress={retry} />
      <BackToAccounts onPress={backToAccounts} />
      {error.length > SHORT_ERROR_LENGTH || error !== plainError ? (
        <TechnicalDetails text={error} />
      ) : null}
    </Message>
  );
}

function TechnicalDetails({ text }: { readonly text: string }): ReactElement {
  const { border, muted } = useZodaTheme();
  // Closed at first. A retry replaces the failure page with the opening page, which unmounts this
  // section, so it is closed again after the next failure.
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <View style={[styles.divider, { backgroundColor: border }]} />
      <Button
        variant="ghost"
        size="sm"
        label="Technical details"
        icon={isOpen ? "collapse-all" : "expand-all"}
        accessibilityState={{ expanded: isOpen }}
        onPress={() => setOpen(!isOpen)}
        style={styles.centred}
      />
      {isOpen ? (
        <Text selectable style={[styles.details, { color: muted }]}>
          {text}
        </Text>
      ) : null}
    </>
  );
}

function BackToAccounts({ onPress }: { readonly onPress: () => void }): ReactElement {
  // Gives the system's back action the same effect as the button, so both leave the account in the
  // same way.
  useStepBack(onPress);
  return (
    <Button
      variant="ghost"
      size="sm"
      label="Back to accounts"
      onPress={onPress}
      style={styles.centred}
    />
  );
}

/**
 * The text has the alert role, so a screen reader announces it when the page appears. The
 * children, such as buttons, follow below it.
 */
function Message({
  title,
  text,
  children,
}: {
  readonly title: string;
  readonly text: string;
  readonly children: ReactNode;
}): ReactElement {
  return (
    <SetupPage>
      <Text role="heading" style={setupText.title}>
        {title}
      </Text>
      <Text role="alert" style={setupText.copy}>
        {text}
      </Text>
      {children}
    </SetupPage>
  );
}

const styles = StyleSheet.create({
  page: { flexGrow: 1, gap: SPACING.xl },
  centred: { alignSelf: "center" },
  divider: { width: "100%", height: 1 },
  details: { ...Typography.text(FONT_SIZES.sm), lineHeight: 20, width: "100%" },
});
