/*
 * Shows a running pairing in one of two stages. Until a verification code exists, it displays an
 * illustration and a status card worded for the channel; after that, the code to compare and a
 * note that approval is pending. The component keeps no state, so the props alone pick the stage,
 * and titleOf and copyOf test them in the same order to keep heading and text in step. Cancelling
 * is possible in both stages.
 */
import { CometSpinner } from "@zanvo/zoda/startupVisuals/startupVisuals";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import { setupText } from "../accounts/setupPage";
import { LinkButton } from "../accounts/setupPieces";
import { StatusCard } from "../accounts/statusCard";
import { ConnectionIllustration } from "./connectionIllustration";

/** How the phone finds the computer; null for a pairing link. */
export type PairingChannel = "wifi" | "cloud" | null;

export interface PairingProgressProps {
  readonly channel: PairingChannel;
  /**
   * Detail line of the status card; it is not shown once there is a verification code.
   */
  readonly status: string | null;
  /** The code that both devices show while waiting for approval on the computer. */
  readonly verificationZoda: string | null;
  /**
   * Only reports the press; the view stays until the parent stops rendering it.
   */
  readonly onCancel: () => void;
}

/**
 * Has an entry for each channel except null, which falls back to "Connecting" at the point of use.
 * A new channel needs an entry here as well.
 */
const STATUS_HEADINGS = { wifi: "Searching on Wi‑Fi", cloud: "Checking the pairing code" } as const;

export function PairingProgress({
  channel,
  status,
  verificationZoda,
  onCancel,
}: PairingProgressProps): ReactElement {
  const { info } = useZodaTheme();
  // The title is held to one line and may shrink to 0.76 of its size before it is cut off.
  return (
    <View testID="mobile-pairing-progress" style={styles.card}>
      <View style={styles.heading}>
        <Text
          role="heading"
          numberOfLines={1}
          adjustsFontSizeToFit
          minimumFontScale={0.76}
          style={setupText.title}
        >
          {titleOf(channel, verificationZoda)}
        </Text>
        <Text style={setupText.copy}>{copyOf(channel, verificationZoda)}</Text>
      </View>
      {verificationZoda ? (
        <VerificationCode code={verificationZoda} />
      ) : (
        <>
          <ConnectionIllustration />
          <StatusCard
            icon="link"
            heading={channel ? STATUS_HEADINGS[channel] : "Connecting"}
            text={status}
          >
            <CometSpinner size={18} color={info} />
          </StatusCard>
        </>
      )}
      <LinkButton label="Cancel pairing" onPress={onCancel} testID="mobile-pairing-cancel" />
    </View>
  );
}

/**
 * The verification code outranks the channel. Without a code, "wifi" gives "Finding your computer"
 * and null gives "Connecting this device".
 */
function titleOf(channel: PairingChannel, verificationZoda: string | null): string {
  if (verificationZoda) return "Check the code matches";
  return channel ? "Finding your computer" : "Connecting this device";
}

/**
 * Uses the same order of tests as titleOf; change both together, or the text could describe
 * another stage than the title. The line breaks are part of the strings.
 */
function copyOf(channel: PairingChannel, verificationZoda: string | null): string {
  if (verificationZoda)
    return "Compare this code on your computer,\nthen approve the request there.";
  if (channel) return "Keep Zanvo open on the computer\nthat created this pairing code.";
  return "On the unlocked computer, approve this device when prompted.";
}

/**
 * The box is a single accessible element, so a screen reader speaks its label instead of the two
 * texts separately. The waiting row is a polite live region outside the box, so it is announced
 * without interrupting that.
 */
function VerificationCode({ code }: { readonly code: string }): ReactElement {
  const { card, info, muted, textBright } = useZodaTheme();
  return (
    <>
      <View
        accessible
        aria-label={`Verification code ${code}`}
        style={[styles.codeBox, { backgroundColor: card }]}
      >
        <Text style={[styles.codeHeading, { color: muted }]}>Verification code</Text>
        <Text style={[styles.code, { color: textBright }]}>{code}</Text>
      </View>
      <View aria-live="polite" style={styles.waiting}>
        <CometSpinner size={16} color={info} />
        <Text style={setupText.copy}>Waiting for approval…</Text>
      </View>
    </>
  );
}

/**
 * In codeHeading, lineHeight comes after the spread so that it wins over a value from the
 * typography helper.
 */
const styles = StyleSheet.create({
  card: { width: "100%", alignItems: "center", gap: SPACING["3xl"] },
  heading: { alignSelf: "stretch", alignItems: "center", gap: SPACING.sm },
  codeBox: {
    alignSelf: "stretch",
    alignItems: "center",
    gap: SPACING.sm,
    borderRadius: RADIUS.card,
    padding: SPACING.xl,
  },
  codeHeading: { ...Typography.text(FONT_SIZES.sm), lineHeight: 20 },
  code: {
    ...Typography.text(FONT_SIZES.display, "semiBold"),
    // A narrow phone shows the two halves below each other.
    textAlign: "center",
    letterSpacing: 6,
    // Cancels the letter spacing after the last character, to keep the code centred.
    marginRight: -6,
  },
  waiting: { flexDirection: "row", alignItems: "center", gap: SPACING.m },
});
