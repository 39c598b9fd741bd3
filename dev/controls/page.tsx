// The development page that shows every control family, with a theme switch.

import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Segmented } from "@zanvo/zoda/ui/controls/uiKit";
import { useActiveZodaTheme, useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { setZanvoZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemePreference";
import { PHONE_DENSITY } from "@zanvo/zoda/ui/tokens/phoneDensity";
import { type ReactElement, useSyncExternalStore } from "react";
import { StyleSheet, Text, View } from "react-native";
import { chatParts } from "./chat/chatParts";
import { chatTranscripts } from "./chat/chatTranscripts";
import { composers } from "./chat/composers";
import { permissionRequests } from "./chat/permissionRequests";
import { toolCalls } from "./chat/toolCalls";
import { type ControlFamily, FamilySection } from "./family";
import { accounts } from "./features/accounts";
import { extensionActions } from "./features/extensionActions";
import { liveWork } from "./features/liveWork";
import { notifications } from "./features/notifications";
import { providerMarks } from "./features/providerMarks";
import { sessionMarks } from "./features/sessionMarks";
import { startupVisuals } from "./features/startupVisuals";
import { avatars } from "./kit/avatars";
import { badges } from "./kit/badges";
import { buttons } from "./kit/buttons";
import { cardGrids } from "./kit/cardGrids";
import { cards } from "./kit/cards";
import { chipsAndChoices } from "./kit/chipsAndChoices";
import { dataTables } from "./kit/dataTables";
import { displayText } from "./kit/displayText";
import { dropdowns } from "./kit/dropdowns";
import { fields } from "./kit/fields";
import { forms } from "./kit/forms";
import { keysAndValues } from "./kit/keysAndValues";
import { listCards } from "./kit/listCards";
import { listRows } from "./kit/listRows";
import { menus } from "./kit/menus";
import { modals } from "./kit/modals";
import { motion } from "./kit/motion";
import { navigationRows } from "./kit/navigationRows";
import { notes } from "./kit/notes";
import { notices } from "./kit/notices";
import { overlays } from "./kit/overlays";
import { settings } from "./kit/settings";
import { statusMarks } from "./kit/statusMarks";
import { switches } from "./kit/switches";
import { tabs } from "./kit/tabs";
import { textsAndIcons } from "./kit/textsAndIcons";
import { toasts } from "./kit/toasts";
import { trendCharts } from "./kit/trendCharts";
import { desktopChrome } from "./layouts/desktopChrome";
import { pageDialogs } from "./layouts/pageDialogs";
import { pageFrames } from "./layouts/pageFrames";
import { pageLayouts } from "./layouts/pageLayouts";
import { schedules } from "./layouts/schedules";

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
  startupVisuals,
  chatTranscripts,
  chatParts,
  toolCalls,
  permissionRequests,
  notifications,
  composers,
  extensionActions,
};

/**
 * The URL fragment is the sole record of which family is chosen. Links change it, the subscription
 * below notices, and the page renders again with one family or all of them. No choice is kept in
 * React state, so reloading or going back in the browser works from the address.
 */
export function ControlsPage(): ReactElement {
  const palette = useZodaTheme();
  // The snapshot is a string, so React can compare it by value and skips a render when it is
  // unchanged. The slice drops the leading "#": "#buttons" becomes "buttons", and an address
  // without a fragment gives an empty string.
  const address = useSyncExternalStore(subscribeAddress, () => location.hash.slice(1));
  // An empty or misspelt fragment finds no entry, and the page then shows everything.
  const chosen = FAMILIES[address];
  // Both branches give pairs of id and family, so the list below needs no special case for a
  // single one. Object.entries follows the order of FAMILIES, which therefore sets the order of
  // the links and the sections.
  const shown = chosen ? [[address, chosen] as const] : Object.entries(FAMILIES);
  // The links come from the full table, so the other families stay reachable while one is shown.
  // Sections are keyed by id: one that remains on the page when the choice changes keeps the state
  // of its samples, and the others are unmounted.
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

/**
 * Kept at module level so that its identity is stable; a function created during render would make
 * React unsubscribe and subscribe again each time.
 */
function subscribeAddress(listener: () => void): () => void {
  addEventListener("hashchange", listener);
  // Removal needs the very function that was added, so the listener is passed on unwrapped.
  return () => removeEventListener("hashchange", listener);
}

/**
 * A plain anchor is enough: the browser changes the fragment itself, and the hashchange event
 * brings the page up to date. The empty address of "All" gives "#", which reads back as an empty
 * fragment.
 */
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
  // React would write a false value out as aria-current="false"; undefined leaves the attribute
  // off the links that are not current.
  return (
    <a href={`#${address}`} aria-current={isShown || undefined} style={{ textDecoration: "none" }}>
      <ControlText color={isShown ? palette.text : palette.accentText}>{title}</ControlText>
    </a>
  );
}

/**
 * Holds no state of its own. The selected option comes from the active theme, so it moves once the
 * preference has taken effect. Any id other than "light" is stored as "dark", which also narrows
 * the id to the two theme names.
 */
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

/**
 * Created once on load, so colours are left out: the title gets its own from the palette at render
 * time and can follow a theme change. Automatic side margins centre the page once the window is
 * wider than 1280, and wrapping lets the theme switch drop below the title when space is short.
 */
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
