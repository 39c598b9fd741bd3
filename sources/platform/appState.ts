import { AppState } from "react-native";

/** Only the "active" state counts as the foreground. */
export function isAppActive(): boolean {
  return AppState.currentState === "active";
}

/** Calls the listener on every app state change. Returns an unsubscribe function. */
export function onAppActiveChange(listener: (active: boolean) => void): () => void {
  const subscription = AppState.addEventListener("change", (state) => listener(state === "active"));
  // Without a document, react-native-web returns no subscription.
  return () => subscription?.remove();
}
