/*
 * Shows text badges by tone, and count badges by number, tone and inset. Count badges are laid
 * over a small square, so their position at a corner can be judged as well as their look.
 */
import type { CountBadgeProps } from "@zanvo/zoda/ui/controls/feedback/badges";
import { Badge, CountBadge } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import type { ReactElement } from "react";
import { View } from "react-native";
import type { ControlFamily } from "../family";

/** A placeholder control with a count badge over its corner. */
function Counted(badge: CountBadgeProps): ReactElement {
  // Reading the theme is a hook call, so this has to be rendered as a component and not called
  // like a plain function.
  const { surface2 } = useZodaTheme();
  return (
    <View
      style={{ width: 32, height: 32, marginRight: 8, borderRadius: 8, backgroundColor: surface2 }}
    >
      <CountBadge {...badge} />
    </View>
  );
}

/**
 * The counts run from one digit to three, and the last pairs 0 with unknown, so a zero count is
 * drawn here with that flag set.
 */
export const badges: ControlFamily = {
  title: "Badges",
  states: {
    Tones: (
      <>
        <Badge label="Neutral" />
        <Badge label="Info" tone="info" />
        <Badge label="Success" tone="success" />
        <Badge label="Warning" tone="warn" />
        <Badge label="Danger" tone="danger" />
      </>
    ),
    Counts: (
      <>
        <Counted count={1} />
        <Counted count={42} />
        <Counted count={100} />
        <Counted count={0} unknown />
      </>
    ),
    "Neutral, danger, closer to the corner": (
      <>
        <Counted count={3} tone="neutral" />
        <Counted count={3} tone="danger" />
        <Counted count={3} inset />
      </>
    ),
  },
};
