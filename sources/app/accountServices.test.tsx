/*
 * Mounts the account services as on a phone, feeds them links through a fake link source, and
 * reads the outcome from spies on the router and the console. Both tests share that source and the
 * router, so each has to clear or replace what mounting or an earlier test left in the spies.
 */
import { act, render } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { createListeners } from "@zanvo/zoda/lib/store";
import { router } from "@zanvo/zoda/platform/router";
import { expect, test, vi } from "vitest";
import { AccountServices } from "./accountServices";

const links = createListeners<[string]>();

// Vitest hoists this call above the declaration of `links`. That works because `links` is read
// only once `onLink` is called.
vi.mock("@zanvo/zoda/platform/links", () => ({
  initialLink: async () => null,
  onLink: (listener: (link: string) => void) => links.subscribe(listener),
}));
vi.mock("@zanvo/zoda/platform/target", async (original) => ({
  ...(await original<object>()),
  // Links are followed only on the phone target; the module's other exports stay real.
  clientTarget: () => "phone",
}));

const openAccount = () =>
  act(async () =>
    render(
      <ZanvoZodaHostProvider host={setTestHost()}>
        <AccountServices authorizedFetch={async () => Response.json({})}>{null}</AccountServices>
      </ZanvoZodaHostProvider>,
    ),
  );

test("the phone follows a link, and logs why it refused one without quoting it", async () => {
  const push = vi.spyOn(router, "push");
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  await openAccount();
  // Drops warnings from mounting, so that the exact comparison below sees only those about links.
  warn.mockClear();
  await act(async () => {
    links.emit("zanvocode://sessions/s1");
    links.emit("zanvocode://pair?code=1234");
    links.emit("https://evil.example/sessions/s1");
  });
  expect(push.mock.calls).toEqual([["/sessions/s1"]]);
  expect(warn.mock.calls).toEqual([
    ["[app links] Ignored a link: links may not open its page."],
    ["[app links] Ignored a link: it is not for this app."],
  ]);
});

test("a link that comes while no account is open waits for the next one, and for no other", async () => {
  const push = vi.spyOn(router, "push").mockClear();
  (await openAccount()).unmount();
  links.emit("zanvocode://sessions/s1");
  links.emit("zanvocode://sessions/s2");
  (await openAccount()).unmount();
  // The second mount has used up the waiting link. If this third one pushed it again, the list
  // would hold two entries.
  await openAccount();
  expect(push.mock.calls).toEqual([["/sessions/s2"]]);
});
