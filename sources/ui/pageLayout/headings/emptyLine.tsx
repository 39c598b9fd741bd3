/*
 * Wraps its children in size 13 text in the theme's muted colour, with padding above and below
 * that keeps the line from sitting tight against what surrounds it.
 */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet } from "react-native";
import { ControlText } from "../../controls/text/controlText";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";

/** One muted line in place of an empty list. */
export function EmptyLine({
  children,
  testID,
}: {
  readonly children?: ReactNode;
  readonly testID?: string;
}): ReactElement {
  return (
    <ControlText size={13} color={useZodaTheme().muted} testID={testID} style={styles.line}>
      {children}
    </ControlText>
  );
}

const styles = StyleSheet.create({ line: { paddingVertical: SPACING.sm } });
