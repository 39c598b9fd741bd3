import { StyleSheet } from "react-native";

export const rowStyles = StyleSheet.create({
  /** Lines a row up with the text between the attach and send buttons. */
  inset: { paddingLeft: 52, paddingRight: 44, paddingTop: 8, gap: 6 },
  wrapping: { flexDirection: "row", flexWrap: "wrap", alignItems: "flex-start" },
  line: { flexDirection: "row", alignItems: "center", gap: 6 },
  shrinking: { flexShrink: 1 },
  small: { fontSize: 11 },
  regular: { fontSize: 13 },
  bold: { fontWeight: "700" },
  digits: { fontVariant: ["tabular-nums"] },
});

/** The key as part of an element id. */
export function identifierSafeKey(key: string): string {
  return key.replace(/[^A-Za-z0-9_-]/g, "-");
}
