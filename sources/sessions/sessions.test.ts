/*
 * Feeds malformed, borderline and valid server data to the normalizers for runtime bindings,
 * runtime lists, sessions and served models, and expects either a given error or a fallback value.
 * The discovery tests install a test host whose `answer` function plays the server, so a test can
 * change the account or the host while a request is still running. A result obtained under an
 * owner or host that has since changed must be rejected, even when the response itself is valid.
 */
import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { lookupModelCatalog } from "@zanvo/zoda/modelCatalog/modelCatalog";
import type { RuntimeOwner } from "@zanvo/zoda/server/privateOperations/transports";
import { afterEach, describe, expect, test, vi } from "vitest";
import { validateAgentRuntimeAvailability } from "./agentRuntimeAvailability";
import { normalizeAgentRuntimeBinding } from "./agentRuntimeBinding";
import {
  getSessionAgentRuntimeBinding,
  listAgentRuntimes,
  withRuntimeOwner,
} from "./agentRuntimeDiscovery";
import { normalizeServedModels } from "./servedModels";
import { normalizeSession, toSessionSummary } from "./sessionRecord";

// The test host is shared state, so it is cleared here to keep one test's answers out of the next.
afterEach(() => clearDefaultZanvoZodaHost());

// The first two rows show that the rule depends on the runtime: `zanvo:agent` may not carry a
// configuration, while `acme:agent` must. The long id has 5 + 252 = 257 characters.
test.each([
  { runtimeId: "zanvo:agent", configurationId: "x" },
  { runtimeId: "acme:agent" },
  { runtimeId: "acme:agent", configurationId: " x" },
  { runtimeId: "acme:agent:2", configurationId: "x" },
  { runtimeId: `acme:${"a".repeat(252)}`, configurationId: "x" },
  { runtimeId: "zanvo:agent", extra: true },
  "zanvo:agent",
])("the binding %j is refused", (binding) => {
  expect(() => normalizeAgentRuntimeBinding(binding)).toThrow("Invalid session runtime binding.");
});

describe("runtime discovery", () => {
  const names =
    "exactResume approvals userInput cancellation modelSelection zanvoComposition projectIntelligence workflowTurns attachments steering checkpoints teams modelCallUsage";
  // Builds an entry that passes validation, with each capability off. `fields` replaces parts of
  // the entry and `capabilities` single flags, so a row below departs from a valid entry only in
  // the detail it names.
  const entry = (fields = {}, capabilities = {}) => ({
    runtime: {
      id: "acme:agent",
      familyId: "acme",
      displayName: "Acme",
      implementationId: "acme-1",
      contractVersion: "zanvo.agent-runtime.v1",
      authenticationMethods: [],
      capabilities: {
        ...Object.fromEntries(names.split(" ").map((name) => [name, false])),
        ...capabilities,
      },
    },
    available: false,
    models: [],
    ...fields,
  });
  const model = { id: "m", label: "M" };

  // The 65 entries have different configuration ids, `c0` to `c64`, so they are refused for their
  // number and not as repeated bindings. The last row has a different message because it fails on
  // its binding: an available `acme:agent` needs a configuration id.
  test.each([
    ["a repeated binding", [entry(), entry()], "invalid response"],
    ["a repeated model", [entry({ models: [model, model] })], "invalid response"],
    ["an unknown capability", [entry({}, { flying: true })], "invalid response"],
    [
      "a native runtime that claims composition",
      [entry({}, { zanvoComposition: true })],
      "invalid response",
    ],
    [
      "65 entries",
      Array.from({ length: 65 }, (_, index) => entry({ configurationId: `c${index}` })),
      "invalid response",
    ],
    ["an available runtime without configuration", [entry({ available: true })], "runtime binding"],
  ])("refuses %s", (_name, response, message) => {
    expect(() => validateAgentRuntimeAvailability(response)).toThrow(message);
  });

  test("lists an environment's runtimes and reads a session's binding", async () => {
    const binding = { runtimeId: "acme:agent", configurationId: "c" };
    // One function answers both requests: a path ending in `/runtime-binding` gets the binding,
    // any other path the list.
    setTestHost({
      answer: (path) => Response.json(path.endsWith("/runtime-binding") ? binding : [entry()]),
    });
    // Fields that the server left out must come back as null; `toEqual` would not accept undefined
    // in their place.
    expect(await listAgentRuntimes("e1")).toEqual([
      entry({ configurationId: null, reason: null, version: null, authentication: null }),
    ]);
    expect(await getSessionAgentRuntimeBinding("s1", "e1")).toEqual(binding);
  });

  test("work for the owner may answer at once", async () => {
    setTestHost();
    // Returns a plain string and not a promise, which `withRuntimeOwner` has to accept too.
    const readAccount = ({ identity }: RuntimeOwner) => identity.accountId;
    expect(await withRuntimeOwner("e1", undefined, readAccount)).toBe("account-1");
  });

  test("clearing the account aborts the request", async () => {
    const answer = vi.fn((_path: string, _init: RequestInit) => {
      // `host` is declared further down, but this body runs only once a request is made, when the
      // constant has its value. The signal must already be aborted when `clearAccountData`
      // returns, before there is any response.
      host.store.getSnapshot().clearAccountData();
      expect(answer.mock.lastCall?.[1].signal?.aborted).toBe(true);
      return Response.json([]);
    });
    const host = setTestHost({ answer });
    await expect(listAgentRuntimes("e1")).rejects.toThrow("owner or execution host changed");
    // A failed `expect` inside `answer` would throw there and might be lost in the rejected
    // request, so this makes sure that the function ran to its end.
    expect(answer).toHaveReturnedTimes(1);
  });

  test("a response that arrives after another host took over is refused", async () => {
    setTestHost({
      answer() {
        // Installs a second host during the request; the empty list that follows is valid but
        // belongs to the first one.
        setTestHost();
        return Response.json([]);
      },
    });
    await expect(listAgentRuntimes("e1")).rejects.toThrow("owner or execution host changed");
  });

  test("an aborted signal sends nothing", async () => {
    const answer = vi.fn();
    setTestHost({ answer });
    // The signal is aborted before the call, and the error is the same as for a changed owner.
    await expect(listAgentRuntimes("e1", AbortSignal.abort())).rejects.toThrow(
      "owner or execution host changed",
    );
    expect(answer).not.toHaveBeenCalled();
  });
});

test("a session row's bad fields take their defaults", () => {
  const session = normalizeSession({
    id: "s",
    createdAt: "2025-01-01T00:00:00Z",
    lastMessageAt: "soon",
    metadata: "ciphertext",
    thoughtMode: "auto",
    executionTarget: { kind: "registered-machine", machineId: " m1 " },
  });
  const createdAt = Date.UTC(2025, 0, 1);
  // `seq` and `activeAt` fall back to the creation time, while an unreadable `lastMessageAt`
  // becomes null.
  expect(session).toMatchObject({
    seq: createdAt,
    activeAt: createdAt,
    lastMessageAt: null,
    metadata: null,
    thoughtMode: null,
    presence: 0,
  });
  // The summary names a machine only when the session also has an execution environment. The id is
  // trimmed, from " m1 " to "m1".
  expect(toSessionSummary(session).machineId).toBeNull();
  expect(toSessionSummary({ ...session, executionEnvironmentId: "e" }).machineId).toBe("m1");
  expect(() => normalizeSession({ id: " " })).toThrow("Server response is missing 'id'.");
});

test("served models are read leniently and registered in the catalog", () => {
  const detailed = {
    id: "b",
    label: "B",
    provider: "acme",
    contextWindow: 8,
    deprecationDate: "2026-01-01",
  };
  // The number 7 is dropped without an error. `deprecationDate` does not appear in the list; it
  // goes only to the catalog.
  expect(normalizeServedModels(["a", detailed, { zoda: "", id: "c" }, 7])).toEqual([
    { zoda: "a", value: "a", description: null },
    { zoda: "b", value: "B", description: null, providerId: "acme", contextWindow: 8 },
  ]);
  // Depends on the call above, which fills the catalog as a side effect.
  expect(lookupModelCatalog("b")).toEqual({ contextWindow: 8, deprecationDate: "2026-01-01" });
});

// In the first row, 12:00 at +01:00 is 11:00 UTC, and the seven fraction digits are cut to 123 ms.
// A time without an offset is local, but a date alone is midnight UTC.
test.each([
  ["2025-01-31T12:00:00.1234567+01:00", Date.UTC(2025, 0, 31, 11, 0, 0, 123)],
  ["2025-01-31T12:00:00", new Date(2025, 0, 31, 12).getTime()],
  ["2025-01-31T12:00Z", Date.UTC(2025, 0, 31, 12)],
  ["2025-01-31", Date.UTC(2025, 0, 31)],
  ["session 1", null],
])("a session's time %j reads as %s", (lastMessageAt, time) => {
  expect(normalizeSession({ id: "s", lastMessageAt }).lastMessageAt).toBe(time);
});
