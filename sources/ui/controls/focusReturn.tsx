import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { type ReactElement, type ReactNode, useLayoutEffect, useRef } from "react";
import { type StyleProp, View, type ViewStyle } from "react-native";

/**
 * Wraps a part of the screen that can go away while it has the keyboard focus. The nearest view around it
 * that can take the focus gets it then, so that the keys still do something there.
 */
export function FocusReturn({
  style,
  children,
}: {
  readonly style?: StyleProp<ViewStyle>;
  readonly children: ReactNode;
}): ReactElement {
  const view = useRef<View>(null);
  useLayoutEffect(() => {
    const page = pageWindow();
    const part: unknown = view.current;
    if (!page || !(part instanceof page.HTMLElement)) return;
    return () => {
      if (!part.contains(page.document.activeElement)) return;
      part.parentElement?.closest<HTMLElement>("[tabindex]")?.focus({ preventScroll: true });
    };
  }, []);
  return (
    <View ref={view} style={style}>
      {children}
    </View>
  );
}
