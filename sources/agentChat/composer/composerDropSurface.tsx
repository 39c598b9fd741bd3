import type { ReactElement, ReactNode } from "react";
import { type StyleProp, View, type ViewStyle } from "react-native";

export interface ComposerDropSurfaceProps {
  readonly children?: ReactNode;
  readonly style?: StyleProp<ViewStyle>;
  readonly onFilesAttached?: (files: readonly File[]) => void;
  readonly onFocusWithinChange?: (focused: boolean) => void;
}

/** The container around the composer. This client takes no dropped files and calls neither callback. */
export function ComposerDropSurface({ children, style }: ComposerDropSurfaceProps): ReactElement {
  return <View style={style}>{children}</View>;
}
