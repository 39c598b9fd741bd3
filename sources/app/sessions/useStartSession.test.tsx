/*
 * Runs the hook against a host that records its requests and answers them as each test decides.
 * The tests look at the body that is sent, at the path after a late answer and at the sentence
 * shown after a server error.
 */
import { act, renderHook } from "@testing-library/react";
import { router } from "@zanvo/zoda/platform/router";
import type { WorkspaceRow } from "@zanvo/zoda/records/workspace";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { respondWith, setRecordingHost } from "@zanvo/zoda/zodaSessions/testing/launchHost";
import { expect, test } from "vitest";
import { openSession } from "../navigation";
import { useStartSession } from "./useStartSession";

function openWorkspace(
  respond: () => Response | Promise<Response>,
  fields: Partial<WorkspaceRow> = {},
) {
  const { host, requests } = setRecordingHost(respond);
  const store = host.store.getSnapshot();
  // The snapshot is read again below to get the workspace as the store keeps it, not the partial
  // row given here.
  store.applyWorkspaces([{ id: "w1", executionEnvironmentId: "environment-1", ...fields }]);
  const workspace = host.store.getSnapshot().workspaces.get("w1");
  if (!workspace) throw new Error("The workspace was not stored.");
  const { result } = renderHook(() => useStartSession(workspace));
  return { result, requests };
}

test("a session starts with its workspace's rules and without the tools that it turns off", async () => {
  // The tool that is turned off must be absent from `servers`, not listed as false.
  const mcpDefaults = { externalToolsDisabled: true, enabled: { playwright: false } };
  const { result, requests } = openWorkspace(respondWith(200, { session_id: "session-1" }), {
    rulesMd: "Never push.",
    mcpDefaultsJson: JSON.stringify(mcpDefaults),
  });
  await act(() => result.current.start());
  expect(requests.at(-1)?.body).toEqual(
    expect.objectContaining({
      rules_md: "Never push.",
      mcp: { servers: {}, externalToolsDisabled: true },
    }),
  );
});

test("a slow start does not take the user away from the session opened meanwhile", async () => {
  const response = deferred<Response>();
  const { result } = openWorkspace(() => response.promise);
  // `void` keeps `act` from waiting for the start, which cannot finish before the response is
  // released below.
  await act(async () => void result.current.start());
  openSession("other");
  await act(async () => response.resolve(Response.json({ session_id: "slow" })));
  // The path stays on the other session, yet `isStarting` is reset.
  expect([result.current.isStarting, router.getSnapshot()]).toEqual([false, "/sessions/other"]);
});

test("a start whose outcome is unknown points to the list instead of showing the server's code", async () => {
  // A 500 does not tell whether the session was created, so it counts as an unknown outcome.
  const { result } = openWorkspace(respondWith(500, { error: "internal_error" }));
  await act(() => result.current.start());
  expect(result.current.failure).toContain("look in the list");
});
