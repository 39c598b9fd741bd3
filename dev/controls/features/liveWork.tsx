/*
 * Shows background tasks, the live work sidebar and the sections of the right rail, using fixture
 * records in place of a running server. Task lists go straight to their panel as props. The
 * sidebar instead reads its data from a context, which a helper fills with one sample project and
 * lets a state override. Open and closed rows are kept in Held, so they respond to presses, but
 * reloading and opening an item do nothing.
 */
import { BackgroundTaskPanel } from "@zanvo/zoda/liveActivity/tasks/backgroundTaskPanel";
import { IntelligenceLiveWorkSidebar } from "@zanvo/zoda/liveActivity/tasks/liveWorkSidebar";
import {
  RightRailEmptyState,
  RightRailLoadingState,
  RightRailSectionHeader,
  RightRailStaticHeader,
} from "@zanvo/zoda/liveActivity/tasks/rightRailSections";
import { SharedSidebarDisplayContext } from "@zanvo/zoda/liveActivity/tasks/sidebarDisplay";
import {
  type SuiteTasks,
  SuiteTasksContext,
} from "@zanvo/zoda/liveActivity/tasks/suiteTasksContext";
import {
  backgroundTask,
  featureRecord,
  OWNER,
  progressSnapshot,
  workItem,
  workReference,
  workStep,
} from "@zanvo/zoda/liveActivity/testing/workFixtures";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Badge } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { View } from "react-native";
import { type ControlFamily, Held, press } from "../family";

const HOUR_MS = 3_600_000;
/**
 * 2.5 hours is 9,000,000 ms before the module loaded. The half hour shows how the panel words an
 * age that is not a whole number of hours.
 */
const recently = { updatedAt: Date.now() - 2.5 * HOUR_MS };
/**
 * The finish time equals the last update, since a finished task no longer changes.
 */
const finished = { ...recently, finishedAt: recently.updatedAt };

/**
 * The second task names the first as its parent by title, so both strings must change together.
 * Progress comes as a count, 3 of 10 files, and as a fractional percentage, 42.6 of 100.
 */
const ACTIVE_TASKS = [
  backgroundTask("Index the repository", {
    ...recently,
    canCancel: true,
    progressCurrent: 3,
    progressTotal: 10,
    progressUnit: "files",
  }),
  backgroundTask("Summarize every changed module of the release", {
    ...recently,
    state: "queued",
    parentTaskId: "Index the repository",
  }),
  backgroundTask("Deploy to staging", {
    ...recently,
    state: "waiting_for_user",
    deepLink: "/sessions/sess_1",
    canCancel: true,
  }),
  backgroundTask("Download the model", {
    ...recently,
    state: "cancelling",
    canCancel: true,
    progressCurrent: 42.6,
    progressTotal: 100,
    progressUnit: "percent",
  }),
];

/**
 * The failed and the interrupted task can be retried. The first explains itself with a summary,
 * the second with just an error value.
 */
const FINISHED_TASKS = [
  backgroundTask("Run the tests", {
    ...finished,
    state: "failed",
    summary: "1 of 12 tests failed.",
    canRetry: true,
  }),
  backgroundTask("Nightly backup", {
    ...finished,
    state: "interrupted",
    errorZoda: "daemon_restarted",
    canRetry: true,
  }),
  backgroundTask("Install dependencies", { ...finished, state: "succeeded" }),
  backgroundTask("Build the documentation", { ...finished, state: "cancelled" }),
];

/**
 * Records refer to each other by title, so renaming one means changing its parentId, steps and
 * references too. "Greet by name" reports 1 of 3 steps done, which agrees with its steps below:
 * one achieved, one running and one ready. "Document the usage" belongs to no milestone or
 * feature.
 */
const WORK = {
  project: { id: OWNER.projectId, title: "Sample project" },
  snapshot: progressSnapshot({
    milestones: [workItem("First release", { kind: "milestone", executionStatus: "running" })],
    workItems: [
      workItem("Greet by name", {
        parentId: "First release",
        executionStatus: "running",
        completedSteps: 1,
        totalSteps: 3,
      }),
      workItem("Fix the typo", { parentId: "First release", executionStatus: "achieved" }),
      workItem("Document the usage", { executionStatus: "waiting_for_user" }),
    ],
    currentSteps: [
      workStep("Greet by name", "Add the parameter", "achieved"),
      workStep("Greet by name", "Update the callers", "running"),
      workStep("Greet by name", "Add a test", "ready"),
    ],
  }),
  features: [
    featureRecord("Greeting", {
      workItems: [workReference("Greet by name"), workReference("Fix the typo")],
    }),
  ],
  execution: null,
  connectionGeneration: 0,
};

/**
 * The rows that start open. The project id goes in front, giving keys such as the id followed by
 * ":work_item:Greet by name". The milestone also uses the work_item prefix. The names must match
 * the titles in WORK.
 */
const EXPANDED = ["work_item:First release", "feature:Greeting", "work_item:Greet by name"].map(
  (key) => `${OWNER.projectId}:${key}`,
);

/**
 * Builds a sidebar with its own set of open rows, so toggling one sample leaves the others as they
 * are. The changes are spread last and replace whole fields: passing an empty work list removes
 * the sample project.
 */
function sidebar(changes: Partial<SuiteTasks>): ReactElement {
  return (
    <Held initial={EXPANDED}>
      {(keys, setKeys) => (
        <SuiteTasksContext.Provider
          value={{
            accountId: OWNER.accountId,
            enabled: true,
            loaded: true,
            work: [WORK],
            errors: [],
            observations: [],
            expanded: new Set(keys),
            // Removes the key if it is present and appends it otherwise. Both ways make a new
            // array, which React needs to notice the change; the Set is then rebuilt from it on
            // the next render.
            toggle: (key) =>
              setKeys(keys.includes(key) ? keys.filter((other) => other !== key) : [...keys, key]),
            reload: async () => undefined,
            setFocus: press,
            ...changes,
          }}
        >
          <IntelligenceLiveWorkSidebar onOpen={press} />
        </SuiteTasksContext.Provider>
      )}
    </Held>
  );
}

/**
 * The failed state has no work but lists the project's id among its errors, which sets it apart
 * from the empty one. For icons only, the context is true and the sidebar gets 48 pixels instead
 * of 340. The fixed heights give panels room even when they have little or nothing to show.
 */
export const liveWork: ControlFamily = {
  title: "Background tasks and live work",
  width: 340,
  states: {
    "Active tasks": (
      <BackgroundTaskPanel tasks={ACTIVE_TASKS} resolveLocationLabel={() => "Laptop"} />
    ),
    "Finished tasks": <BackgroundTaskPanel tasks={FINISHED_TASKS} />,
    "No tasks": (
      <View style={{ height: 220 }}>
        <BackgroundTaskPanel tasks={[]} />
      </View>
    ),
    "Live work": sidebar({}),
    "Live work, none": sidebar({ work: [] }),
    "Live work, failed": sidebar({ work: [], errors: [OWNER.projectId] }),
    "Live work, icons only": (
      <SharedSidebarDisplayContext.Provider value>
        <View style={{ width: 48 }}>{sidebar({})}</View>
      </SharedSidebarDisplayContext.Provider>
    ),
    "Rail section": (
      <Held initial={false}>
        {(collapsed, setCollapsed) => (
          <View style={{ height: 240 }}>
            <RightRailSectionHeader
              title="Terminals"
              collapsed={collapsed}
              onToggle={() => setCollapsed(!collapsed)}
              rightContent={<Badge label="Offline" />}
            />
            {!collapsed && (
              <RightRailEmptyState
                icon="terminal"
                title="No terminals"
                actionLabel="Open one"
                onAction={press}
              />
            )}
          </View>
        )}
      </Held>
    ),
    "Rail section, loading": (
      <View style={{ height: 160 }}>
        <RightRailStaticHeader>
          <ControlText>Changes</ControlText>
        </RightRailStaticHeader>
        <RightRailLoadingState />
      </View>
    ),
  },
};
