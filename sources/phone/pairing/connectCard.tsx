/*
 * Lays out a mark, a heading, a text and the caller's children in one centred column, so callers
 * bring only words and controls. `ConnectDevicePath` is a piece of strong text that can sit inside
 * `copy`.
 */
import { ZanvoMark } from "@zanvo/zoda/startupVisuals/zanvoMark";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { setupText } from "../accounts/setupPage";

/** The shared layout of the connect screen's views. */
export function ConnectCard({
  title,
  copy,
  children,
  testID,
}: {
  readonly title: string;
  /**
   * Rendered within a `Text`, so it takes strings and nested `Text` elements, such as
   * `ConnectDevicePath` in the middle of a sentence.
   */
  readonly copy: ReactNode;
  readonly children: ReactNode;
  readonly testID?: string;
}): ReactElement {
  return (
    <View testID={testID} style={styles.card}>
      <ZanvoMark />
      <View style={styles.heading}>
        <Text role="heading" style={setupText.title}>
          {title}
        </Text>
        <Text style={setupText.copy}>{copy}</Text>
      </View>
      {children}
    </View>
  );
}

/** The menu path on the computer where pairing starts. */
export function ConnectDevicePath(): ReactElement {
  return <Text style={setupText.strong}>Account → Connect a device</Text>;
}

const styles = StyleSheet.create({
  card: { width: "100%", alignItems: "center", gap: SPACING.xl },
  heading: { alignItems: "center", gap: SPACING.sm },
});
