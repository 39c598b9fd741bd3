/*
 * Runs the actionable notification center against a local platform and checks that an answer to a
 * task takes effect once, whether it is given online, offline, with its response lost, or after
 * the task changed hands. openCenter attaches the center to an account through a fetch that can be
 * switched off, and its raise creates a task and waits until the center shows it. The tests then
 * compare two sides: the items in the center and the resolutions in the task's audit on the
 * machine. The center is reached through module-level functions, so the attached session is
 * registered for cleanup when each test finishes.
 */
import {
  getActionableNotificationCenterSnapshot as center,
  invokeActionableNotificationAction as invoke,
  markActionableNotificationRead,
  refreshActionableNotifications,
  removeActionableNotification,
} from "@zanvo/zoda/notifications/actionable/actionableCenter";
import { attachActionableNotificationSession } from "@zanvo/zoda/notifications/actionable/actionableSession";
import { expect, onTestFinished, test, vi } from "vitest";
import { lostResponse } from "../../dev/platform/testing/testPlatform";
import { eventually, openClient, openPlatform, PATIENCE_MS } from "./testing/testClient";

// The limit is twice PATIENCE_MS, so a single wait of that length cannot use up the whole test.
vi.setConfig({ testTimeout: 2 * PATIENCE_MS });

async function openCenter() {
  const platform = await openPlatform();
  const account = await platform.createAccount();
  const client = await openClient(platform, account);
  const network = { isUp: true };
  const { accountId, serverUrl, machine } = account;
  // The flag is read on each call, so a test can cut the network after the session is attached.
  // The rejection is a TypeError because that is how fetch reports a network failure. The client
  // opened above is not given this wrapper.
  const authorizedFetch = (url: string, init?: RequestInit) =>
    network.isUp ? account.fetch(url, init) : Promise.reject(new TypeError("Failed to fetch"));
  onTestFinished(attachActionableNotificationSession({ accountId, serverUrl, authorizedFetch }));

  // An array inside toMatchObject must match in length, so this also requires that the center
  // holds exactly one item. Waiting for refreshing to be false keeps a test from acting on a list
  // that is still loading.
  const shows = (fields: object) =>
    eventually(() => expect(center()).toMatchObject({ refreshing: false, items: [fields] }));
  const { humanTasks } = machine;
  return {
    platform,
    account,
    client,
    network,
    humanTasks,
    shows,
    async raise() {
      const raised = humanTasks.raise({ prompt: "Ship it?" });
      await shows({ id: raised.notificationId });
      // A function rather than a value, so each call reads the current audit. It gives the chosen
      // answers in order, for example ["approve"]; an answer applied twice would show up as a
      // second entry.
      const resolutions = () =>
        humanTasks
          .task(raised)
          ?.audit.filter(({ kind }) => kind === "human-task-resolved")
          .map(({ detail }) => detail);
      return { ...raised, resolutions };
    },
  };
}

test("a task that the agent raises arrives in the center, and is read, answered and removed", async () => {
  const { account, client, humanTasks, shows } = await openCenter();
  const sessionId = await account.startSession();
  await eventually(() => expect(client.session(sessionId)).toBeDefined());
  await client.sessions.sendMessage(sessionId, "ask me");
  await shows({ title: "Approval needed", body: "Publish the new greeting?", state: "unread" });

  const id = center().items[0]?.id ?? "";
  await markActionableNotificationRead(id);
  expect(await invoke(id, "reject")).toMatchObject({ ok: true, reason: "resolved" });
  expect(humanTasks.list()).toMatchObject([{ state: "resolved", resolvedChoiceId: "reject" }]);
  await removeActionableNotification(id);
  // The refresh fetches the list again, so the item must be gone from what the server returns and
  // not merely from the local list.
  await refreshActionableNotifications();
  expect(center().items).toEqual([]);
});

test("an answer given offline takes effect exactly once after the reconnect", async () => {
  const { platform, network, raise, shows } = await openCenter();
  const { notificationId, resolutions } = await raise();
  network.isUp = false;
  expect(await invoke(notificationId, "approve")).toMatchObject({ queued: true });
  // The same answer is given twice on purpose. Both calls report it as queued, yet the end of the
  // test expects one resolution and one request.
  expect(await invoke(notificationId, "approve")).toMatchObject({ queued: true });
  await refreshActionableNotifications();
  expect(resolutions()).toEqual([]);

  network.isUp = true;
  // The flag is a plain field, so raising it notifies nobody. Dropping the hub connection supplies
  // the reconnect after which the queued answer is sent.
  platform.hub.drop();
  await shows({ state: "resolved", resolvedChoiceId: "approve" });
  expect(resolutions()).toEqual(["approve"]);
  // Attempts made while the flag was down were rejected before account.fetch, so they are not
  // among the platform's requests.
  expect(
    platform.requests.filter(({ path }) => path.endsWith("/notifications/actions")),
  ).toHaveLength(1);
});

test("an answer whose response was lost is not applied twice", async () => {
  const { platform, raise, shows } = await openCenter();
  const { notificationId, resolutions } = await raise();
  platform.interceptEvents(() => {});
  // proceed runs first, so the server has already applied the answer when its response is replaced
  // by a lost one. The empty event handler above keeps the hub from telling the center about it.
  platform.interceptRequests((_request, proceed) => proceed().then(lostResponse));
  expect((await invoke(notificationId, "approve")).ok).toBe(false);

  platform.interceptRequests();
  // The second try succeeds with reused set: the server returns the earlier result instead of
  // resolving the task again.
  expect(await invoke(notificationId, "approve")).toMatchObject({ ok: true, reused: true });
  await shows({ state: "resolved" });
  expect(resolutions()).toEqual(["approve"]);
});

test("a task reassigned while offline ignores the queued answer and accepts its new token", async () => {
  const { platform, network, humanTasks, raise, shows } = await openCenter();
  const raised = await raise();
  network.isUp = false;
  await invoke(raised.notificationId, "approve");
  humanTasks.reassign(raised);

  network.isUp = true;
  platform.hub.drop();
  // Version 2 in the unread state shows that the approval queued for version 1 was discarded.
  // invoke takes just the id and the choice, so the center has to supply the new token from the
  // refreshed item.
  await shows({ state: "unread", taskVersion: 2 });
  expect(raised.resolutions()).toEqual([]);
  expect(await invoke(raised.notificationId, "reject")).toMatchObject({ ok: true });
  expect(raised.resolutions()).toEqual(["reject"]);
});
