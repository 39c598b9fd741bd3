/*
 * Keeps workspaces in the store in step with the server, or in the store alone when the host has
 * no server persistence. Writes go to the server first and change the store only if the owner is
 * still the same. A shared counter of finished writes tells a list request that it was overtaken,
 * so that it is read again before being published.
 */
import type { ZanvoZodaHostWorkspaces } from "@zanvo/zoda/host/hostGroups";
import { definedFields } from "@zanvo/zoda/lib/records";
import {
  NO_WORKSPACE_SETTINGS,
  type WorkspaceInput,
  type WorkspaceRow,
  workspaceSettingsOf,
} from "@zanvo/zoda/records/workspace";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { mergeWorkspace } from "@zanvo/zoda/store/mergeRules";
import { type HostContext, isCurrentOwner } from "../hostContext";
import { localRecordId } from "../localId";
import { jsonRequest, readRequiredArrayPayload } from "../syncClient/wireValues";
import { loadResource, sharePerOwner } from "./resourceRefresh";
import { normalizeWorkspace, toWorkspaceSummary } from "./workspaceRecords";

export function createWorkspacesGroup(context: HostContext): Required<ZanvoZodaHostWorkspaces> {
  const { store, api, serverPersistence } = context;

  // Only compared for a difference: a list request notes the value before it is sent and looks
  // again when the answer arrives.
  let finishedWrites = 0;

  /** A list that was requested before a write finished would undo that write, so it is read again. */
  async function fetchList(signal: AbortSignal): Promise<unknown> {
    const owner = context.readCurrentOwnerScope();
    const writesBefore = finishedWrites;
    const list = await api.fetchJson("/v1/workspaces", { signal });
    // After an account change the load is dropped anyway, so reading again would only send a
    // needless request.
    const isOutdated = finishedWrites !== writesBefore && isCurrentOwner(context, owner);
    // Passes on the same signal, so repeated reads share one time limit instead of each getting a
    // new one.
    return isOutdated ? fetchList(signal) : list;
  }

  const refreshServerWorkspaces = sharePerOwner(context, () =>
    loadResource(context, "workspaces", async (signal) => {
      const rows = readRequiredArrayPayload(await fetchList(signal), "workspaces");
      return { resource: "workspaces", rows: rows.map(normalizeWorkspace) };
    }),
  );

  async function refreshWorkspaces(): Promise<void> {
    if (serverPersistence) await refreshServerWorkspaces();
  }

  async function writeServerWorkspace(
    method: string,
    path: string,
    input: WorkspaceInput,
  ): Promise<WorkspaceRow> {
    // Read before the request, since the account may change while the server answers.
    const owner = context.readCurrentOwnerScope();
    const row = normalizeWorkspace(
      await api.fetchJson(path, jsonRequest(method, toRecordFields(input))),
    );
    // Counted before the store changes and even if the account has changed; a request that fails
    // is not counted.
    finishedWrites += 1;
    if (isCurrentOwner(context, owner)) store.getSnapshot().applyWorkspaces([row]);
    return row;
  }

  function writeLocalWorkspace(id: string, input: WorkspaceInput): WorkspaceRow {
    const { cwd, labelsJson, ...fields } = toRecordFields(input);
    // Null becomes undefined for these two fields, so a patch with a null path leaves the stored
    // one in place. The other fields keep their null, which clears them.
    const row = { ...fields, id, cwd: cwd ?? undefined, labelsJson: labelsJson ?? undefined };
    store.getSnapshot().applyWorkspaces([row]);
    return row;
  }

  async function createRow(input: WorkspaceInput): Promise<WorkspaceRow> {
    // Undefined fields are removed first, because spreading them over the local defaults further
    // down would erase those defaults. The name falls back to the path and then to "Workspace".
    const named = {
      ...definedFields(input),
      name: input.name ?? input.path ?? "Workspace",
      path: input.path ?? "",
    };
    if (serverPersistence) {
      if (!input.projectId)
        throw new Error("Server-backed workspace creation requires a projectId.");
      return writeServerWorkspace("POST", "/v1/workspaces", named);
    }
    if (!input.executionEnvironmentId)
      throw new Error("Workspace creation requires executionEnvironmentId.");
    // The order of the spreads matters: defaults come first, so that whatever the caller gave
    // overrides them.
    return writeLocalWorkspace(input.id ?? localRecordId("workspace"), {
      projectId: null,
      ...NO_WORKSPACE_SETTINGS,
      ...named,
      labels: input.labels ?? [],
    });
  }

  return {
    async listWorkspaces() {
      await refreshWorkspaces();
      return [...store.getSnapshot().workspaces.values()].map(toWorkspaceSummary);
    },
    async createWorkspace(input) {
      const row = await createRow(input);
      // The merged record is preferred. If the account changed meanwhile, the store may lack the
      // row, and a summary is built from the row alone.
      return toWorkspaceSummary(
        store.getSnapshot().workspaces.get(row.id) ?? mergeWorkspace(null, row),
      );
    },
    async updateWorkspace(id, patch) {
      if (serverPersistence)
        await writeServerWorkspace("PATCH", requestPath`/v1/workspaces/${id}`, patch);
      else writeLocalWorkspace(id, patch);
    },
    async deleteWorkspace(id) {
      const owner = context.readCurrentOwnerScope();
      if (serverPersistence)
        await api.fetchJson(requestPath`/v1/workspaces/${id}`, { method: "DELETE" });
      // Placed after the request, so a failed deletion neither counts nor touches the store. A
      // list already under way is read again and cannot bring the workspace back.
      finishedWrites += 1;
      if (!isCurrentOwner(context, owner)) return;
      const snapshot = store.getSnapshot();
      // Passing true makes the list replace the stored workspaces; merging it would leave the
      // deleted one in place.
      snapshot.applyWorkspaces(
        [...snapshot.workspaces.values()].filter((workspace) => workspace.id !== id),
        true,
      );
    },
    refreshWorkspaces,
  };
}

/** The server and the store name three fields differently from the host's callers. */
function toRecordFields(input: WorkspaceInput) {
  return {
    title: input.name,
    cwd: input.path,
    executionEnvironmentId: input.executionEnvironmentId,
    projectId: input.projectId,
    labelsJson: input.labels,
    ...workspaceSettingsOf(input),
  };
}
