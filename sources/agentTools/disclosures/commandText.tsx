import { inWrittenOrder, LEFT_TO_RIGHT_MARK } from "@zanvo/zoda/lib/textDirection";
import { createElement, Fragment, type ReactNode } from "react";
import { StyleSheet, Text } from "react-native";

/** Each mark takes an element of its own, and many thousands of them would freeze the screen. */
export const MAX_UNCOPIED_MARKS = 500;

/** A command as it runs, even with Arabic or Hebrew names. */
export function CommandText({ command }: { readonly command: string }): ReactNode {
  return <OrderedText text={inWrittenOrder(command, "command")} />;
}

/** What `inWrittenOrder` returns. A copy has none of its marks, with which a path would lead nowhere. */
export function OrderedText({ text }: { readonly text: string }): ReactNode {
  const parts = text.split(LEFT_TO_RIGHT_MARK);
  if (parts.length > MAX_UNCOPIED_MARKS) return text;
  return createElement(Fragment, null, ...parts.flatMap((part) => [MARK, part]).slice(1));
}

const styles = StyleSheet.create({ mark: { userSelect: "none" } });
const MARK = <Text style={styles.mark}>{LEFT_TO_RIGHT_MARK}</Text>;
