/*
 * Shows one row component in its many variants, grouped by what they have in common: state,
 * detail, subtitle, actions and status. A small helper supplies the title, key and press handler,
 * and the groups pass just the props that make a variant. The shared action and subtitle are named
 * after the props they fill, so they can be passed in shorthand.
 */
import type { ListRowProps } from "@zanvo/zoda/ui/controls/lists/indicatedRows";
import { PageContentScope } from "@zanvo/zoda/ui/controls/styles/controlScopes";
import { Badge, IconButton, ListRow, UserAvatar } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { type ControlFamily, press } from "../family";

/**
 * The title is also the key, so it must be unique within its array, though it may return in
 * another group. Props are spread last and can override the press handler.
 */
function row(title: string, props: ListRowProps = {}): ReactElement {
  return <ListRow key={title} title={title} onPress={press} {...props} />;
}

/**
 * One element serves many rows, and even both sides of the same row. That works because an element
 * is a mere description: React mounts a separate button wherever it appears.
 */
const action = <IconButton icon="more" size="sm" accessibilityLabel="More" onPress={press} />;
const subtitle = "Last used two hours ago";

/**
 * The Zero row passes the number 0 as trailing, a falsy value that a plain truth test would drop.
 * The last state uses ListRow directly, because row() would give it a press handler.
 */
export const listRows: ControlFamily = {
  title: "List rows",
  width: 360,
  states: {
    "One line": [
      row("At rest", { icon: "folder" }),
      row("Selected", { icon: "folder", selected: true }),
      row("Disabled", { icon: "folder", disabled: true }),
      row("Loading", { icon: "folder", loading: true }),
      row("Quiet", { icon: "folder", quiet: true }),
      row("Muted", { icon: "folder", muted: true }),
    ],
    "Where the reader is": [
      row("On the way there", { ancestor: true }),
      row("Current", { current: true }),
    ],
    "With a detail": [
      row("Text", { trailing: "12 files" }),
      row("Zero", { trailing: 0 }),
      row("Leads on", { trailing: "main", trailingIcon: "chevron-right" }),
      row("A title that is much too long for the row it stands in", { trailing: "12 files" }),
    ],
    Subtitles: [
      row("On the title's line", { subtitle, icon: "desktop", trailing: "Online" }),
      row("Stacked", { subtitle, subtitleLayout: "stacked", leading: <UserAvatar size={36} /> }),
      row("Centred", { subtitle, subtitleLayout: "centred", icon: "desktop" }),
    ],
    "In page content": (
      <PageContentScope>{row("Roomier", { subtitle, icon: "desktop" })}</PageContentScope>
    ),
    "With actions": [
      row("At the end", { action }),
      row("On both sides", { action, leadingAction: action }),
      row("At the end, selected", { action, selected: true }),
      row("Over the row", { action, actionOverlay: 4 }),
      row("After the title", { action, actionFollowsTitle: true }),
      row("On the title's line", { action, subtitle }),
    ],
    "With a status": [
      row("Running", { status: "running", statusLabel: "Running" }),
      row("Needs you", { status: "needs-you", trailing: <Badge label="Question" tone="warn" /> }),
      row("Done", { status: "done" }),
      row("Failed", { status: "failed" }),
    ],
    "Nothing to press": <ListRow title="Plain" icon="info" trailing="1.4.0" />,
  },
};
