/*
 * Shows popovers, menus and dialogs, most of them behind an opener that hands over a close
 * function. The surfaces pass that function on as their onClose, so they can be dismissed. The
 * palette and the wizard also need a changing value, which a Held inside the opener supplies.
 */
import {
  Badge,
  Button,
  CommandPalette,
  ContextMenu,
  Field,
  KeyValueList,
  PopoverCard,
  ReviewDialog,
  UserAvatar,
  WizardDialog,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ContextMenuEntry } from "@zanvo/zoda/ui/pageLayout/floating/contextMenu";
import { type ControlFamily, Held, opener, press } from "../family";
import { SAMPLE_FACTS } from "../stage";

/**
 * Shared by the card shown in place and the one opened from a button; the second adds an anchor
 * and onClose.
 */
const card = {
  title: "River Stone",
  subtitle: "Working on Checkout",
  leading: <UserAvatar name="River Stone" size={32} />,
  badge: <Badge label="Online" tone="success" />,
  actions: <Button label="Message" size="sm" onPress={press} />,
  endActions: <Button label="Profile" size="sm" variant="ghost" onPress={press} />,
  children: <KeyValueList density="panel" rows={SAMPLE_FACTS} />,
};

/**
 * Thirty entries make a long list for both the submenu and the command palette. Ids run from "0"
 * to "29" while labels run from 1 to 30.
 */
const projects = Array.from({ length: 30 }, (_, index) => ({
  id: String(index),
  label: `Project ${index + 1}`,
  onPress: press,
}));
const entries: ContextMenuEntry[] = [
  { id: "rename", label: "Rename", icon: "pencil", shortcut: "F2" },
  { id: "move", label: "Move to", icon: "folder", submenu: projects },
  "divider",
  { id: "delete", label: "Delete", icon: "trash", destructive: true },
];
const commands = [
  {
    label: "Actions",
    items: [
      {
        id: "new",
        label: "New session",
        icon: "plus",
        detail: "in Checkout",
        shortcut: "Ctrl N",
        onPress: press,
      },
    ],
  },
  { label: "Projects", items: projects },
];
/**
 * The length also sets where the wizard ends, so adding a step needs no other change.
 */
const STEPS = ["Name", "Access", "Confirm"];

/**
 * A function, so the window height is read at each call and not once on load. In a window 800 high
 * it gives a point at y 780, with little room below for a surface to open.
 */
const nearBottom = () => ({ x: 40, y: innerHeight - 20, width: 0, height: 0 });

/**
 * The palette does not filter by itself here: the groups are rebuilt from the query, ignoring
 * case. "project 3" keeps Project 3 and Project 30, and a group without matches stays with an
 * empty list. An empty query keeps everything.
 */
export const pageDialogs: ControlFamily = {
  title: "Page dialogs and floating surfaces",
  states: {
    "Popover card in place": <PopoverCard {...card} />,
    "Opened at the window’s lower edge": [
      opener("Popover card", (close) => (
        <PopoverCard {...card} anchor={nearBottom()} onClose={close} />
      )),
      opener("Context menu", (close) => (
        <ContextMenu title="Session" at={nearBottom()} entries={entries} onClose={close} />
      )),
    ],
    Dialogs: [
      opener("Command palette", (close) => (
        <Held initial="">
          {(query, setQuery) => (
            <CommandPalette
              visible
              query={query}
              onQueryChange={setQuery}
              onClose={close}
              groups={commands.map(({ label, items }) => ({
                label,
                items: items.filter((item) =>
                  item.label.toLowerCase().includes(query.toLowerCase()),
                ),
              }))}
            />
          )}
        </Held>
      )),
      opener("Wizard", (close) => (
        <Held initial={1}>
          {(step, setStep) => (
            <WizardDialog
              visible
              title="Add a machine"
              steps={STEPS}
              step={step}
              onClose={close}
              onBack={() => setStep(step - 1)}
              primary={{
                label: "Continue",
                // Steps count from 0. With three names the wizard starts at 1, goes to 2 on the
                // first press, and closes on the next because 2 is the last index.
                onPress: () => (step < STEPS.length - 1 ? setStep(step + 1) : close()),
              }}
            >
              <Field label="Name" defaultValue="Laptop" />
            </WizardDialog>
          )}
        </Held>
      )),
      opener("Review dialog", (close) => (
        <ReviewDialog
          visible
          title="Install Tracker"
          onClose={close}
          primary={{ label: "Install", onPress: close }}
          permissions={[
            { label: "Files", value: "Read" },
            { label: "Network", value: "tracker.example" },
          ]}
          details={<KeyValueList rows={SAMPLE_FACTS} />}
          note="You can withdraw these permissions at any time."
        />
      )),
    ],
  },
};
