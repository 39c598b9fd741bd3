import { asRecord } from "@zanvo/zoda/lib/records";
import { onWindowEvent, pageWindow } from "./browser/page";
import { onHardwareBack } from "./hardwareBack";

/**
 * Lets the browser's or the phone's back button go one step back inside a page. A browser can only be told
 * by an extra history entry, which the button then leaves instead of the page. An entry that was not used
 * stays: going back from here by ourselves could cross with the app's own navigation.
 */
export function onStepBack(stepBack: () => void): () => void {
  const page = pageWindow();
  if (!page) {
    return onHardwareBack(() => {
      stepBack();
      return true;
    });
  }
  const { history } = page;
  const isExtra = (): boolean => asRecord(history.state).isExtra === true;
  if (!isExtra()) history.pushState({ ...asRecord(history.state), isExtra: true }, "");
  return onWindowEvent("popstate", () => {
    if (!isExtra()) stepBack();
  });
}
