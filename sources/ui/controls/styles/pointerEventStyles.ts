import { StyleSheet } from "react-native";

/** Who takes touches: an element with its children, neither, or the children alone. */
export const pointerEventStyles = StyleSheet.create({
  auto: { pointerEvents: "auto" },
  none: { pointerEvents: "none" },
  boxNone: { pointerEvents: "box-none" },
});
