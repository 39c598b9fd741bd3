import { panelFocusStyle } from "@zanvo/zoda/ui/overlays/overlayFocus";
import { type ReactElement, type ReactNode, type RefObject, useEffect } from "react";
import { type StyleProp, View, type ViewStyle } from "react-native";
import { useTranscriptContext } from "../transcriptContext";

/**
 * Frames what the agent asks of the user, and later the outcome. While it waits, a notice above the
 * composer tells of it whenever it is out of sight.
 */
export function RequestFrame({
  view,
  label,
  isWaiting,
  style,
  children,
}: {
  readonly view: RefObject<View | null>;
  readonly label: string;
  readonly isWaiting: boolean;
  readonly style?: StyleProp<ViewStyle>;
  readonly children: ReactNode;
}): ReactElement {
  const { requestViews } = useTranscriptContext();
  useEffect(() => {
    const row = view.current;
    if (!row || !isWaiting) return;
    requestViews.add(row);
    return () => void requestViews.delete(row);
  }, [requestViews, view, isWaiting]);
  return (
    <View
      ref={view}
      collapsable={false}
      role="group"
      aria-label={label}
      tabIndex={-1}
      style={[panelFocusStyle, style]}
    >
      {children}
    </View>
  );
}
