import { act, renderHook } from "@testing-library/react";
import { respondWith, setRecordingHost } from "@zanvo/zoda/zodaSessions/testing/launchHost";
import { expect, test } from "vitest";
import { useStartSession } from "./useStartSession";

test("a session starts with its workspace's rules and without the tools that it turns off", async () => {
  const { host, requests } = setRecordingHost(respondWith(200, { session_id: "session-1" }));
  const mcpDefaults = { externalToolsDisabled: true, enabled: { playwright: false } };
  host.store.getSnapshot().applyWorkspaces([
    {
      id: "workspace-1",
      executionEnvironmentId: "environment-1",
      rulesMd: "Never push.",
      mcpDefaultsJson: JSON.stringify(mcpDefaults),
    },
  ]);
  const workspace = host.store.getSnapshot().workspaces.get("workspace-1");
  if (!workspace) throw new Error("The workspace was not stored.");

  const { result } = renderHook(() => useStartSession(workspace));
  await act(() => result.current.start());
  expect(requests.at(-1)?.body).toEqual(
    expect.objectContaining({
      rules_md: "Never push.",
      mcp: { servers: {}, externalToolsDisabled: true },
    }),
  );
});

test("a start whose outcome is unknown points to the list instead of showing the server's code", async () => {
  const { host } = setRecordingHost(respondWith(500, { error: "internal_error" }));
  const store = host.store;
  store.getSnapshot().applyWorkspaces([{ id: "w1", executionEnvironmentId: "environment-1" }]);
  const workspace = store.getSnapshot().workspaces.get("w1");
  if (!workspace) throw new Error("The workspace was not stored.");

  const { result } = renderHook(() => useStartSession(workspace));
  await act(() => result.current.start());
  expect(result.current.failure).toContain("look in the list");
});
