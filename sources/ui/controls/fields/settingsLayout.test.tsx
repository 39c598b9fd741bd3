/*
 * Checks settings groups, sections, rows and navigation entries through the DOM they produce.
 * Several cases render the same content inside and outside `UnifiedLookScope`, or rerender it with
 * fewer parts, and compare what is left. The active theme is shared module state, so the one test
 * that changes it relies on the cleanup hook to put it back for the others.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { Text } from "react-native";
import { afterEach, expect, test, vi } from "vitest";
import { setActiveZodaTheme } from "../../theme/zodaTheme";
import { UnifiedLookScope } from "../styles/controlScopes";
import { ControlToggle } from "./choices";
import {
  SettingRow,
  SettingsGroup,
  SettingsNavItem,
  SettingsSection,
  type SettingsSectionProps,
  SettingsVisualScope,
  useSettingsVisualScope,
} from "./settingsLayout";

// Wrapped in `act` because setting the theme can rerender components that are still mounted.
afterEach(() => act(() => setActiveZodaTheme("dark")));

test("dividers appear only between the rows of a group", () => {
  // `false` and `0` are what a condition such as `count && <SettingRow />` leaves behind. Neither
  // may count as a row, or "Two" would get a line below it.
  const { rerender } = render(
    <SettingsGroup testID="group">
      <SettingRow title="One" />
      {false}
      {0}
      <SettingRow title="Two" />
    </SettingsGroup>,
  );
  // Reads the wrappers that the group puts around its rows, since the line belongs to them and not
  // to `SettingRow`.
  const lines = () =>
    [...screen.getByTestId("group").children].map((row) => getComputedStyle(row).borderBottomWidth);
  expect(lines()).toEqual(["1px", "0px"]);
  rerender(
    <SettingsGroup testID="group">
      <SettingRow title="One" />
    </SettingsGroup>,
  );
  expect(lines()).toEqual(["0px"]);
});

test("a section has a heading and its action only in the unified look", () => {
  const section = (props: Partial<SettingsSectionProps>) => (
    <SettingsSection
      description="Also while locked"
      icon="bell"
      action={<ControlToggle label="All" value onChange={() => {}} />}
      testID="section"
      {...props}
    />
  );
  const { rerender } = render(section({ title: "Sounds" }));
  const text = () => screen.getByTestId("section").textContent;
  const parts = () => [screen.queryByRole("heading")?.textContent, screen.queryByRole("switch")];
  expect([text(), ...parts()]).toEqual(["SoundsAlso while locked", undefined, null]);
  rerender(<UnifiedLookScope>{section({ title: "Sounds" })}</UnifiedLookScope>);
  expect(parts()).toEqual(["Sounds", expect.anything()]);
  // The action sits in the heading, so without a title both disappear and only the description
  // remains.
  rerender(<UnifiedLookScope>{section({})}</UnifiedLookScope>);
  expect([text(), ...parts()]).toEqual(["Also while locked", undefined, null]);
});

test("a switch in a row leaves its label to the row, and stays enabled when the row is greyed", () => {
  const change = vi.fn();
  render(
    <SettingsGroup>
      <SettingRow
        title="Sounds"
        disabled
        control={<ControlToggle label="Sounds" value onChange={change} />}
      />
    </SettingsGroup>,
  );
  // Text queries ignore `aria-label`, so a second match would mean that the switch had drawn its
  // own label too.
  expect(screen.getAllByText("Sounds")).toHaveLength(1);
  expect(screen.getByText("Sounds").style.color).toBe("rgb(100, 100, 103)");
  // The row is disabled but the switch isn't, so the click must still get through and report the
  // opposite of `true`.
  fireEvent.click(screen.getByRole("switch", { name: "Sounds" }));
  expect(change).toHaveBeenCalledWith(false);
});

test("a compact entry shows only its icon and keeps its accessible name", () => {
  const press = vi.fn();
  render(<SettingsNavItem icon="settings" label="General" active compact onPress={press} />);
  const entry = screen.getByRole("tab", { name: "General", selected: true });
  expect(entry.textContent).toBe("");
  fireEvent.click(entry);
  expect(press).toHaveBeenCalledTimes(1);
});

let mounts = 0;
function Numbered() {
  const inScope = useSettingsVisualScope();
  // The initialiser runs once per mount, so the number survives ordinary rerenders and rises only
  // on a remount.
  const [number] = useState(() => {
    mounts += 1;
    return mounts;
  });
  return <Text testID="numbered">{`${number} ${inScope}`}</Text>;
}

test("a theme switch remounts a settings page", () => {
  render(
    <SettingsVisualScope>
      <Numbered />
    </SettingsVisualScope>,
  );
  expect(screen.getByTestId("numbered").textContent).toBe("1 true");
  // A mere rerender would leave "1 true" in place.
  act(() => setActiveZodaTheme("light"));
  expect(screen.getByTestId("numbered").textContent).toBe("2 true");
});
