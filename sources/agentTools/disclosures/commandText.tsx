import { inWrittenOrder, LEFT_TO_RIGHT_MARK } from "@zanvo/zoda/lib/textDirection";
import { Children, type ReactNode } from "react";
import { StyleSheet, Text } from "react-native";

/** A command as it runs, even with Arabic or Hebrew names. A copy of it has none of the marks that this takes. */
export function CommandText({ command }: { readonly command: string }): ReactNode {
  const parts = inWrittenOrder(command, "command").split(LEFT_TO_RIGHT_MARK);
  // `toArray` gives them their keys. One inside the other, those of a long text would overflow the stack.
  return Children.toArray(parts.flatMap((part) => [MARK, part]).slice(1));
}

const styles = StyleSheet.create({ mark: { userSelect: "none" } });
const MARK = <Text style={styles.mark}>{LEFT_TO_RIGHT_MARK}</Text>;
