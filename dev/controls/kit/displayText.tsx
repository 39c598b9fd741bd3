/*
 * Shows text by role and tone, then sections, single metrics, a column chart and share bars. Roles
 * and tones are listed as data and print their own name, so each sample says what it is. The
 * charts take fractions between 0 and 1, while the figures beside them are passed separately and
 * have to be kept in step by hand.
 */
import type { DisplayRole, DisplayTone } from "@zanvo/zoda/ui/controls/text/displayText";
import {
  DisplaySection,
  DisplayText,
  MetricLegendRow,
  MetricValue,
  MiniBarChart,
  RankedMetricRow,
  StackedBar,
  UserAvatar,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ControlFamily } from "../family";

/**
 * Typed as a list of roles, so a misspelt one is a type error, but a newly added role has to be
 * entered here to be seen.
 */
const ROLES: readonly DisplayRole[] = [
  "page-title",
  "compact-page-title",
  "heading",
  "compact-heading",
  "section",
  "body",
  "secondary",
  "row-label",
  "meta",
  "caption",
  "helper",
];

const TONES: readonly DisplayTone[] = ["primary", "secondary", "muted", "warning"];

/**
 * One element used in both sections, so they differ by heading and spacing alone.
 */
const content = <MetricLegendRow label="Sessions" value={12} tone="accent" />;

/**
 * Includes both ends of the range and a value just above zero. The index gives the id and, plus
 * one, the label: the third entry has id "2", label "Day 3" and fraction 0.
 */
const runs = [0.2, 0.5, 0, 0.01, 0.9, 1, 0.4, 0.7].map((fraction, day) => ({
  id: String(day),
  fraction,
  label: `Day ${day + 1}`,
}));

/**
 * The segments add up to 0.8, which leaves a fifth of the bar unassigned. The ranked rows hold 12
 * and 5 of 17, rounded to 0.7 and 0.3.
 */
export const displayText: ControlFamily = {
  title: "Display text and charts",
  width: 360,
  states: {
    Roles: ROLES.map((role) => (
      <DisplayText key={role} role={role}>
        {role}
      </DisplayText>
    )),
    Tones: TONES.map((tone) => (
      <DisplayText key={tone} tone={tone}>
        {tone}
      </DisplayText>
    )),
    Sections: (
      <>
        <DisplaySection title="Usage">{content}</DisplaySection>
        <DisplaySection compact label="Since Monday" title="Usage">
          {content}
        </DisplaySection>
      </>
    ),
    Metrics: (
      <>
        <MetricValue value={1204} detail="runs this week" />
        <MetricValue value={0} />
      </>
    ),
    Columns: <MiniBarChart label="Runs a day" points={runs} />,
    "Columns without data": (
      <MiniBarChart
        placeholder
        label="Runs a day"
        placeholderMessage={{ title: "No runs yet", detail: "They show up here" }}
      />
    ),
    Shares: (
      <>
        <StackedBar
          segments={[
            { id: "done", fraction: 0.5, tone: "success" },
            { id: "running", fraction: 0.2, tone: "running" },
            { id: "failed", fraction: 0.1, tone: "danger" },
          ]}
        />
        <MetricLegendRow label="Done" value="50 %" tone="success" />
        <MetricLegendRow label="Expected" value="70 %" tone="muted" dashed />
        <RankedMetricRow label="Website" value={12} fraction={0.7} />
        <RankedMetricRow
          label="River Stone"
          value={5}
          fraction={0.3}
          leading={(size) => <UserAvatar name="River Stone" size={size} />}
        />
      </>
    ),
  },
};
