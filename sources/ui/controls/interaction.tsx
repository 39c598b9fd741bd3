import { isNativeBuild } from "@zanvo/zoda/platform/target";
import type { KeyboardEvent, ReactElement, ReactNode, Ref } from "react";
import {
  type GestureResponderEvent,
  Pressable,
  type PressableProps,
  type StyleProp,
  type View,
  type ViewStyle,
} from "react-native";
import {
  type ControlInteractionState,
  useControlAppearance,
  useControlTargetRef,
} from "./text/controlText";

/**
 * How controls answer a pointer and a keyboard, decided here for all of them. Whatever can be pressed is a
 * `ControlPressable`:
 *
 * - Its style and content may be functions of the state {hovered, pressed}. Touch screens never hover.
 * - Reached by keyboard, it shows the focus ring, just outside its edge. A control that fills a clipping
 *   container draws it inside with `outlineOffset: -2`.
 * - Enter and Space press it, whatever its role; a link takes Enter alone.
 * - Its states are `aria-*` properties (`aria-selected`, `aria-checked`, `aria-expanded`, `aria-busy`):
 *   browsers know no `accessibilityState`.
 *
 * Escape, Tab inside a modal and the way of the focus between overlays: see `overlays/overlayFocus`.
 */
export interface ControlPressableProps
  extends Omit<PressableProps, "accessibilityState" | "children" | "onPress" | "style"> {
  readonly ref?: Ref<View>;
  readonly onPress?: (event: GestureResponderEvent) => void;
  readonly children?: ReactNode | ((state: ControlInteractionState) => ReactNode);
  readonly style?:
    | StyleProp<ViewStyle>
    | ((state: ControlInteractionState) => StyleProp<ViewStyle>);
  /** The tooltip in a browser. */
  readonly title?: string;
  readonly "aria-current"?: "page" | boolean;
}

export function ControlPressable({
  ref,
  title,
  style,
  ...pressable
}: ControlPressableProps): ReactElement {
  const focus = useControlAppearance().focus();
  // A button has no value in a browser, so it is read with the hint.
  const hint = [pressable["aria-valuetext"], pressable.accessibilityHint]
    .filter(Boolean)
    .join(". ");
  return (
    <Pressable
      {...pressable}
      {...controlAttributes(pressable)}
      ref={useControlTargetRef(ref, title ?? "", hint)}
      style={(state) => [held, focus, typeof style === "function" ? style(state) : style]}
    />
  );
}

/** In a browser, a press on a disabled control would otherwise reach what lies behind it. */
const held = { pointerEvents: "auto" } as const;

/** What only browsers need of a control beside its ordinary properties; nothing on the phone. */
export function controlAttributes(control: ControlPressableProps): object {
  if (isNativeBuild) return {};
  const { disabled, onPress, role = control.accessibilityRole } = control;
  return {
    ...browserSelection(role, control),
    onKeyDown: (event: KeyboardEvent) => {
      const press = () => onPress?.(event as unknown as GestureResponderEvent);
      if (disabled) return;
      if (role !== "link") handleControlSpace(event, press);
      else if (event.key === "Enter" && isOwnLinkKey(event)) press();
    },
  };
}

/** A link with an address is pressed by the browser. */
function isOwnLinkKey({ currentTarget, target, repeat }: KeyboardEvent): boolean {
  return target === currentTarget && currentTarget.tagName !== "A" && !repeat;
}

/** "Selected" is for tabs and options there: a selected button is a pressed one, a chosen radio a checked one. */
function browserSelection(role: string | undefined, control: ControlPressableProps): object {
  if (role === "button") {
    const pressed = control["aria-selected"] && !control["aria-current"];
    return { "aria-selected": undefined, "aria-pressed": pressed || undefined };
  }
  const isChecked = role === "radio" || role === "checkbox" || role === "switch";
  return isChecked ? { "aria-selected": undefined } : {};
}

/**
 * Space on a control that the platform does not press by itself, since it only knows buttons. True when the
 * key was the control's; a suppressed or repeated key still is, so that the page does not scroll.
 */
export function handleControlSpace(
  event: KeyboardEvent,
  activate: (event: KeyboardEvent) => void,
  suppress = false,
): boolean {
  const element = event.currentTarget;
  if ((event.key !== " " && event.key !== "Spacebar") || event.target !== element) return false;
  if (element.tagName === "BUTTON" || element.getAttribute("role") === "button") return false;
  event.preventDefault();
  event.stopPropagation();
  if (!suppress && !event.repeat) activate(event);
  return true;
}

/** For `onContextMenu`: the right mouse button and the Menu key. After a long touch the event comes already handled. */
export function whenMenuAsked(action: (event: GestureResponderEvent) => void) {
  return (event: GestureResponderEvent): void => {
    if (event.isDefaultPrevented()) return;
    event.preventDefault();
    action(event);
  };
}
