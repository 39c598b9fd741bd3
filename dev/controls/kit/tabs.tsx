/*
 * Shows one row of tabs in several conditions. A single builder holds the selected id and lets a
 * sample replace whichever props it needs.
 */
import type { ControlTabsProps } from "@zanvo/zoda/ui/controls/fields/tabs";
import { ControlIcon } from "@zanvo/zoda/ui/controls/text/controlText";
import { Tabs } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { type ControlFamily, Held } from "../family";

const TABS: ControlTabsProps["tabs"] = [
  { id: "overview", label: "Overview" },
  { id: "files", label: "Files", badge: 12 },
  { id: "terminal", label: "Terminal", icon: <ControlIcon name="terminal" size={14} /> },
  { id: "access", label: "Access", disabled: true },
];

/**
 * Props come last, so a sample that passes its own value overrides the held one, and its selection
 * stays put whatever is pressed.
 */
function tabRow(props: Partial<ControlTabsProps> = {}): ReactElement {
  return (
    <Held initial="overview">
      {(value, change) => (
        <Tabs label="Project" tabs={TABS} value={value} onChange={change} {...props} />
      )}
    </Held>
  );
}

/**
 * The title bar sample takes the first three tabs, which leaves out the disabled one.
 */
export const tabs: ControlFamily = {
  title: "Tabs",
  width: 360,
  states: {
    "One active, one disabled": tabRow(),
    "All disabled": tabRow({ disabled: true }),
    "None active": tabRow({ value: "" }),
    "In a title bar": tabRow({ titlebar: true, tabs: TABS.slice(0, 3) }),
  },
};
