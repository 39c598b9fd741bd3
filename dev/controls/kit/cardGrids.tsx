/*
 * Shows a grid of workflow cards and the small surfaces used around lists and panels: media rows,
 * icon wells, selectable surfaces, a text link and a footer. The workflow helper produces the
 * cards, which all draw on one list of runs. The other samples are written out in place and mostly
 * combine one surface with simple content.
 */
import {
  Badge,
  Card,
  CardDescription,
  CardGrid,
  CardStatusLine,
  HoverSelectionSurface,
  IconButton,
  IconWell,
  IdentityMark,
  ListRow,
  MediaRow,
  PanelFooter,
  RowMarkerSlot,
  RunBars,
  StatusMark,
  TextLink,
  UserAvatar,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { type ControlFamily, press } from "../family";

/**
 * Mixes four different run states in six entries. The caption in the helper says "6 runs" as fixed
 * text, so changing the length here means changing it there too.
 */
const RUNS = ["done", "done", "failed", "done", "needs-you", "running"];

/**
 * The cards share everything but their title and status line, so "failed" for one card affects the
 * line below the bars and not the bars themselves.
 */
function workflow(title: string, state: string): ReactElement {
  return (
    <Card key={title} title={title} subtitle="Every morning" icon="clock">
      <RunBars runs={RUNS} caption="6 runs" />
      <CardStatusLine state={state} label="Checks the links" trailing={<Badge label="New" />} />
    </Card>
  );
}

/**
 * The same sentence fills all three media rows, which leaves the leading and trailing parts as the
 * difference between them.
 */
const sentence = "Checks every link once a day.";
const linkText = "What happens then";

/**
 * The identity mark takes a function as its child and hands it a size, which the avatar must pass
 * on to match the slot. The icon wells are given as an array in one leading slot, so each needs a
 * key.
 */
export const cardGrids: ControlFamily = {
  title: "Card grid and small surfaces",
  width: 640,
  states: {
    "As many columns as fit": (
      <CardGrid testID="card-grid">
        {workflow("Website", "running")}
        {workflow("Shop", "failed")}
        {workflow("Library", "needs-you")}
      </CardGrid>
    ),
    "No runs": <RunBars runs={[]} caption="No runs yet" />,
    "Rows with a mark": (
      <>
        <MediaRow
          leading={
            <IdentityMark>{(size) => <UserAvatar name="River Stone" size={size} />}</IdentityMark>
          }
          trailing={<IconButton icon="more" size="sm" accessibilityLabel="More" onPress={press} />}
        >
          <CardDescription>{sentence}</CardDescription>
        </MediaRow>
        <MediaRow
          leading={
            <RowMarkerSlot>
              <StatusMark state="done" />
            </RowMarkerSlot>
          }
        >
          <CardDescription>{sentence}</CardDescription>
        </MediaRow>
        <MediaRow icon="link" trailing={<Badge label="New" />}>
          <CardDescription>{sentence}</CardDescription>
        </MediaRow>
      </>
    ),
    "Icon wells": (
      <MediaRow
        leading={(["neutral", "accent", "success", "danger"] as const).map((tone) => (
          <IconWell key={tone} icon="rocket" tone={tone} />
        ))}
      />
    ),
    "Selected and hovered": (
      <>
        <HoverSelectionSurface selected>
          <ListRow title="Selected" />
        </HoverSelectionSurface>
        <HoverSelectionSurface>
          <ListRow title="Point here" />
        </HoverSelectionSurface>
      </>
    ),
    "A link in text": <TextLink onPress={press}>{linkText}</TextLink>,
    "Below a panel": (
      <PanelFooter
        leading={<Badge label="3 changes" />}
        trailing={<IconButton icon="settings" accessibilityLabel="Settings" onPress={press} />}
      />
    ),
  },
};
