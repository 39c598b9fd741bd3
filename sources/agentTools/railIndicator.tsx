/*
 * Turns a tool call's status into a small mark: a tick on a coloured ground, a spinner or a ringed
 * exclamation mark. The component pairs the status with its colour and render function and hands
 * over a `Look`; a function supplied by the host takes the place of the built-in one and gets the
 * same `Look`. The tick and the error mark derive their dimensions from `size`, while the built-in
 * spinner uses only the colour.
 */
import { AgentRailCheckMark } from "@zanvo/zoda/agentChat/messages/timelinePieces";
import { ControlSpinner } from "@zanvo/zoda/ui/controls/text/controlText";
import { memo, type ReactElement, type ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";

interface Look {
  readonly size: number;
  readonly color: string;
}

export interface AgentToolRailIndicatorProps {
  /** Any status but "completed", "running" and "error" renders nothing. */
  readonly status: string;
  readonly size?: number;
  readonly completedColor?: string;
  readonly runningColor?: string;
  readonly errorColor?: string;
  readonly renderCompletedIndicator?: (look: Look) => ReactNode;
  readonly renderRunningIndicator?: (look: Look) => ReactNode;
  readonly renderErrorIndicator?: (look: Look) => ReactNode;
}

/** The status mark that stands beside a tool call. */
export const AgentToolRailIndicator = memo(function AgentToolRailIndicator({
  status,
  size = 17,
  completedColor = "#34C759",
  runningColor = "#F59E0B",
  errorColor = "#EF4444",
  renderCompletedIndicator = renderCheck,
  renderRunningIndicator = renderSpinner,
  renderErrorIndicator = renderErrorMark,
}: AgentToolRailIndicatorProps) {
  if (status === "completed") return renderCompletedIndicator({ size, color: completedColor });
  if (status === "running") return renderRunningIndicator({ size, color: runningColor });
  if (status === "error") return renderErrorIndicator({ size, color: errorColor });
  return null;
});

/**
 * Rounds to whole pixels but never goes below `minimum`, so small marks stay legible. At size 17 a
 * factor of 0.34 gives 5.78, hence 6; at size 10 it gives 3, which is raised to 5.
 */
function scaled(size: number, factor: number, minimum: number): number {
  return Math.max(minimum, Math.round(size * factor));
}

/**
 * The tick is a box with only its right and bottom borders drawn, which `styles.check` turns by 45
 * degrees. At size 17 it is 6 wide and 9 high with a stroke of 2.
 */
function renderCheck({ size, color }: Look): ReactElement {
  const stroke = scaled(size, 0.12, 2);
  const box = {
    width: scaled(size, 0.34, 5),
    height: scaled(size, 0.52, 8),
    borderRightWidth: stroke,
    borderBottomWidth: stroke,
  };
  return (
    <AgentRailCheckMark size={size} backgroundColor={color}>
      <View style={[styles.check, box]} />
    </AgentRailCheckMark>
  );
}

function renderSpinner({ color }: Look): ReactElement {
  return (
    <View style={styles.spinner}>
      <ControlSpinner size="small" color={color} />
    </View>
  );
}

function renderErrorMark({ size, color }: Look): ReactElement {
  // Half the size as radius makes the square a circle.
  const ring = { width: size, height: size, borderRadius: size / 2, borderColor: color };
  return (
    <View style={[styles.ring, ring]}>
      <Text style={[styles.exclamation, { color, fontSize: scaled(size, 0.72, 11) }]}>!</Text>
    </View>
  );
}

const styles = StyleSheet.create({
  check: { marginTop: -2, borderColor: "#FFFFFF", transform: [{ rotate: "45deg" }] },
  spinner: { transform: [{ scale: 0.8 }] },
  ring: { borderWidth: 2, alignItems: "center", justifyContent: "center" },
  exclamation: { fontWeight: "800", lineHeight: 14 },
});
