import { BackHandler } from "react-native";
import { isNativeBuild } from "./target";

/** Listens to the phone's back button. The newest listener is asked first; true means handled. */
export function onHardwareBack(listener: () => boolean): () => void {
  if (!isNativeBuild) return () => undefined;
  const subscription = BackHandler.addEventListener("hardwareBackPress", listener);
  return () => subscription.remove();
}
