import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { type KeyboardEvent, type ReactElement, type ReactNode, type Ref, useRef } from "react";
import {
  type GestureResponderEvent,
  Pressable,
  type PressableProps,
  type StyleProp,
  type View,
  type ViewStyle,
} from "react-native";
import { useAimedPress } from "./aimedPress";
import {
  type ControlInteractionState,
  useControlAppearance,
  useControlTargetRef,
} from "./text/controlText";

/**
 * Pointer and keyboard handling for all controls. Everything pressable is a `ControlPressable`:
 *
 * - Its style and content may be functions of the state {hovered, pressed}. Touch screens never hover.
 * - With keyboard focus, it shows a focus ring just outside its edge. A control that fills a
 *   clipping container moves the ring inside with `outlineOffset: -2`.
 * - Enter and Space press it, whatever its role; a link responds only to Enter.
 * - Its states are `aria-*` properties (`aria-selected`, `aria-checked`, `aria-expanded`, `aria-busy`):
 *   browsers ignore `accessibilityState`.
 *
 * For Escape, Tab inside a modal and focus between overlays, see `overlays/overlayFocus`.
 */
export interface ControlPressableProps
  extends Omit<PressableProps, "accessibilityState" | "children" | "onPress" | "style"> {
  readonly ref?: Ref<View>;
  readonly onPress?: (event: GestureResponderEvent) => void;
  /**
   * What a press acts on, for a control that allows, stops or removes something or answers an agent. It takes
   * only presses that were aimed at it while this was the same; see `aimedPress`.
   */
  readonly aimedAt?: string;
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
  aimedAt,
  ...props
}: ControlPressableProps): ReactElement {
  const focus = useControlAppearance().focus();
  const view = useRef<View>(null);
  const press = useAimedPress(view, props.disabled ? undefined : aimedAt, props.onPress);
  const pressable = { ...props, ...press };
  // In a browser a button cannot have a value, so announce the value as part of the hint.
  const hint = [pressable["aria-valuetext"], pressable.accessibilityHint]
    .filter(Boolean)
    .join(". ");
  return (
    <Pressable
      {...pressable}
      {...controlAttributes(pressable)}
      ref={useControlTargetRef(ref, title ?? "", hint, view)}
      style={(state) => [catchesPresses, focus, typeof style === "function" ? style(state) : style]}
    />
  );
}

/** In a browser, a press on a disabled control would otherwise reach the element behind it. */
const catchesPresses = { pointerEvents: "auto" } as const;

/** The extra props that a control needs in a browser; empty on the phone. */
export function controlAttributes(control: ControlPressableProps = {}): object {
  if (isNativeBuild) return {};
  const { disabled, onPress, role = control.accessibilityRole } = control;
  return {
    ...browserSelection(role, control),
    ...(role === "button" && { "aria-valuetext": undefined }),
    onKeyDown: (event: KeyboardEvent) => {
      const press = () => onPress?.(event as unknown as GestureResponderEvent);
      if (disabled) return;
      if (role !== "link") handleControlSpace(event, press);
      else if (event.key === "Enter" && isOwnLinkKey(event)) press();
    },
  };
}

/** Whether we must handle the key: the browser activates only real `<a>` elements itself. */
function isOwnLinkKey({ currentTarget, target, repeat }: KeyboardEvent): boolean {
  return target === currentTarget && currentTarget.tagName !== "A" && !repeat;
}

const SELECTABLE_ROLES = new Set(["tab", "option", "row", "gridcell", "treeitem"]);
const CHECKABLE_ROLES = new Set([
  "radio",
  "checkbox",
  "switch",
  "menuitemradio",
  "menuitemcheckbox",
]);

/**
 * ARIA allows `aria-selected` on few roles. Buttons use `aria-pressed` instead, radios
 * `aria-checked`, and links and menu items `aria-current`.
 */
function browserSelection(role: string | undefined, control: ControlPressableProps): object {
  const { "aria-selected": selected, "aria-current": current } = control;
  if (!role) return { "aria-selected": undefined, "aria-checked": undefined };
  if (SELECTABLE_ROLES.has(role)) return {};
  if (CHECKABLE_ROLES.has(role)) return { "aria-selected": undefined };
  if (role === "button") {
    return { "aria-selected": undefined, "aria-pressed": (selected && !current) || undefined };
  }
  return { "aria-selected": undefined, "aria-current": current ?? (selected || undefined) };
}

/**
 * Activates a non-button control on Space, which the platform does only for buttons. Returns
 * whether the key was consumed. A suppressed or repeated key is consumed too, so that the page does
 * not scroll.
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

/**
 * An `onContextMenu` handler for right click and the Menu key. It skips the already handled event
 * that follows a long touch.
 */
export function contextMenuHandler(action: (event: GestureResponderEvent) => void) {
  return (event: GestureResponderEvent): void => {
    if (event.isDefaultPrevented()) return;
    event.preventDefault();
    action(event);
  };
}
