/** What the kit's rows render before and after the title of a project, session or machine. */
import { NavigationAttention } from "@zanvo/zoda/ui/controls/lists/navigationRows";
import type {
  RowIndicatorMarks,
  RowIndicatorValue,
} from "@zanvo/zoda/ui/controls/lists/rowIndicators";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { MachineGlyph } from "./machineGlyph";
import { ProjectFolderGlyph } from "./projectGlyph";
import { deriveSessionActivityStatus } from "./sessionActivity";
import { SessionFailureMark, SessionMark } from "./sessionMark";

/** The value for the kit's `RowIndicatorContext`. */
export const ROW_INDICATOR_MARKS: RowIndicatorMarks = {
  Leading: RowIndicatorLeading,
  Trailing: RowIndicatorTrailing,
};

/**
 * The key that is present in `value` decides the mark: a project, then a session, and otherwise a
 * machine. `tight` affects only the project initials.
 */
export function RowIndicatorLeading({
  value,
  tight = false,
}: {
  readonly value: RowIndicatorValue;
  readonly tight?: boolean;
}): ReactElement {
  if ("project" in value) {
    const { id, title } = value.project;
    return <ProjectFolderGlyph projectId={id} title={title} tight={tight} />;
  }
  if ("session" in value) return <SessionMark session={value.session} />;
  return <MachineGlyph kind={value.machine.kind} offline={value.machine.offline} />;
}

export function RowIndicatorTrailing({
  value,
  children,
}: {
  readonly value: RowIndicatorValue;
  readonly children?: ReactNode;
}): ReactElement | null {
  const { textFaint } = useZodaTheme();
  // Only errors and warnings are drawn here. A session that is running, awaiting or idle gets no
  // trailing mark of its own, and a project has no status at all.
  const status = "session" in value ? deriveSessionActivityStatus(value.session) : null;
  const machine = "machine" in value ? value.machine : null;
  // Returning null avoids an empty box that could still take up a gap in the row. A machine always
  // passes, since its status text is shown, and `children` alone are enough to render the box. The
  // theme hook above must stay before this return so that it runs on every render.
  if (status !== "error" && status !== "warning" && !machine && !children) return null;
  return (
    <View style={styles.trailing}>
      {status === "error" && <SessionFailureMark />}
      {status === "warning" && (
        <View testID="session-warning" accessible role="img" aria-label="Session warning">
          <NavigationAttention tone="warn" size={14} />
        </View>
      )}
      {machine && <Text style={[Typography.text(11), { color: textFaint }]}>{machine.status}</Text>}
      {children}
    </View>
  );
}

/**
 * The gap separates the status mark, the machine text and the children whenever more than one of
 * them is present.
 */
const styles = StyleSheet.create({
  trailing: { flexDirection: "row", alignItems: "center", gap: 8 },
});
