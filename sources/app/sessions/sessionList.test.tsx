/*
 * Renders the whole session list on a test host and changes the host's store as the tests go, then
 * reads back what the list shows. `openList` does the setup and returns the helpers that apply
 * rows, switch the open session and read the titles. The tests cover the order of sessions, the
 * archive, the refresh of workspaces and the names that tell similar places apart.
 */
import { act, render, screen } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { setControlRealtimeConnected } from "@zanvo/zoda/realtime/controlInvalidation";
import type { SessionRow } from "@zanvo/zoda/records/session";
import { press } from "@zanvo/zoda/testing/press";
import { expect, test, vi } from "vitest";
import { SessionList } from "./sessionList";

/**
 * The workspaces below name an environment, not a machine, so the list has to find the computer
 * through `machineId`. Both environments share the name "Host", which therefore cannot tell them
 * apart.
 */
const environments = ["m1", "m2"].map((machineId) => ({
  id: `on-${machineId}`,
  name: "Host",
  kind: "host",
  machineId,
}));

function openList() {
  const refreshWorkspaces = vi.fn();
  const host = setTestHost({
    answer: () => Response.json({ executionEnvironments: environments }),
    workspaces: { refreshWorkspaces } as never,
  });
  const list = (openSessionId: string | null) => (
    <ZanvoZodaHostProvider host={host}>
      <SessionList openSessionId={openSessionId} scrollOffset={{ current: 0 }} />
    </ZanvoZodaHostProvider>
  );
  const { container, rerender } = render(list(null));
  const state = () => host.store.getSnapshot();
  return {
    state,
    refreshWorkspaces,
    /** The titles that begin with "Session", from the top. */
    titles: () => container.textContent?.match(/Session [A-Z]/g)?.join(""),
    // Renders the same tree again with another open session, so the list stays mounted and keeps
    // its state, such as whether the archive shows.
    open: (id: string) => rerender(list(id)),
    update: (...rows: SessionRow[]) =>
      act(() =>
        state().applySessions(
          rows.map((row) => ({ metadata: { title: `Session ${row.id}` }, ...row })),
        ),
      ),
  };
}

test("the last message decides a session's place, but not while its agent works", () => {
  const { titles, update } = openList();
  // C has no message yet, and with its `createdAt` of 1 it comes last.
  update({ id: "A", lastMessageAt: 3 }, { id: "B", lastMessageAt: 2 }, { id: "C", createdAt: 1 });
  expect(titles()).toBe("Session ASession BSession C");
  update({ id: "C", thinking: true, lastMessageAt: 4 });
  // Neither B's newer message, as its turn is still in flight, nor A's later `updatedAt` moves a
  // row.
  update({ id: "B", turnInFlight: true, lastMessageAt: 5 }, { id: "A", updatedAt: 9 });
  expect(titles()).toBe("Session ASession BSession C");
  update({ id: "C", thinking: false });
  // C has finished, so its message at 4 now puts it above A at 3. B still works and stays last
  // despite its message at 5.
  expect(titles()).toBe("Session CSession ASession B");
});

test("a fork says so before the title that it shares", () => {
  const { update } = openList();
  update({ id: "A", metadata: { title: "Fix login (fork) (fork) " } });
  screen.getByText("Fork: Fork: Fix login");
});

test.each([
  ["reader", () => window.dispatchEvent(new Event("focus"))],
  ["connection", () => setControlRealtimeConnected(true)],
])("a workspace that was added on a computer appears once the %s is back", async (_, comeBack) => {
  // Begins connected, so that the drop below and the return are real changes of state.
  setControlRealtimeConnected(true);
  const { refreshWorkspaces, state } = openList();
  setControlRealtimeConnected(false);
  window.dispatchEvent(new Event("blur"));
  // The one call comes from mounting. Losing the connection and the focus has not caused another.
  expect(refreshWorkspaces).toHaveBeenCalledTimes(1);
  const added = { id: "w1", title: "shop", cwd: "/shop", executionEnvironmentId: "on-m1" };
  // From here on only a refresh can bring the workspace, so its button proves that one ran.
  refreshWorkspaces.mockImplementation(() => state().applyWorkspaces([added]));
  await act(async () => comeBack());
  screen.getByRole("button", { name: "New session in shop" });
});

test("the last row leads to the archived sessions, and opening another session leads back", async () => {
  const { titles, update, open } = openList();
  update({ id: "A" });
  expect(screen.queryByRole("button", { name: "Archived sessions" })).toBeNull();
  update(
    { id: "B", archived: true, lastMessageAt: 2 },
    { id: "C", archived: true, lastMessageAt: 1 },
  );
  expect(titles()).toBe("Session A");
  await press("Archived sessions");
  expect(titles()).toBe("Session BSession C");
  // B is itself archived, so opening it leaves the archive on the screen.
  open("B");
  expect(titles()).toBe("Session BSession C");
  // B is the open session and now joins the unarchived ones, where it was not before. That closes
  // the archive.
  update({ id: "B", archived: false });
  expect(titles()).toContain("Session A");
  // B is still open, but it was already known as the open session, so the archive can be entered
  // again.
  await press("Archived sessions");
  expect(titles()).toBe("Session C");
  await press("Back to sessions");
  expect(titles()).toContain("Session A");
});

test("an empty list says whether all sessions are archived", () => {
  const { state, update } = openList();
  act(() => state().completeResourceLoad("sessions", state().beginResourceLoad("sessions")));
  screen.getByText("No sessions yet.");
  update({ id: "A", archived: true });
  screen.getByText("All sessions are archived.");
});

test("workspaces keep their order, and those with the same title tell their places", async () => {
  const { state } = openList();
  const workspace = (id: string, title: string, cwd: string, machineId = "m1") => ({
    ...{ id, title, cwd },
    executionEnvironmentId: `on-${machineId}`,
  });
  const names = () =>
    screen.getAllByRole("button", { name: /^New/ }).map((button) => button.ariaLabel);
  act(() =>
    state().applyWorkspaces([
      workspace("w1", "shop", "/south/shop"),
      workspace("w2", "shop", "/north/shop"),
      workspace("w3", "blog", "/blog"),
    ]),
  );
  // The title decides first, then the folder: "/north/shop" precedes "/south/shop" although it was
  // applied second. No machines are known yet, so the two shops differ by folder alone, and the
  // only blog needs no place.
  const first = ["New session in blog", "New session in shop, /north/shop"];
  expect(names()).toEqual([...first, "New session in shop, /south/shop"]);

  act(() => {
    state().applyMachines([
      { id: "m1", metadata: { displayName: "Laptop" } },
      { id: "m2", metadata: { host: "studio" } },
    ]);
    // A second blog makes both tell their places, and with two machines in the store the
    // computer's name comes before the folder.
    state().applyWorkspaces([workspace("w4", "blog", "/blog", "m2")]);
  });
  // The lookup has to wait, because the environments that link a workspace to its computer arrive
  // by a request.
  await screen.findByRole("button", { name: "New session in blog, studio · /blog" });
  screen.getByRole("button", { name: "New session in blog, Laptop · /blog" });
});

// The first two machines share a host name but not a platform, so each gets its system in
// brackets. "studio" has no namesake and stays as it is.
test("machines of the same name tell their systems", async () => {
  const { state } = openList();
  const machine = (id: string, host: string, platform: string) => ({
    id,
    metadata: { host, platform },
  });
  act(() =>
    state().applyMachines([
      machine("m1", "DESKTOP-7F3A", "win32"),
      machine("m2", "DESKTOP-7F3A", "linux"),
      machine("m3", "studio", "darwin"),
    ]),
  );
  for (const name of ["DESKTOP-7F3A (Windows)", "DESKTOP-7F3A (Linux)", "studio"])
    screen.getByText(name);
});
