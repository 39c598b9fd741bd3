/*
 * Fills an account through the same `add`, `putItem` and `putFeature` calls that other code uses,
 * so each entry also publishes its event. The plan's ids are fixed, so a second run would replace
 * the plan but add the tasks again.
 */
import type { HostedAccount } from "../sessions/hostedAccount";

/** Gives a new account a few tasks and a small plan, so that its panels have something to show. */
export function addSampleWork({ tasks, projectWork, workspaces }: HostedAccount): void {
  const place = { projectId: workspaces.project.id, workspaceId: workspaces.initial.id };
  // Kept because the next task names this one's id as its parent.
  const indexing = tasks.add({
    ...place,
    title: "Index the repository",
    state: "running",
    progressCurrent: 3,
    progressTotal: 10,
    progressUnit: "files",
  });
  tasks.add({
    ...place,
    title: "Summarize the README",
    state: "queued",
    parentTaskId: indexing.id,
  });
  // A failed task can be retried, unlike the succeeded one below.
  tasks.add({
    ...place,
    title: "Run the tests",
    state: "failed",
    summary: "1 of 12 tests failed.",
  });
  tasks.add({ ...place, title: "Install dependencies", state: "succeeded" });

  projectWork.putItem({
    id: "release",
    kind: "milestone",
    title: "First release",
    status: "running",
  });
  projectWork.putItem({
    id: "greet-by-name",
    kind: "task",
    title: "Greet the user by name",
    status: "running",
    parentId: "release",
    todos: {
      "Add the parameter": "achieved",
      "Update the callers": "running",
      "Add a test": "ready",
    },
  });
  projectWork.putItem({
    id: "empty-name",
    kind: "bug",
    title: "Handle an empty name",
    status: "ready",
    parentId: "release",
  });
  projectWork.putItem({
    id: "usage",
    kind: "task",
    title: "Document the usage",
    status: "proposed",
  });
  projectWork.putFeature({
    id: "greeting",
    name: "Personal greeting",
    workItemIds: ["greet-by-name", "empty-name"],
  });
}
