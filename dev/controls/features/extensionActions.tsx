/*
 * Shows the buttons that extensions add to a host placement, first for one package and then for
 * all. Both rows read the same state, and packageId narrows the first to one extension.
 */
import { ExtensionActionRow } from "@zanvo/zoda/extensions/placements/extensionActionPlacement";
import { HOST_PLACEMENTS } from "@zanvo/zoda/extensions/placements/hostPlacements";
import {
  installedItem,
  provided,
  stateWith,
} from "@zanvo/zoda/extensions/testing/extensionFixtures";
import type { ControlFamily } from "../family";

const placement = HOST_PLACEMENTS.zodaNotifications;
/**
 * The slot must equal the placement given to the rows.
 */
const action = (id: string, title?: string) => provided("action", id, { slot: placement, title });

/**
 * The first extension's actions have no title, just ids; the second has a long title.
 */
const state = stateWith(
  installedItem("acme.ci", { provides: [action("ci.openLog"), action("ci.rerun_failed-jobs")] }),
  installedItem("acme.tracker", {
    provides: [action("file", "File an issue in the tracker of the platform team")],
  }),
);

export const extensionActions: ControlFamily = {
  title: "Extension actions",
  width: 340,
  states: {
    "Of one extension": (
      <ExtensionActionRow state={state} placement={placement} packageId="acme.ci" />
    ),
    "Of all; a press fails, as this page has no server": (
      <ExtensionActionRow state={state} placement={placement} />
    ),
  },
};
