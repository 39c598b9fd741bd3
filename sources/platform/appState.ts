import { AppState } from "react-native";

/** Only "active" is the foreground. */
export function isAppActive(): boolean {
  return AppState.currentState === "active";
}

/** Hears every change between foreground and background. Returns the way to stop listening. */
export function onAppActiveChange(listener: (active: boolean) => void): () => void {
  const subscription = AppState.addEventListener("change", (state) => listener(state === "active"));
  // Without a document, react-native-web returns no subscription.
  return () => subscription?.remove();
}
