/*
 * Shows pills, chips and choice groups in their variants and states. Each choice group sits in its
 * own holder, which supplies the current value and takes the change, so picking an option in one
 * sample leaves the others as they are. The chips are one shared element, drawn both plainly and
 * inside the unified look.
 */
import type { ChoiceGroupProps } from "@zanvo/zoda/ui/controls/fields/choiceGroups";
import { Badge, Chip, ChoiceGroup, Pill, UnifiedLookScope } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { type ControlFamily, Held, press } from "../family";

/**
 * The last option is disabled on its own, so even an enabled group shows one disabled entry.
 */
const OPTIONS: ChoiceGroupProps["options"] = [
  { id: "ask", label: "Ask", description: "Before every change", icon: "question-circle" },
  { id: "edit", label: "Edit", description: "Files, but no commands", icon: "pencil" },
  { id: "all", label: "Everything", description: "Without asking", icon: "rocket", disabled: true },
];

/**
 * The initial "edit" has to be the id of one of the options. The props are spread last, so they
 * can swap the options or layout, but passing value or onChange would cut the group off from its
 * holder.
 */
function choice(props: Partial<ChoiceGroupProps> = {}): ReactElement {
  return (
    <Held initial="edit">
      {(value, change) => (
        <ChoiceGroup
          accessibilityLabel="What the agent may do"
          options={OPTIONS}
          value={value}
          onChange={change}
          {...props}
        />
      )}
    </Held>
  );
}

/**
 * Reused as it stands in two states, so any difference between those comes from the scope around
 * it.
 */
const chips = (
  <>
    <Chip label="At rest" onPress={press} />
    <Chip label="Selected" selected onPress={press} />
    <Chip label="With an icon" icon="filter" onPress={press} />
    <Chip label="Counted" count={0} onPress={press} />
    <Chip label="Disabled" disabled onPress={press} />
    <Chip label="Selected, disabled" selected disabled onPress={press} />
  </>
);

/**
 * The card variant copies each option and adds a badge to the copy, which leaves the shared list
 * unchanged for the other variants.
 */
export const chipsAndChoices: ControlFamily = {
  title: "Chips and choices",
  states: {
    "A tag": <Pill label="main" icon="git-merge" />,
    Pills: (
      <>
        <Pill label="Neutral" onPress={press} />
        <Pill label="Accent" variant="accent" onPress={press} />
        <Pill label="Quiet" variant="quiet" onPress={press} />
        <Pill label="Loading" icon="sync" loading onPress={press} />
        <Pill label="Disabled" disabled onPress={press} />
        <Pill label="Ready" icon="check" iconTone="success" onPress={press} />
        <Pill label="Slow" icon="warning" iconTone="warn" onPress={press} />
      </>
    ),
    Chips: chips,
    "Chips in the unified look": <UnifiedLookScope>{chips}</UnifiedLookScope>,
    Segments: choice(),
    "Segments, disabled": choice({ disabled: true }),
    "Segments, stacked": choice({ layout: "vertical" }),
    Rows: choice({ variant: "rows" }),
    "Rows, disabled": choice({ variant: "rows", disabled: true }),
    Cards: choice({
      variant: "cards",
      options: OPTIONS.map((option) => ({ ...option, badge: <Badge label="New" /> })),
    }),
  },
};
