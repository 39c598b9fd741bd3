/*
 * Gathers named examples of text fields and search boxes in different states and surroundings. The
 * plain fields get at most a starting text through defaultValue and need no state here, while the
 * search boxes are controlled and go through one helper that wraps them in Held.
 */
import {
  Card,
  Field,
  FormSurface,
  InlineInput,
  RaisedSurfaceScope,
  SearchInput,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { type ControlFamily, Held } from "../family";

/**
 * Held starts with initial and hands down the current value with its setter, so typed text flows
 * back into the box. The element has no key, so place it directly in JSX and not in an array.
 */
function search(initial: string, disabled = false): ReactElement {
  return (
    <Held initial={initial}>
      {(value, change) => <SearchInput value={value} onChangeText={change} disabled={disabled} />}
    </Held>
  );
}

/**
 * The same empty search("") appears in a form, on a raised surface and alone, which lets the
 * surroundings be compared.
 */
export const fields: ControlFamily = {
  title: "Fields",
  width: 320,
  states: {
    "With label, placeholder and hint": (
      <Field label="Name" placeholder="Studio" hint="How this computer is called in lists." />
    ),
    "With text": <Field label="Name" defaultValue="Studio" />,
    Disabled: <Field label="Name" defaultValue="Studio" editable={false} />,
    Large: <Field label="Name" size="lg" defaultValue="Studio" />,
    "Many lines": <Field label="Notes" multiline placeholder="What the agent should know" />,
    "In a form": (
      <FormSurface style={{ padding: 16, gap: 8 }}>
        <Field label="Name" placeholder="Studio" />
        {search("")}
      </FormSurface>
    ),
    "On a raised surface": (
      <Card>
        <RaisedSurfaceScope>
          <Field placeholder="Studio" accessibilityLabel="Name" />
          {search("")}
        </RaisedSurfaceScope>
      </Card>
    ),
    "Inside a line": <InlineInput accessibilityLabel="Address" defaultValue="127.0.0.1:13042" />,
    "Search, empty": search(""),
    "Search, with text": search("deploy"),
    "Search, disabled": search("deploy", true),
  },
};
