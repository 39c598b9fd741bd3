/*
 * Runs the page's companion together with the web link listener, to show that opening it twice
 * delivers the same link twice.
 */
import { expect, test, vi } from "vitest";
import { initialLink, onLink } from "../links/index.web";
import { targetCompanion } from "./index.web";

// Without this setting, `targetCompanion` returns null in a page.
vi.mock("../buildSettings", () => ({ buildSettings: { runAsPhone: true } }));

test("the page's companion is installed when the URL says so, and sends the link on every open", async () => {
  const companion = targetCompanion();
  expect(await companion?.isInstalled()).toBe(false);
  history.replaceState(null, "", "/?companion");
  expect(await companion?.isInstalled()).toBe(true);

  const links: string[] = [];
  const stopListening = onLink((link) => links.push(link));
  for (const visits of [1, 2]) {
    await companion?.open();
    await vi.waitFor(() => expect(links).toHaveLength(visits));
    // The link leaves the URL only once `hashchange` has fired, so the test waits for that before
    // the next visit.
    await vi.waitFor(async () => expect(await initialLink()).toBeNull());
  }
  stopListening();
  expect(links).toEqual(["zanvocode:///run-here", "zanvocode:///run-here"]);
  expect(location.search).toBe("?companion");
});
