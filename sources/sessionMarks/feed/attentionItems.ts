/** What needs the user, most urgent first. */
import type { ActivityIntegrationEvent } from "./activityEvents";
import { type ActivityLiveRow, liveRowKind } from "./feedSources";

/**
 * The order of this list is the order of the result: `attentionItems` collects one priority after
 * another.
 */
const PRIORITIES = ["blocking", "important", "normal"] as const;
/**
 * Compared word for word with a row's `state`, and also shown as the item's detail.
 */
const NEEDS_APPROVAL = "Needs you: approval";

export interface AttentionItem {
  readonly id: string;
  /** "session", "task", "job", "machine", "provider", "setup" or an app id. */
  readonly kind: string;
  readonly title: string;
  readonly detail?: string;
  readonly tone: "attention" | "failed" | "neutral";
  readonly priority: (typeof PRIORITIES)[number];
  /** Whether the item goes away when its condition ends or when the user has read it. */
  readonly clears: "resolved" | "read";
  /**
   * Set only for items that come from the queue. `attentionActionLabel` reads its source and
   * state.
   */
  readonly row: ActivityLiveRow | null;
  readonly section?: string;
  readonly at?: number;
}

interface Labelled {
  readonly id: string;
  readonly label: string;
}

export interface ProviderUsage {
  readonly fiveHourRemainingPercent?: number | null;
  readonly weeklyRemainingPercent?: number | null;
}

export interface AttentionInput {
  readonly queue: readonly ActivityLiveRow[];
  readonly machines: readonly (Labelled & { readonly health: string })[];
  /** False while the machine list is loading, when an empty list means nothing. */
  readonly machinesKnown?: boolean;
  readonly providers: readonly (Labelled & ProviderUsage)[];
  readonly apps?: readonly (Labelled & { readonly state: string })[];
  readonly updates?: readonly ActivityIntegrationEvent[];
  readonly needsSetup: boolean;
}

/**
 * Defaults for something that lasts until it is resolved. Items spread this first and then
 * override single fields; spreading it last would undo the overrides.
 */
const CONDITION = {
  tone: "attention",
  priority: "important",
  clears: "resolved",
  row: null,
} as const;

const MACHINE_CONDITION = {
  ...CONDITION,
  kind: "machine",
  tone: "failed",
  priority: "blocking",
} as const;

const NO_MACHINE: AttentionItem = {
  ...MACHINE_CONDITION,
  id: "machines:none",
  title: "No machine available",
  detail: "Add a machine to run agents or use files and terminals.",
};

const ALL_MACHINES_OFFLINE: AttentionItem = {
  ...MACHINE_CONDITION,
  id: "machines:offline",
  title: "All machines are offline",
  detail: "Runs, files and terminals resume after reconnection.",
};

const FINISH_SETUP: AttentionItem = {
  ...CONDITION,
  id: "setup",
  kind: "setup",
  title: "Finish setup",
  detail: "Add an LLM provider and choose defaults before starting an agent.",
  tone: "neutral",
  priority: "normal",
};

/**
 * Gathers the items source by source and then groups them by priority. Within a priority the
 * source order remains, so a blocking queue row comes before a blocking machine, and an app that
 * needs setup before an unread update. Queue rows of workflows are left out even when they need
 * the user.
 */
export function attentionItems(input: AttentionInput): AttentionItem[] {
  const { queue, providers, apps = [], updates = [] } = input;
  const items = [
    ...queue
      .filter((row) => row.bucket === "Needs you" && row.sourceLabel !== "Workflow")
      .map(inputItem),
    ...machineItems(input),
    ...providers.filter(outOfUsage).map(providerItem),
    ...apps.filter((app) => app.state !== "ok").map(appItem),
    ...updates.map(updateItem),
    ...(input.needsSetup ? [FINISH_SETUP] : []),
  ];
  return PRIORITIES.flatMap((priority) => items.filter((item) => item.priority === priority));
}

/**
 * "Open approval" takes both a PI task and the approval state, so it is tested before the general
 * case. A Zoda job in that same state gets "Open in Zoda", and an item without a row gets "Review"
 * unless it is the setup item.
 */
export function attentionActionLabel({ kind, row }: AttentionItem): string {
  const source = row?.sourceLabel;
  if (source === "PI task" && row?.state === NEEDS_APPROVAL) return "Open approval";
  const opensInZoda = kind === "setup" || source === "PI task" || source === "Zoda job";
  return opensInZoda ? "Open in Zoda" : "Review";
}

/**
 * One used-up window is enough. The strict comparison matters: a null or missing percentage is no
 * evidence that the usage has run out.
 */
export function outOfUsage(provider: ProviderUsage): boolean {
  return provider.fiveHourRemainingPercent === 0 || provider.weeklyRemainingPercent === 0;
}

function inputItem(row: ActivityLiveRow): AttentionItem {
  return {
    ...CONDITION,
    id: `input:${row.id}`,
    kind: liveRowKind(row),
    title: row.label,
    detail: row.state === NEEDS_APPROVAL ? NEEDS_APPROVAL : "Needs your input",
    priority: "blocking",
    row,
  };
}

/**
 * An empty list counts only when `machinesKnown` is true; left out, it acts like false. Two of two
 * machines offline merge into one item, so one outage does not fill the list. A single machine
 * that is offline keeps its own name but still blocks, while one of two offline is only important
 * because another can take over.
 */
function machineItems({ machines, machinesKnown }: AttentionInput): AttentionItem[] {
  if (machinesKnown && machines.length === 0) return [NO_MACHINE];
  const offline = machines.filter((machine) => machine.health === "offline");
  if (offline.length > 1 && offline.length === machines.length) return [ALL_MACHINES_OFFLINE];
  return offline.map(({ id, label }) => ({
    ...MACHINE_CONDITION,
    id: `machine:${id}`,
    title: `${label} is offline`,
    priority: machines.length === 1 ? "blocking" : "important",
  }));
}

function providerItem({ id, label }: Labelled): AttentionItem {
  return {
    ...CONDITION,
    id: `provider:${id}`,
    kind: "provider",
    title: `${label} is out of usage`,
  };
}

/**
 * The caller has already dropped the state "ok". Any state besides "offline", such as "new", reads
 * as "needs setup".
 */
function appItem({ id, label, state }: Labelled & { readonly state: string }): AttentionItem {
  const offline = state === "offline";
  return {
    ...CONDITION,
    id: `app:${id}`,
    kind: id,
    title: `${label} ${offline ? "is offline" : "needs setup"}`,
    tone: offline ? "failed" : "attention",
    section: "integrations",
  };
}

/**
 * News and not a condition, so reading it clears it. Each update becomes an item, whether or not
 * its `needsAttention` is set.
 */
function updateItem(update: ActivityIntegrationEvent): AttentionItem {
  const { id, app, text, detail, section, at } = update;
  return { ...CONDITION, id, kind: app, title: text, detail, clears: "read", section, at };
}
