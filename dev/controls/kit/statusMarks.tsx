/*
 * Gathers fixed samples of status marks, percent rings, progress bars and status lines into one
 * ControlFamily. The elements are created once, when the module loads, and no state is kept here.
 */
import {
  PercentRing,
  ProgressBar,
  StatusIndicator,
  StatusMark,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ControlFamily } from "../family";

/**
 * Drives both rows of marks, so the two sizes line up state by state. A name is also the React key
 * and must therefore stay unique.
 */
const STATES = ["running", "done", "failed", "needs-you", "paused", "queued"];

/**
 * The bars with a value stand at 40 of 100. The written label, 4 of 10 MB, is the same 40 % but
 * plain text, so change it along with the numbers.
 */
export const statusMarks: ControlFamily = {
  title: "Status marks",
  width: 280,
  states: {
    Marks: STATES.map((state) => <StatusMark key={state} state={state} label={state} />),
    "Larger marks": STATES.map((state) => <StatusMark key={state} state={state} size={20} />),
    "What is left": [0, 10, 25, 60, 100].map((percent) => (
      <PercentRing key={percent} percent={percent} />
    )),
    Progress: <ProgressBar label="Downloading" value={40} total={100} />,
    "Progress, value below": (
      <ProgressBar
        label="Downloading"
        value={40}
        total={100}
        valueLabel="40 % (4 of 10 MB)"
        valuePosition="below"
      />
    ),
    "Progress unknown": <ProgressBar label="Downloading" />,
    Lines: (
      <>
        <StatusIndicator label="Neutral" />
        <StatusIndicator label="Running" tone="running" />
        <StatusIndicator label="Success" tone="success" />
        <StatusIndicator label="Warning" tone="warn" warningIcon />
        <StatusIndicator label="Danger" tone="danger" textTone="neutral" />
        <StatusIndicator label="Checked" tone="success" variant="check" />
      </>
    ),
  },
};
