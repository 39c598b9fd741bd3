/*
 * Renders a short text that acts when pressed, in a form chosen by its surroundings. The props
 * shared by both forms are gathered in one object, then a notice gets a button and any other place
 * gets a link whose colour follows the press state and the theme.
 */
import type { ReactElement } from "react";
import { ControlButton } from "../../controls/buttons/buttons";
import { ControlPressable } from "../../controls/interaction";
import { useNoticeAction, useUnifiedLook } from "../../controls/styles/controlScopes";
import {
  type ControlInteractionState,
  ControlText,
  controlHugStyle,
  isActiveState,
} from "../../controls/text/controlText";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { touchHitSlop } from "../../tokens/phoneDensity";

export const LINK_HIT_SLOP = touchHitSlop(20);

export interface TextActionProps {
  readonly label: string;
  readonly onPress: () => void;
  readonly chevron?: boolean;
  readonly accessibilityLabel?: string;
  readonly disabled?: boolean;
  readonly testID?: string;
}

/** A link-style text button. Inside a notice it becomes a small button like the notice's other actions. */
export function TextAction({
  label,
  onPress,
  chevron = false,
  accessibilityLabel = label,
  disabled = false,
  testID,
}: TextActionProps): ReactElement {
  const palette = useZodaTheme();
  const isUnified = useUnifiedLook();
  // The wrapper calls `onPress` without arguments, so the caller's handler never receives the
  // press event.
  const control = { accessibilityLabel, disabled, testID, onPress: () => onPress() };
  // This returns early inside a notice, so any new hook has to go above it.
  if (useNoticeAction())
    return <ControlButton {...control} label={label} variant="secondary" size="sm" />;

  // Disabled wins over everything else. Only the unified look reacts to the interaction state;
  // otherwise the accent colour stays fixed.
  const colorIn = (state: ControlInteractionState): string => {
    if (disabled) return palette.textTertiary;
    if (!isUnified) return palette.accentText;
    return isActiveState(state) ? palette.text : palette.muted;
  };
  return (
    <ControlPressable {...control} role="link" hitSlop={LINK_HIT_SLOP} style={controlHugStyle()}>
      {(state) => (
        <ControlText size={13} color={colorIn(state)}>
          {chevron ? `› ${label}` : label}
        </ControlText>
      )}
    </ControlPressable>
  );
}
