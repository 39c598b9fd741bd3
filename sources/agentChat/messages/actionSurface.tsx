/** Lays the host's actions over a message's top right corner and opens its menu on a long press. */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { createContext, memo, type ReactNode, useContext, useMemo, useState } from "react";
import {
  type GestureResponderEvent,
  Pressable,
  type StyleProp,
  StyleSheet,
  View,
  type ViewProps,
  type ViewStyle,
} from "react-native";
import { agentPointerEventStyles } from "./pointerEventStyles";
import { PressTracker } from "./pressTracker";

const LONG_PRESS_MS = 500;

export type AgentMessageActionPlacement = "message" | "tool-row";

/** The `touch…` fields are for hosts that place a touch target of their own under the actions. */
export function getAgentMessageActionGeometry(placement: AgentMessageActionPlacement = "message") {
  return {
    top: placement === "tool-row" ? 8 : 4,
    right: 0,
    actionZIndex: 50,
    touchTop: 0,
    touchRight: 0,
    touchSize: 44,
    touchZIndex: 49,
  };
}

type MenuHandler = (event: GestureResponderEvent) => void;

export interface AgentMessageActionVisibility {
  readonly visible: boolean;
  /** For an action that handled a tap itself, so that it does not count as a tap on the message. */
  readonly suppressNextTapToggle: () => void;
  /** Returns the function that unregisters the handler. Absent outside a surface. */
  readonly registerNativeMenu?: (handler: MenuHandler) => () => void;
}

const VisibilityContext = createContext<AgentMessageActionVisibility>({
  visible: false,
  suppressNextTapToggle: () => {},
});

export function useAgentMessageActionVisibility(): AgentMessageActionVisibility {
  return useContext(VisibilityContext);
}

export interface AgentMessageActionSurfaceProps {
  readonly children?: ReactNode;
  readonly actions?: ReactNode;
  readonly placement?: AgentMessageActionPlacement;
  readonly style?: StyleProp<ViewStyle>;
}

export const AgentMessageActionSurface = memo(function AgentMessageActionSurface({
  children,
  actions,
  placement,
  style,
}: AgentMessageActionSurfaceProps) {
  const [press] = useState(() => new PressTracker());
  const [menu, setMenu] = useState<{ readonly open: MenuHandler } | null>(null);
  const visible = actions !== undefined && actions !== null && actions !== false;

  const visibility = useMemo<AgentMessageActionVisibility>(
    () => ({
      visible,
      suppressNextTapToggle() {
        press.isTapConsumed = true;
      },
      registerNativeMenu(open) {
        setMenu({ open });
        return () => setMenu((current) => (current?.open === open ? null : current));
      },
    }),
    [visible, press],
  );

  const touchHandlers: ViewProps = {
    onTouchStart: (event) => press.start(event.nativeEvent),
    onTouchMove: (event) => press.move(event.nativeEvent),
    onTouchEnd: () => press.end(),
    onTouchCancel: () => press.cancel(),
  };
  // In a browser a disabled Pressable is aria-disabled, which would mark the whole message as disabled.
  const hasPressTarget = visible && (isNativeBuild || menu !== null);
  const { top, right, actionZIndex } = getAgentMessageActionGeometry(placement);

  return (
    <VisibilityContext value={visibility}>
      <View style={[styles.surface, style]} {...(visible && touchHandlers)}>
        {hasPressTarget ? (
          <Pressable
            accessible={false}
            tabIndex={-1}
            cancelable
            disabled={!menu}
            delayLongPress={LONG_PRESS_MS}
            onLongPress={(event) => {
              if (press.isHeldStill) menu?.open(event);
            }}
          >
            {children}
          </Pressable>
        ) : (
          children
        )}
        {visible && (
          <View
            style={[
              styles.actions,
              agentPointerEventStyles.boxNone,
              { top, right, zIndex: actionZIndex },
            ]}
          >
            {actions}
          </View>
        )}
      </View>
    </VisibilityContext>
  );
});

const styles = StyleSheet.create({
  surface: { position: "relative" },
  actions: { position: "absolute" },
});
