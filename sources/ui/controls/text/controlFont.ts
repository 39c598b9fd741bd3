import { useStore } from "@zanvo/zoda/lib/useStore";
import { loadFont } from "@zanvo/zoda/platform/fonts";
import { getDefaultFont } from "../../tokens/typeScale";
import interMedium from "../assets/Inter-Medium.ttf";
import { CONTROL_NATIVE_FONT, createControlFontStore } from "./controlFontStore";

const controlFont = createControlFontStore(() => loadFont(CONTROL_NATIVE_FONT, interMedium));

/** Called once at the start; nobody waits for it. */
export const loadControlFont = controlFont.load;

/** The family of control labels: the ordinary one until the control font is there. */
export function useControlFontFamily(): string {
  const loaded = useStore({ getSnapshot: controlFont.loaded, subscribe: controlFont.subscribe });
  return loaded ? CONTROL_NATIVE_FONT : getDefaultFont();
}
