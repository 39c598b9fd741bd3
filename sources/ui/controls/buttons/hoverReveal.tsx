/**
 * Controls that appear on hover. Hover is never the only way to reach them: keyboard focus reveals
 * them too, and on devices without hover they always show.
 */
import { useStore } from "@zanvo/zoda/lib/useStore";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { type ReactElement, type ReactNode, useEffect, useMemo, useState } from "react";
import { type StyleProp, View, type ViewProps, type ViewStyle } from "react-native";
import { pointerEventStyles } from "../styles/pointerEventStyles";

const hoverQuery =
  clientTarget() === "phone" ? undefined : globalThis.matchMedia?.("(hover: hover)");

function subscribeHover(listener: () => void): () => void {
  hoverQuery?.addEventListener("change", listener);
  return () => hoverQuery?.removeEventListener("change", listener);
}

/** False on the phone. In a browser it updates when a mouse is connected or removed. */
export function usePointerCanHover(): boolean {
  return useStore({
    getSnapshot: () => hoverQuery?.matches ?? false,
    subscribe: subscribeHover,
  });
}

type AreaHandlers = Pick<ViewProps, "onPointerEnter" | "onPointerLeave" | "onFocus" | "onBlur">;

const NO_HANDLERS: AreaHandlers = {};

export interface AreaAttention {
  readonly hovered: boolean;
  readonly focused: boolean;
  /** Spread these onto the area's view. */
  readonly bind: AreaHandlers;
}

/** Tracks whether an area is hovered or focused. Both stay false on devices without hover. */
export function useAreaAttention(): AreaAttention {
  const canHover = usePointerCanHover();
  const [hovered, setHovered] = useState(false);
  const [focusTarget, setFocusTarget] = useState<unknown>(null);
  // A control that is removed or disabled loses the focus without a blur event.
  useEffect(() => {
    if (focusTarget !== null && !canHoldFocus(focusTarget)) setFocusTarget(null);
  });
  const bind = useMemo<AreaHandlers>(
    () =>
      canHover
        ? {
            onPointerEnter: () => setHovered(true),
            onPointerLeave: () => setHovered(false),
            onFocus: ({ target }) => setFocusTarget(target),
            onBlur: () => setFocusTarget(null),
          }
        : NO_HANDLERS,
    [canHover],
  );
  return { hovered: canHover && hovered, focused: canHover && focusTarget !== null, bind };
}

function canHoldFocus(target: unknown): boolean {
  return target instanceof Element && target.isConnected && !target.matches(":disabled");
}

export interface HoverRevealState {
  readonly revealed: boolean;
  readonly bind: AreaHandlers;
}

/** Tracks the area whose hover or focus reveals a `HoverReveal`. */
export function useHoverRevealState(): HoverRevealState {
  const { hovered, focused, bind } = useAreaAttention();
  const revealed = hovered || focused;
  return useMemo(() => ({ revealed, bind }), [revealed, bind]);
}

export interface HoverRevealProps {
  readonly revealed: boolean;
  readonly children?: ReactNode;
  readonly style?: StyleProp<ViewStyle>;
  readonly dataSet?: Readonly<Record<string, string>>;
  readonly testID?: string;
}

/** Hides its children until revealed, but keeps their space in the layout. */
export function HoverReveal({
  revealed,
  children,
  style,
  dataSet,
  testID,
}: HoverRevealProps): ReactElement {
  const isShown = !usePointerCanHover() || revealed;
  return (
    <View
      testID={testID}
      {...(dataSet && { dataSet })}
      style={[
        style,
        { opacity: isShown ? 1 : 0 },
        isShown ? pointerEventStyles.auto : pointerEventStyles.none,
      ]}
    >
      {children}
    </View>
  );
}
