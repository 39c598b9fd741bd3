/** The line under a message: time, tokens, and the host's metadata and accessories. */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { useReducedMotionPreference } from "@zanvo/zoda/ui/motion/reducedMotion";
import { type ReactElement, type ReactNode, useEffect, useState } from "react";
import { Animated, Text, View } from "react-native";
import { useAgentUiTheme } from "../runtime/agentUiTheme";
import type { AgentMessageFooterParts } from "./footerParts";
import { agentMessageFrameStyles as styles } from "./messageFrameStyles";

const REVEAL_MS = 180;
/**
 * The footer starts 8 to the left of its place and slides right.
 */
const REVEAL_OFFSET = -8;

export interface MessageFooterSlots {
  readonly footerMetadata?: string | null;
  /**
   * Both ids go on the metadata's text element, so they appear only when there is metadata to
   * show.
   */
  readonly footerMetadataNativeId?: string;
  readonly footerMetadataTestId?: string;
  /** Follows the footer's texts. */
  readonly footerLeadingAccessory?: ReactNode;
  /** Sits at the far end. */
  readonly footerAccessory?: ReactNode;
}

/**
 * Tokens are written inside the time's text, so they show only along with a timestamp. The
 * metadata and the leading accessory each bring their own separating dot, and only when something
 * stands before them.
 */
export function RevealedMessageFooter({
  parts: { timestampLabel, timestampTitle, tokensLabel },
  footerMetadata,
  footerMetadataNativeId,
  footerMetadataTestId,
  footerLeadingAccessory,
  footerAccessory,
}: MessageFooterSlots & { readonly parts: AgentMessageFooterParts }): ReactElement {
  const { colors, typography } = useAgentUiTheme();
  const reveal = useReveal();
  const secondary = { color: colors.textSecondary };
  const timeStyle = [typography.body, styles.messageTimestamp, secondary];
  // A screen reader gets the full date in place of the relative label, as in "Sent …, 1.2k
  // tokens". Without a title there is no label, and the visible text is read instead.
  const spokenTokens = tokensLabel ? `, ${tokensLabel} tokens` : "";
  return (
    <View style={styles.messageFooter}>
      <Animated.View style={[styles.messageFooterReveal, reveal]}>
        <View style={styles.messageFooterLeading}>
          {timestampLabel ? (
            <Text
              numberOfLines={1}
              aria-label={timestampTitle ? `Sent ${timestampTitle}${spokenTokens}` : undefined}
              style={timeStyle}
            >
              {tokensLabel ? `${timestampLabel} · ${tokensLabel} tok` : timestampLabel}
            </Text>
          ) : null}
          {footerMetadata ? (
            <Text
              numberOfLines={1}
              id={footerMetadataNativeId}
              testID={footerMetadataTestId}
              style={[typography.body, styles.messageFooterMetadata, secondary]}
            >
              {timestampLabel ? `\u00A0· ${footerMetadata}` : footerMetadata}
            </Text>
          ) : null}
          {footerLeadingAccessory ? (
            <View style={styles.messageFooterLeadingAccessory}>
              {timestampLabel || footerMetadata ? (
                <Text aria-hidden style={timeStyle}>
                  {"\u00A0·\u00A0"}
                </Text>
              ) : null}
              {footerLeadingAccessory}
            </View>
          ) : null}
        </View>
        {footerAccessory ? (
          <View style={styles.messageFooterAccessory}>{footerAccessory}</View>
        ) : null}
      </Animated.View>
    </View>
  );
}

/**
 * Fades and slides the footer in when it mounts.
 */
function useReveal() {
  const isReduced = useReducedMotionPreference();
  // The initializer runs once, so later renders, such as those for a new time label, keep the same
  // value and do not replay the reveal. One value drives both effects: at 0.5 the opacity is 0.5
  // and the offset -4.
  const [{ opacity, transform }] = useState(() => {
    const progress = new Animated.Value(0);
    const translateX = progress.interpolate({
      inputRange: [0, 1],
      outputRange: [REVEAL_OFFSET, 0],
    });
    return { opacity: progress, transform: [{ translateX }] };
  });
  useEffect(() => {
    // Jumps straight to the final state; the offset follows, since it is derived from the same
    // value. Nothing was started, so no cleanup is returned.
    if (isReduced) return opacity.setValue(1);
    // The native driver can animate opacity and transforms, the only two properties used here.
    const animation = Animated.timing(opacity, {
      toValue: 1,
      duration: REVEAL_MS,
      useNativeDriver: isNativeBuild,
    });
    animation.start();
    // Runs on unmount and also when the preference changes; if motion becomes reduced midway, the
    // next run of the effect puts the footer in its final place.
    return () => animation.stop();
  }, [isReduced, opacity]);
  return { opacity, transform };
}
