/*
 * Runs startSession against a host with prepared responses and checks which session opens, what
 * failure is shown and where the typed text ends up. openWorkspace sets up the host, one workspace
 * and a rendered useOpenStart, whose result is the start that the current route points to. A test
 * types through the draft of that start, and storedText reads what a session's own draft holds
 * afterwards. The router and the draft memory are shared by the whole window, so the tests have to
 * put them back.
 */
import { act, renderHook } from "@testing-library/react";
import { forgetAccountDrafts, windowDraftMemory } from "@zanvo/zoda/drafts/windowDraftMemory";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { router } from "@zanvo/zoda/platform/router";
import type { SessionRow } from "@zanvo/zoda/records/session";
import type { WorkspaceRow } from "@zanvo/zoda/records/workspace";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { respondWith, setRecordingHost } from "@zanvo/zoda/zodaSessions/testing/launchHost";
import type { ReactNode } from "react";
import { beforeEach, expect, test } from "vitest";
import { sessionDraft } from "../composer/openDraft";
import { openSession } from "../navigation";
import { startSession, useOpenStart } from "./sessionStarts";

const account = { accountId: "account-1", serverUrl: "https://code.example" };

// The route outlives a test, and useOpenStart depends on it.
beforeEach(() => router.replace("/"));

function openWorkspace(
  respond: () => Response | Promise<Response>,
  fields: Partial<WorkspaceRow> = {},
  listed: readonly SessionRow[] = [],
) {
  const sessions = {
    refreshSession: async () => undefined,
    // Plays the server's list: findStarted refreshes after an unconfirmed start and then searches
    // the store for a session that was not there before. The store is declared further down, which
    // works because this runs only once a start is under way.
    refreshSessions: async () => store.applySessions(listed),
  };
  const { host, requests } = setRecordingHost(respond, { sessions });
  const store = host.store.getSnapshot();
  store.applyWorkspaces([{ id: "w1", executionEnvironmentId: "environment-1", ...fields }]);
  const workspace = host.store.getSnapshot().workspaces.get("w1");
  if (!workspace) throw new Error("The workspace was not stored.");
  const wrapper = ({ children }: { children: ReactNode }) => (
    <ZanvoZodaHostProvider host={host}>{children}</ZanvoZodaHostProvider>
  );
  const { result } = renderHook(useOpenStart, { wrapper });
  return { store, result, requests, start: () => startSession(host, workspace) };
}

function storedText(sessionId: string): string {
  const draft = sessionDraft(account, sessionId);
  draft.retain()();
  return draft.text.getSnapshot();
}

test("a session starts with its workspace's rules and without the tools that it turns off", async () => {
  // The tool that is turned off must be missing from the servers of the request, while the switch
  // for external tools is passed on as it is.
  const mcpDefaults = { externalToolsDisabled: true, enabled: { playwright: false } };
  const { start, requests } = openWorkspace(respondWith(200, { session_id: "session-1" }), {
    rulesMd: "Never push.",
    mcpDefaultsJson: JSON.stringify(mcpDefaults),
  });
  await act(start);
  expect(requests.at(-1)?.body).toEqual(
    expect.objectContaining({
      rules_md: "Never push.",
      mcp: { servers: {}, externalToolsDisabled: true },
    }),
  );
});

test("a slow start leaves users who have gone back where they are, and the text in its session", async () => {
  const response = deferred<Response>();
  const { result, start } = openWorkspace(() => response.promise);
  act(() => openSession("other"));
  // The promise of the start is not awaited, since it settles only after the response that this
  // test gives later.
  await act(async () => void start());
  result.current?.draft.edit("for the slow one");
  act(() => openSession("other"));
  // The route names no starting workspace any more, and the start has no session id yet that could
  // match "other".
  expect(result.current).toBeUndefined();
  await act(async () => response.resolve(Response.json({ session_id: "slow" })));
  // The draft goes to "slow" although the route stays on "other", because the text is handed over
  // before navigation is considered.
  expect([router.getSnapshot(), storedText("slow"), storedText("other")]).toEqual([
    "/sessions/other",
    "for the slow one",
    "",
  ]);
});

// A session counts as made by the lost start if it is new, in the same workspace, without messages
// and not archived. "made" in w1 fits and is opened without a second request. An empty list, or
// "other" in w2, leads to the request that is answered with "second".
test.each([
  ["made no session", [], "second"],
  ["made one", [{ id: "made", workspaceId: "w1" }], "made"],
  ["made none while others were at work", [{ id: "other", workspaceId: "w2" }], "second"],
])(
  "the start after one that perhaps %s opens one session, with the text",
  async (_, listed, id) => {
    const offline = { error: "machine_offline", message: "The machine is offline." };
    // The first request takes the 503 out of the array, and later ones find it empty and get
    // "second".
    const responses = [Response.json(offline, { status: 503 })];
    const { result, start } = openWorkspace(
      () => responses.shift() ?? Response.json({ session_id: "second" }),
      {},
      listed,
    );
    await act(start);
    expect(result.current?.failure).toBe("The server did not confirm it. The machine is offline.");
    result.current?.draft.edit("not lost");
    await act(start);
    expect([router.getSnapshot(), storedText(id)]).toEqual([`/sessions/${id}`, "not lost"]);
  },
);

// Each call returns the text that its start began with and then types "not lost". The second start
// finds the text of the first and succeeds, which drops the copy, so the third begins empty. The
// third fails and leaves its text behind, but forgetting the account removes it before the fourth.
test("after the account was closed, the next start has the text, unless the account was removed", async () => {
  const refused = respondWith(429, { error: "rate_limited" });
  /** Each call has a new host, as after a reload. */
  async function textOfNextStart(respond = refused): Promise<string | undefined> {
    const { start, result } = openWorkspace(respond);
    await act(start);
    const draft = result.current?.draft;
    const text = draft?.text.getSnapshot();
    draft?.edit("not lost");
    return text;
  }
  expect(await textOfNextStart()).toBe("");
  expect(await textOfNextStart(respondWith(200, { session_id: "made" }))).toBe("not lost");
  expect(await textOfNextStart()).toBe("");
  forgetAccountDrafts(account.accountId);
  expect(await textOfNextStart()).toBe("");
  // The draft memory is shared with the tests that follow, so the account is allowed again.
  windowDraftMemory.allow(account.accountId);
});

test("a start that is answered with an earlier session does not open that one", async () => {
  const { store, result, start } = openWorkspace(respondWith(200, { session_id: "earlier" }));
  // Must be stored before the start, which compares the answered id with the sessions known at its
  // beginning.
  store.applySessions([{ id: "earlier" }]);
  await act(start);
  expect(result.current).toMatchObject({
    sessionId: null,
    failure: expect.stringContaining("did not confirm"),
  });
  expect(router.getSnapshot()).not.toContain("earlier");
});

// This response has no message, so the failure is built from the code, with "rate_limited" written
// as “rate limited”. It also lacks the words about a missing confirmation that the 503 above
// brings.
test("a refusal without a sentence of its own shows its code in words", async () => {
  const { result, start } = openWorkspace(() =>
    Response.json({ error: "rate_limited" }, { status: 429 }),
  );
  await act(start);
  expect(result.current?.failure).toBe("The server answered “rate limited”.");
});
