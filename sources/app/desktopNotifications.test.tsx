/** The desktop's system notifications, as one of several windows raises them. */
import { act, render } from "@testing-library/react";
import { installTestShell } from "@zanvo/zoda/desktop/testing/testShell";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { deliverSessionNotificationEvent } from "@zanvo/zoda/notifications/delivery/sessions/sessionNotificationEvents";
import { updateLiveSessionNotification } from "@zanvo/zoda/notifications/live/liveSessionNotifications";
import { openFreshAccount } from "@zanvo/zoda/notifications/testing/freshNotifications";
import { beforeEach, expect, test, vi } from "vitest";
import { AccountServices } from "./accountServices";

/**
 * The original window object is held here so that it can become the global again below, with the
 * own enumerable properties of whatever `window` is once the shell is installed, and the mocked
 * `Notification`.
 */
const page = window;
const shell = installTestShell();
const requestPermission = vi.fn(async () => "granted");
/**
 * Each call of this mock counts as one notification raised. Its `permission` stays "default" even
 * after `requestPermission` has resolved to "granted".
 */
const SystemNotification = Object.assign(vi.fn(), { permission: "default", requestPermission });
globalThis.window = Object.assign(page, window, { Notification: SystemNotification });

/** What the other windows hold. This window's own locks are granted and forgotten. */
const heldElsewhere: string[] = [];
vi.stubGlobal(
  "navigator",
  Object.assign(navigator, {
    locks: {
      query: async () => ({ held: heldElsewhere.map((name) => ({ name })) }),
      // An entry of `heldElsewhere` refuses every lock whose name begins with it, so
      // "zanvo.notification." stands for a whole family of names. A refused request gets null in
      // place of a lock.
      request: async (name: string, _options: object, hold: (lock: object | null) => unknown) =>
        hold(heldElsewhere.some((held) => name.startsWith(held)) ? null : { name }),
    },
  }),
);

/**
 * Sets both what a call of `hasFocus` returns and what listeners hear, so that the two agree.
 */
function setFocus(isFocused: boolean): void {
  vi.spyOn(document, "hasFocus").mockReturnValue(isFocused);
  window.dispatchEvent(new Event(isFocused ? "focus" : "blur"));
}

async function openAccount(): Promise<void> {
  const host = await openFreshAccount();
  await act(async () =>
    render(
      <ZanvoZodaHostProvider host={host}>
        <AccountServices authorizedFetch={async () => Response.json({})}>{null}</AccountServices>
      </ZanvoZodaHostProvider>,
    ),
  );
}

const ask = (id: string) =>
  deliverSessionNotificationEvent("s1", {
    id,
    category: "session.awaitingApproval",
    title: "Run the tests?",
  });

beforeEach(() => {
  // Emptied in place, because the stubbed locks read this same array.
  heldElsewhere.length = 0;
  shell.answers["plugin:notification|is_permission_granted"] = true;
});

test.each([
  ["the user works in another program", false, [], 1],
  ["this window has the focus", true, [], 0],
  ["another window has the focus", false, ["zanvo.window-focus.v1"], 0],
  ["another window has shown it", false, ["zanvo.notification."], 0],
])("when %s, a request raises this many notifications", async (when, isFocused, held, count) => {
  await openAccount();
  setFocus(isFocused);
  heldElsewhere.push(...held);
  // Drops whatever was raised while the account opened, so that the count covers this one request.
  SystemNotification.mockClear();
  await ask(when);
  expect(SystemNotification).toHaveBeenCalledTimes(count);
});

test("a thinking agent raises no notification", async () => {
  await openAccount();
  setFocus(false);
  SystemNotification.mockClear();
  updateLiveSessionNotification("s1", { text: "I should know", thinking: true });
  // The request is presented after whatever came before it.
  await ask("after the thought");
  expect(SystemNotification.mock.calls.map(([title]) => title)).toEqual(["Run the tests?"]);
});

test("the user is asked for the permission once, at the first account that opens", async () => {
  // Replaces the granted answer from `beforeEach`, and must do so before the account opens.
  shell.answers["plugin:notification|is_permission_granted"] = null;
  await openAccount();
  await vi.waitFor(() => expect(requestPermission).toHaveBeenCalled());
  await openAccount();
  await ask("not asked again");
  // Nothing in this file clears `requestPermission`, so the single call is also the total for the
  // tests above.
  expect(requestPermission).toHaveBeenCalledTimes(1);
});
