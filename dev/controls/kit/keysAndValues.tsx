/*
 * Shows lists of labels with values, number tiles and text blocks. One set of rows feeds both list
 * densities and one sentence feeds the text variants, so differences on screen come from the props
 * and not from the content.
 */
import type { KeyValueListProps } from "@zanvo/zoda/ui/controls/lists/keyValueList";
import { Badge, KeyValueList, StatRow, StatTile, TextBlock } from "@zanvo/zoda/ui/controls/uiKit";
import { type ControlFamily, press } from "../family";

/**
 * Covers the kinds of value a row may hold: text, the number 0, which is falsy, an element,
 * monospaced text with a detail, a row that can be pressed, and a label long enough to run out of
 * room.
 */
const ROWS: KeyValueListProps["rows"] = [
  { label: "Computer", value: "Studio" },
  { label: "Sessions", value: 0 },
  { label: "State", value: <Badge label="Online" tone="success" /> },
  { label: "Address", value: "127.0.0.1:13042", mono: true, detail: "Only on this computer" },
  { label: "Project", value: "Website", onPress: press },
  { label: "A label that is much too long for its half of the row", value: "Cut" },
];

const text = "Whoever has this key can open your account.";

export const keysAndValues: ControlFamily = {
  title: "Keys and values",
  width: 400,
  states: {
    "On a page": <KeyValueList rows={ROWS} />,
    "In a panel": <KeyValueList rows={ROWS} density="panel" />,
    Tiles: (
      <StatRow>
        <StatTile label="Runs" value={1204} detail="this week" />
        <StatTile label="Failed" value={3} tone="danger" />
        <StatTile label="Answered" value="98 %" tone="success" />
      </StatRow>
    ),
    "Blocks of text": (
      <>
        <TextBlock variant="sectionHeading">{text}</TextBlock>
        <TextBlock>{text}</TextBlock>
        <TextBlock variant="detail">{text}</TextBlock>
        <TextBlock muted>{text}</TextBlock>
      </>
    ),
  },
};
