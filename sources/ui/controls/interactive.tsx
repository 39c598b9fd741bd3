import type { ReactElement } from "react";
import type { AccessibilityState } from "react-native";
import { interactiveDataSet } from "../motion/motionPrimitives";
import { ZODA_THEME } from "../theme/zodaTheme";
import { useZodaTheme } from "../theme/zodaThemeHooks";
import type { ButtonColors } from "./buttons/buttons";
import { ControlPressable, type ControlPressableProps } from "./interaction";
import { type ControlInteractionState, isActiveState } from "./text/controlText";

export interface InteractiveProps extends ControlPressableProps {
  /** Fills the control on hover; "soft" uses a fainter colour. */
  readonly hoverFill?: boolean | "soft";
  readonly dataSet?: Readonly<Record<string, string>>;
  /** Another way to give the `aria-*` states. Only the property `disabled` disables the control. */
  readonly accessibilityState?: AccessibilityState;
}

/** An unstyled pressable for cases that no other control covers. */
export function Interactive({
  hoverFill = false,
  dataSet,
  style,
  ...pressable
}: InteractiveProps): ReactElement {
  const palette = useZodaTheme();
  const { selected, checked, expanded, busy } = pressable.accessibilityState ?? {};
  const hoverColor = hoverFill === "soft" ? palette.hoverSoft : palette.hover;
  return (
    <ControlPressable
      aria-selected={selected}
      aria-checked={checked}
      aria-expanded={expanded}
      aria-busy={busy}
      {...pressable}
      {...{ dataSet: { ...dataSet, ...interactiveDataSet() } }}
      style={(state) => [
        typeof style === "function" ? style(state) : style,
        hoverFill && state.hovered && !pressable.disabled && { backgroundColor: hoverColor },
      ]}
    />
  );
}

/** Colours for a custom pressable that should look like a ghost button. */
export function buttonColors(_variant: "ghost", state: ControlInteractionState): ButtonColors {
  return isActiveState(state)
    ? { bg: ZODA_THEME.hover, fg: ZODA_THEME.text }
    : { bg: "transparent", fg: ZODA_THEME.textSubtle };
}
