/*
 * Checks the maintenance client against scripted HTTP responses, from submitting an operation to
 * reading receipts back and resolving a reference. Each test queues its responses first, and the
 * calls then use them up in order, so the order of the awaited calls has to follow the order of
 * the script. Accepted responses are compared with the scripted bodies, and refused ones by a part
 * of the error message. Where a request should be stopped before sending, the recorded requests
 * must stay empty.
 */
import { scriptResponses } from "@zanvo/zoda/host/testing/scriptedResponses";
import { describe, expect, test } from "vitest";
import { ARCHIVE_REQUEST, receipt, SCOPE } from "../testing/fixtures";
import type { MaintenanceOperationRequest } from "./operationRequest";
import {
  fetchProjectIntelligenceMaintenanceHistory,
  fetchProjectIntelligenceMaintenanceOperation,
  fetchProjectIntelligenceMaintenanceSubmission,
} from "./receiptReads";
import { resolveProjectIntelligenceWorkItem } from "./workItemLookups";
import { submitProjectIntelligenceMaintenanceOperation } from "./writes";

/**
 * For responses that need their own HTTP status. A plain body in the script is answered with 200,
 * which the "status 200" cases below rely on.
 */
const withStatus = (status: number, body: unknown) => Response.json(body, { status });

describe("submitting", () => {
  // The changes replace whole top-level fields of the archive request: a new source or action is
  // not merged with the old one.
  const submit = (changes: Partial<MaintenanceOperationRequest> = {}) =>
    submitProjectIntelligenceMaintenanceOperation("p:1", { ...ARCHIVE_REQUEST, ...changes });

  // The receipt status and the HTTP status have to agree, so a 404 or 422 with a matching receipt
  // is a normal result and does not throw.
  test.each([
    ["applied", 202],
    ["in_progress", 202],
    ["rejected", 422],
    ["not_found", 404],
  ])("%s with HTTP %i is a receipt", async (status, httpStatus) => {
    scriptResponses(withStatus(httpStatus, receipt({ status })));
    expect(await submit()).toMatchObject({ status });
  });

  // The first two receipts are well formed but arrive with the wrong HTTP status. The next three
  // name another operation, no target or another message. The padding alone is 65,536 characters,
  // so the body around it pushes the response over the limit. The last three cover a server error
  // with a message, a body that is not JSON and no body at all.
  test.each([
    [receipt({ status: "in_progress" }), "status 200 did not match its receipt"],
    [receipt({ status: "conflict" }), "status 200 did not match its receipt"],
    [receipt({ operationId: "other" }), "response was not valid."],
    [receipt({ target: null }), "response was not valid."],
    [receipt({ source: { sessionId: "s1", messageId: "other" } }), "outside the requested source"],
    [receipt({ padding: "x".repeat(65_536) }), "exceeded its size limit"],
    [withStatus(500, { error: "Disk full" }), "500: Disk full"],
    [new Response("<html>", { status: 500 }), "not valid JSON"],
    [new Response(null, { status: 204 }), "was empty"],
  ])("refused response %#", async (response, message) => {
    scriptResponses(response);
    await expect(submit()).rejects.toThrow(message);
  });

  // A user source fails with the unchanged archive action, because users may only resolve and
  // merge. The merge case gets past that check and fails on its own rule, as w1 cannot be merged
  // into itself. "duplicate" lacks its target work item, and a sha of 41 characters is neither 40
  // nor 64 long.
  test.each<[Partial<MaintenanceOperationRequest>, string]>([
    [{ source: { kind: "user" } }, "identity, source, or expected revision"],
    [
      {
        source: { kind: "user" },
        action: { type: "work.merge", workItemId: "w1", targetWorkItemId: "w1" },
      },
      "merge target",
    ],
    [{ action: { type: "work.create", title: "Task", priority: 6 } }, "work item fields"],
    [{ action: { type: "work.resolve", workItemId: "w1", resolution: "duplicate" } }, "resolution"],
    [
      {
        action: {
          type: "work.resolve",
          workItemId: "w1",
          resolution: "done",
          commit: { sha: "a".repeat(41) },
        },
      },
      "resolution",
    ],
  ])("%j is not sent", async (changes, message) => {
    // No response is scripted, and the empty request list proves that the checks run before
    // anything is sent.
    const { requests } = scriptResponses();
    await expect(submit(changes)).rejects.toThrow(message);
    expect(requests).toEqual([]);
  });
});

test("receipts that are read back must belong to what was asked for", async () => {
  const history = { ...SCOPE, sessionId: "s1", nextCursor: null };
  const submission = {
    status: "found",
    sessionId: "s1",
    localId: "l1",
    messageId: "m1",
    operations: [receipt()],
    appliedTargets: [],
    truncated: false,
  };
  // One response for each read below, in the same order: the operation, three histories and two
  // submissions.
  scriptResponses(
    withStatus(404, {}),
    { ...history, operations: [receipt()] },
    { ...history, operations: [receipt({ status: "rejected", source: null })] },
    { ...history, accountId: "other", operations: [] },
    submission,
    { ...submission, messageId: "other" },
  );
  const readHistory = () => fetchProjectIntelligenceMaintenanceHistory("p:1", { sessionId: "s1" });
  const readSubmission = () => fetchProjectIntelligenceMaintenanceSubmission("p:1", "s1", "l1");
  // A 404 for a single operation means that it does not exist, so the result is null and not an
  // error.
  expect(await fetchProjectIntelligenceMaintenanceOperation("p:1", "op1")).toBeNull();
  expect((await readHistory()).items).toEqual([receipt()]);
  // A rejected receipt may have a null source, so it is valid in itself. It still cannot be tied
  // to session s1, and the whole history is refused.
  await expect(readHistory()).rejects.toThrow("outside the requested session");
  // The account is checked even though this history has no operations.
  await expect(readHistory()).rejects.toThrow("history response was not valid");
  expect(await readSubmission()).toEqual(submission);
  await expect(readSubmission()).rejects.toThrow("outside the requested message");
});

// Both responses hold the same receipt for op1; only the id asked for differs, so the second call
// has to fail.
test("an operation's receipt must be the one that was requested", async () => {
  scriptResponses(receipt(), receipt());
  expect(await fetchProjectIntelligenceMaintenanceOperation("p:1", "op1")).toEqual(receipt());
  await expect(fetchProjectIntelligenceMaintenanceOperation("p:1", "op2")).rejects.toThrow(
    "was not valid.",
  );
});

describe("resolving a reference", () => {
  const workItem = {
    workItemId: "w1",
    revision: 1,
    predecessorRevision: null,
    scope: SCOPE,
    title: "Task",
    kind: "task",
    status: "ready",
    deliveryStyle: "",
    primaryParent: null,
    steps: [],
    displayZoda: "ZNV-12",
  };
  const found = { reference: "ZNV-12", status: "found", matchCount: 1, workItem };
  const missing = { reference: "ZNV-12", status: "not_found", matchCount: 0, workItem: null };
  const resolve = (reference = "ZNV-12") => resolveProjectIntelligenceWorkItem("p:1", reference);

  // The "missing" body is accepted with a 404 and refused with a 200. The last two bodies are
  // complete matches except for one field: another account, and ZNV-13 where ZNV-12 was asked for.
  test("needs the HTTP status, the account and the code to agree", async () => {
    scriptResponses(
      found,
      withStatus(404, missing),
      missing,
      { ...found, workItem: { ...workItem, scope: { ...SCOPE, accountId: "other" } } },
      { ...found, workItem: { ...workItem, displayZoda: "ZNV-13" } },
    );
    expect(await resolve()).toEqual(found);
    expect(await resolve()).toEqual(missing);
    await expect(resolve()).rejects.toThrow("response was not valid");
    await expect(resolve()).rejects.toThrow("response was not valid");
    await expect(resolve()).rejects.toThrow("did not match the requested reference");
  });

  // A leading zero, a missing number, a space and a relative path segment are all stopped before a
  // request is made.
  test.each(["ZNV-012", "ZNV-", "a b", ".."])("%s is not sent", async (reference) => {
    const { requests } = scriptResponses();
    await expect(resolve(reference)).rejects.toThrow("is invalid");
    expect(requests).toEqual([]);
  });
});
