/*
 * Builds samples of toggles, checkboxes and radios that respond when pressed. Two small builders
 * wrap a control in Held, which passes the current value and a change function to its child.
 * Checkboxes and radios go through one shared list of cases, so both are shown under the same
 * conditions.
 */
import type { ControlChoiceProps } from "@zanvo/zoda/ui/controls/fields/choices";
import {
  Checkbox,
  CheckMark,
  FormSurface,
  Radio,
  RadioMark,
  Toggle,
  UnifiedLookScope,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { type ControlFamily, Held } from "../family";

/**
 * The label doubles as the React key, so it has to be unique within a list. Extra props are spread
 * last and would win over the held value.
 */
function toggle(label: string, initial: boolean, props = {}): ReactElement {
  return (
    <Held key={label} initial={initial}>
      {(value, change) => <Toggle label={label} value={value} onChange={change} {...props} />}
    </Held>
  );
}

/**
 * A press carries no new value, so the handler passes on the opposite of the held one. A radio
 * built here therefore switches off again on a second press.
 */
function choice(
  Choice: typeof Checkbox,
  label: string,
  initial: boolean,
  props: ControlChoiceProps = {},
): ReactElement {
  return (
    <Held key={label} initial={initial}>
      {(checked, change) => (
        <Choice label={label} checked={checked} onPress={() => change(!checked)} {...props} />
      )}
    </Held>
  );
}

/**
 * Makes new elements on every call, with the component as the sole difference between calls.
 */
function inStates(Choice: typeof Checkbox): ReactElement[] {
  return [
    choice(Choice, "Unchecked", false),
    choice(Choice, "Checked", true),
    choice(Choice, "Unchecked, disabled", false, { disabled: true }),
    choice(Choice, "Checked, disabled", true, { disabled: true }),
    choice(Choice, "With a detail", true, { detail: "It is kept on this device alone." }),
    choice(Choice, "On a surface", false, { outlined: true }),
  ];
}

const form = { padding: 16, gap: 8 };

/**
 * These elements appear in two samples. An element is merely a description, so each place mounts
 * its own Held and switching one leaves the other alone.
 */
const toggles = [
  toggle("Off", false),
  toggle("On", true),
  toggle("Off, disabled", false, { disabled: true }),
  toggle("On, disabled", true, { disabled: true }),
  toggle("With a description", true, { description: "Also while the phone is locked." }),
];

export const switches: ControlFamily = {
  title: "Switches, checkboxes and radios",
  width: 280,
  states: {
    Switches: toggles,
    "Switches in the unified look": <UnifiedLookScope>{toggles}</UnifiedLookScope>,
    Checkboxes: inStates(Checkbox),
    "Checkboxes in a form": <FormSurface style={form}>{inStates(Checkbox)}</FormSurface>,
    Radios: inStates(Radio),
    "Radios in a form": <FormSurface style={form}>{inStates(Radio)}</FormSurface>,
    "Marks alone": (
      <>
        <CheckMark />
        <CheckMark checked />
        <CheckMark checked disabled />
        <RadioMark />
        <RadioMark checked />
        <RadioMark checked disabled />
      </>
    ),
  },
};
