/** The planned work of an account's project, in the forms that the project intelligence routes return. */
import type { ControlEvent } from "../controlHub";

/**
 * `kind` decides which list of `progress()` shows the item. `status` is free text that goes out
 * unchanged as `executionStatus`.
 */
export interface WorkItem {
  readonly id: string;
  readonly title: string;
  readonly kind: "goal" | "milestone" | "task" | "bug";
  readonly status: string;
  readonly parentId?: string;
  /** Each todo's status, by its title. */
  readonly todos?: Readonly<Record<string, string>>;
}

export interface Feature {
  readonly id: string;
  readonly name: string;
  readonly workItemIds: readonly string[];
}

/**
 * Two maps hold the plan, and the payloads are built from them at each read. A put publishes only
 * that a topic has changed, not the new data, so a listener has to read again to get it.
 */
export class ProjectWork {
  private readonly items = new Map<string, WorkItem>();
  private readonly features = new Map<string, Feature>();
  private revision = 0;
  /**
   * One time serves the whole plan: putting a single item also moves `updatedAtUtc` in the rows of
   * all the others.
   */
  private changedAtUtc = new Date().toISOString();

  constructor(
    readonly scope: { readonly accountId: string; readonly projectId: string },
    private readonly publish: (event: ControlEvent) => void,
  ) {}

  /** Adds the item, or replaces the one with its id. */
  putItem(item: WorkItem): void {
    this.items.set(item.id, item);
    this.announce("project-progress");
  }

  /**
   * The work item ids are not checked against the stored items, so a feature may be put before the
   * items it names.
   */
  putFeature(feature: Feature): void {
    this.features.set(feature.id, feature);
    this.announce("project-intelligence");
  }

  /**
   * Splits one set of rows by kind, in the order the items were first put. `activeWork` is a
   * subset of `workItems`, so a running milestone shows up under `milestones` but not there. Steps
   * are taken from items of every kind.
   */
  progress(): object {
    const items = [...this.items.values()];
    const rows = items.map((item) => this.itemRow(item));
    // Items carry no dependencies, so each task and bug is also reported as unblocked, whatever
    // its status.
    const workItems = rows.filter(({ kind }) => kind === "task" || kind === "bug");
    return {
      ...this.scope,
      projectionRevision: this.revision,
      snapshotAtUtc: new Date().toISOString(),
      lastSuccessfulUpdateUtc: this.changedAtUtc,
      truncated: false,
      goals: rows.filter(({ kind }) => kind === "goal"),
      milestones: rows.filter(({ kind }) => kind === "milestone"),
      workItems,
      activeWork: workItems.filter(({ executionStatus }) => executionStatus === "running"),
      currentSteps: items.flatMap((item) => this.stepRows(item)),
      unblockedWorkItemIds: workItems.map(({ id }) => id),
      features: [...this.features.values()].map((feature) => this.featurePayload(feature)),
    };
  }

  /**
   * Wraps the payload that `progress()` returns for a feature in a record. A put replaces the
   * feature and keeps no earlier one, which is why each record is the current one and has no
   * predecessor.
   */
  featureRecords(): object[] {
    return [...this.features.values()].map((feature) => ({
      ...this.scope,
      scope: this.scope,
      recordKind: "feature",
      recordId: feature.id,
      revision: 1,
      predecessorRevision: null,
      isCurrent: true,
      createdAtUtc: this.changedAtUtc,
      createdBy: this.scope.accountId,
      payload: this.featurePayload(feature),
    }));
  }

  /** No session works on these items, so there are no attempts. */
  executionProgress(): object {
    const { projectId } = this.scope;
    return { projectId, snapshotAtUtc: new Date().toISOString(), attempts: [], truncated: false };
  }

  /**
   * Call it after changing a map. The revision and the time move before the event goes out, so a
   * listener that reads at once already gets the new state.
   */
  private announce(topic: string): void {
    this.revision += 1;
    this.changedAtUtc = new Date().toISOString();
    this.publish({ type: "state.invalidate", payload: { topic, ...this.scope } });
  }

  private itemRow({ id, title, kind, status, parentId, todos = {} }: WorkItem) {
    const todoStatuses = Object.values(todos);
    return {
      id,
      title,
      kind,
      executionStatus: status,
      parentId: parentId ?? null,
      completedSteps: todoStatuses.filter((todo) => todo === "achieved").length,
      totalSteps: todoStatuses.length,
      revision: 1,
      updatedAtUtc: this.changedAtUtc,
      verificationStatus: "unverified",
      verifiedCriteria: 0,
      totalCriteria: 0,
      dependenciesSatisfied: true,
      artifactLinks: [],
      dependsOnWorkItemIds: [],
      dependentWorkItemIds: [],
      blockingWorkItemIds: [],
      ownerId: null,
      blocker: null,
      decisionNeeded: null,
      currentCheckpointStepId: null,
      displayOrder: null,
      estimate: null,
      lastActivity: null,
    };
  }

  private stepRows({ id, todos = {} }: WorkItem): object[] {
    return Object.entries(todos).map(([title, executionStatus], index) => ({
      stepId: `${id}-step-${index + 1}`,
      workItemId: id,
      title,
      executionStatus,
      verificationStatus: "unverified",
      revision: 1,
      scope: this.scope,
    }));
  }

  private featurePayload({ id, name, workItemIds }: Feature): object {
    const workItems = workItemIds.map((workItemId) => ({
      workItemId,
      workItemRevision: 1,
      relation: "implements",
      scope: this.scope,
    }));
    return {
      featureId: id,
      revision: 1,
      name,
      lifecycle: "in_development",
      estimate: null,
      workItems,
    };
  }
}
