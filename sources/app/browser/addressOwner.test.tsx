/*
 * Checks that a session's address survives a reload for its own account and gives way to the list
 * for another.
 */
import { expect, test, vi } from "vitest";

async function loadPageAndOpen(accountId: string): Promise<void> {
  // The stored owner is read once, when the module is evaluated, so a fresh import acts as the
  // reload.
  vi.resetModules();
  const { leaveSessionOfOtherAccount } = await import("./addressOwner");
  leaveSessionOfOtherAccount({ kind: "ready", accountId });
}

test.each([
  ["ada", "/sessions/abc"],
  ["grace", "/"],
])("after a reload at a session of ada, %s opens at %s", async (accountId, path) => {
  sessionStorage.clear();
  history.replaceState(null, "", "/sessions/abc");
  await loadPageAndOpen("ada");
  await loadPageAndOpen(accountId);
  expect(location.pathname).toBe(path);
});
