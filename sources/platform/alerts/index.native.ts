/*
 * Asks through the system's alert, where each way out settles the promise: a button, or a
 * dismissal, which counts as no.
 */
import { Alert } from "react-native";
import type { Question } from "./index.web";

export type { Question };

export function ask({ title, message, yes, no }: Question): Promise<boolean> {
  return new Promise((resolve) => {
    Alert.alert(
      title,
      message,
      [
        { text: no, style: "cancel", onPress: () => resolve(false) },
        { text: yes, onPress: () => resolve(true) },
      ],
      { cancelable: true, onDismiss: () => resolve(false) },
    );
  });
}
