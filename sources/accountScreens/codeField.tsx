/*
 * Renders a labelled text input for a short code. The caller's props are spread after the
 * auto-correct and auto-complete defaults, which they can override, but before the accessible
 * name, placeholder colour, focus handlers and style, which they can't. A focus flag held here
 * picks the border colour.
 */
import { frameShowsFocus } from "@zanvo/zoda/ui/controls/fields/textFields";
import { FormControl } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { touchHeight } from "@zanvo/zoda/ui/tokens/phoneDensity";
import { RADIUS } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import { type ReactElement, useState } from "react";
import { StyleSheet, TextInput, type TextInputProps } from "react-native";

/**
 * The style and focus handlers are left out because the field sets its own, which would silently
 * replace the caller's.
 */
export interface CodeFieldProps extends Omit<TextInputProps, "style" | "onFocus" | "onBlur"> {
  readonly label: string;
}

/** An input for a short code, with wide letter spacing so that it is easy to compare. */
export function CodeField({
  label,
  accessibilityLabel = label,
  ...input
}: CodeFieldProps): ReactElement {
  const { text, muted, inputSurface, accent } = useZodaTheme();
  // Only colours the border. Its width stays 2 and it turns transparent on blur, so the text
  // doesn't shift when the focus changes.
  const [isFocused, setIsFocused] = useState(false);
  return (
    <FormControl label={label}>
      <TextInput
        autoCorrect={false}
        autoComplete="off"
        {...input}
        aria-label={accessibilityLabel}
        placeholderTextColor={muted}
        onFocus={() => setIsFocused(true)}
        onBlur={() => setIsFocused(false)}
        style={[
          styles.input,
          frameShowsFocus,
          {
            color: text,
            backgroundColor: inputSurface,
            borderColor: isFocused ? accent : "transparent",
          },
        ]}
      />
    </FormControl>
  );
}

const styles = StyleSheet.create({
  input: {
    ...Typography.text(FONT_SIZES.xl),
    height: touchHeight(52),
    letterSpacing: 6,
    textAlign: "center",
    borderWidth: 2,
    borderRadius: RADIUS.control,
    paddingHorizontal: 12,
    paddingVertical: 0,
  },
});
