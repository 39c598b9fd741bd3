/**
 * Test setup: renders the client as on a phone and exposes its styles to the Yoga layout engine.
 */
import "../screenSetup";
import "./phoneWindow";
import { vi } from "vitest";
import type { ComponentModule } from "./givenStyle";

// The original is not loaded, so the mocked module has only these three exports.
vi.mock("@zanvo/zoda/platform/target", () => ({
  isNativeBuild: true,
  clientTarget: () => "phone",
  hasDesktopShell: () => false,
}));

/**
 * Vitest moves vi.mock calls above the imports. The shared factory has to be hoisted with them,
 * and imports its helper only when it runs.
 */
const keepStyle = vi.hoisted(() => async (load: <Module>() => Promise<Module>) => {
  const { keepingStyle } = await import("./givenStyle");
  return { ...keepingStyle(await load<ComponentModule>()) };
});
// The layout also recognises a text by the component name that this wrapper records.
vi.mock("react-native-web/dist/exports/View", keepStyle);
vi.mock("react-native-web/dist/exports/Text", keepStyle);
vi.mock("react-native-web/dist/exports/TextInput", keepStyle);

// Other exports stay real. Drawing ignores children, so shapes inside an Svg are not rendered.
vi.mock("react-native-svg", async (load) => {
  const { Drawing } = await import("./drawing");
  return { ...(await load<object>()), default: Drawing, Svg: Drawing };
});
vi.mock("@zanvo/zoda/ui/icons/iconFonts", async (load) => {
  const { Drawing } = await import("./drawing");
  return { ...(await load<object>()), LineFont: Drawing, OutlineFont: Drawing, SolidFont: Drawing };
});
