/** Workspace operations for screens, which name the fields as the store does. */
import { getDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { definedFields } from "@zanvo/zoda/lib/records";
import {
  NO_WORKSPACE_SETTINGS,
  type Workspace,
  type WorkspaceInput,
  type WorkspaceRow,
  type WorkspaceSettings,
  workspaceSettingsOf,
} from "@zanvo/zoda/records/workspace";
import { mergeWorkspace } from "@zanvo/zoda/store/mergeRules";
import { unsupported } from "./hostSupport";

/**
 * Everything is optional, so one type serves creating and patching. toHostInput renames title, cwd
 * and labelsJson to the host's name, path and labels.
 */
export type WorkspaceFields = Partial<
  WorkspaceSettings &
    Pick<Workspace, "title" | "projectId" | "cwd" | "executionEnvironmentId" | "labelsJson">
>;

export async function workspaceCreate(fields: WorkspaceFields): Promise<Workspace> {
  const { workspaces, store } = workspaceHost();
  // The defaults come first so that given fields replace them. toHostInput leaves out undefined
  // fields; otherwise an undefined projectId would overwrite the null.
  const summary = await workspaces.createWorkspace({
    projectId: null,
    labels: null,
    ...NO_WORKSPACE_SETTINGS,
    ...toHostInput(fields),
  });
  // Must come before the store lookup below, which can find the new workspace once the list has
  // been read again.
  await workspaces.refreshWorkspaces?.();
  // These three have other names in the store's record, so they are taken out here and do not end
  // up in it twice.
  const { name, path, labels, ...created } = summary;
  // The store's record wins. In the fallback the response overrides the caller's fields, except
  // for labels, where the caller's come first.
  return (
    store?.getSnapshot().workspaces.get(summary.id) ??
    normalizeWorkspace({
      ...fields,
      ...created,
      title: name,
      cwd: path,
      labelsJson: fields.labelsJson ?? labels,
    })
  );
}

/** Absent fields stay unchanged. */
export async function workspacePatch(id: string, patch: WorkspaceFields): Promise<Workspace> {
  const { workspaces, store } = workspaceHost();
  await workspaces.updateWorkspace(id, toHostInput(patch));
  await workspaces.refreshWorkspaces?.();
  // Without a stored record there is just the patch to build from, so it must then contain
  // executionEnvironmentId.
  return store?.getSnapshot().workspaces.get(id) ?? normalizeWorkspace({ ...patch, id });
}

/** This client's host removes the workspace from its store itself; another host's store may offer to. */
export async function workspaceDelete(id: string): Promise<void> {
  const { workspaces, store } = workspaceHost();
  await workspaces.deleteWorkspace(id);
  // Runs after the host has deleted the workspace, so a rejected deletion leaves the store alone.
  store?.getSnapshot().removeWorkspace?.(id);
}

/**
 * Guarantees the workspaces group but not the store, which is why callers reach the store through
 * optional chaining.
 */
function workspaceHost() {
  const { workspaces, store } = getDefaultZanvoZodaHost();
  if (!workspaces) throw unsupported("workspaces");
  return { workspaces, store };
}

function toHostInput(fields: WorkspaceFields): WorkspaceInput {
  return definedFields({
    name: fields.title,
    projectId: fields.projectId,
    path: fields.cwd,
    executionEnvironmentId: fields.executionEnvironmentId,
    labels: fields.labelsJson,
    ...workspaceSettingsOf(fields),
  });
}

/** Stands in for the store's record when the store does not hold the workspace. */
function normalizeWorkspace(row: WorkspaceRow): Workspace {
  if (!row.executionEnvironmentId) throw new Error("Workspace is missing executionEnvironmentId.");
  // Merging into null means that there is no earlier record to keep values from. Labels are
  // trimmed and lowercased before blank ones are filtered out, so a label made of spaces
  // disappears too.
  return mergeWorkspace(null, {
    ...row,
    title: row.title ?? "",
    labelsJson: row.labelsJson?.map((label) => label.trim().toLowerCase()).filter(Boolean),
    memoryRoot: row.memoryRoot || null,
  });
}
