import type { ReasoningEffortLevel } from "@zanvo/zoda/modelCatalog/reasoningEffort";
import type { StoreRow } from "./storeRow";

export type WorkspaceState = "preparing" | "stale" | "failed" | "ready";

/** The defaults that a workspace hands to its new sessions. */
export interface WorkspaceSettings {
  readonly defaultModel: string | null;
  readonly defaultReasoningEffort: ReasoningEffortLevel | null;
  readonly defaultPermissionMode: string | null;
  readonly mcpDefaultsJson: string | null;
  readonly rulesMd: string | null;
  readonly memoryRoot: string | null;
}

/** A project folder bound to an execution environment. */
export interface Workspace extends WorkspaceSettings {
  readonly id: string;
  readonly projectId: string | null;
  readonly title: string;
  readonly cwd: string;
  readonly machineId: string | null;
  readonly executionEnvironmentId: string;
  readonly labelsJson: readonly string[];
  readonly state: WorkspaceState;
  readonly syncRevision: number;
  readonly lastCheckpointId: string | null;
  readonly lastSyncedAt: number | null;
  readonly lastError: string | null;
  readonly sessionsCount: number;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export type WorkspaceRow = StoreRow<Omit<Workspace, "executionEnvironmentId">> & {
  readonly executionEnvironmentId?: string | null;
};

export interface WorkspaceSummary extends WorkspaceSettings {
  readonly id: string;
  readonly projectId: string | null;
  readonly name: string;
  readonly executionEnvironmentId: string;
  readonly path: string;
  readonly labels: readonly string[];
  readonly sessionsCount: number;
}

/** The fields of a new workspace, or the changed fields of an existing one. */
export interface WorkspaceInput extends Partial<WorkspaceSettings> {
  /** Read only by a host without server persistence. */
  readonly id?: string;
  readonly projectId?: string | null;
  readonly name?: string;
  readonly path?: string | null;
  readonly executionEnvironmentId?: string | null;
  readonly labels?: readonly string[] | null;
}

/** Only the settings of a workspace, summary or input; absent ones stay undefined. */
export function workspaceSettingsOf<Source extends Partial<WorkspaceSettings>>(
  source: Source,
): Pick<Source, keyof WorkspaceSettings> {
  return {
    defaultModel: source.defaultModel,
    defaultReasoningEffort: source.defaultReasoningEffort,
    defaultPermissionMode: source.defaultPermissionMode,
    mcpDefaultsJson: source.mcpDefaultsJson,
    rulesMd: source.rulesMd,
    memoryRoot: source.memoryRoot,
  };
}

export const NO_WORKSPACE_SETTINGS: WorkspaceSettings = {
  defaultModel: null,
  defaultReasoningEffort: null,
  defaultPermissionMode: null,
  mcpDefaultsJson: null,
  rulesMd: null,
  memoryRoot: null,
};
