import { act, render, screen } from "@testing-library/react";
import { press } from "@zanvo/zoda/agentChat/composer/testing/composerScreen";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { useSession } from "@zanvo/zoda/hooks/storeHooks";
import type { ZanvoZodaHostSessions } from "@zanvo/zoda/host/hostTypes";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import type { ReactNode } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import { openSession, useOpenSessionId } from "../navigation";
import { SessionMenu } from "./sessionMenu";
import { useSessionRemoval } from "./useSessionRemoval";

function Screen(): ReactNode {
  const openId = useOpenSessionId();
  const session = useSession(openId ?? "");
  const { removal, notice, dialog } = useSessionRemoval(openId);
  return (
    <>
      {session && <SessionMenu session={session} removal={removal} />}
      {notice}
      {dialog}
    </>
  );
}

function open(sessions: Partial<ZanvoZodaHostSessions>): void {
  const host = setTestHost({ sessions });
  host.store.getSnapshot().applySessions([{ id: "s1", metadata: { title: "Greeting" } }]);
  render(
    <ZanvoZodaHostProvider host={host}>
      <Screen />
    </ZanvoZodaHostProvider>,
  );
}

beforeEach(() => act(() => openSession("s1")));

test("an archived session is left, and comes back with Undo", async () => {
  const archiveSession = vi.fn(async () => {});
  open({ archiveSession });
  await press("Session menu");
  await press("Archive", "menuitem");
  screen.getByText("“Greeting” was archived.");
  expect(location.pathname).toBe("/");
  await press("Undo");
  expect(archiveSession.mock.calls).toEqual([["s1"], ["s1", false]]);
  expect(location.pathname).toBe("/sessions/s1");
});

test("a failed Undo can be repeated", async () => {
  const archiveSession = vi
    .fn<ZanvoZodaHostSessions["archiveSession"]>()
    .mockResolvedValueOnce()
    .mockRejectedValueOnce(new TypeError("Failed to fetch"));
  open({ archiveSession });
  await press("Session menu");
  await press("Archive", "menuitem");
  await press("Undo");
  screen.getByText("The session is still archived");
  await press("Close");
  await press("Undo");
  expect(location.pathname).toBe("/sessions/s1");
});

test("a session is deleted only after a question, and stays open when that fails", async () => {
  const deleteSession = vi
    .fn<ZanvoZodaHostSessions["deleteSession"]>()
    .mockResolvedValueOnce({ success: false, message: "The server is busy." })
    .mockResolvedValueOnce({ success: true });
  open({ deleteSession });
  await press("Session menu");
  await press("Delete…", "menuitem");
  expect(deleteSession).not.toHaveBeenCalled();
  await press("Delete session");
  screen.getByText(/The server is busy/);
  expect(location.pathname).toBe("/sessions/s1");
  await press("Delete session");
  expect([location.pathname, screen.queryByRole("dialog")]).toEqual(["/", null]);
});
