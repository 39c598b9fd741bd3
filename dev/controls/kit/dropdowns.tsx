/*
 * Shows the dropdown with and without a choice, disabled, as a row, and with search, actions, tabs
 * or its own trigger. Every sample starts from the same models and is wrapped in a holder that
 * keeps its value, so each can be tried separately.
 */
import { Dropdown, type DropdownProps } from "@zanvo/zoda/ui/controls/menus/dropdownControls";
import { RoundIconButton } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { View } from "react-native";
import { type ControlFamily, Held, press } from "../family";

/**
 * Entries of one section stand together. The ids are what the samples name as their initial value,
 * so renaming "deep" or "fast" means changing those as well.
 */
const MODELS: DropdownProps["options"] = [
  { id: "fast", label: "Fast", description: "Answers at once", section: "Current" },
  { id: "deep", label: "Deep", description: "Thinks first", section: "Current", count: 3 },
  { id: "vision", label: "Vision", section: "Current", disabled: true },
  { id: "fast-1", label: "Fast 1", section: "Earlier", more: true },
  { id: "deep-1", label: "Deep 1", section: "Earlier", more: true },
];

/**
 * The label doubles as the holder's key. "Model" can be repeated below because each state holds a
 * single dropdown. The props are spread last and may replace any default.
 */
function dropdown(
  label: string,
  initial: string,
  props: Partial<DropdownProps> = {},
): ReactElement {
  return (
    <Held key={label} initial={initial}>
      {(value, change) => (
        <Dropdown
          label={label}
          placeholder="Choose a model"
          options={MODELS}
          value={value}
          onChange={change}
          {...props}
        />
      )}
    </Held>
  );
}

export const dropdowns: ControlFamily = {
  title: "Dropdown",
  width: 240,
  states: {
    "With a choice": dropdown("Model", "deep"),
    "Without one": dropdown("Model", ""),
    Disabled: dropdown("Model", "deep", { disabled: true }),
    "As a row": dropdown("Model", "deep", { layout: "row" }),
    "With search and actions": dropdown("Model", "deep", {
      searchable: true,
      actions: [
        { label: "Add a provider", accent: true, onPress: press },
        { label: "Settings", icon: "settings", onPress: press },
      ],
    }),
    "Spacious, with tabs": dropdown("Model", "fast", {
      spacious: true,
      tabs: [
        { id: "all", label: "All", grouped: true },
        { id: "own", label: "Own" },
      ],
    }),
    "From a trigger of its own": dropdown("Model", "fast", {
      // The ref belongs on the wrapping view, and collapsable is off because Android may otherwise
      // flatten a view that merely does layout, leaving the ref without a native view to measure.
      // The button opens and closes the menu and reports whether it is open.
      trigger: ({ toggle, ref, open }) => (
        <View ref={ref} collapsable={false} style={{ alignSelf: "flex-start" }}>
          <RoundIconButton
            icon="more"
            accessibilityLabel="Model"
            expanded={open}
            onPress={toggle}
          />
        </View>
      ),
    }),
  },
};
