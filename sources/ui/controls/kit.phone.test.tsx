/*
 * Renders the kit's controls on a faked phone and compares their styled heights with the number at
 * the end of each test ID. The ID is therefore both the way a control is found and its expected
 * height. To cover another control, give it such an ID and raise the expected count.
 */
import { render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { ControlChip } from "./buttons/chips";
import { ControlChoiceGroup } from "./fields/choiceGroups";
import { Checkbox, ControlToggle } from "./fields/choices";
import { ControlTabs } from "./fields/tabs";
import { ControlField } from "./fields/textFields";
import { ControlListRow } from "./lists/listRow";
import { ControlMenuItem, MenuTrigger } from "./menus/controlMenus";
import { FormButtonScope, UnifiedLookScope } from "./styles/controlScopes";
import { surfaceStyles } from "./styles/surfaceStyles";

// The tokens detect the device once, on import, so fake a phone before that.
vi.hoisted(() => {
  // Any media query matches, whatever it asks, and listeners are accepted but not called.
  Object.assign(globalThis, { matchMedia: () => ({ matches: true, addEventListener() {} }) });
  Object.defineProperties(window.screen, { width: { value: 390 }, height: { value: 844 } });
});

test("on a phone every control is tall enough to touch", () => {
  const act = () => {};
  render(
    <>
      <ControlField testID="field 48" />
      <FormButtonScope>
        <UnifiedLookScope>
          <ControlField testID="form field 48" />
        </UnifiedLookScope>
      </FormButtonScope>
      <ControlListRow title="Row" testID="row 48" onPress={act} />
      <ControlListRow title="Row" testID="low row 48" minHeight={40} onPress={act} />
      <ControlListRow title="Row" testID="high row 56" minHeight={56} onPress={act} />
      <ControlMenuItem label="Item" testID="menu item 48" />
      <MenuTrigger label="Trigger" testID="trigger 44" />
      <ControlTabs tabs={[{ id: "a", label: "Tab", testID: "tab 44" }]} value="a" onChange={act} />
      <ControlToggle value label="Switch" onChange={act} testID="switch 44" />
      <Checkbox label="Checkbox" testID="checkbox 44" />
      <ControlChoiceGroup options={[{ id: "44", label: "A" }]} onChange={act} testID="segment" />
      <ControlChip label="Chip" onPress={act} testID="chip 36" />
    </>,
  );
  // The second alternative finds the choice group's option, whose ID joins the group's `segment`
  // and the option's `44`.
  const controls = screen.getAllByTestId(/ \d+$|segment-/);
  const heights = controls.map((control) => {
    const { height, minHeight } = getComputedStyle(control);
    // jsdom computes no layout, so the heights come from the styles. A value such as `auto` parses
    // to NaN and counts as 0, which leaves the other one to decide.
    return [
      control.dataset.testid,
      Math.max(...[height, minHeight].map((h) => Number.parseFloat(h) || 0)),
    ];
  });
  // A control whose ID no longer matches would drop out of both lists compared below, so the count
  // has to catch it.
  expect(controls.length).toBe(12);
  // `low row 48` asks for a `minHeight` of 40 and must still reach 48, while `high row 56` keeps
  // its larger one.
  expect(heights).toEqual(
    controls.map(({ dataset }) => [dataset.testid, Number(dataset.testid?.slice(-2))]),
  );
  expect([surfaceStyles.text.fontSize, surfaceStyles.button.minHeight]).toEqual([15, 44]);
});
