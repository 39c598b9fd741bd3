/*
 * Shows setting rows, a section around them and the navigation entries, both in the usual look and
 * in the unified one. Rows and entries are built once and reused in several states, so the scopes
 * around them make the difference. The helpers fill in defaults that the variants override. Held
 * keeps the value of the toggles.
 */
import type {
  SettingRowProps,
  SettingsNavItemProps,
  SettingsSectionProps,
} from "@zanvo/zoda/ui/controls/fields/settingsLayout";
import {
  Button,
  SettingRow,
  SettingsGroup,
  SettingsNavItem,
  SettingsSection,
  SettingsVisualScope,
  Toggle,
  UnifiedLookScope,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { View } from "react-native";
import { type ControlFamily, Held, press } from "../family";

/**
 * One element used by several rows. React mounts a separate Held in each place, so switching one
 * toggle leaves the others alone.
 */
const toggle = (
  <Held initial={true}>
    {(value, change) => <Toggle label="Notify me" value={value} onChange={change} />}
  </Held>
);

/**
 * An override of undefined still replaces the default, which is how the compact row loses its
 * description and the disabled row its control.
 */
function row(title: string, props: Partial<SettingRowProps> = {}): ReactElement {
  return (
    <SettingRow
      key={title}
      title={title}
      description="Also while the phone is locked, unless you are using it"
      icon="bell"
      control={toggle}
      {...props}
    />
  );
}

/**
 * The order matters, because section() takes the first two rows; a row inserted at the front would
 * also change the section examples.
 */
const rows = [
  row("Notify me"),
  row("Backup", {
    icon: "save",
    control: <Button label="Back up now" size="sm" onPress={press} />,
  }),
  row("Compact", { compact: true, description: undefined }),
  row("Disabled", { disabled: true, control: undefined }),
];

/**
 * Shows "Notify me" and "Backup" through slice(0, 2), which copies and leaves the shared rows
 * untouched.
 */
function section(props: Partial<SettingsSectionProps> = {}): ReactElement {
  return (
    <SettingsSection
      title="Notifications"
      description="What this computer may interrupt you for."
      icon="bell"
      {...props}
    >
      <SettingsGroup>{rows.slice(0, 2)}</SettingsGroup>
    </SettingsSection>
  );
}

function entry(label: string, props: Partial<SettingsNavItemProps> = {}): ReactElement {
  return <SettingsNavItem key={label} icon="settings" label={label} onPress={press} {...props} />;
}

/**
 * Entries stand in an array, so they rely on the key that entry() takes from the label. The
 * surrounding View carries the tablist role and its name.
 */
const entries = (
  <View role="tablist" aria-label="Settings" style={{ gap: 8 }}>
    {[
      entry("General"),
      entry("Active", { active: true, description: "With a description" }),
      entry("Part of it", { indent: true }),
      entry("Compact", { compact: true }),
    ]}
  </View>
);

export const settings: ControlFamily = {
  title: "Settings",
  width: 400,
  states: {
    "Rows in a group": (
      <SettingsVisualScope>
        <SettingsGroup>{rows}</SettingsGroup>
      </SettingsVisualScope>
    ),
    "Rows alone": <SettingsVisualScope>{rows}</SettingsVisualScope>,
    "A section": <SettingsVisualScope>{section()}</SettingsVisualScope>,
    "A section in the unified look": (
      <SettingsVisualScope>
        <UnifiedLookScope>
          {section({ first: true, action: <Button label="Reset" size="sm" onPress={press} /> })}
        </UnifiedLookScope>
      </SettingsVisualScope>
    ),
    Navigation: <SettingsVisualScope>{entries}</SettingsVisualScope>,
    "Navigation in the unified look": (
      <SettingsVisualScope>
        <UnifiedLookScope>{entries}</UnifiedLookScope>
      </SettingsVisualScope>
    ),
  },
};
