/*
 * Holds the measures of a message's frame, header and footer; colours are absent because the
 * components add them from the theme. The default frame puts its content 50 units from the left
 * edge: 16 of padding, 24 of avatar column and 10 of gap.
 */
import { StyleSheet, type TextStyle } from "react-native";

/**
 * Shared by the timestamp and the metadata. Tabular digits have equal widths, so a label that goes
 * from "1 min ago" to "2 min ago" does not push its neighbours.
 */
const footerText: TextStyle = { fontSize: 11, fontVariant: ["tabular-nums"] };

/**
 * `minWidth: 0` lets a flex child become narrower than its content on the web; without it a long
 * unbroken line would widen the row.
 */
export const agentMessageFrameStyles = StyleSheet.create({
  compactFrame: { paddingHorizontal: 16, gap: 6 },
  compactHeader: { width: "100%", flexDirection: "row", alignItems: "center", gap: 10 },
  compactBody: { width: "100%", minWidth: 0 },
  messageContainer: { flexDirection: "row", justifyContent: "center" },
  messageContent: { flexGrow: 1, flexBasis: 0, minWidth: 0 },
  messageFrame: { flexDirection: "row", alignItems: "flex-start", gap: 10, paddingHorizontal: 16 },
  avatarColumn: { width: 24, alignItems: "center" },
  messageFrameContent: { flex: 1, minWidth: 0, gap: 2 },
  messageTimestamp: { ...footerText, flexShrink: 0 },
  messageFooter: { minHeight: 26, flexDirection: "row", alignItems: "center" },
  messageFooterReveal: {
    flex: 1,
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "space-between",
    gap: 8,
  },
  messageFooterLeading: { flex: 1, flexDirection: "row", flexWrap: "wrap", alignItems: "center" },
  messageFooterLeadingAccessory: {
    flexDirection: "row",
    alignItems: "center",
    flexGrow: 1,
    flexShrink: 1,
    flexBasis: 160,
  },
  messageFooterMetadata: { ...footerText, flexShrink: 1 },
  messageFooterAccessory: { flexShrink: 0 },
  headerText: { flexShrink: 1, minWidth: 0 },
  headerTitleRow: { minHeight: 24, flexDirection: "row", alignItems: "center", gap: 6 },
  headerTitleIcon: { width: 13, height: 13, alignItems: "center", justifyContent: "center" },
  headerName: { fontSize: 13, fontWeight: "500", flexShrink: 1 },
  headerRole: { fontSize: 12 },
  headerInlineRole: { fontSize: 12, flexShrink: 1 },
  headerTitleAccessory: { flexShrink: 0 },
});
