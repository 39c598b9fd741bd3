/** How a waiting agent reaches the user, from the machine through the hub to the phone's services. */
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { mobileDrawerSheetStore } from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import { zanvoLiveApprovalController } from "@zanvo/zoda/liveActivity/pipeline/liveApprovalController";
import {
  flushZanvoLive,
  resetZanvoLiveForTests,
} from "@zanvo/zoda/liveActivity/pipeline/livePublisher";
import { ZodaSessionNotificationBridge } from "@zanvo/zoda/liveActivity/pipeline/sessionNotificationBridge";
import { attachAccountNotifications } from "@zanvo/zoda/notifications/delivery/accountNotifications";
import {
  getNotificationCenterSnapshot as center,
  markAllNotificationsRead,
} from "@zanvo/zoda/notifications/delivery/inAppNotifications";
import { saveNotificationPolicy } from "@zanvo/zoda/notifications/delivery/notificationPolicy";
import {
  deliverAccountNotificationEvent,
  deliverSessionNotificationEvent,
  dismissSessionNotificationEvent,
} from "@zanvo/zoda/notifications/delivery/sessions/sessionNotificationEvents";
import { setAppActive } from "@zanvo/zoda/notifications/testing/appState";
import { SECRET } from "@zanvo/zoda/notifications/testing/freshNotifications";
import { installLiveModules } from "@zanvo/zoda/notifications/testing/liveModules";
import {
  resetMemoryNotifications,
  memoryNotifications as shade,
} from "@zanvo/zoda/platform/notifications/index.memory";
import { createElement } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { mountWithoutPage } from "./testing/mountWithoutPage";
import { eventually, openClient, openPlatform, PATIENCE_MS } from "./testing/testClient";

// Vitest hoists this call above the imports, so the app's modules get the version of the app state
// that setAppActive controls.
vi.mock(
  "@zanvo/zoda/platform/appState",
  () => import("@zanvo/zoda/notifications/testing/appState"),
);
vi.setConfig({ testTimeout: 2 * PATIENCE_MS });

/**
 * A phone wired as the app wires it. The hub closes in the background, where the real server sends
 * pushes instead, so the app stays in front and its policy shows native notifications there too.
 */
async function openPhone() {
  // The notification shade and the live publisher keep their state at module level, so they are
  // reset before anything new is attached; otherwise one test would see the notifications of
  // another.
  resetMemoryNotifications();
  resetZanvoLiveForTests();
  shade.pushToken = "push-token";
  setAppActive(true);
  const live = installLiveModules();
  const platform = await openPlatform();
  const account = await platform.createAccount();
  const id = await account.startSession();
  // The spy still calls the real delivery, so a test can wait for a delivery to finish without
  // changing what it does.
  const deliveries = vi.fn(deliverSessionNotificationEvent);
  const client = await openClient(platform, account, {
    deliverSessionNotification: deliveries,
    dismissSessionNotification: dismissSessionNotificationEvent,
    deliverAccountNotification: deliverAccountNotificationEvent,
  });
  // Allows native notifications while the app is in front. Tests that need another policy replace
  // this one after openPhone returns.
  saveNotificationPolicy({ native: "always" });
  const detach = attachAccountNotifications(client.host);
  const unmount = mountWithoutPage(
    createElement(
      ZanvoZodaHostProvider,
      { host: client.host },
      createElement(ZodaSessionNotificationBridge),
    ),
  );
  // Takes the phone down in order: the bridge and the account's notifications go first, then the
  // flush waits for the publisher to write out the emptied state.
  async function lock(): Promise<void> {
    unmount();
    detach();
    await flushZanvoLive();
  }
  // A test that locks the phone itself runs this a second time at its end, so each step has to
  // tolerate being repeated.
  onTestFinished(lock);

  /** Each reload of the transcript replaces the token, so this waits for the turn's last row. */
  async function transcriptSettled(): Promise<void> {
    await account.machine.settled();
    await eventually(() => {
      // The last message is the notification, so the one before it is the last that the client can
      // hold. With fewer than two messages the value is undefined, the check fails, and the wait
      // goes on.
      const seqs = client.messages(id).map(({ seq }) => seq);
      // The very last row is the notification, which is no message.
      expect(seqs).toContain(account.sessions.get(id).messages.at(-2)?.seq);
      expect(client.session(id)?.attention).toBe("awaiting");
    });
    // Loads the transcript once more now that it is complete, so that no later reload replaces the
    // token while a test is using it.
    await client.show(id);
    await client.idle();
  }

  async function currentApproval(requestId: string) {
    await transcriptSettled();
    // The summary can lag behind the transcript. Until its fingerprint belongs to this request,
    // capture returns null and the wait continues; the approval returned is therefore one that can
    // be acted on.
    return eventually(() => {
      const approval = live.summary?.approval;
      const fingerprint = approval?.fingerprint ?? undefined;
      expect(
        zanvoLiveApprovalController.capture({ sessionId: id, requestId, fingerprint }),
      ).not.toBeNull();
      return approval;
    });
  }

  return {
    platform,
    account,
    id,
    client,
    live,
    deliveries,
    lock,
    transcriptSettled,
    // Request ids contain colons, which are encoded in a URL; decoding gives readable paths when a
    // check fails.
    approvalRequests: () =>
      platform.requests
        .filter(({ path }) => path.includes("permission"))
        .map(({ path }) => decodeURIComponent(path)),
    /** Starts a turn that stops at a permission, and returns the approval that the summary offers. */
    async askForApproval(requestId: string, message = "Cheer up the greeting") {
      await client.show(id);
      await client.sessions.sendMessage(id, message);
      return currentApproval(requestId);
    },
  };
}

test("a permission request off screen is announced once, and answering takes it away", async () => {
  const { id, client, account } = await openPhone();
  await client.sessions.sendMessage(id, "Cheer up the greeting");
  // The session has not been shown yet, so the announcement comes from the live event and not from
  // the transcript.
  await eventually(() => expect(center().notifications).toHaveLength(1));

  // The transcript holds the same notification again.
  await account.machine.settled();
  // Showing the session loads the transcript. The open gate proves that it has arrived, so the
  // counts below would reveal a second announcement.
  await client.show(id);
  await eventually(() => expect(client.gates(id)).toHaveLength(1));
  expect(center()).toMatchObject({
    unreadCount: 1,
    history: [{ body: "Run git status" }],
    notifications: [{ kind: "warning" }],
  });
  // presented keeps a record of what was put up, while shown holds what is still visible. A
  // repeated alert would therefore be a second entry here.
  expect(shade.presented).toMatchObject([
    { body: "Run git status", channelId: "zanvo-live-attention", sound: true },
  ]);

  await client.sessions.allowPermission(id, "zoda:bash:1");
  // After the answer, the request is replaced both in the app and in the shade, where "Task
  // finished" is the one entry left.
  await eventually(() => {
    expect(center().notifications).toMatchObject([{ title: "Task finished" }]);
    expect([...shade.shown.values()]).toMatchObject([{ title: "Task finished" }]);
  });
  expect(client.errors).toEqual([]);
});

test("the policy silences the tier that it names, and no other", async () => {
  const { id, client, account, deliveries } = await openPhone();
  saveNotificationPolicy({ native: "always", tiers: { needsYou: { enabled: false } } });
  await client.sessions.sendMessage(id, "Cheer up the greeting");
  // Waits until the silenced notification has been fully handled. Otherwise its absence below
  // might just mean that it had not arrived yet.
  await eventually(() => expect(deliveries).toHaveResolved());
  await account.machine.notifyAccount({
    id: "n1",
    category: "schedule.failed",
    title: "Nightly failed",
  });
  await eventually(() => expect(center().notifications).toMatchObject([{ id: "n1" }]));
  // The single entry is the account's notice, so the silenced request did not enter the history
  // either.
  expect(center().history).toHaveLength(1);
  expect(shade.presented).toMatchObject([{ title: "Nightly failed", channelId: "zanvo-system" }]);
});

test("Approve reaches the request that was shown, and a foreign, stale or spent token reaches none", async () => {
  const { id, client, live, askForApproval, approvalRequests } = await openPhone();
  const first = await askForApproval("zoda:bash:1");
  expect(first?.summary).toBe("Run command: git status");
  // Builds a press from the approval that was shown, with the current time. The fields given come
  // last, so a test can spoil one of them and leave the rest valid.
  const approve = (fields?: object) => ({ type: "approve", ...first, at: Date.now(), ...fields });

  // The first press carries a fingerprint that was never issued. The second has the right one but
  // is 301 seconds old.
  live.press(
    approve({ fingerprint: `zla2:${crypto.randomUUID()}:0` }),
    approve({ at: Date.now() - 301_000 }),
  );
  // Neither press approves anything; each opens a place in the app instead. The empty list of
  // requests below is meaningful only once both have been handled.
  await eventually(() =>
    expect(live.openedLinks).toEqual([
      "zanvocode://drawer",
      expect.stringContaining(`/sessions/${id}/notifications/approval`),
    ]),
  );
  expect(approvalRequests()).toEqual([]);

  // The same approval is pressed twice in a row, and one request must result. The token is spent
  // by the first press.
  live.press(approve(), approve());
  await eventually(() => {
    expect(client.session(id)?.turnInFlight).toBe(false);
    expect(live.summary).toBeNull();
  });
  expect(approvalRequests()).toHaveLength(1);

  // The same command, asked for again.
  await askForApproval("zoda:bash:2");
  // Empties the list in place, so the two links awaited below can come only from the next presses.
  live.openedLinks.length = 0;
  // The first press repeats the spent approval. The second names the new request but carries the
  // old fingerprint, so an equal command is not enough to approve it.
  live.press(approve(), approve({ requestId: "zoda:bash:2" }));
  await eventually(() => expect(live.openedLinks).toHaveLength(2));
  // The count is still the one from the first approval, and the second request remains open.
  expect(approvalRequests()).toHaveLength(1);
  expect(client.gates(id)).toMatchObject([{ id: "zoda:bash:2" }]);
});

test("with the default policy the summary shows only in the background, and Approve works from there", async () => {
  const { id, client, account, live, approvalRequests, transcriptSettled } = await openPhone();
  saveNotificationPolicy({});
  await client.show(id);
  await client.sessions.sendMessage(id, "Cheer up the greeting");
  await transcriptSettled();
  // The surface already carries the approval while the app is in front, so the empty list of
  // summaries below is the policy's doing and not a delay.
  await eventually(() =>
    expect(live.surfaces.at(-1)?.approval).toMatchObject({ requestId: "zoda:bash:1" }),
  );
  expect(live.summaries).toEqual([]);

  setAppActive(false);
  await eventually(() => {
    expect(live.summary?.approval).toMatchObject({ requestId: "zoda:bash:1" });
    // The heartbeat confirms that the server also knows of the move to the background.
    expect(account.devices.lastHeartbeat?.state).toBe("background");
  });
  live.press({ type: "approve", ...live.summary?.approval, at: Date.now() });
  // The hub is closed in the background, so the client may not hear of the result. The check reads
  // the session on the server instead.
  await eventually(() =>
    expect(account.sessions.get(id).toRow()).toMatchObject({ attention: null }),
  );
  // One request and no opened link: the approval went through without bringing the app forward.
  expect([approvalRequests().length, live.openedLinks]).toEqual([1, []]);
});

test("the summary follows running work, and Open and Ask lead to their places", async () => {
  const { id, client, live } = await openPhone();
  await client.sessions.sendMessage(id, "wait");
  await eventually(() =>
    expect(live.summary).toMatchObject({ counts: { running: 1 }, tasks: [{ id, name: "wait" }] }),
  );

  // The task's own link leads to its session, while the question opens the drawer. Both are
  // pressed together, and the links must come in that order.
  live.press(
    { type: "open", link: live.summary?.tasks[0]?.deepLink },
    { type: "ask", text: "How far are you?" },
  );
  await eventually(() =>
    expect(live.openedLinks).toEqual([
      `zanvocode:///sessions/${id}/notifications/latest`,
      "zanvocode://drawer?ask=1",
    ]),
  );
  // The token tells the drawer that a question is waiting; the link itself carries just a marker
  // and not the text.
  expect(mobileDrawerSheetStore.getState().askToken).toBeGreaterThan(0);

  await client.sessions.abortSession(id);
  await eventually(() => expect(live.summary).toBeNull());
});

test("no secret leaves the app, and a lock leaves nothing of the account behind", async () => {
  const { account, live, askForApproval, lock } = await openPhone();
  // The message becomes the task's name, so the secret would reach the summary unless it is hidden
  // there.
  await askForApproval("zoda:bash:1", `Deploy with ${SECRET}`);
  await account.machine.notifyAccount({
    id: "n1",
    category: "schedule.failed",
    title: SECRET,
    body: SECRET,
  });
  await eventually(() => {
    // The two entries are the permission request and the account's notice. Both must be out before
    // their text is searched.
    expect(shade.presented).toHaveLength(2);
    expect(live.summary?.tasks).toMatchObject([{ name: "[Sensitive value hidden]" }]);
  });
  // Searches everything that was published during the test, so a secret that showed briefly and
  // was then replaced would also be found.
  expect(JSON.stringify([shade.presented, live.summaries, live.surfaces])).not.toContain(SECRET);

  await lock();
  expect(center()).toMatchObject({ history: [], notifications: [], scope: { accountId: null } });
  expect(live.summary).toBeNull();
  expect(live.surfaces.at(-1)).toMatchObject({ tasks: [], activity: [], approval: null });
  // Sticky notifications stay until they are taken away, so these must be gone. Others may remain
  // in the shade.
  await eventually(() =>
    expect([...shade.shown.values()].filter(({ sticky }) => sticky)).toEqual([]),
  );
});

test("a second account starts clean, and gets its own heartbeat and push token", async () => {
  const { platform, account, client, live, askForApproval, approvalRequests } = await openPhone();
  const approval = await askForApproval("zoda:bash:1");
  const notice = { id: "n1", category: "schedule.saved", title: "Saved" };
  await deliverAccountNotificationEvent(notice);
  // With the notice delivered and read, the first account has nothing unread. A count of 1 further
  // down can then come only from the second account.
  markAllNotificationsRead();

  const next = await platform.createAccount();
  // The same client moves to the next account without a lock, so the change of account alone has
  // to clear the first one's traces.
  await client.open(next);
  await eventually(() => {
    expect(live.summary).toBeNull();
    expect(live.surfaces.at(-1)?.tasks).toEqual([]);
    expect([...shade.shown.values()].filter(({ sticky }) => sticky)).toEqual([]);
  });
  expect(center()).toMatchObject({
    history: [],
    notifications: [],
    scope: { accountId: next.accountId },
  });
  // The notice has the same id as before. It must count as new, which shows that neither
  // duplicates nor read marks carry over between accounts.
  await deliverAccountNotificationEvent(notice);
  expect(center().unreadCount).toBe(1);

  // This approval belonged to the first account. Under the second it opens the drawer and sends no
  // request.
  live.press({ type: "approve", ...approval, at: Date.now() });
  await eventually(() => expect(live.openedLinks).toEqual(["zanvocode://drawer"]));
  expect(approvalRequests()).toEqual([]);

  await eventually(() => {
    // The device registers with each account separately: the first keeps its heartbeat and token,
    // and the second gets its own, with one token entry in each.
    for (const { devices } of [account, next]) {
      expect(devices.lastHeartbeat).toMatchObject({
        state: "foreground",
        ensureRuntime: true,
        liveNotificationAttentionEligible: true,
      });
      expect([...devices.pushTokens]).toEqual([["push-token", "fcm"]]);
    }
  });
});
