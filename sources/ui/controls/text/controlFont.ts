import { useStore } from "@zanvo/zoda/lib/useStore";
import { loadFont } from "@zanvo/zoda/platform/fonts";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { getDefaultFont } from "../../tokens/typeScale";
import interMedium from "../assets/Inter-Medium.ttf";
import { CONTROL_NATIVE_FONT, createControlFontStore } from "./controlFontStore";

/** Pages get the Latin letters only, in a tenth of the size. */
const fontFile = isNativeBuild ? interMedium : "/fonts/inter-500.woff";

const controlFont = createControlFontStore(() => loadFont(CONTROL_NATIVE_FONT, fontFile));

/** Called once at start-up and not awaited. */
export const loadControlFont = controlFont.load;

/** The font family of control labels: the default one until the control font has loaded. */
export function useControlFontFamily(): string {
  const loaded = useStore({ getSnapshot: controlFont.loaded, subscribe: controlFont.subscribe });
  return loaded ? CONTROL_NATIVE_FONT : getDefaultFont();
}
