/*
 * Shows the notes that stand in a page, a settings list or a row, among them notices that stay,
 * fold or lead to more. One notice object provides the text and actions for the lasting ones, and
 * a table provides the callouts. Held keeps the folded state where there is one.
 */
import type { PersistentNoticeProps } from "@zanvo/zoda/ui/controls/feedback/inlineNotes";
import {
  Button,
  CompactRowWarning,
  InfoHint,
  Note,
  PersistentNotice,
  PersistentNoticeMore,
  SettingsNotice,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { type ControlFamily, Held, press } from "../family";

/**
 * Has neither a tone nor expanded, so the plain example shows the component's defaults and the
 * others add what they need.
 */
const notice: PersistentNoticeProps = {
  title: "Two computers have not been seen for a month.",
  description: "Remove them, so that nobody else can reach your account through them.",
  actions: [
    { label: "Show them", onPress: press },
    { label: "Later", onPress: press },
  ],
};

/**
 * The initial value decides whether the notice starts unfolded: false gives the folded example,
 * true the unfolded one. Tone and the folding props come after the spread, so they win over the
 * shared notice.
 */
function folding(tone: PersistentNoticeProps["tone"], initial: boolean): ReactElement {
  return (
    <Held initial={initial}>
      {(open, change) => (
        <PersistentNotice {...notice} tone={tone} expanded={open} onToggle={() => change(!open)} />
      )}
    </Held>
  );
}

/**
 * The const assertion keeps icon and tone as literal types; without it they would widen to string.
 * The first entry leaves tone out to show the default.
 */
const CALLOUTS = [
  { icon: "info", title: "Good to know", text: "Sessions go on while the phone is off." },
  { icon: "check-circle", title: "Backed up", tone: "success", text: "An hour ago." },
  { icon: "warning", title: "Almost full", tone: "warn", text: "2 GB are left." },
  { icon: "alert-circle", title: "Not encrypted", tone: "danger", text: "Choose a PIN." },
] as const;

/**
 * For the callouts, text is taken out of the entry and becomes the children, while icon, title and
 * tone go on as props. The title is the key and must stay unique.
 */
export const notes: ControlFamily = {
  title: "Notes",
  width: 400,
  states: {
    "Stays on the page": <PersistentNotice {...notice} />,
    "Stays, danger": <PersistentNotice {...notice} tone="danger" />,
    Folded: folding("warning", false),
    "Unfolded, danger": folding("danger", true),
    "Leads to more": <PersistentNoticeMore label="3 more notices" onPress={press} />,
    "Among settings": (
      <SettingsNotice
        title="Managed by your computer"
        detail="These settings come from Studio and can be changed there."
        trailing={<Button label="Open" size="sm" onPress={press} />}
      />
    ),
    Callouts: CALLOUTS.map(({ text, ...note }) => (
      <Note key={note.title} {...note}>
        {text}
      </Note>
    )),
    "Inside a row": <CompactRowWarning message="Offline since Monday" />,
    "Explains itself": (
      <InfoHint
        accessibilityLabel="About the recovery key"
        text="Whoever has this key can open your account. Keep it where only you can find it."
      />
    ),
  },
};
