/*
 * Shows text buttons, icon buttons and round icon buttons by variant, size, state and
 * surroundings. Small helpers supply the props that the samples have in common, and each state
 * passes just what differs. Some samples sit inside a scope or form surface, so the same button
 * can be compared with its look outside.
 */
import type {
  ControlButtonProps,
  ControlIconButtonProps,
} from "@zanvo/zoda/ui/controls/buttons/buttons";
import { NoticeActionScope } from "@zanvo/zoda/ui/controls/styles/controlScopes";
import {
  Button,
  FormSurface,
  HeaderActionScope,
  IconButton,
  RoundIconButton,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { type ControlFamily, press } from "../family";

/**
 * The label is also the React key, so labels must differ within one array. The same label may
 * return in another state, because keys are compared among siblings.
 */
function button(label: string, props: Partial<ControlButtonProps> = {}): ReactElement {
  // The props come last and therefore win over the defaults: passing onPress would replace the
  // shared handler.
  return <Button key={label} label={label} onPress={press} {...props} />;
}

/** A variant in each state. Use the pointer and keyboard to see hover, press and focus. */
function inStates(variant: ControlButtonProps["variant"]): ReactElement[] {
  // Each sample turns on one flag at most, so a difference from the first button can be put down
  // to that flag.
  return [
    button("At rest", { variant }),
    button("Selected", { variant, selected: true }),
    button("Loading", { variant, loading: true }),
    button("Disabled", { variant, disabled: true }),
  ];
}

/**
 * An icon button has no visible text, so the name goes into the accessibility label and the key.
 * The icon is "settings" unless the props bring another, as "Primary" does with "arrow-up".
 */
function iconButton(name: string, props: ControlIconButtonProps = {}): ReactElement {
  return (
    <IconButton key={name} icon="settings" accessibilityLabel={name} onPress={press} {...props} />
  );
}

/**
 * States built from arrays rely on the keys set by the helpers, while those written as fragments
 * need none. The disabled round button is given no press handler at all.
 */
export const buttons: ControlFamily = {
  title: "Buttons",
  states: {
    Primary: inStates("primary"),
    Secondary: inStates("secondary"),
    Ghost: inStates("ghost"),
    Attention: inStates("attention"),
    Stop: inStates("stop"),
    Danger: inStates("danger"),
    "Small, medium, large": [
      button("Small", { size: "sm" }),
      button("Medium", { size: "md" }),
      button("Large", { size: "lg" }),
    ],
    "With icons": [
      button("Add", { icon: "plus" }),
      button("Continue", { variant: "primary", trailingIcon: "arrow-right" }),
      button("Loading", { icon: "plus", loading: true }),
    ],
    "In a form": (
      <FormSurface style={{ flexDirection: "row", padding: 12 }}>
        {button("Cancel", { variant: "ghost" })}
        {button("Disabled", { variant: "ghost", disabled: true })}
        {button("Selected", { variant: "ghost", selected: true })}
      </FormSurface>
    ),
    "In a page's header": (
      <HeaderActionScope>{button("New session", { icon: "plus" })}</HeaderActionScope>
    ),
    "In a notice": <NoticeActionScope>{button("Retry", { variant: "link" })}</NoticeActionScope>,
    "Icon buttons": [
      iconButton("At rest"),
      iconButton("Small", { size: "sm" }),
      iconButton("Selected", { selected: true }),
      iconButton("Selected by its glyph alone", { selected: true, selectedStyle: "glyph-only" }),
      iconButton("Expanded", { expanded: true }),
      iconButton("Loading", { loading: true }),
      iconButton("Disabled", { disabled: true }),
      iconButton("Primary", { variant: "primary", icon: "arrow-up" }),
      iconButton("With a count", { icon: "bell", countBadge: { count: 3 } }),
      iconButton("With more on a long press", { icon: "more", onSecondaryAction: press }),
    ],
    "Round icon buttons": (
      <>
        <RoundIconButton icon="plus" accessibilityLabel="Add" onPress={press} />
        <RoundIconButton
          icon="arrow-up"
          variant="primary"
          accessibilityLabel="Send"
          onPress={press}
        />
        <RoundIconButton icon="stop" variant="stop" accessibilityLabel="Stop" onPress={press} />
        <RoundIconButton icon="plus" accessibilityLabel="Add, disabled" disabled />
      </>
    ),
  },
};
