/*
 * Shows the parts of a navigation list: section labels, press targets, groups that open and close,
 * child rows and small marks. The helpers build on one another, since a target draws its text
 * through the label helper. Held keeps the open state of a group, and the hover example gets its
 * state from a hook. Current and expanded targets are fixed by their props.
 */
import type {
  NavigationDisclosureProps,
  NavigationSectionLabelProps,
  NavigationTargetProps,
} from "@zanvo/zoda/ui/controls/lists/navigationRows";
import {
  HoverReveal,
  IconButton,
  ListRow,
  NavChildRows,
  NavigationAttention,
  NavigationDisclosure,
  NavigationInitials,
  NavigationRowMetadata,
  NavigationSectionLabel,
  NavigationTarget,
  useHoverRevealState,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { View } from "react-native";
import { type ControlFamily, Held, press } from "../family";

/**
 * A function, because the disclosures take their actions as something to call; where an element is
 * needed, it is called on the spot.
 */
const add = () => <IconButton icon="plus" size="sm" accessibilityLabel="Add" onPress={press} />;

/**
 * The key sits on Held, as that is the outermost element in the array. Groups start open, and each
 * has its own Held, so closing one leaves the others as they are.
 */
function disclosure(label: string, props: Partial<NavigationDisclosureProps> = {}): ReactElement {
  return (
    <Held key={label} initial={true}>
      {(open, change) => (
        <NavigationDisclosure
          label={label}
          open={open}
          onToggle={() => change(!open)}
          style={{ flexDirection: "row", alignItems: "center", minHeight: 32 }}
          targetStyle={{ flex: 1, gap: 4 }}
          {...props}
        />
      )}
    </Held>
  );
}

/**
 * The text serves as both key and content, so two labels in one array must not share a text.
 */
function sectionLabel(text: string, props: NavigationSectionLabelProps = {}): ReactElement {
  return (
    <NavigationSectionLabel key={text} {...props}>
      {text}
    </NavigationSectionLabel>
  );
}

/**
 * NavigationTarget calls its child with a color, which is handed on to the label so that the text
 * follows the state of the target.
 */
function target(label: string, props: NavigationTargetProps = {}): ReactElement {
  return (
    <NavigationTarget key={label} label={label} onPress={press} style={{ padding: 8 }} {...props}>
      {(color) => sectionLabel(label, { color })}
    </NavigationTarget>
  );
}

/**
 * A component of its own, because the hover hook has to run inside one. The bind props go on the
 * outer View, so the area that reveals the button includes the label and the button itself.
 */
function RevealedOnHover(): ReactElement {
  const { revealed, bind } = useHoverRevealState();
  return (
    <View {...bind} style={{ flexDirection: "row", alignItems: "center" }}>
      {sectionLabel("Point here")}
      <HoverReveal revealed={revealed}>{add()}</HoverReveal>
    </View>
  );
}

/**
 * Used twice, without and with a guide line, so the two states differ in that alone. The three
 * rows cover a current one, one with a subtitle and a plain one.
 */
const children = [
  { id: "a", label: "Planning", current: true, onPress: press },
  { id: "b", label: "Release", subtitle: "Two runs", onPress: press },
  { id: "c", label: "Old ideas", onPress: press },
];

/**
 * Both Website examples use the same leadingInset of 16, which keeps the child rows comparable.
 */
export const navigationRows: ControlFamily = {
  title: "Navigation rows",
  width: 280,
  states: {
    Labels: [sectionLabel("Label"), sectionLabel("Heading", { heading: true })],
    Targets: [
      target("At rest"),
      target("Current", { current: true }),
      target("Filled in part", {
        current: true,
        fillBox: { left: 4, selected: "rgba(127, 127, 127, 0.25)" },
      }),
      target("Expanded", { expanded: true, highlightExpanded: true }),
      target("Disabled", { disabled: true }),
    ],
    Groups: [
      disclosure("Chevron beside the label"),
      disclosure("Chevron on hover", { chevron: "reveal" }),
      disclosure("Actions", { actions: add }),
      disclosure("Actions after the label", { inlineActions: add }),
    ],
    "On hover": <RevealedOnHover />,
    "Rows of a parent": (
      <View>
        <ListRow title="Website" icon="folder" onPress={press} />
        <NavChildRows rows={children} leadingInset={16} />
      </View>
    ),
    "Rows of a parent, with a guide": (
      <View>
        <ListRow title="Website" icon="folder" onPress={press} />
        <NavChildRows rows={children} leadingInset={16} guide />
      </View>
    ),
    Marks: (
      <View style={{ flexDirection: "row", alignItems: "center", gap: 16 }}>
        <NavigationAttention tone="accent" size={14} />
        <NavigationAttention tone="warn" size={14} />
        <NavigationInitials initials="WS" tone="neutral" />
        <NavigationInitials initials="WS" tone="danger" current />
        <NavigationRowMetadata label="12 sessions" indicatorTestID="selected" inline>
          {12}
        </NavigationRowMetadata>
      </View>
    ),
  },
};
