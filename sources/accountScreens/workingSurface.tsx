/*
 * Fills the page with the theme's background and a centred, labelled loading indicator. It has no
 * state, timeout or way to cancel, so the caller must replace it when the work ends.
 */
import {
  StartupCenter,
  ZanvoStartupLoadingIndicator,
} from "@zanvo/zoda/startupVisuals/startupVisuals";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";

/** The full-screen loading page. */
export function WorkingSurface({ label }: { readonly label: string }): ReactElement {
  const { background } = useZodaTheme();
  return (
    <View style={[styles.surface, { backgroundColor: background }]}>
      <StartupCenter>
        <ZanvoStartupLoadingIndicator label={label} labelStyle={styles.label} />
      </StartupCenter>
    </View>
  );
}

/**
 * flex and alignSelf together fill both axes of a flex parent.
 */
const styles = StyleSheet.create({
  surface: { flex: 1, alignSelf: "stretch" },
  label: Typography.text(FONT_SIZES.sm),
});
