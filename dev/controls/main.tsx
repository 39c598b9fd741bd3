/*
 * Starts the controls page: the style setup is imported first, and the theme preference is applied
 * before React renders.
 */
import "@zanvo/zoda/ui/theme/styleRuntimeSetup";
import { startWithThemePref } from "@zanvo/zoda/ui/theme/zodaThemePreference";
import { createRoot } from "react-dom/client";
import { ControlsPage } from "./page";

startWithThemePref();
const root = document.getElementById("root");
// Without a root element nothing is drawn and no error is raised.
if (root) createRoot(root).render(<ControlsPage />);
