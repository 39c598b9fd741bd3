/** Converts workspaces between the server's rows, the store's records and the host's summaries. */
import {
  asArray,
  asRecord,
  firstString,
  isOneOf,
  nullableString,
  numberOr,
} from "@zanvo/zoda/lib/records";
import { timestampOr } from "@zanvo/zoda/lib/time";
import { isReasoningEffortLevel } from "@zanvo/zoda/modelCatalog/reasoningEffort";
import {
  type Workspace,
  type WorkspaceSummary,
  workspaceSettingsOf,
} from "@zanvo/zoda/records/workspace";
import { nullableTimestamp, requiredString } from "../syncClient/wireValues";

/**
 * The id and the execution environment are required and throw when missing. Elsewhere a fallback
 * applies: the title comes from title, then name, then the id, and an unknown state counts as
 * "ready".
 */
export function normalizeWorkspace(value: unknown): Omit<Workspace, "machineId"> {
  const row = asRecord(value);
  const id = requiredString(row, "id");
  // Read once, so a row without timestamps gets the same time for its creation and its update.
  const now = Date.now();
  return {
    id,
    projectId: nullableString(row.projectId),
    title: firstString(row.title, row.name) ?? id,
    cwd: firstString(row.cwd, row.path) ?? "",
    executionEnvironmentId: requiredString(row, "executionEnvironmentId"),
    defaultModel: nullableString(row.defaultModel),
    defaultReasoningEffort: isReasoningEffortLevel(row.defaultReasoningEffort)
      ? row.defaultReasoningEffort
      : null,
    defaultPermissionMode: nullableString(row.defaultPermissionMode),
    mcpDefaultsJson: nullableString(row.mcpDefaultsJson),
    labelsJson: normalizeLabels(
      asArray(Array.isArray(row.labelsJson) ? row.labelsJson : row.labels),
    ),
    rulesMd: nullableString(row.rulesMd),
    memoryRoot: nullableString(row.memoryRoot),
    state: isOneOf(["preparing", "stale", "failed"], row.state) ? row.state : "ready",
    syncRevision: numberOr(row.syncRevision, 0),
    lastCheckpointId: nullableString(row.lastCheckpointId),
    lastSyncedAt: nullableTimestamp(row.lastSyncedAt),
    lastError: nullableString(row.lastError),
    sessionsCount: numberOr(row.sessionsCount, 0),
    createdAt: timestampOr(row.createdAt, now),
    updatedAt: timestampOr(row.updatedAt, now),
  };
}

/**
 * Gives title and cwd back their outward names, name and path, reversing the choice made when the
 * row was normalized.
 */
export function toWorkspaceSummary(workspace: Workspace): WorkspaceSummary {
  return {
    id: workspace.id,
    projectId: workspace.projectId,
    name: workspace.title,
    executionEnvironmentId: workspace.executionEnvironmentId,
    path: workspace.cwd,
    labels: workspace.labelsJson,
    ...workspaceSettingsOf(workspace),
    sessionsCount: workspace.sessionsCount,
  };
}

function normalizeLabels(labels: readonly unknown[]): string[] {
  // The fallback to an empty string keeps null from turning into the label "null".
  const normalized = labels.map((label) =>
    String(label ?? "")
      .trim()
      .toLowerCase(),
  );
  // Normalizing comes first so that variants collapse: " UI ", "ui", "", null and "api" become
  // "ui", "ui", "", "" and "api", and the result is "ui" and "api". The first occurrence sets the
  // order.
  return [...new Set(normalized)].filter(Boolean);
}
