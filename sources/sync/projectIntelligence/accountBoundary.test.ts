/** Operations that are bound to an account never send for, or return data of, another one. */
import { scriptResponses } from "@zanvo/zoda/host/testing/scriptedResponses";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { expect, test, vi } from "vitest";
import * as api from "../apiProjectIntelligence";
import { fetchProjectIntelligenceExecutionProgress } from "../apiProjectIntelligenceExecutionProgress";
import * as maintenance from "../apiProjectIntelligenceMaintenance";
import { getWorkbenchTaskSafety } from "../workbenchTaskControl";
import { readFirstKindPage } from "./recordPages";
import { ARCHIVE_REQUEST, IDENTITY, SCOPE } from "./testing/fixtures";

/**
 * The name fills the %s in the test titles. The call is wrapped in a function so that nothing is
 * sent before the test has installed its host.
 */
type Operation = [name: string, run: () => Promise<unknown>];

const STEP = { stepId: "s", scope: SCOPE };

/** These take an identity that their caller captured earlier. */
const PREPARED: Operation[] = [
  [
    "a record write",
    () => api.writeProjectIntelligenceWorkStep("p:1", STEP, 1, "key", undefined, IDENTITY),
  ],
  [
    "an outcome read",
    () => api.fetchProjectIntelligenceAuthoredSubmission(IDENTITY, "p:1", "w1", "op1", "composer"),
  ],
  ["a safety read", () => getWorkbenchTaskSafety("p:1", "w1", "account-1", undefined, IDENTITY)],
];

/**
 * Takes an account id instead of a captured identity. That is still enough to notice a different
 * account before sending, so it appears in both tables.
 */
const readExecution = () => fetchProjectIntelligenceExecutionProgress("p:1", "account-1");

test.each<Operation>([...PREPARED, ["an execution read", readExecution]])(
  "%s for the previous account is not sent",
  async (_name, run) => {
    // The host belongs to account-2, while the operations were prepared for another account. The
    // answer would succeed if it were asked for.
    const answer = vi.fn(() => Response.json({}));
    setTestHost({ accountId: "account-2", answer });
    await expect(run()).rejects.toThrow("changed");
    // The rejection alone would not prove the point, since it could also come after a response.
    // The spy shows that no request was made.
    expect(answer).not.toHaveBeenCalled();
  },
);

// The added operations take no account or identity from their caller, so they cannot be out of
// date when they start. For them the switch has to happen while the request is under way.
test.each<Operation>([
  ...PREPARED,
  ["an execution read", readExecution],
  ["an inventory read", () => api.fetchProjectIntelligenceCurrentRecords("p:1", "feature")],
  ["a record read", () => api.fetchProjectIntelligenceCurrentRecord("p:1", "feature", "a")],
  ["an activity read", () => api.fetchProjectIntelligenceActivity("p:1")],
  [
    "a maintenance write",
    () => maintenance.submitProjectIntelligenceMaintenanceOperation("p:1", ARCHIVE_REQUEST),
  ],
  ["a receipt read", () => maintenance.fetchProjectIntelligenceMaintenanceOperation("p:1", "op1")],
  [
    "a history read",
    () => maintenance.fetchProjectIntelligenceMaintenanceHistory("p:1", { sessionId: "s1" }),
  ],
  [
    "a submission read",
    () => maintenance.fetchProjectIntelligenceMaintenanceSubmission("p:1", "s1", "l1"),
  ],
  ["a reference lookup", () => maintenance.resolveProjectIntelligenceWorkItem("p:1", "w1")],
])("%s throws when the account changes before its response", async (_name, run) => {
  // The function runs when the request arrives, so the request left under the first account and
  // its response comes back under the second.
  scriptResponses(() => {
    setTestHost({ accountId: "account-2" });
    return {};
  });
  // The longer text matters: the empty object would fail the activity read's own validation with
  // another message, so this shows that the account check comes first.
  await expect(run()).rejects.toThrow("account or server changed during");
});

test("first pages of different projects, accounts or servers are not batched", async () => {
  // There is one distinct response per read, given out in order. Had two reads been batched, they
  // would have shared a page and the list below would not match.
  scriptResponses({ page: 0 }, { page: 1 }, { page: 2 }, { page: 3 });
  // The later reads differ from the first in one part at a time: the project, then the account,
  // then the server.
  const pages = await Promise.all([
    readFirstKindPage(IDENTITY, "p:1", "feature"),
    readFirstKindPage(IDENTITY, "p:2", "feature"),
    readFirstKindPage({ ...IDENTITY, accountId: "account-2" }, "p:1", "feature"),
    readFirstKindPage({ ...IDENTITY, serverUrl: "https://other.example" }, "p:1", "feature"),
  ]);
  expect(pages).toEqual([{ page: 0 }, { page: 1 }, { page: 2 }, { page: 3 }]);
});
