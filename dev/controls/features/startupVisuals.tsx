/*
 * Shows the start-up indicator twice with the same label, once plain and once with the manager
 * context set to true, so that the context alone accounts for any difference, followed by the two
 * wordmarks.
 */
import {
  ManagerLoaderContext,
  ZanvoStartupLoadingIndicator,
  ZanvoZodaSetupWordmark,
  ZanvoZodaWordmark,
} from "@zanvo/zoda/startupVisuals/startupVisuals";
import type { ControlFamily } from "../family";

export const startupVisuals: ControlFamily = {
  title: "Start-up visuals",
  states: {
    "Start-up indicator": <ZanvoStartupLoadingIndicator label="Starting…" />,
    "In the manager": (
      <ManagerLoaderContext value={true}>
        <ZanvoStartupLoadingIndicator label="Starting…" />
      </ManagerLoaderContext>
    ),
    Wordmark: <ZanvoZodaWordmark />,
    "Setup wordmark": <ZanvoZodaSetupWordmark size={32} />,
  },
};
