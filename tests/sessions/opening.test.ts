/** What the start of a client reads, and in which order. */
import { deferred } from "@zanvo/zoda/testing/deferred";
import { expect, test } from "vitest";
import { unavailableResponse } from "../../dev/platform/testing/testPlatform";
import {
  createClient,
  eventually,
  openClient,
  openPlatform,
  PATIENCE_MS,
} from "./testing/testClient";

/**
 * The path must match exactly, so requests below /v1/sessions, such as those for a single session,
 * do not count as reads of the list.
 */
const isList = ({ method, path }: { method: string; path: string }) =>
  method === "GET" && path === "/v1/sessions";

test("a start reads the list once, and misses nothing that happens meanwhile", async () => {
  const platform = await openPlatform();
  const account = await platform.createAccount();
  const startedMeanwhile: string[] = [];
  platform.interceptRequests(async (request, proceed) => {
    // The new session is awaited before `proceed`, so it already exists on the platform when the
    // client receives its realtime token.
    if (request.url.endsWith("/v1/realtime/token"))
      startedMeanwhile.push(await account.startSession());
    return proceed();
  });
  const client = await openClient(platform, account);
  // Lets requests under way finish first, so that a late second read of the list would still be
  // counted below.
  await client.idle();
  expect([...client.state().sessions.keys()]).toEqual(startedMeanwhile);
  // Rules out an empty pass: had no token been requested, the comparison above would hold for two
  // empty lists.
  expect(startedMeanwhile).toHaveLength(1);
  expect(platform.requests.filter(isList)).toHaveLength(1);
  expect(client.errors).toEqual([]);
});

test("a queue that a screen asked for before the keys were open is shown", async () => {
  const platform = await openPlatform();
  const account = await platform.createAccount();
  const id = await account.startSession();
  const other = await openClient(platform, account);
  await other.sessions.sendMessage(id, "wait");
  await other.sessions.queueMessage(id, "echo later");

  // The sessions' keys come with their rows.
  const asked = deferred();
  // Installed only after the other device has filled the queue, since its requests would be held
  // too. Once `asked` is resolved, later requests pass straight through.
  platform.interceptRequests(async (request, proceed) => {
    if (new URL(request.url).pathname.startsWith("/v1/sessions")) await asked.promise;
    return proceed();
  });
  const client = createClient(account);
  // Not awaited yet, because `open` ends with a refresh of the sessions, while the held requests
  // are released only further down.
  const opened = client.open();
  await eventually(() => expect(client.session(id)).toBeDefined());
  const queue = client.watchQueue(id);
  // The early request must answer with an empty list rather than hang or reject. The test does not
  // ask again, so the queue has to reach the watcher by itself.
  expect(await client.sessions.listQueuedMessages(id)).toEqual([]);
  asked.resolve();
  await opened;
  await eventually(() => expect(queue()).toMatchObject([{ text: "echo later" }]));
});

test("the shown session loads although the first read of its key and that of the list fail", async () => {
  const platform = await openPlatform();
  const account = await platform.createAccount();
  const id = await account.startSession();
  const failed = new Set<string>();
  platform.interceptRequests((request, proceed) => {
    const { pathname } = new URL(request.url);
    // Each path fails once: it is recorded before the error is returned, so its next request
    // proceeds.
    if (!pathname.startsWith("/v1/sessions") || failed.has(pathname)) return proceed();
    failed.add(pathname);
    return unavailableResponse();
  });
  const client = createClient(account);
  // The failed list may reject the opening, and an unhandled rejection would fail the test run.
  client.open().catch(() => undefined);
  await eventually(() => expect(client.session(id)).toBeDefined());
  await client.show(id);
  // Counts distinct paths, not attempts, and so proves that both reads really met their failure.
  expect(failed.size).toBe(2);
});

test(
  "the shown session can be read and used before the account's list has arrived",
  async () => {
    const platform = await openPlatform();
    const account = await platform.createAccount();
    const id = await account.startSession();
    platform.interceptRequests((request, proceed) =>
      isList({ method: request.method, path: new URL(request.url).pathname })
        ? new Promise(() => undefined)
        : proceed(),
    );
    const client = createClient(account);
    // Cannot be awaited, since the list's response never settles. The session has to come from the
    // bootstrap, which `open` fetches earlier.
    void client.open();
    await expect.poll(() => client.session(id)).toBeDefined();
    await client.show(id);
    await client.sessions.sendMessage(id, "echo hello");
    await expect.poll(() => client.texts(id)).toContain("hello");
  },
  PATIENCE_MS,
);
