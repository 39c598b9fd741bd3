import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { frameShowsFocus } from "@zanvo/zoda/ui/controls/fields/textFields";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import { type ReactElement, useEffect, useRef } from "react";
import { type StyleProp, StyleSheet, Text, type TextStyle } from "react-native";

export interface StepHeadingProps {
  readonly title: string;
  readonly style?: StyleProp<TextStyle>;
}

/**
 * The title of a setup step. The button that led here has gone, and the keyboard focus with it, so the new
 * title takes it: a screen reader then reads the step from its beginning.
 */
export function StepHeading({ title, style }: StepHeadingProps): ReactElement {
  const { textBright } = useZodaTheme();
  const heading = useRef<Text>(null);
  useEffect(() => {
    const document = pageWindow()?.document;
    // A field that takes the focus by itself keeps it.
    if (document && document.activeElement === document.body) focus(heading.current);
  }, []);
  return (
    <Text
      ref={heading}
      role="heading"
      {...(pageWindow() && { tabIndex: -1 })}
      style={[styles.title, frameShowsFocus, { color: textBright }, style]}
    >
      {title}
    </Text>
  );
}

/** In a browser, a text is an element of the page. */
function focus(text: unknown): void {
  if (text instanceof HTMLElement) text.focus();
}

const styles = StyleSheet.create({
  title: { ...Typography.text(FONT_SIZES.display, "semiBold"), textAlign: "center" },
});
