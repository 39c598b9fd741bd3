/** Building blocks shared by the loading indicators. */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { useIndicatorLoop } from "@zanvo/zoda/ui/motion/motionPrimitives";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import { type ReactElement, type ReactNode, useState } from "react";
import {
  Animated,
  Easing,
  type EasingFunction,
  type StyleProp,
  StyleSheet,
  Text,
  type TextStyle,
  View,
  type ViewStyle,
} from "react-native";

export interface LabelledIndicatorProps {
  readonly label?: string | undefined;
  /** Style of the container around the indicator and its label. */
  readonly style?: StyleProp<ViewStyle>;
  readonly labelStyle?: StyleProp<TextStyle>;
}

/** An indicator above its label. */
export function LabelledIndicator({
  label,
  style,
  labelStyle,
  children,
}: LabelledIndicatorProps & { readonly children: ReactNode }): ReactElement {
  const { muted } = useZodaTheme();
  return (
    <View style={[styles.column, style]}>
      {children}
      {label ? <Text style={[styles.label, { color: muted }, labelStyle]}>{label}</Text> : null}
    </View>
  );
}

/** Accessibility props for an indicator's graphic. */
export const announcedAsLoading = {
  accessible: true,
  role: "progressbar",
  "aria-label": "Loading",
} as const;

/** An animated value that loops from 0 to 1 while mounted. It stays at 0 if `still`. */
export function useCycle(
  duration: number,
  still = false,
  easing: EasingFunction = Easing.linear,
): Animated.Value {
  const [time] = useState(() => new Animated.Value(0));
  useIndicatorLoop(() => {
    time.setValue(0);
    if (still) return null;
    return Animated.loop(
      Animated.timing(time, {
        toValue: 1,
        duration,
        easing,
        useNativeDriver: isNativeBuild,
        isInteraction: false,
      }),
    );
  }, [time, duration, still, easing]);
  return time;
}

const styles = StyleSheet.create({
  column: { alignItems: "center", gap: 12 },
  label: { ...Typography.text(13), lineHeight: 18, textAlign: "center" },
});
