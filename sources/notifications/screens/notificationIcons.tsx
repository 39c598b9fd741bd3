/*
 * Draws the icon that stands before a notification. The displayed severity picks a glyph and a
 * theme color. Workflow runs and flow tasks get the workflow outline in place of the glyph, so
 * there only the color tells the severity.
 */
import { LineIcon } from "@zanvo/zoda/ui/icons/lineIconWrapper";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import type { ReactElement } from "react";
import { View } from "react-native";
import Svg, { Path, Rect } from "react-native-svg";
import type { ActionableNotification } from "../actionable/items/itemTypes";
import { displaySeverity, isFlowTask } from "./rowText";
import { isWorkflowRun } from "./targetRoutes";

/**
 * The colors are keys of the theme palette, not color values. `as const` keeps them as literal
 * types, so that the palette can be indexed with them.
 */
const SEVERITY_LOOKS = {
  info: { glyph: "info", color: "info" },
  success: { glyph: "check-circle", color: "success" },
  warning: { glyph: "alert-circle", color: "warn" },
  error: { glyph: "alert-triangle", color: "danger" },
} as const;

export function NotificationIcon({
  item,
  size,
}: {
  readonly item: ActionableNotification;
  readonly size: number;
}): ReactElement {
  const look = SEVERITY_LOOKS[displaySeverity(item)];
  const color = useZodaTheme()[look.color];
  // aria-hidden covers everything inside, including the outline's own "Workflow" label; the row's
  // text has to carry the meaning.
  return (
    <View aria-hidden style={{ width: size, alignItems: "center" }}>
      {isWorkflowRun(item) || isFlowTask(item) ? (
        <WorkflowOutlineIcon size={size} color={color} />
      ) : (
        <LineIcon name={look.glyph} size={size} color={color} />
      )}
    </View>
  );
}

/**
 * The shapes are drawn in a box of 24 units and scale with size: at 18, the stroke of 2 units
 * comes out 1.5 wide. Used outside a notification, it takes the color of the surrounding text.
 */
export function WorkflowOutlineIcon({
  size = 18,
  color = "currentColor",
}: {
  readonly size?: number;
  readonly color?: string;
}): ReactElement {
  return (
    <Svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke={color}
      strokeWidth={2}
      strokeLinecap="round"
      strokeLinejoin="round"
      role="img"
      aria-label="Workflow"
    >
      <Rect x={3} y={3} width={8} height={8} rx={2} />
      <Rect x={13} y={13} width={8} height={8} rx={2} />
      <Path d="M7 11v4a2 2 0 0 0 2 2h4" />
    </Svg>
  );
}
