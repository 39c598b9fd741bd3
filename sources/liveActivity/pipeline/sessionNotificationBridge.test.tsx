/*
 * Exercises the mounted bridge from end to end: changes to the store, the app state, the policy or
 * the host go in, and what the phone's test modules received is read back. The tests of the live
 * summary share mountBridge, which installs those modules and resets the publisher before
 * rendering, because the publisher's state outlives a single test. Publishing is asynchronous, so
 * assertions wait for a result or flush first. The last test does without these modules and looks
 * at the notification history instead.
 */
import { act, render, waitFor } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { getNotificationCenterSnapshot } from "@zanvo/zoda/notifications/delivery/inAppNotifications";
import { saveNotificationPolicy } from "@zanvo/zoda/notifications/delivery/notificationPolicy";
import { deliverSessionNotificationEvent } from "@zanvo/zoda/notifications/delivery/sessions/sessionNotificationEvents";
import { recordZanvoLiveActivity } from "@zanvo/zoda/notifications/live/liveSources";
import { setAppActive } from "@zanvo/zoda/notifications/testing/appState";
import { openFreshAccount } from "@zanvo/zoda/notifications/testing/freshNotifications";
import { installLiveModules } from "@zanvo/zoda/notifications/testing/liveModules";
import { bindBackgroundTaskScope, upsertBackgroundTask } from "@zanvo/zoda/sync/backgroundTasks";
import { StrictMode } from "react";
import { Text } from "react-native";
import { expect, onTestFinished, test, vi } from "vitest";
import { backgroundTask } from "../testing/workFixtures";
import "./liveBridge";
import { configureZanvoLive } from "./liveDependencies";
import { flushZanvoLive, resetZanvoLiveForTests } from "./livePublisher";
import { ZodaSessionNotificationBridge } from "./sessionNotificationBridge";
import { gateStart, openWaitingSession } from "./testing/waitingSession";

// Vitest hoists this call above the imports, so the bridge's code gets the same app state module
// that setAppActive controls.
vi.mock(
  "@zanvo/zoda/platform/appState",
  () => import("@zanvo/zoda/notifications/testing/appState"),
);

function mountBridge(host: StandaloneZanvoZodaHost) {
  const phone = installLiveModules();
  resetZanvoLiveForTests();
  // Each reading of this clock is past the publisher's interval.
  let clock = 0;
  configureZanvoLive({
    now: () => {
      clock += 2000;
      return clock;
    },
  });
  // StrictMode runs each effect, its cleanup and the effect again on mount in development, so
  // these tests also cover a bridge that is torn down and set up twice.
  const bridgeOf = (owner: StandaloneZanvoZodaHost) => (
    <StrictMode>
      <ZanvoZodaHostProvider host={owner}>
        <ZodaSessionNotificationBridge />
      </ZanvoZodaHostProvider>
    </StrictMode>
  );
  const { unmount, rerender } = render(bridgeOf(host));
  // `provide` renders the same tree with another host. The bridge itself stays mounted, so it has
  // to notice the new owner on its own.
  return { phone, unmount, provide: (next: StandaloneZanvoZodaHost) => rerender(bridgeOf(next)) };
}

test("the summary follows app state, policy and transcript, and is erased on unmount", async () => {
  const { host, state } = await openWaitingSession();
  const { phone, unmount } = mountBridge(host);
  await waitFor(() => expect(phone.surfaces.at(-1)?.tasks).toMatchObject([{ name: "Fix login" }]));
  // The wait above shows that publishing has happened, so null here means that an active app gets
  // no summary, not that nothing has run yet.
  expect(phone.summary).toBeNull();

  act(() => setAppActive(false));
  await waitFor(() => expect(phone.summary?.approval?.summary).toBe("Run command: ls"));
  act(() => saveNotificationPolicy({ lockScreenPrivacy: "hidden" }));
  await waitFor(() => expect(phone.summary?.privacy).toBe("hidden"));
  // The helper gives this message the same row id as the first one, with another tool id and
  // command, so the summary has to move from "ls" to "pwd".
  act(() =>
    state().applySessionMessages("s1", [
      gateStart({ id: "zoda:bash:2", input: { command: "pwd" } }),
    ]),
  );
  await waitFor(() => expect(phone.summary?.approval?.summary).toBe("Run command: pwd"));

  unmount();
  await flushZanvoLive();
  expect([phone.summary, phone.surfaces.at(-1)?.tasks]).toEqual([null, []]);
});

test.each([
  ["account", { accountId: "next" }],
  ["server", { serverUrl: "https://next.example" }],
])("after a change of %s, no earlier session, job or notice is published", async (_, change) => {
  const { host, owner } = await openWaitingSession();
  onTestFinished(bindBackgroundTaskScope(host));
  upsertBackgroundTask(backgroundTask("j", { title: "Old job" }));
  recordZanvoLiveActivity({ id: "n", kind: "taskFinished", text: "Old notice", at: Date.now() });
  const { phone, provide } = mountBridge(host);
  // Collects the distinct names found: "Fix login", "Old job" and "Old notice" make 3. Without a
  // match, `match` gives null, and a Set built from null is empty.
  const namesPublished = () => new Set(JSON.stringify(phone.surfaces).match(/Fix login|Old \w+/g));
  // All three must appear first; otherwise the empty set expected at the end would prove nothing.
  await waitFor(() => expect(namesPublished().size).toBe(3));

  // Flushing before the list is emptied keeps a late snapshot of the earlier owner from landing in
  // it.
  await act(flushZanvoLive);
  phone.surfaces.length = 0;
  // Each case changes one half of the owner: the server case keeps the account id, so the address
  // alone must separate the two.
  act(() => provide(setTestHost({ accountId: owner.accountId ?? "", ...change })));
  // First the erasure, then the next owner's own snapshot.
  await waitFor(() => expect(phone.surfaces.length).toBeGreaterThan(1));
  await act(flushZanvoLive);
  expect(namesPublished()).toEqual(new Set());
});

test("the open session is quiet, and a sign-out leaves the screen standing", async () => {
  await openFreshAccount();
  const screen = () => (
    <main>
      <Text>Screen</Text>
      <ZodaSessionNotificationBridge activeSessionId="s1" />
    </main>
  );
  const { container, rerender } = render(screen());
  const finish = () => deliverSessionNotificationEvent("s1", { category: "session.completed" });
  await act(finish);
  // The event concerns the session that is open on the screen, so it leaves no entry.
  expect(getNotificationCenterSnapshot().history).toEqual([]);

  act(() => clearDefaultZanvoZodaHost());
  rerender(screen());
  expect(container.textContent).toBe("Screen");
  await finish();
  // With the host gone, the bridge has withdrawn its registration, so the same event for "s1" is
  // now recorded.
  expect(getNotificationCenterSnapshot().history).toHaveLength(1);
});
