/*
 * Fills the shared notification centre with sample entries and describes the states in which its
 * panel, list and row are shown. Loading the module has side effects: it first sets a transport
 * that answers locally, then hydrates the centre. The list components below get no items through
 * props, so what they show depends on that earlier step. The single row is the exception, since it
 * is handed its item directly.
 */
import {
  configureActionableNotificationCenter,
  hydrateActionableNotifications,
} from "@zanvo/zoda/notifications/actionable/actionableCenter";
import { approval, notice } from "@zanvo/zoda/notifications/actionable/testing/sampleNotifications";
import { ActionableNotificationCenter } from "@zanvo/zoda/notifications/screens/notificationCenter";
import { NotificationPanel } from "@zanvo/zoda/notifications/screens/notificationPanel";
import { ActionableNotificationRow } from "@zanvo/zoda/notifications/screens/notificationRow";
import { type ControlFamily, press } from "../family";

/**
 * Reads the clock once, while the module loads, so an entry made with 3 is stamped 180,000 ms
 * before that moment and grows older while the page stays open.
 */
const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;

/**
 * Builds one choice of an approval. The token drops the first underscore of the id, so
 * "choice_7f3a2b" gives "ntcmd_choice7f3a2b".
 */
const answer = (choiceId: string, label: string) => ({
  choiceId,
  label,
  kind: "human-task-respond",
  commandToken: `ntcmd_${choiceId.replace("_", "")}`,
});

/**
 * Kept in a constant because it is used twice: hydrated into the centre, and passed straight to
 * the row whose source is unavailable.
 */
const release = approval("release", {
  title: "Publish release 2.4?",
  deepLink: "zanvocode:///flow/runs/wdef_a1/wrun_b2",
  occurredAt: minutesAgo(3),
});

// The transport accepts everything, so that the rows can be tried out.
configureActionableNotificationCenter({
  transport: {
    respond: async () => ({ ok: true, reused: false, reason: "resolved" }),
    dismiss: async () => undefined,
  },
});
hydrateActionableNotifications([
  release,
  approval("migration", {
    title: "How should the migration treat `customer_ref`?",
    body: "1,204 orders still use it, and the nightly export reads it as well.",
    actions: [
      answer("choice_7f3a2b", "Keep both columns until no client older than 4.2 is in use"),
      answer("choice_81c0ee", "Drop `customer_ref` now"),
    ],
    occurredAt: minutesAgo(12),
  }),
  notice("run", {
    title: "Run failed: Nightly build",
    body: "Reason: step_timeout.",
    resourceKind: "workflow-run",
    sourceApplicationId: "app.zanvo-workflow-runtime",
    occurredAt: minutesAgo(42),
  }),
  notice("disk", {
    title: "The disk of build-01 is nearly full",
    severity: "warning",
    sourceApplicationId: "app.zanvo-pi",
    occurredAt: minutesAgo(200),
  }),
  approval("rotate", {
    body: "Rotate the staging certificates?",
    state: "resolved",
    resolvedChoiceId: "approve",
    occurredAt: minutesAgo(1500),
  }),
  notice("done", {
    title: "Agent finished",
    body: "Updated the greeting.",
    severity: "success",
    state: "read",
    resourceKind: "session",
    resourceId: "sess_1",
    occurredAt: minutesAgo(4000),
  }),
]);

/**
 * The empty state comes from a limit of 0, as the centre it draws on has already been filled
 * above.
 */
export const notifications: ControlFamily = {
  title: "Notifications",
  width: 560,
  states: {
    Panel: <NotificationPanel height={460} onClose={press} />,
    "Compact, with filters": <ActionableNotificationCenter height={460} />,
    "Single lines": (
      <ActionableNotificationCenter layout="content" singleLine showFilters={false} />
    ),
    "Source unavailable": <ActionableNotificationRow item={release} sourceAvailable={false} />,
    Empty: (
      <ActionableNotificationCenter
        layout="content"
        attention="needs-you"
        limit={0}
        showFilters={false}
      />
    ),
  },
};
