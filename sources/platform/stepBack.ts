/** Lets the back button of the browser or the phone go one step back inside a page. */
import { asRecord } from "@zanvo/zoda/lib/records";
import { onWindowEvent, pageWindow } from "./browser/page";
import { onHardwareBack } from "./hardwareBack";
import { clientTarget } from "./target";

/** The ways back that are open at this moment. The button takes the newest. */
const steps: (() => void)[] = [];

onWindowEvent("popstate", () => {
  if (steps.length === 0 || isOnExtraEntry()) return;
  steps.at(-1)?.();
  // By then the page shows the step before, which may have a way back too.
  setTimeout(() => {
    if (steps.length > 0) addEntry();
  });
});

/** Returns the function that closes the way back again. */
export function onStepBack(stepBack: () => void): () => void {
  if (clientTarget() === "phone") {
    return onHardwareBack(() => {
      stepBack();
      return true;
    });
  }
  steps.push(stepBack);
  addEntry();
  return () => {
    steps.splice(steps.indexOf(stepBack), 1);
  };
}

/**
 * A browser's button leaves the page unless there is one more history entry to leave. An entry that was not
 * needed stays: removing it could cross with the app's own navigation.
 */
function addEntry(): void {
  const history = pageWindow()?.history;
  if (!history || isOnExtraEntry()) return;
  history.pushState({ ...asRecord(history.state), isExtra: true }, "");
}

function isOnExtraEntry(): boolean {
  return asRecord(pageWindow()?.history.state).isExtra === true;
}
