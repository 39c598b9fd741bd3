// The development page that shows every control family, with a theme switch.

import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Segmented } from "@zanvo/zoda/ui/controls/uiKit";
import { useActiveZodaTheme, useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { setZanvoZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemePreference";
import { PHONE_DENSITY } from "@zanvo/zoda/ui/tokens/phoneDensity";
import { type ReactElement, useSyncExternalStore } from "react";
import { StyleSheet, Text, View } from "react-native";
import { accounts } from "./accounts";
import { avatars } from "./avatars";
import { badges } from "./badges";
import { buttons } from "./buttons";
import { cardGrids } from "./cardGrids";
import { cards } from "./cards";
import { chatParts } from "./chatParts";
import { chatTranscripts } from "./chatTranscripts";
import { chipsAndChoices } from "./chipsAndChoices";
import { composers } from "./composers";
import { dataTables } from "./dataTables";
import { desktopChrome } from "./desktopChrome";
import { displayText } from "./displayText";
import { dropdowns } from "./dropdowns";
import { extensionActions } from "./extensionActions";
import { type ControlFamily, FamilySection } from "./family";
import { fields } from "./fields";
import { forms } from "./forms";
import { keysAndValues } from "./keysAndValues";
import { listCards } from "./listCards";
import { listRows } from "./listRows";
import { liveWork } from "./liveWork";
import { menus } from "./menus";
import { modals } from "./modals";
import { motion } from "./motion";
import { navigationRows } from "./navigationRows";
import { notes } from "./notes";
import { notices } from "./notices";
import { notifications } from "./notifications";
import { overlays } from "./overlays";
import { pageDialogs } from "./pageDialogs";
import { pageFrames } from "./pageFrames";
import { pageLayouts } from "./pageLayouts";
import { permissionRequests } from "./permissionRequests";
import { providerMarks } from "./providerMarks";
import { schedules } from "./schedules";
import { sessionMarks } from "./sessionMarks";
import { settings } from "./settings";
import { statusMarks } from "./statusMarks";
import { switches } from "./switches";
import { tabs } from "./tabs";
import { textsAndIcons } from "./textsAndIcons";
import { toasts } from "./toasts";
import { toolCalls } from "./toolCalls";
import { trendCharts } from "./trendCharts";

/** Keyed by URL fragment: `#buttons` shows only the buttons. */
const FAMILIES: Readonly<Record<string, ControlFamily>> = {
  textsAndIcons,
  buttons,
  badges,
  toasts,
  avatars,
  providerMarks,
  fields,
  listRows,
  notices,
  menus,
  tabs,
  dropdowns,
  overlays,
  chipsAndChoices,
  switches,
  statusMarks,
  sessionMarks,
  liveWork,
  dataTables,
  cards,
  cardGrids,
  listCards,
  notes,
  navigationRows,
  settings,
  displayText,
  trendCharts,
  keysAndValues,
  modals,
  forms,
  motion,
  pageFrames,
  pageLayouts,
  schedules,
  pageDialogs,
  desktopChrome,
  accounts,
  chatTranscripts,
  chatParts,
  toolCalls,
  permissionRequests,
  notifications,
  composers,
  extensionActions,
};

export function ControlsPage(): ReactElement {
  const palette = useZodaTheme();
  const address = useSyncExternalStore(subscribeAddress, () => location.hash.slice(1));
  const chosen = FAMILIES[address];
  const shown = chosen ? [[address, chosen] as const] : Object.entries(FAMILIES);
  return (
    <View role="main" style={styles.page}>
      <View style={styles.header}>
        <Text role="heading" aria-level={1} style={[styles.title, { color: palette.textBright }]}>
          Zanvo controls
        </Text>
        <ThemeSwitch />
      </View>
      <ControlText color={palette.muted}>
        {PHONE_DENSITY
          ? "Drawn in the sizes of a phone."
          : "Drawn in the sizes of a computer. For those of a phone, let the browser act as one and load the page again."}
      </ControlText>
      <View role="navigation" aria-label="Families" style={styles.families}>
        <FamilyLink address="" title="All" isShown={!chosen} />
        {Object.entries(FAMILIES).map(([id, { title }]) => (
          <FamilyLink key={id} address={id} title={title} isShown={id === address} />
        ))}
      </View>
      {shown.map(([id, family]) => (
        <FamilySection key={id} {...family} />
      ))}
    </View>
  );
}

function subscribeAddress(listener: () => void): () => void {
  addEventListener("hashchange", listener);
  return () => removeEventListener("hashchange", listener);
}

function FamilyLink({
  address,
  title,
  isShown,
}: {
  readonly address: string;
  readonly title: string;
  readonly isShown: boolean;
}): ReactElement {
  const palette = useZodaTheme();
  return (
    <a href={`#${address}`} aria-current={isShown || undefined} style={{ textDecoration: "none" }}>
      <ControlText color={isShown ? palette.text : palette.accentText}>{title}</ControlText>
    </a>
  );
}

function ThemeSwitch(): ReactElement {
  return (
    <Segmented
      accessibilityLabel="Theme"
      options={[
        { id: "dark", label: "Dark" },
        { id: "light", label: "Light" },
      ]}
      value={useActiveZodaTheme()}
      onChange={(name) => setZanvoZodaTheme(name === "light" ? "light" : "dark")}
    />
  );
}

const styles = StyleSheet.create({
  page: { maxWidth: 1280, width: "100%", marginHorizontal: "auto", padding: 16, gap: 16 },
  header: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    justifyContent: "space-between",
    gap: 16,
  },
  title: { fontSize: 28, fontWeight: "600" },
  families: { flexDirection: "row", flexWrap: "wrap", gap: 12 },
});
