/*
 * Plays the removal of a session through its real menu, dialogs and notice, against a host whose
 * requests fail or succeed as each test lists. A request that succeeds changes the store, and a
 * test can also change the store itself, as news from elsewhere would. The two ways together show
 * that the store, not the response, decides when the user leaves the session and when a report
 * goes away.
 */
import { act, render, screen } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { useSession } from "@zanvo/zoda/hooks/storeHooks";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { press } from "@zanvo/zoda/testing/press";
import type { ReactNode } from "react";
import { beforeEach, expect, test } from "vitest";
import { openSession, useOpenSessionId } from "../navigation";
import { SessionMenu } from "./sessionMenu";
import { useSessionRemoval } from "./useSessionRemoval";

/**
 * The notice and the dialog are rendered beside the menu, not inside it, so they remain when no
 * session is open.
 */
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

/** Each request takes the next of the failures; undefined lets it succeed. */
function open(...failures: (Error | Promise<Error> | undefined)[]) {
  // Names are recorded before the outcome is known, so failed requests are listed too.
  const requests: string[] = [];
  const answer = async (name: string, apply: () => void): Promise<void> => {
    requests.push(name);
    // An empty list gives undefined, so requests beyond the listed failures succeed. Awaiting the
    // entry lets a test pass a promise and choose the moment of the failure.
    const failure = await failures.shift();
    if (failure) throw failure;
    apply();
  };
  const store = () => host.store.getSnapshot();
  const host = setTestHost({
    sessions: {
      // One function serves both directions: without a second argument it archives, with false it
      // restores.
      archiveSession: (id, archived = true) =>
        answer(archived ? "archive" : "restore", () => store().setSessionArchived(id, archived)),
      // A failed deletion resolves with `success: false` instead of rejecting, which is the form
      // the delete dialog reads.
      deleteSession: (id) =>
        answer("delete", () => store().deleteSession(id)).then(
          () => ({ success: true }),
          ({ message }) => ({ success: false, message }),
        ),
    },
  });
  store().applySessions([{ id: "s1", metadata: { title: "Greeting" } }]);
  render(
    <ZanvoZodaHostProvider host={host}>
      <Screen />
    </ZanvoZodaHostProvider>,
  );
  return { requests, store };
}

/**
 * Stands for a request whose response never arrived. It leads to "may not have been", while an
 * ordinary error leads to "was not".
 */
const LOST = new TypeError("Failed to fetch");

async function choose(entry: string): Promise<void> {
  await press("Session menu");
  await press(entry, "menuitem");
}

// Tests end on different paths, so each begins by opening the session again.
beforeEach(() => act(() => openSession("s1")));

test("an archived session is left, and comes back with Undo, also at the second try", async () => {
  // The archiving succeeds and the first restore fails; the second restore finds the list empty
  // and succeeds.
  const { requests } = open(undefined, new Error("The server is busy."));
  await choose("Archive");
  screen.getByText("“Greeting” was archived.");
  expect(location.pathname).toBe("/");
  await press("Undo");
  screen.getByText("The session was not restored");
  // The notice is still there after the failure, so Undo can be pressed again.
  await press("Close");
  await press("Undo");
  expect(requests).toEqual(["archive", "restore", "restore"]);
  expect(location.pathname).toBe("/sessions/s1");
  expect(screen.queryByText("“Greeting” was archived.")).toBeNull();
});

test("a session is archived only while its agent rests, and comes back with Restore", async () => {
  const { requests, store } = open();
  act(() => store().applySessions([{ id: "s1", thinking: true }]));
  await press("Session menu");
  expect(screen.getAllByRole("menuitem")).toHaveLength(1);
  // The menu is still open from above and changes with the store, so Restore can be pressed at
  // once.
  act(() => store().applySessions([{ id: "s1", thinking: false, archived: true }]));
  await press("Restore", "menuitem");
  expect([requests, store().sessions.get("s1")?.archived]).toEqual([["restore"], false]);
});

test("the question before a deletion shows the whole name, which may differ at its end", async () => {
  const { store } = open();
  // The title is 3 × 39 + 3 = 120 characters long; cut to 40, as in the notice, it would lose the
  // "(2)".
  const title = `${"Explain the totals of the last quarter ".repeat(3)}(2)`;
  act(() => store().applySessions([{ id: "s1", metadata: { title } }]));
  await choose("Delete…");
  expect(screen.getByRole("dialog").textContent).toContain(`“${title}”`);
});

test("a session is deleted only after a question, and stays open when that fails", async () => {
  // Only the first deletion fails, so pressing the same button again succeeds.
  const { requests } = open(new Error("HTTP 502"));
  await choose("Delete…");
  expect(requests).toEqual([]);
  await press("Delete session");
  screen.getByText("The session may not have been deleted.");
  expect(location.pathname).toBe("/sessions/s1");
  await press("Delete session");
  expect([location.pathname, screen.queryByRole("dialog")]).toEqual(["/", null]);
});

test("the question does not follow the user to another session, nor wait in the first", async () => {
  open();
  await choose("Delete…");
  // Coming back to "s1" shows that the question was dropped, not merely hidden.
  for (const id of ["s2", "s1"]) {
    act(() => openSession(id));
    expect(screen.queryByRole("dialog")).toBeNull();
  }
});

test("an archiving that is known before its request fails is not reported as failed", async () => {
  const failure = deferred<Error>();
  const { store } = open(failure.promise);
  await choose("Archive");
  // The store learns of the archiving while the request is still pending.
  act(() => store().setSessionArchived("s1", true));
  await act(async () => failure.resolve(LOST));
  expect(screen.queryByRole("dialog")).toBeNull();
  // The only listed failure is used up, so this restore succeeds.
  await press("Undo");
  expect([location.pathname, screen.queryByRole("dialog")]).toEqual(["/sessions/s1", null]);
});

test("a removal whose response was lost counts once the session is archived or gone", async () => {
  const { store } = open(LOST, LOST);
  await choose("Archive");
  screen.getByText("The session may not have been archived");
  // No second request is made: the change in the store alone closes the report and leaves the
  // session.
  act(() => store().setSessionArchived("s1", true));
  expect([location.pathname, screen.queryByRole("dialog")]).toEqual(["/", null]);
  await screen.findByRole("button", { name: "Undo" });

  // An archived session is still in the store, so it can be opened and then deleted.
  act(() => openSession("s1"));
  await choose("Delete…");
  await press("Delete session");
  screen.getByText("The session may not have been deleted.");
  act(() => store().deleteSession("s1"));
  expect([location.pathname, screen.queryByRole("dialog")]).toEqual(["/", null]);
});
