import { useKeyboardHeight } from "@zanvo/zoda/platform/keyboard";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { themedStyles } from "@zanvo/zoda/ui/controls/styles/themedStyles";
import { ZODA_THEME } from "@zanvo/zoda/ui/theme/zodaTheme";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement, ReactNode } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { StartupPageFooter } from "../startup/startupFooter";

const COLUMN_WIDTH = 354;
/** Tall enough for most pages plus a notice, so that a new notice does not shift the buttons. */
const COLUMN_HEIGHT = 560;
const SPACE_ABOVE = 68;
const SPACE_BELOW = SPACING["4xl"];
const FOOTER_HEIGHT = 66;

/** A centred page whose content stays reachable while the keyboard is open. */
export function SetupPage({
  children,
  testID,
}: {
  readonly children: ReactNode;
  readonly testID?: string;
}): ReactElement {
  const { background } = useZodaTheme();
  const { height } = useWindowSize();
  const keyboardHeight = useKeyboardHeight();
  const room = height - keyboardHeight - SPACE_ABOVE - SPACE_BELOW - FOOTER_HEIGHT;
  const minHeight = Math.max(0, Math.min(COLUMN_HEIGHT, room));
  return (
    <View style={[styles.page, { backgroundColor: background, paddingBottom: keyboardHeight }]}>
      <ScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={styles.content}>
        <View testID={testID} style={styles.main}>
          <View style={[styles.column, { minHeight }]}>{children}</View>
        </View>
        <StartupPageFooter />
      </ScrollView>
    </View>
  );
}

/** Text styles of the setup pages. */
export const setupText = themedStyles(() =>
  StyleSheet.create({
    title: {
      ...Typography.text(FONT_SIZES.display, "semiBold"),
      lineHeight: 36,
      color: ZODA_THEME.textBright,
      textAlign: "center",
    },
    copy: {
      ...Typography.text(FONT_SIZES.body),
      lineHeight: 22,
      color: ZODA_THEME.muted,
      textAlign: "center",
      // Without this a long word, such as a URL in an error, would overflow the page.
      maxWidth: "100%",
    },
    strong: { color: ZODA_THEME.textBright },
  }),
);

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { flexGrow: 1 },
  main: {
    flexGrow: 1,
    justifyContent: "center",
    paddingTop: SPACE_ABOVE,
    paddingHorizontal: SPACING["4xl"],
    paddingBottom: SPACE_BELOW,
  },
  column: {
    width: "100%",
    maxWidth: COLUMN_WIDTH,
    alignSelf: "center",
    alignItems: "center",
    gap: SPACING.xl,
  },
});
