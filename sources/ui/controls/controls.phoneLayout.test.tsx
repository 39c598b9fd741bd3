import { fireEvent, render } from "@testing-library/react";
import { faultsOnPhones } from "@zanvo/zoda/testing/phoneLayout/phoneWindow";
import type { ReactElement, ReactNode } from "react";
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

const OPENERS = ["Modals and dialogs", "Popovers and overlays", "Dropdown"]
  .map((family) => `[aria-label="${family}"] button`)
  .join();

test("the whole kit, and all that opens from it, can be read and pressed on a phone", async () => {
  render(
    <ScrollView>
      <ControlsPage />
    </ScrollView>,
  );
  for (const opener of document.querySelectorAll(OPENERS)) fireEvent.click(opener);
  expect(document.body.children.length).toBeGreaterThan(20);
  expect(await faultsOnPhones()).toEqual([]);
});

const words = "Use the account of this computer and connect it to the other machine";
const press = (): void => {};
const beside = (...controls: ReactNode[]): ReactElement => (
  <View style={{ flexDirection: "row", alignItems: "center", gap: 8 }}>{controls}</View>
);

test.each<[string, ReactElement]>([
  ["checkboxes", beside(<Checkbox key="a" label="Agree" />, <Checkbox key="b" label="Tell me" />)],
  [
    "a field between a mark and a button",
    beside(
      <ControlGlyph key="a" name="search" />,
      <InlineInput key="b" style={{ flex: 1 }} value={words} />,
      <Button key="c" label="Go" onPress={press} />,
    ),
  ],
  ["options as wide as they need", beside(<OptionRow key="a" title="Here" onPress={press} />)],
  [
    "a count on a small mark",
    <View key="" style={{ width: 20, height: 20 }}>
      <CountBadge count={100} />
    </View>,
  ],
  [
    "a toast",
    <Toast
      key=""
      title={words}
      detail={words}
      actionLabel="Undo"
      onAction={press}
      onDismiss={press}
    />,
  ],
  [
    "a toast to press",
    <Toast key="" layout="card" title={words} detail={words} onPress={press} onDismiss={press} />,
  ],
  [
    "a row that opens something",
    <RichPickerRow
      key=""
      title={words}
      titleNote="beta"
      icon="cloud"
      tag="Recommended"
      actionLabel="Connect now"
      chevron
      onPress={press}
    />,
  ],
  ["a list row", <ListRow key="" title={words} trailing={words} onPress={press} />],
  [
    "a list row with everything",
    <ListRow
      key=""
      title={words}
      subtitle={words}
      icon="server"
      trailing={words}
      trailingIcon="chevron-right"
      action={<Button label="Open" size="sm" onPress={press} />}
      onPress={press}
    />,
  ],
  [
    "menu items",
    <Menu key="">
      <MenuItem label={words} icon="server" description={words} shortcut="Ctrl+K" selected />
      <MenuItem label={words} trailing={<Badge label="New" />} />
    </Menu>,
  ],
  ["a key and its value", <KeyValueRow key="" label={words} value={words} atEnd />],
  ["a key and its badge", <KeyValueRow key="" label={words} value={<Badge label={words} />} />],
  [
    "a key and its state",
    <KeyValueRow key="" label="State" value={<StatusIndicator label={words} />} />,
  ],
  [
    "choices as cards",
    <ChoiceGroup
      key=""
      variant="cards"
      options={[
        { id: "a", label: "Here", description: words, badge: <Badge label="New" /> },
        { id: "b", label: words, icon: "server" },
      ]}
      onChange={press}
    />,
  ],
  [
    "more tabs than fit",
    <Tabs
      key=""
      tabs={["Overview", "Activity", "Settings", "Runs and logs"].map((id) => ({ id, label: id }))}
      value="Overview"
      onChange={press}
    />,
  ],
  ["a switch", <Toggle key="" value label={words} description={words} onChange={press} />],
  [
    "a notice with several actions",
    <Notice
      key=""
      title={words}
      detail={words}
      action={["Retry now", "Find another way", "Later"].map((label) => (
        <Button key={label} label={label} size="sm" onPress={press} />
      ))}
    />,
  ],
  [
    "an empty state",
    <EmptyState
      key=""
      title={words}
      detail={words}
      actionLabel="Add"
      onAction={press}
      secondaryActions={[{ label: "Import from the other machine", onPress: press }]}
    />,
  ],
  [
    "a form's ends",
    <View key="">
      <FormHeader title={words} titleNote={words} onClose={press} />
      <FormFooter>
        <Button label={words} icon="check" onPress={press} />
        <Button label="Cancel" onPress={press} />
      </FormFooter>
    </View>,
  ],
  [
    "a modal",
    <StandardModal
      key=""
      visible
      title={words}
      subtitle={words}
      onClose={press}
      primary={{ label: "Save changes" }}
      footerStart={<StatusIndicator label="Step 1 of 3" />}
    />,
  ],
])("long words leave room for all of %s", async (_, control) => {
  render(<View style={{ padding: 16 }}>{control}</View>);
  expect(await faultsOnPhones()).toEqual([]);
});
