import { ControlButton } from "@zanvo/zoda/ui/controls/buttons/buttons";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { type ReactElement, type ReactNode, useState } from "react";
import { StyleSheet, Text, View } from "react-native";

/** A group of related controls, in every state worth inspecting. */
export interface ControlFamily {
  readonly title: string;
  /** The width of each state, for controls that fill the width they are given. */
  readonly width?: number;
  /** The controls to render side by side, keyed by the state's caption. */
  readonly states: Readonly<Record<string, ReactNode>>;
}

export function FamilySection({ title, width, states }: ControlFamily): ReactElement {
  const palette = useZodaTheme();
  return (
    <View role="region" aria-label={title} style={styles.family}>
      <Text role="heading" aria-level={2} style={[styles.title, { color: palette.textBright }]}>
        {title}
      </Text>
      <View style={styles.states}>
        {Object.entries(states).map(([name, controls]) => (
          <View key={name} style={[styles.state, { width }]}>
            <ControlText size={11} color={palette.muted}>
              {name}
            </ControlText>
            <View style={width ? styles.filled : styles.sideBySide}>{controls}</View>
          </View>
        ))}
      </View>
    </View>
  );
}

/** Holds a controlled component's value, as a real screen would. */
export function Held<Value>({
  initial,
  children,
}: {
  readonly initial: Value;
  readonly children: (value: Value, change: (value: Value) => void) => ReactNode;
}): ReactNode {
  const [value, setValue] = useState(initial);
  return children(value, setValue);
}

/** A button that opens an overlay and passes it a function to close itself. */
export function opener(label: string, open: (close: () => void) => ReactNode): ReactElement {
  return (
    <Held key={label} initial={false}>
      {(isOpen, change) => (
        <>
          <ControlButton label={label} onPress={() => change(true)} />
          {isOpen && open(() => change(false))}
        </>
      )}
    </Held>
  );
}

/** A no-op handler, for controls that look different when they are pressable. */
export const press = (): void => {};

const styles = StyleSheet.create({
  family: { gap: 16, paddingVertical: 24 },
  title: { fontSize: 20, fontWeight: "600" },
  states: { flexDirection: "row", flexWrap: "wrap", columnGap: 32, rowGap: 24 },
  state: { gap: 8, maxWidth: "100%" },
  sideBySide: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: 12 },
  filled: { gap: 8 },
});
