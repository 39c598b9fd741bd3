/** The button and the text styles from which the composer's pieces are built. */
import { ControlPressable, type ControlPressableProps } from "@zanvo/zoda/ui/controls/interaction";
import { type ReactElement, type ReactNode, useMemo } from "react";
import { type StyleProp, StyleSheet, type ViewStyle } from "react-native";
import { useAgentUiTheme } from "../runtime/agentUiTheme";

export interface ComposerButtonProps extends Omit<ControlPressableProps, "style" | "children"> {
  readonly label: string;
  readonly pressedOpacity?: number;
  readonly style?: StyleProp<ViewStyle>;
  readonly children?: ReactNode;
}

/** A labelled button that centres its content and dims while pressed. */
export function ComposerButton({
  label,
  pressedOpacity = 0.7,
  style,
  ...pressable
}: ComposerButtonProps): ReactElement {
  return (
    <ControlPressable
      role="button"
      aria-label={label}
      {...pressable}
      style={({ pressed }) => [styles.button, style, pressed && { opacity: pressedOpacity }]}
    />
  );
}

/** The theme's type in each of its text colours. */
export function useComposerText() {
  const { colors, typography } = useAgentUiTheme();
  return useMemo(
    () => ({
      primary: { ...typography.body, color: colors.text },
      secondary: { ...typography.body, color: colors.textSecondary },
      accent: { ...typography.body, color: colors.accent },
      warning: { ...typography.body, color: colors.warning },
      danger: { ...typography.body, color: colors.danger },
      label: { ...typography.label, color: colors.textSecondary },
    }),
    [colors, typography],
  );
}

const styles = StyleSheet.create({
  button: { flexDirection: "row", alignItems: "center", justifyContent: "center" },
});
