/*
 * Renders the controls at phone sizes and expects the layout check to report no faults. One test
 * covers the whole controls page with its popups opened; the others each render one shape from a
 * table, mostly with long text or tightly placed neighbours. All of them end in the same awaited
 * check, which reads what is currently rendered, so rendering and opening must come first.
 */
import { fireEvent, render } from "@testing-library/react";
import { faultsOnPhones } from "@zanvo/zoda/testing/phoneLayout/phoneWindow";
import type { ReactElement } from "react";
import { ScrollView, View } from "react-native";
import { expect, test } from "vitest";
import { ControlsPage } from "../../../dev/controls/page";
import { StandardModal } from "../overlays/standardModal";
import {
  Badge,
  Button,
  Checkbox,
  ChoiceGroup,
  ControlGlyph,
  CountBadge,
  EmptyState,
  FormFooter,
  FormHeader,
  InlineInput,
  KeyValueRow,
  ListRow,
  Menu,
  MenuItem,
  Notice,
  OptionRow,
  RichPickerRow,
  StatusIndicator,
  Tabs,
  Toast,
  Toggle,
} from "./uiKit";

/**
 * Labels of the page sections whose buttons are clicked to open popups. Joining without an
 * argument puts commas between the selectors, so one query matches the buttons of all four
 * sections. A label that no longer matches its section would silently drop those buttons from the
 * query.
 */
const OPENERS = [
  "Modals and dialogs",
  "Popovers and overlays",
  "Dropdown",
  "Page dialogs and floating surfaces",
]
  .map((family) => `[aria-label="${family}"] button`)
  .join();

// The timeout is raised to 60 seconds because this test renders the full page and measures it with
// many popups open.
test("the whole kit, including its popups, can be read and pressed on a phone", async () => {
  render(
    <ScrollView>
      <ControlsPage />
    </ScrollView>,
  );
  // The query result is a static list, so buttons that appear inside a popup during the loop are
  // not clicked as well.
  for (const opener of document.querySelectorAll(OPENERS)) fireEvent.click(opener);
  // Guards against an empty success: if the clicks opened nothing, the check below would only
  // measure the closed page. Popups add their own children to the body, next to the container of
  // the render.
  expect(document.body.children.length).toBeGreaterThan(20);
  expect(await faultsOnPhones()).toEqual([]);
}, 60_000);

/**
 * Long enough to need wrapping or shortening at phone width, which is what puts pressure on the
 * neighbouring parts.
 */
const words = "Use the account of this computer and connect it to the other machine";
/**
 * Does nothing; it is passed where a control needs a handler to show its pressable form.
 */
const press = (): void => {};
/**
 * A plain row without wrapping, so its children have to share the width.
 */
const line = { flexDirection: "row", alignItems: "center", gap: 8 } as const;

/**
 * Each key completes a test name and each element is that test's whole content. The shapes combine
 * parts that compete for space: for example, a count of 100 shows "99+" on a mark only 20 wide,
 * and a field has to shrink between an icon and a button. A new shape needs only a new entry here.
 */
const SHAPES: Readonly<Record<string, ReactElement>> = {
  "checkboxes beside each other": (
    <View style={line}>
      <Checkbox label="Agree" onPress={press} />
      <Checkbox label="Tell me" onPress={press} />
    </View>
  ),
  "options beside each other": (
    <View style={line}>
      <OptionRow title="Here" selected onPress={press} />
      <OptionRow title="There" icon="server" onPress={press} />
    </View>
  ),
  "a field between a mark and a button": (
    <View style={line}>
      <ControlGlyph name="search" />
      <InlineInput style={{ flex: 1 }} value={words} />
      <Button label="Find" onPress={press} />
    </View>
  ),
  "a count on a small mark": (
    <View style={{ width: 20, height: 20 }}>
      <CountBadge count={100} />
    </View>
  ),
  "a toast": (
    <Toast title={words} detail={words} actionLabel="Undo" onAction={press} onDismiss={press} />
  ),
  "a toast to press": (
    <Toast layout="card" title={words} detail={words} onPress={press} onDismiss={press} />
  ),
  "a list row": <ListRow title={words} trailing={words} onPress={press} />,
  "a list row with everything": (
    <ListRow
      title={words}
      subtitle={words}
      icon="server"
      trailing={words}
      trailingIcon="chevron-right"
      action={<Button label="Open" size="sm" onPress={press} />}
      onPress={press}
    />
  ),
  "a row that opens something": (
    <RichPickerRow
      title={words}
      titleNote="beta"
      icon="cloud"
      tag="Recommended"
      actionLabel="Connect now"
      chevron
      onPress={press}
    />
  ),
  "menu items": (
    <Menu>
      <MenuItem label={words} icon="server" description={words} shortcut="Ctrl+K" selected />
      <MenuItem label={words} trailing={<Badge label="New" />} />
    </Menu>
  ),
  "keys and values": (
    <View>
      <KeyValueRow label={words} value={words} atEnd />
      <KeyValueRow label={words} value={<Badge label={words} />} />
      <KeyValueRow label="State" value={<StatusIndicator label={words} />} />
    </View>
  ),
  "choices as cards": (
    <ChoiceGroup
      variant="cards"
      options={[
        { id: "here", label: "Here", description: words, badge: <Badge label="New" /> },
        { id: "there", label: words, icon: "server" },
      ]}
      onChange={press}
    />
  ),
  "more tabs than fit": (
    <Tabs
      tabs={["Overview", "Activity", "Settings", "Runs and logs"].map((id) => ({ id, label: id }))}
      value="Overview"
      onChange={press}
    />
  ),
  "a switch": <Toggle value label={words} description={words} onChange={press} />,
  "a notice with several actions": (
    <Notice
      title={words}
      detail={words}
      action={["Retry now", "Find another way", "Later"].map((label) => (
        <Button key={label} label={label} size="sm" onPress={press} />
      ))}
    />
  ),
  "an empty state": (
    <EmptyState
      title={words}
      detail={words}
      actionLabel="Add"
      onAction={press}
      secondaryActions={[{ label: "Import from the other machine", onPress: press }]}
    />
  ),
  "both ends of a form": (
    <View>
      <FormHeader title={words} titleNote={words} onClose={press} />
      <FormFooter>
        <Button label={words} icon="check" onPress={press} />
        <Button label="Cancel" onPress={press} />
      </FormFooter>
    </View>
  ),
  "a modal": (
    <StandardModal
      visible
      title={words}
      subtitle={words}
      onClose={press}
      primary={{ label: "Save changes" }}
      footerStart={<StatusIndicator label="Step 1 of 3" />}
    />
  ),
};

// The key fills the %s in the name; the body needs only the element.
test.each(Object.entries(SHAPES))("%s: no part pushes another out of view", async (_, shape) => {
  // The padding leaves a margin of 16 around the shape, so it gets less than the full width of the
  // window.
  render(<View style={{ padding: 16 }}>{shape}</View>);
  expect(await faultsOnPhones()).toEqual([]);
});
