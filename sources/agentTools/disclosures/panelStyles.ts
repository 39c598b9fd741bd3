import { StyleSheet } from "react-native";

/** What the bodies of the command, diff and read-file disclosures have in common. */
export const panelStyles = StyleSheet.create({
  panel: {
    marginHorizontal: 10,
    marginBottom: 8,
    borderWidth: 1,
    borderRadius: 8,
    overflow: "hidden",
  },
  code: { fontSize: 12, lineHeight: 18 },
});
