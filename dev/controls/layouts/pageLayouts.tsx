/*
 * Shows ready-made page layouts filled with the same few pieces of sample content, so that the
 * differences come from the layouts and not from the text. The inbox is the one sample that holds
 * state, namely whether the reading pane is open. Rows and actions elsewhere use sample data and
 * the shared press function.
 */
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import {
  ActivityEvent,
  Button,
  DetailsBlock,
  DetailsColumn,
  InboxLayout,
  InboxRow,
  KeyValueList,
  KnowledgeLayout,
  ListDetail,
  RightNow,
  UserAvatar,
} from "@zanvo/zoda/ui/controls/uiKit";
import { type ControlFamily, Held, press } from "../family";
import { PAGE_WIDTH, SAMPLE_FACTS, Stage, sampleRows } from "../stage";

const avatar = <UserAvatar name="River Stone" size={28} />;
/**
 * Stands in the main, detail, reading and article places of the layouts below.
 */
const prose = (
  <ControlText>
    The retry now waits for the server’s own delay before it sends the request again.
  </ControlText>
);
/**
 * The count is a literal and is not derived from SAMPLE_FACTS.
 */
const details = (
  <DetailsBlock title="Details" count={2}>
    <KeyValueList density="panel" rows={SAMPLE_FACTS} />
  </DetailsBlock>
);
/**
 * Spread into both activity events. The second sets its verb after the spread, so it reads
 * "started" where the first reads "merged", while actor, object and time stay the same.
 */
const sentence = { actor: avatar, who: "River", verb: "merged", what: "the retry fix", time: "2m" };

/**
 * Both inbox rows set open to true and onBack sets it to false. The selected mark is fixed on the
 * first row and the reading pane gets the same prose, so pressing the second row opens the pane
 * without changing what it shows. In the activity sample the index becomes an hour starting at 9:
 * the four fractions are labelled 9:00, 10:00, 11:00 and 12:00, and the index is their id. The
 * waiting count of 1 is typed in beside its single row.
 */
export const pageLayouts: ControlFamily = {
  title: "Page layouts",
  width: PAGE_WIDTH,
  states: {
    "Details column": <DetailsColumn main={prose} side={details} />,
    "List and detail": <ListDetail list={sampleRows("Checkout", "Search")} detail={prose} />,
    "List and detail that fill the page": (
      <Stage height={200}>
        <ListDetail fill list={sampleRows("Checkout", "Search")} detail={prose} />
      </Stage>
    ),
    Inbox: (
      <Held initial={false}>
        {(open, setOpen) => (
          <Stage height={200}>
            <InboxLayout
              open={open}
              onBack={() => setOpen(false)}
              reading={prose}
              list={
                <>
                  <InboxRow
                    selected
                    actor={avatar}
                    title="Review the retry fix"
                    time="2m"
                    snippet="Two files changed"
                    icon="git-branch"
                    onPress={() => setOpen(true)}
                  />
                  <InboxRow
                    unread
                    actor={avatar}
                    title="The nightly build failed"
                    time="6h"
                    snippet="One test timed out"
                    onPress={() => setOpen(true)}
                  />
                </>
              }
            />
          </Stage>
        )}
      </Held>
    ),
    Knowledge: (
      <Stage height={260}>
        <KnowledgeLayout tree={sampleRows("Overview", "Retries")} article={prose} side={details} />
      </Stage>
    ),
    Activity: (
      <DetailsColumn
        main={
          <>
            <ActivityEvent
              {...sentence}
              onPress={press}
              quote="Looks good to me."
              change={{ branch: "fix/retry", added: 24, removed: 3, note: "2 files" }}
            />
            <ActivityEvent
              {...sentence}
              verb="started"
              steps={[
                { label: "Build", state: "done" },
                { label: "Review", state: "needs-you" },
              ]}
              actions={<Button label="Review" size="sm" onPress={press} />}
            />
          </>
        }
        side={
          <RightNow
            running={sampleRows("Nightly build")}
            waiting={sampleRows("Approve the release")}
            waitingCount={1}
            facts={SAMPLE_FACTS}
            today={{
              label: "Runs",
              points: [0.2, 0.9, 0.5, 0.7].map((fraction, hour) => ({
                id: String(hour),
                label: `${9 + hour}:00`,
                fraction,
              })),
            }}
          />
        }
      />
    ),
  },
};
