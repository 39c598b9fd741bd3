/*
 * Drives desktop delivery and dismissal through the public functions, with a test shell and a
 * mocked `Notification` standing in for the system. Commands are read back from the shell's
 * record, and the notification from the mock's last call. Listeners and claimed ids are module
 * state that lives on between the tests, so `beforeEach` restores just the mock's calls and the
 * two answers that a test may change.
 */
import { installTestShell, removeTestShell } from "@zanvo/zoda/desktop/testing/testShell";
import { asRecord } from "@zanvo/zoda/lib/records";
import { router } from "@zanvo/zoda/platform/router";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { SECRET } from "../../testing/freshNotifications";
import { deliverNativeNotification, dismissNativeNotification } from "../nativeNotifications";

const LINK = "zanvocode:///sessions/abc/notifications/latest";
const request = {
  id: "n",
  title: "Done",
  body: SECRET,
  deepLink: LINK,
  actions: [{ id: "open", title: "Open" }],
  native: { subtitle: "Fix login" },
};

// One shell serves all tests, because the client installs its listeners once per process.
const shell = installTestShell();
/** The shell replaces the page's `Notification` with its own. */
const ShellNotification = Object.assign(vi.fn(), { permission: "default" });
Object.assign(window, { Notification: ShellNotification });
/**
 * Takes the latest match, because commands of earlier tests are still in the record. Gives
 * undefined when the command was not sent.
 */
const argumentsOf = (command: string) =>
  shell.commands.findLast(([name]) => name === `plugin:notification|${command}`)?.[1];

beforeEach(() => {
  ShellNotification.mockClear();
  shell.answers["plugin:notification|is_permission_granted"] = true;
  shell.answers["plugin:notification|register_action_types"] = null;
});
afterAll(removeTestShell);

test("a notification is shown masked, with its buttons, and is removed under the same id", async () => {
  expect(await deliverNativeNotification(request)).toEqual({ delivered: true });
  const [title, shown] = ShellNotification.mock.lastCall ?? [];
  expect([title, shown]).toMatchObject([
    "Done",
    { body: "Fix login · [Sensitive value hidden]", extra: { deepLink: LINK } },
  ]);
  // The buttons appear only if the notification names the type registered here, so the expected id
  // is taken from what was shown.
  expect(argumentsOf("register_action_types")).toEqual({
    types: [{ id: shown.actionTypeId, actions: request.actions }],
  });
  // Dismissal gets the request, not the id, and has to derive the same number again.
  await dismissNativeNotification(request);
  expect(argumentsOf("remove_active")).toEqual({ notifications: [{ id: shown.id }] });
});

test.each([
  ["the permission", "is_permission_granted", () => false, false],
  ["buttons", "register_action_types", () => Promise.reject(new Error("unsupported")), true],
])("on a system without %s", async (_name, command, answer, delivered) => {
  shell.answers[`plugin:notification|${command}`] = answer;
  expect(await deliverNativeNotification(request)).toMatchObject({ delivered });
  // A refused permission stops before anything is constructed, while a failed registration costs
  // just the buttons.
  expect(ShellNotification).toHaveBeenCalledTimes(delivered ? 1 : 0);
});

test.each<[string, (deepLink: string) => void]>([
  [
    "an action",
    (deepLink) => {
      // Calls the handler that the client registered, as the shell would on a click.
      const { onmessage } = asRecord(argumentsOf("register_listener")?.handler);
      if (typeof onmessage === "function") onmessage({ extra: { deepLink } });
    },
  ],
  [
    "a click on Linux",
    (deepLink) => shell.send("zanvo-native-notification-open", deepLink, "main"),
  ],
])("%s opens only an allowed link", async (_name, click) => {
  router.replace("/");
  await deliverNativeNotification(request);
  click(LINK);
  click("https://evil.example/sessions/other");
  await vi.waitFor(() => expect(router.getSnapshot()).toBe("/sessions/abc/notifications/latest"));
  // Each delivery configures the backend again, yet the window event keeps a single listener.
  expect(shell.listeners()).toBe(1);
});
