/*
 * Shows whole page frames with their optional regions: an aside, a notice, a dock and a side
 * sheet, followed by the headings used inside pages. Frames are placed in a Stage of fixed height,
 * so they stay within the sample. Dock size and sheet visibility react to use; the remaining
 * controls call the shared press function and keep nothing.
 */
import {
  Button,
  Chip,
  CollapsibleSection,
  EmptyLine,
  FilterBar,
  GroupLabel,
  KeyValueList,
  Notice,
  PageAside,
  PageFrame,
  PageHead,
  PageTitle,
  SearchInput,
  SectionHeading,
  Sheet,
  TextAction,
  UnifiedLookScope,
} from "@zanvo/zoda/ui/controls/uiKit";
import { View } from "react-native";
import { type ControlFamily, Held, opener, press } from "../family";
import { PAGE_WIDTH, SAMPLE_FACTS, Stage, sampleRows } from "../stage";

const tabs = [
  { id: "open", label: "Open" },
  { id: "done", label: "Done" },
];
const crumbs = [{ label: "Checkout", onPress: press }, { label: "Release 4.2" }];
/**
 * One element used in three places: as the aside prop, inside PageAside and in the collapsible
 * section.
 */
const facts = <KeyValueList density="panel" rows={SAMPLE_FACTS} />;
/**
 * Shared by the attention and dock samples, so their main action is the same.
 */
const primary = { label: "New run", icon: "plus", onPress: press };

/**
 * Kept apart from the samples because it is drawn twice, once plainly and once inside
 * UnifiedLookScope, which makes the two looks directly comparable. The counts are typed in and do
 * not follow from any list.
 */
const headings = (
  <View>
    <PageTitle title="Page title" actions={<Button label="Share" size="sm" onPress={press} />} />
    <SectionHeading first title="Section" count={3} link={{ label: "See all", onPress: press }} />
    <GroupLabel
      label="Group"
      count={2}
      chevron={{ open: true, onToggle: press }}
      action={<TextAction label="Clear" onPress={press} />}
    />
    <EmptyLine>Nothing here yet.</EmptyLine>
    <CollapsibleSection title="Collapsible section">{facts}</CollapsibleSection>
  </View>
);

/**
 * The aside can be given as a prop or declared among the children, and there is a sample for both
 * ways. In the dock sample Held starts the ratio at 0.6 and feeds each reported change back,
 * without which the resized dock would have no new ratio to show. The sheet's count of 12 is
 * written separately from the 12 generated rows, so the two must be changed together.
 */
export const pageFrames: ControlFamily = {
  title: "Page frames",
  width: PAGE_WIDTH,
  states: {
    "With an aside and something that needs attention": (
      <Stage height={420}>
        <PageFrame
          title="Release 4.2"
          breadcrumbs={crumbs}
          scope="main"
          primary={primary}
          aside={facts}
          attention={<Notice tone="warning" title="One check is waiting" />}
        >
          <PageHead title="Runs" tabs={tabs} onTabChange={press} />
          <FilterBar
            search={<SearchInput value="" onChangeText={press} />}
            filters={<Chip label="Mine" onPress={press} />}
            actions={<TextAction label="Export" onPress={press} />}
          />
          {sampleRows("Build", "Test")}
        </PageFrame>
      </Stage>
    ),
    "With an aside declared inside the page": (
      <Stage height={360}>
        <PageFrame title="Runs">
          {sampleRows("Build", "Test")}
          <PageAside label="About this run">{facts}</PageAside>
        </PageFrame>
      </Stage>
    ),
    "With a dock": (
      <Held initial={0.6}>
        {(ratio, onRatioChange) => (
          <Stage height={400}>
            <PageFrame
              title="Runs"
              primary={primary}
              dock={{
                label: "Resize the log",
                ratio,
                onRatioChange,
                content: <EmptyLine>No output yet.</EmptyLine>,
              }}
            >
              {sampleRows("Build", "Test")}
            </PageFrame>
          </Stage>
        )}
      </Held>
    ),
    "Side sheet": (
      <Stage height={240}>
        {opener("Open the sheet", (close) => (
          <Sheet title="Checks" count={12} onClose={close}>
            {sampleRows(...Array.from({ length: 12 }, (_, index) => `Check ${index + 1}`))}
          </Sheet>
        ))}
      </Stage>
    ),
    Headings: headings,
    "Headings in the unified look": <UnifiedLookScope>{headings}</UnifiedLookScope>,
  },
};
