import { inWrittenOrder, LEFT_TO_RIGHT_MARK } from "@zanvo/zoda/lib/textDirection";
import type { ReactNode } from "react";
import { StyleSheet, Text } from "react-native";

/** A command as it runs, even with Arabic or Hebrew names. A copy of it has none of the marks that this takes. */
export function CommandText({ command }: { readonly command: string }): ReactNode {
  const [first, ...others] = inWrittenOrder(command, "command").split(LEFT_TO_RIGHT_MARK);
  return others.reduce<ReactNode>(
    (before, part) => (
      <>
        {before}
        <Text style={styles.mark}>{LEFT_TO_RIGHT_MARK}</Text>
        {part}
      </>
    ),
    first,
  );
}

const styles = StyleSheet.create({ mark: { userSelect: "none" } });
