/*
 * Builds the requests that list, create, read, update and estimate studio agent tests, and that
 * turn a friction of a run into a development task. The project is part of the path, but the
 * workspace is a query parameter, so every path goes through `agentTests`, which puts the query
 * last.
 */
import { encodeProjectIntelligencePathSegment } from "../apiPaths";
import { requestPath } from "../requestPath";
import {
  type PrivateOperationFetch,
  type ProjectWorkspaceRef,
  withGivenOptions,
  withJson,
} from "./operation";

export function createPrivateStudioAgentTestOperations<Result>(
  transport: PrivateOperationFetch<Result>,
) {
  const send = withGivenOptions(transport);
  // `below` is the part of the path after `agent-tests`. It must be empty or start with `/`, and
  // must hold no query, because `?workspaceId=` follows it. For project `p1`, workspace `w1` and
  // `/t1`, the path ends in `/agent-tests/t1?workspaceId=w1`.
  const agentTests = ({ projectId, workspaceId }: ProjectWorkspaceRef, below = ""): string => {
    const project = encodeProjectIntelligencePathSegment(projectId);
    const query = new URLSearchParams({ workspaceId });
    return `/v1/projects/${project}/intelligence/studio/agent-tests${below}?${query}`;
  };

  return {
    // `/options` stands in the same position as a test id in the other paths.
    listStudioAgentTestOptions: async (ref: ProjectWorkspaceRef, signal?: AbortSignal) =>
      send(agentTests(ref, "/options"), { signal }),
    listStudioAgentTests: async (ref: ProjectWorkspaceRef, signal?: AbortSignal) =>
      send(agentTests(ref), { signal }),
    createStudioAgentTest: async (ref: ProjectWorkspaceRef, body: unknown) =>
      send(agentTests(ref), withJson("POST", body)),
    readStudioAgentTest: async (ref: ProjectWorkspaceRef, testId: string, signal?: AbortSignal) =>
      send(agentTests(ref, requestPath`/${testId}`), { signal }),
    updateStudioAgentTest: async (ref: ProjectWorkspaceRef, testId: string, body: unknown) =>
      send(agentTests(ref, requestPath`/${testId}`), withJson("PUT", body)),
    estimateStudioAgentTestRun: async (ref: ProjectWorkspaceRef, testId: string, body: unknown) =>
      send(agentTests(ref, requestPath`/${testId}/estimate`), withJson("POST", body)),
    createStudioAgentTestDevelopTask: async (
      ref: ProjectWorkspaceRef,
      testId: string,
      runId: string,
      frictionId: string,
    ) => {
      const friction = requestPath`/${testId}/runs/${runId}/friction/${frictionId}`;
      // The suffix has to be part of `below`; appended to the result of `agentTests`, it would end
      // up inside the query. No body is sent, since the path holds all the ids.
      return send(agentTests(ref, `${friction}/develop-task`), { method: "POST" });
    },
  };
}
