import { afterEach, expect, test, vi } from "vitest";
import { connectBrowserOpenRouter } from "./browserSignIn";
import { completeBrowserOpenRouterOAuthCallback } from "./callbackPage";

afterEach(() => void vi.restoreAllMocks());

test("the popup is requested before anything is awaited, and a blocked one is reported", async () => {
  const open = vi.spyOn(window, "open").mockReturnValue(null);
  const key = connectBrowserOpenRouter();
  expect(open).toHaveBeenCalledOnce();
  await expect(key).rejects.toThrow("Allow popups for this site to sign in with OpenRouter.");
});

test("a callback page with a malformed state drops the code from its address and stays open", () => {
  const close = vi.spyOn(window, "close").mockReturnValue();
  history.replaceState(null, "", `/provider-oauth/openrouter/${"a".repeat(42)}?code=secret#x`);
  expect(completeBrowserOpenRouterOAuthCallback()).toBe(false);
  expect(location.search + location.hash).toBe("");
  expect(close).not.toHaveBeenCalled();
});
