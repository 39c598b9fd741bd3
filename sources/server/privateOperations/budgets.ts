/*
 * Reads and replaces budget settings through the supplied transport. Both operations get their
 * path from the same helper, so they address the same resource for the same project id.
 */
import { requestPath } from "../requestPath";
import { JSON_CONTENT, type PrivateOperationFetch, withGivenOptions, withJson } from "./operation";

/** Without a project id, these operations apply to the account's own budgets. */
export function createPrivateBudgetOperations<Result>(transport: PrivateOperationFetch<Result>) {
  const send = withGivenOptions(transport);
  // An empty id counts as missing and selects the account path, rather than a project path with an
  // empty segment.
  const budgets = (projectId: string | null | undefined): string =>
    projectId ? requestPath`/v1/projects/${projectId}/settings/budgets` : "/v1/settings/budgets";

  return {
    getBudgetSettings: async (projectId?: string | null, signal?: AbortSignal) =>
      send(budgets(projectId), { signal }),
    replaceBudgetSettings: async (projectId: string | null | undefined, settings: unknown) =>
      send(budgets(projectId), { ...withJson("PUT", settings), headers: JSON_CONTENT }),
  };
}
