/*
 * Sends requests through the public functions to an in-memory phone service and checks what
 * arrived there. `phone.presented` lists deliveries, while `phone.shown` holds what is still
 * visible under its identifier and shrinks on dismissal. Each test starts from a fresh account, so
 * the expected lists name just that test's own notifications. Some tests change the fake's
 * permission or launch tap first, and the order of calls after that matters.
 */
import { openExternalLink } from "@zanvo/zoda/platform/links";
import { memoryNotifications as phone } from "@zanvo/zoda/platform/notifications/index.memory";
import { beforeEach, expect, test, vi } from "vitest";
import { openFreshAccount, SECRET } from "../testing/freshNotifications";
import { categoryIdFor, nativeIdentifierFor } from "./native/nativeIdentifiers";
import {
  deliverNativeNotification,
  dismissNativeNotification,
  getNativeNotificationPermissionState,
  installNativeNotificationResponseHandling,
  requestNativeNotificationPermission,
} from "./nativeNotifications";

// Lets a tap's link be recorded instead of opened. `openAppSettings` is needed too, because
// `nativeNotifications` exports it again.
vi.mock("@zanvo/zoda/platform/links", () => ({
  openExternalLink: vi.fn(),
  openAppSettings: vi.fn(),
}));

beforeEach(async () => {
  await openFreshAccount();
});

// The live prefix raises the limit from 120 to 240, so its 211 characters stay whole while 200
// plain ones are cut. In " a: b.c " the ends are trimmed, the colon and space become one dash, and
// the dot stays. Without any id, title and empty body give "Done:", hence "Done-".
test.each([
  [{ id: `zanvo-live-${"a".repeat(200)}` }, `zanvo-live-${"a".repeat(200)}`],
  [{ id: "b".repeat(200) }, "b".repeat(120)],
  [{ collapseId: " a: b.c " }, "a-b.c"],
  [{}, "Done-"],
])("identifier of %j", (fields, identifier) => {
  expect(nativeIdentifierFor({ title: "Done", ...fields })).toBe(identifier);
});

test("a request becomes channel, buttons and content", async () => {
  // Six actions go in. The one with a blank title is dropped, and the limit of four then cuts "e",
  // which leaves a, b, c and d.
  const actions = ["a", " ", "b", "c", "d", "e"].map((title) => ({
    id: `id-${title}`,
    title,
    input: title === "a",
  }));
  const channel = { id: "zanvo-build-status", sound: false, vibrationPattern: [0, 5] };
  await deliverNativeNotification({
    id: "n",
    title: "Done",
    urgency: "timeSensitive",
    category: "execution.needs-input",
    deepLink: "/x",
    data: { deepLink: "old" },
    actions,
    native: { channel, silent: true, sound: true, requireInteraction: true },
  });

  // The name is derived from the id, since the channel gives none, and `sound: false` arrives as
  // `null`.
  expect(phone.channels.get(channel.id)).toEqual({
    name: "Build Status",
    sound: null,
    vibrationPattern: [0, 5],
  });
  // A category id keeps its dot, but the dash becomes an underscore. Just the first action asks
  // for input, so it alone gets a text field.
  expect(phone.categories.get("execution.needs_input")).toMatchObject([
    { textInput: { submitButtonTitle: "Send" } },
    { buttonTitle: "b" },
    {},
    { buttonTitle: "d" },
  ]);
  // `silent` wins over `sound: true`, "timeSensitive" becomes "max", and the request's link
  // replaces the "old" one in `data`.
  expect(phone.shown.get("n")).toMatchObject({
    channelId: channel.id,
    sound: false,
    priority: "max",
    autoDismiss: false,
    data: { deepLink: "/x" },
  });
  // Without a category, the id is a hash of the action ids, here just "open". The fixed number
  // shows when that derivation changes.
  expect(categoryIdFor({ title: "x", actions: [{ id: "open", title: "Open" }] })).toBe(
    "zanvo_3546203337",
  );
});

test("a secret is kept out of title, body and data, and the notification can still be dismissed", async () => {
  const request = {
    title: `Use ${SECRET}`,
    body: `Bearer ${SECRET}`,
    kind: "error",
    data: { executionCommunication: { summary: `Found ${SECRET}` } },
  } as const;
  await deliverNativeNotification(request);
  // `kind: "error"` picks the alerts channel although no urgency is given.
  expect(phone.presented).toMatchObject([
    { channelId: "zanvo-alerts", body: "[Sensitive value hidden]" },
  ]);
  expect(JSON.stringify(phone.presented)).not.toContain(SECRET);
  // The request has no id, so its identifier comes from title and body. Dismissal finds it just
  // because it masks both in the same way as delivery did.
  await dismissNativeNotification(request);
  expect(phone.shown.size).toBe(0);
});

test("a link whose address looks like a secret leaves only its text", async () => {
  const address = `https://wiki.example/${SECRET}`;
  // The first address is removed together with its brackets and the space before them, which puts
  // the comma right behind "login". The second does not look like a secret and stays.
  const body = `Fixed the login (${address}), see the log (https://ci.example/7).`;
  // Only "token=undefined" by itself looks like a secret, so this title stays whole.
  await deliverNativeNotification({ title: "Login (token=undefined)", body });
  // Removing the address would not be enough here, because the secret also stands behind the
  // brackets. The whole body is therefore masked.
  await deliverNativeNotification({ title: "Done", body: `See the log (${address})${SECRET}` });
  expect(phone.presented).toMatchObject([
    {
      title: "Login (token=undefined)",
      body: "Fixed the login, see the log (https://ci.example/7).",
    },
    { body: "[Sensitive value hidden]" },
  ]);
});

// The detail sits in an object inside a list, so the scan has to descend. One hit drops the whole
// `steps` entry, not just the detail.
test.each([`The token:\n${SECRET}`, "DB_PASSWORD=correct-horse"])(
  "data that holds %j is dropped, but a link with a random id stays",
  async (detail) => {
    // The id is 48 mixed characters long. The `deepLink` key is exempt from the scan, so its value
    // is not judged.
    const deepLink = `/sessions/${"a1B2c3D4e5F6".repeat(4)}`;
    await deliverNativeNotification({ title: "x", data: { deepLink, steps: [{ detail }] } });
    expect(phone.presented[0]?.data).toEqual({ deepLink });
  },
);

test("nothing is delivered until the user grants the permission", async () => {
  phone.permission = "undetermined";
  expect(await getNativeNotificationPermissionState()).toEqual({
    status: "prompt",
    canRequest: true,
  });
  expect(await deliverNativeNotification({ title: "x" })).toEqual({
    delivered: false,
    reason: "phone notifications permission undetermined",
  });
  // Asking flips the fake's permission, and the new state is read after the prompt. The same
  // request that was refused above is then delivered.
  expect(await requestNativeNotificationPermission()).toMatchObject({ status: "granted" });
  expect(await deliverNativeNotification({ title: "x" })).toEqual({ delivered: true });
});

test("a tap opens only allowed links, and the launch tap only once", async () => {
  phone.launchTap = {
    identifier: "n",
    actionIdentifier: "open",
    data: { deepLink: "/sessions/abc/notifications/latest" },
  };
  // The first call opens the launch tap and stores its key. The second finds that key and opens
  // nothing, and it adds no listener either.
  await installNativeNotificationResponseHandling();
  await installNativeNotificationResponseHandling();
  expect(phone.tapListeners).toHaveLength(1);
  // A foreign address has no allowed app path, so this tap adds no call to the list below.
  phone.tapListeners[0]?.({
    identifier: "m",
    actionIdentifier: "",
    data: { deepLink: "https://evil.example" },
  });
  // The path from the tap's data arrives as a link with the app's scheme.
  expect(vi.mocked(openExternalLink).mock.calls).toEqual([
    ["zanvocode:///sessions/abc/notifications/latest"],
  ]);
});
