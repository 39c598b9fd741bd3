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
