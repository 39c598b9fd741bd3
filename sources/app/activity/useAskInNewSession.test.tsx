/*
 * Stages a text the way the summary's Ask does and follows it through the hook, against a host
 * that records requests and gives a prepared response. On success the text ends up in the draft of
 * the opened session, on failure in a notification.
 */
import { act, renderHook, waitFor } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { stageMobileDrawerAskDraft } from "@zanvo/zoda/liveActivity/drawer/askRouting";
import { getNotificationCenterSnapshot } from "@zanvo/zoda/notifications/delivery/inAppNotifications";
import { router } from "@zanvo/zoda/platform/router";
import { respondWith, setRecordingHost } from "@zanvo/zoda/zodaSessions/testing/launchHost";
import { beforeEach, expect, test } from "vitest";
import { sessionDraft } from "../composer/openDraft";
import { useAskInNewSession } from "./useAskInNewSession";

// The router is shared between the tests, so the path that one test opened would otherwise still
// be there in the next.
beforeEach(() => router.replace("/"));

function openClient(response: ReturnType<typeof respondWith>) {
  const { host, requests } = setRecordingHost(response);
  const state = host.store.getSnapshot();
  state.applyWorkspaces(["w1", "w2"].map((id) => ({ id, executionEnvironmentId: `of ${id}` })));
  // The only session lies in w2, which makes w2 the latest workspace. Without it the hook would
  // fall back to the first one, w1.
  state.applySessions([{ id: "s1", workspaceId: "w2", lastMessageAt: 1 }]);
  const wrapper = ({ children }: { children: React.ReactNode }) => (
    <ZanvoZodaHostProvider host={host}>{children}</ZanvoZodaHostProvider>
  );
  renderHook(useAskInNewSession, { wrapper });
  return { account: host.ui?.accountSession, requests };
}

test("text from the summary's Ask waits in the composer of a new session where one worked last", async () => {
  const { account, requests } = openClient(respondWith(200, { session_id: "asked" }));
  act(() => void stageMobileDrawerAskDraft("Fix the tests"));
  // The hook fills the draft before it opens the session, so the draft can be read once this path
  // is reached.
  await waitFor(() => expect(router.getSnapshot()).toBe("/sessions/asked"));
  expect(JSON.stringify(requests)).toContain("of w2");
  if (!account) throw new Error("The host has no account.");
  const draft = sessionDraft(account, "asked");
  draft.retain();
  expect(draft.text.getSnapshot()).toBe("Fix the tests");
});

test("the text is shown when no session could be opened for it", async () => {
  openClient(respondWith(500, { error: "internal_error" }));
  act(() => void stageMobileDrawerAskDraft("Fix the lint"));
  // The failure sentence follows the text in the body, so only the beginning is matched.
  await waitFor(() =>
    expect(getNotificationCenterSnapshot().notifications).toMatchObject([
      { body: expect.stringMatching(/^Fix the lint/) },
    ]),
  );
});
