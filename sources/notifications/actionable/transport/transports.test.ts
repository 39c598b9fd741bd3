/*
 * Checks which answers the scoped transport lets through to a consumer, and what the HTTP
 * transport puts on the wire. The scoped tests about answers and listings start from one
 * registered consumer with one listed approval. They then vary the command, the registration or
 * the next result of the `list` mock, and read the outcome from the reason of `respond` or from
 * the listed items. The last test replaces fetch and inspects the requested URLs.
 */
import { deferred } from "@zanvo/zoda/testing/deferred";
import { expect, test, vi } from "vitest";
import type { ActionableNotification } from "../items/itemTypes";
import { approval } from "../testing/sampleNotifications";
import { createScopedActionableNotificationTransport } from "./scopedTransport";
import { createSuiteActionableNotificationTransport } from "./suiteTransport";

const SCOPE = { accountId: "acct", serverUrl: "https://server.test" };
const COMMAND = {
  commandToken: "ntcmd_aapprove1",
  expectedVersion: 1,
  idempotencyKey: "key",
  notificationId: "a",
  choiceId: "approve",
};

/**
 * The listing has to come before any answer: it is what makes the token in `COMMAND` known to the
 * scoped transport. The two mocks are returned so that a test can script the next listing or count
 * the answers.
 */
async function listOneApproval() {
  const scoped = createScopedActionableNotificationTransport(SCOPE);
  const transport = {
    list: vi.fn(async () => [approval("a")]),
    respond: vi.fn(async () => ({ ok: true, reused: false, reason: "ok" })),
  };
  const unregister = scoped.registerConsumer({ ...SCOPE, applicationId: "app", transport });
  await scoped.list();
  return { scoped, unregister, ...transport };
}

// Each row overrides at most one field of `COMMAND`. The empty row is the control that shows the
// unchanged command is accepted.
test.each([
  [{}, "ok"],
  [{ commandToken: "ntcmd_other" }, "unknown_command"],
  [{ notificationId: "b" }, "unknown_command"],
  [{ expectedVersion: 2 }, "stale_version"],
])("an answer with %j gives %s", async (fields, reason) => {
  const { scoped, respond } = await listOneApproval();
  expect(await scoped.respond({ ...COMMAND, ...fields })).toMatchObject({ reason });
  // A mismatch is settled inside the scoped transport, so the consumer is not called at all.
  expect(respond).toHaveBeenCalledTimes(reason === "ok" ? 1 : 0);
});

test("an unregistered consumer gets no answer, and its late result is dropped", async () => {
  const { scoped, unregister, respond } = await listOneApproval();
  // Deliberately not awaited, so that the consumer is unregistered while its answer is still under
  // way. This is the one call counted at the end.
  const inFlight = scoped.respond(COMMAND);
  unregister();
  expect((await scoped.respond(COMMAND)).reason).toBe("unknown_command");
  expect((await inFlight).reason).toBe("session_changed");
  expect(respond).toHaveBeenCalledOnce();
});

test("a failing consumer's items stay listed without routes, until access is denied", async () => {
  const { scoped, list } = await listOneApproval();
  const listedAfter = async (status: number) => {
    // The rejection is a plain object, as only its `status` matters here.
    list.mockRejectedValueOnce({ status });
    return (await scoped.list()).length;
  };
  expect(await listedAfter(500)).toBe(1);
  expect((await scoped.respond(COMMAND)).reason).toBe("unknown_command");
  // The elements are evaluated in order, so the 403 comes first. The second zero shows that a
  // later 500 does not bring back the items that the denial removed.
  expect([await listedAfter(403), await listedAfter(500)]).toEqual([0, 0]);
});

test("a malformed record of one consumer leaves the others' notifications listed", async () => {
  const { scoped, list } = await listOneApproval();
  const malformed = [null, {}, { id: "b" }] as unknown as ActionableNotification[];
  list.mockResolvedValueOnce([...malformed, approval("a")]);
  const items = await scoped.list();
  // null and the record without an id are dropped, while the record that has only an id is kept.
  expect(items.map(({ id }) => id)).toEqual(["a", "b"]);
});

test("an overtaken listing does not bring its tokens back", async () => {
  const { scoped, list } = await listOneApproval();
  const slow = deferred<ActionableNotification[]>();
  // The first listing hangs on `slow` and the second finishes at once with nothing, so the older
  // result arrives last.
  list.mockReturnValueOnce(slow.promise).mockResolvedValueOnce([]);
  const overtaken = scoped.list();
  await scoped.list();
  slow.resolve([approval("a")]);
  expect(await overtaken).toEqual([]);
  expect((await scoped.respond(COMMAND)).reason).toBe("unknown_command");
});

// Each address departs from that of `SCOPE` in one part: host, scheme, user name or query.
// Registering does not throw; the consumer just never becomes active.
test.each([
  "https://other.test",
  "http://server.test",
  "https://user@server.test",
  "https://server.test?a",
])("a consumer of %s is refused", (serverUrl) => {
  const scoped = createScopedActionableNotificationTransport(SCOPE);
  scoped.registerConsumer({ ...SCOPE, serverUrl, applicationId: "app", transport: {} });
  expect(scoped.getActiveConsumers()).toEqual([]);
});

test("the HTTP transport sends no unsafe command, and keeps an id inside its route", async () => {
  // A 204 response must be built with a null body, or the constructor throws.
  const fetchImpl = vi.fn(async (_url: string) => new Response(null, { status: 204 }));
  const http = createSuiteActionableNotificationTransport({ baseUrl: SCOPE.serverUrl, fetchImpl });
  await expect(http.respond({ ...COMMAND, commandToken: "https://a" })).rejects.toThrow(
    "opaque host command token",
  );
  await http.dismiss("../a");
  // The list holds the dismissal alone, which also proves that the rejected command never reached
  // fetch.
  expect(fetchImpl.mock.calls.map(([url]) => url)).toEqual([
    "https://server.test/v1/suite/notifications/..%2Fa/dismiss?scope=all",
  ]);
});
