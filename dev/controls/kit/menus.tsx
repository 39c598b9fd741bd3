/*
 * Shows menus made of items, labels and dividers, and the triggers that open such menus, without
 * connecting the two. The menus are drawn in place, and which item is selected or which trigger is
 * expanded is fixed in the props. Nothing here holds state, so a press changes none of the
 * examples.
 */
import {
  Badge,
  Menu,
  MenuDivider,
  MenuItem,
  MenuLabel,
  MenuTrigger,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { type ControlFamily, press } from "../family";

/**
 * Pass true for alignWithItemIcon when the items below have icons, as in Items; Choices has none
 * and keeps the default of false.
 */
function heading(text: string, alignWithItemIcon = false): ReactElement {
  return <MenuLabel alignWithItemIcon={alignWithItemIcon}>{text}</MenuLabel>;
}

/**
 * In Choices the radio items that are not chosen pass selected={false} explicitly, while plain
 * items such as Rename leave selected out: a radio item is either on or off, an ordinary item has
 * no such state. Hidden files is a checkbox item, separate from the radio group above the divider.
 * The two Beta triggers share the same accessory and differ in label length, which shows what
 * happens to the accessory when room runs out.
 */
export const menus: ControlFamily = {
  title: "Menus",
  width: 280,
  states: {
    Items: (
      <Menu accessibilityLabel="Items">
        {heading("Session", true)}
        <MenuItem label="Rename" icon="pencil" shortcut="F2" onPress={press} />
        <MenuItem label="Duplicate" icon="copy" inlineDetail="with its files" onPress={press} />
        <MenuItem label="Move" icon="folder" description="To another project of this account" />
        <MenuItem label="Share" icon="share" disabled />
        <MenuItem label="Upgrade" icon="rocket" tone="accent" onPress={press} />
        <MenuDivider />
        <MenuItem label="Delete" icon="trash" destructive onPress={press} />
      </Menu>
    ),
    Choices: (
      <Menu accessibilityLabel="Choices">
        {heading("Sort by")}
        <MenuItem label="Name" accessibilityRole="menuitemradio" selected onPress={press} />
        <MenuItem label="Date" accessibilityRole="menuitemradio" selected={false} onPress={press} />
        <MenuItem label="Size" accessibilityRole="menuitemradio" selected={false} disabled />
        <MenuDivider />
        <MenuItem label="Hidden files" accessibilityRole="menuitemcheckbox" selected disabled />
      </Menu>
    ),
    "Icons alone": (
      <Menu accessibilityLabel="Icons alone">
        <MenuItem label="Rename" icon="pencil" iconOnly selectionMark="none" selected />
        <MenuItem label="Duplicate" icon="copy" iconOnly onPress={press} />
      </Menu>
    ),
    Triggers: (
      <>
        <MenuTrigger label="At rest" onPress={press} />
        <MenuTrigger label="Open" expanded flipChevron onPress={press} />
        <MenuTrigger label="Disabled" disabled />
        <MenuTrigger label="As a row" layout="row" onPress={press} />
        <MenuTrigger label="As wide as its text" hug onPress={press} />
        <MenuTrigger label="With an accessory" accessory={<Badge label="Beta" />} onPress={press} />
        <MenuTrigger
          label="With a label that leaves no room for it"
          testID="squeezed"
          accessory={<Badge label="Beta" />}
          onPress={press}
        />
        <MenuTrigger
          label="Tinted"
          tint={{ rest: "#1E4D8C", hover: "#2A62AD", text: "#FFFFFF", icon: "#FFFFFF" }}
          onPress={press}
        />
      </>
    ),
  },
};
