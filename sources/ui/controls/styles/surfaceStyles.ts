/** Metrics and styles for pages of cards and tables. */
import { StyleSheet } from "react-native";
import { ZODA_THEME } from "../../theme/zodaTheme";
import {
  CARD_RADIUS,
  CONTROL_GAP,
  CONTROL_HEIGHT,
  CONTROL_PADDING_X,
  CONTROL_RADIUS,
} from "../../tokens/kitMetrics";
import { PAGE_GUTTER, PAGE_GUTTER_COMPACT } from "../../tokens/spacingTokens";
import { Typography } from "../../tokens/typeScale";
import { themedStyles } from "./themedStyles";

/**
 * These are plain numbers outside the themed sheets, so reading them builds no sheet and they stay
 * the same in both themes. `surfaceStyles` takes `padding` for its card and `sectionGap` for the
 * gaps in both `content` and `card`, so a change to either moves those too. The sheets read
 * `CARD_RADIUS` directly, so `radius` must go on matching it. `as const` keeps literal types such
 * as 360 and makes the fields read-only to the compiler.
 */
export const SURFACE_LAYOUT = {
  padding: PAGE_GUTTER,
  compactPadding: PAGE_GUTTER_COMPACT,
  contentTop: 20,
  sectionGap: 20,
  sidebarWidth: 360,
  radius: CARD_RADIUS,
} as const;

/**
 * The colours are read while this function runs, so the sheet must be created inside it; an object
 * built at module level would keep the colours of the theme active at load. For the same reason,
 * read a style during render instead of storing it in a constant. `Typography.text` is spread
 * first so that the colour, line height and weight after it win. `primaryButton` and
 * `selectedButton` hold only a background and go on top of `button`, which sets a minimum height
 * and can therefore grow with its content.
 */
export const surfaceStyles = themedStyles(() =>
  StyleSheet.create({
    content: { gap: SURFACE_LAYOUT.sectionGap, minWidth: 0 },
    text: { ...Typography.text(13), color: ZODA_THEME.text, lineHeight: 20 },
    meta: { ...Typography.text(12), color: ZODA_THEME.muted, lineHeight: 19 },
    strong: { ...Typography.text(13), color: ZODA_THEME.text, fontWeight: "600", lineHeight: 21 },
    heading: { ...Typography.text(16), color: ZODA_THEME.text, fontWeight: "500" },
    metricValue: { ...Typography.text(28), color: ZODA_THEME.text },
    sectionTitle: {
      flexDirection: "row",
      alignItems: "center",
      justifyContent: "space-between",
      flexWrap: "wrap",
      gap: 12,
    },
    card: {
      padding: SURFACE_LAYOUT.padding,
      gap: SURFACE_LAYOUT.sectionGap,
      borderRadius: CARD_RADIUS,
      backgroundColor: ZODA_THEME.card,
      minWidth: 0,
    },
    sidebar: { gap: 16, minWidth: 0 },
    sidebarHeading: { ...Typography.text(16), color: ZODA_THEME.text, lineHeight: 24 },
    headerControls: { flexDirection: "row", alignItems: "center", flexWrap: "wrap", gap: 8 },
    headerHint: { ...Typography.text(12), color: ZODA_THEME.muted, paddingTop: 12, lineHeight: 19 },
    button: {
      minHeight: CONTROL_HEIGHT.sm,
      flexDirection: "row",
      alignItems: "center",
      justifyContent: "center",
      gap: CONTROL_GAP,
      paddingHorizontal: CONTROL_PADDING_X.sm,
      borderRadius: CONTROL_RADIUS,
    },
    primaryButton: { backgroundColor: ZODA_THEME.accent },
    selectedButton: { backgroundColor: ZODA_THEME.selected },
    search: {
      ...Typography.text(12),
      color: ZODA_THEME.text,
      minHeight: CONTROL_HEIGHT.md,
      backgroundColor: ZODA_THEME.fill,
      borderRadius: CONTROL_RADIUS,
      paddingHorizontal: 12,
    },
    propertyRow: { flexDirection: "row", alignItems: "flex-start", gap: 12, minWidth: 0 },
    propertyContent: { flex: 1, minWidth: 0, gap: 4 },
  }),
);

/** Apply `compactRow` and `selectedRow` on top of `row`. */
export const surfaceTableStyles = themedStyles(() =>
  StyleSheet.create({
    table: {
      borderRadius: CARD_RADIUS,
      overflow: "hidden",
      backgroundColor: ZODA_THEME.card,
      minWidth: 0,
    },
    header: {
      flexDirection: "row",
      alignItems: "center",
      gap: 16,
      minHeight: 50,
      paddingHorizontal: 24,
      borderBottomWidth: 1,
      borderBottomColor: ZODA_THEME.border,
    },
    row: {
      flexDirection: "row",
      alignItems: "center",
      gap: 16,
      paddingHorizontal: 24,
      paddingVertical: 24,
      minHeight: 86,
      borderBottomWidth: 1,
      borderBottomColor: ZODA_THEME.border,
      borderLeftWidth: 3,
      borderLeftColor: "transparent",
    },
    compactRow: { minHeight: 64, paddingVertical: 12, paddingHorizontal: 16 },
    selectedRow: {
      backgroundColor: ZODA_THEME.accentTint,
      borderLeftColor: ZODA_THEME.accent,
    },
    identity: { flexDirection: "row", alignItems: "center", gap: 12 },
    iconTile: {
      width: 34,
      height: 34,
      borderRadius: CONTROL_RADIUS,
      backgroundColor: ZODA_THEME.accentTint,
      alignItems: "center",
      justifyContent: "center",
    },
  }),
);
