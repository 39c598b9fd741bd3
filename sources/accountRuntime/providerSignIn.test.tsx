/*
 * Checks what `createProviderSignIn` hands to the sign-in module, by spying on that module and
 * reading the arguments of its last calls. Both tests need no real provider.
 */
import { openExternalLink } from "@zanvo/zoda/platform/links";
import * as signIn from "@zanvo/zoda/providers/signIn";
import { expect, test, vi } from "vitest";
import { createProviderSignIn } from "./providerSignIn";

// With `spy` the real functions still run and their calls are recorded, so a test replaces just
// the ones it has to control.
vi.mock("@zanvo/zoda/providers/signIn", { spy: true });

test("a server-managed sign-in can open the provider's page", () => {
  createProviderSignIn("linux", vi.fn(), new AbortController().signal);
  expect(signIn.createServerManagedAuthorizationAdapters).toHaveBeenLastCalledWith(
    expect.objectContaining({ openExternalUrl: openExternalLink }),
  );
});

test("closing the account cancels a popup sign-in, whose key could land in the next account", () => {
  vi.mocked(signIn.supportsBrowserOpenRouter).mockReturnValue(true);
  const popup = vi.mocked(signIn.connectBrowserOpenRouter);
  // This sign-in never finishes, so it is still pending when the account closes.
  popup.mockReturnValue(new Promise(() => undefined));
  const lifetime = new AbortController();
  createProviderSignIn("browser", vi.fn(), lifetime.signal);
  const registrations = vi.mocked(signIn.createCredentialAuthorizationAdapters).mock.lastCall?.[2];
  // No caller signal is given, so the abort seen below can come only from `lifetime`.
  void registrations?.[0]?.getValue();
  lifetime.abort();
  expect(popup.mock.lastCall?.[1]?.aborted).toBe(true);
});
