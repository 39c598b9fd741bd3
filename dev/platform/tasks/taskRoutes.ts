/** Background tasks, and the three project reads behind the live-work sidebar. */
import { Refusal } from "../refusal";
import type { HostedAccount } from "../sessions/hostedAccount";
import type { AccountRoutes, Call } from "../sessions/routes";
import type { ProjectWork } from "./projectWork";

/**
 * The handlers catch nothing: a `Refusal` from the account's tasks, 404 for an unknown id or 409
 * for an unsuitable state, passes through to the caller.
 */
export const taskRoutes: AccountRoutes<HostedAccount> = {
  "GET /v1/background-tasks": ({ account }) => ({ tasks: account.tasks.list() }),
  "POST /v1/background-tasks/:id/cancel": ({ account, param }) => ({
    task: account.tasks.cancel(param("id")),
  }),
  "POST /v1/background-tasks/:id/retry": ({ account, param }) => ({
    task: account.tasks.retry(param("id")),
  }),
  // The first matching route wins, so this one must precede the one with an id.
  "DELETE /v1/background-tasks/terminal": ({ account }) => {
    const ids = account.tasks.removeFinished();
    return { ids, deleted: ids.length };
  },
  "DELETE /v1/background-tasks/:id": ({ account, param }) => {
    account.tasks.remove(param("id"));
    return { ok: true };
  },

  "GET /v1/projects/:id/intelligence/progress": (call) => projectWorkOf(call).progress(),
  "GET /v1/projects/:id/intelligence/execution-progress": (call) =>
    projectWorkOf(call).executionProgress(),
  "GET /v1/projects/:id/intelligence/records": (call) => {
    const features = projectWorkOf(call).featureRecords();
    // Another `kind`, or none, gives an empty list rather than a refusal. The project has been
    // checked by then, so a wrong project id is a 404 in either case.
    return { records: call.query.get("kind") === "feature" ? features : [], nextCursor: null };
  },
};

/**
 * An account has a single project, so the id in the path selects nothing; it only has to match.
 */
function projectWorkOf({ account, param }: Call<HostedAccount>): ProjectWork {
  if (param("id") !== account.projectWork.scope.projectId) {
    throw new Refusal(404, "project_not_found");
  }
  return account.projectWork;
}
