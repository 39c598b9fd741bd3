/*
 * Forces one order of events: the server stops a turn, the session becomes active again, the list
 * is read, and then the stop's response arrives before the list's. The session must end up active,
 * because the list was read after the stop took effect.
 */
import { deferred } from "@zanvo/zoda/testing/deferred";
import { expect, test } from "vitest";
import { openClient, openPlatform } from "./testing/testClient";

test("a late response to a stop does not hide what the list knows of the next turn", async () => {
  const platform = await openPlatform();
  const account = await platform.createAccount();
  const id = await account.startSession();
  const client = await openClient(platform, account);
  await client.idle();
  platform.interceptEvents(() => undefined);
  const stopResponse = deferred();
  const listResponse = deferred();
  const listed = deferred();
  // Awaiting proceed first lets the server act at once and fixes the content of the response; just
  // its delivery is held back.
  platform.interceptRequests(async (request, proceed) => {
    const response = await proceed();
    if (request.url.endsWith("/abort")) await stopResponse.promise;
    if (request.url.endsWith("/v1/sessions")) {
      listed.resolve();
      await listResponse.promise;
    }
    return response;
  });
  const stopping = client.sessions.abortSession(id);
  await expect.poll(() => account.sessions.get(id).isActive).toBe(false);
  account.sessions.get(id).setActivity("idle");
  const refreshing = client.sessions.refreshSessions();
  // Once listed resolves, the list response already contains the new activity, so the stop's
  // response can be released ahead of it.
  await listed.promise;
  stopResponse.resolve();
  await stopping;
  listResponse.resolve();
  await refreshing;
  expect(client.session(id)?.active).toBe(true);
});
