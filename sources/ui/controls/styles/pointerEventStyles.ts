import { StyleSheet } from "react-native";

/** What receives touches: an element and its children, neither, or only the children. */
export const pointerEventStyles = StyleSheet.create({
  auto: { pointerEvents: "auto" },
  none: { pointerEvents: "none" },
  boxNone: { pointerEvents: "box-none" },
});
