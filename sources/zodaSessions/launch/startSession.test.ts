/*
 * Runs startZodaSession and startPlainChat against fake hosts and checks the request sent, the
 * result returned and the error thrown. The tables cover request bodies, refused input and failed
 * responses, while the later tests change the account at different moments and swap the server for
 * an embedded runtime. The default host is shared state, so each test installs its own before it
 * starts a session. Recorded requests matter as much as results, because several tests must prove
 * that nothing was sent.
 */
import { setDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { describe, expect, test, vi } from "vitest";
import {
  respondWith,
  setEmbeddedHost,
  setHostClearedDuringRead,
  setRecordingHost,
} from "../testing/launchHost";
import {
  StartSessionRejectedError,
  startPlainChat,
  startZodaSession,
  type ZodaSessionStartRequest,
} from "./startSession";

type Fields = Partial<ZodaSessionStartRequest>;

/**
 * The session ID is padded on purpose: the tests expect "s1", so they also cover its trimming.
 */
const started = respondWith(200, { session_id: " s1 ", workspace_id: "w1", kind: "zoda" });
/**
 * The padded environment must come out as "env". Fields are spread last, so a test can replace it
 * with a blank or with "embedded".
 */
const start = (fields: Fields = {}) =>
  startZodaSession({ executionEnvironmentId: " env ", ...fields });
/**
 * A complete native start that passes validation, so a refused row differs from it in a single
 * field.
 */
const native = {
  agentRuntime: { runtimeId: "acme:agent", configurationId: "c1" },
  workspaceId: "w1",
  cwd: "/repo",
  orchestrator: "none",
};
/**
 * Padding on the IDs and the prompt shows the difference in treatment: " item " and " a " are
 * trimmed, " Go " is sent unchanged.
 */
const fenced = {
  selectedWorkItemId: " item ",
  selectedWorkItemRevision: 2,
  workbenchLaunchPlanRevision: 3,
  workbenchLaunchStepRevisions: [{ stepId: " a ", revision: 1 }],
  workbenchInitialPrompt: " Go ",
};
/**
 * Fields expected in each body of the table below, whichever kind of start it is.
 */
const common = {
  execution_environment_id: "env",
  approved_new_directory_creation: false,
  orchestrator: "none",
};
/**
 * Expected wherever the owner changes, even before anything was sent; the tests tell those cases
 * apart by the recorded requests.
 */
const ownerChanged = {
  name: "StartSessionOutcomeUnknownError",
  message: expect.stringContaining("account or server changed during session creation"),
};

// In the first row mcp is undefined and draws the default servers, while the empty stage and the
// "default" prompt mode vanish from the body. In the last row a null mcp and an empty consent list
// vanish too.
test.each<[string, Fields, object]>([
  [
    "an ordinary start, with the default MCP servers",
    {
      model: "m",
      permissionMode: "readOnly",
      stage: "",
      rulesMd: " rules ",
      systemPromptMode: "default",
      mcp: undefined,
    },
    {
      model: "m",
      permission_mode: "readOnly",
      rules_md: "rules",
      mcp: { servers: { playwright: expect.anything() }, externalToolsDisabled: false },
    },
  ],
  [
    "a native start",
    { ...native, model: " m " },
    { agent_runtime: native.agentRuntime, cwd: "/repo", workspace_id: "w1", model: "m" },
  ],
  [
    "a workbench launch without MCP servers",
    { ...fenced, pricingConsents: [], mcp: null },
    {
      selected_work_item_id: "item",
      selected_work_item_revision: 2,
      selected_workbench_plan_revision: 3,
      selected_work_step_revisions: [{ step_id: "a", revision: 1 }],
      workbench_initial_prompt: " Go ",
    },
  ],
])("sends %s", async (_, fields, body) => {
  const { requests } = setRecordingHost(started);
  expect(await start(fields)).toMatchObject({
    sessionId: "s1",
    workspaceId: "w1",
    executionEnvironmentId: "env",
  });
  // Compares the whole body, so an unexpected field with a value fails the test; toEqual ignores
  // only keys that are undefined. The single entry also proves that one request went out.
  expect(requests).toEqual([{ path: "/v1/agent-sessions", body: { ...common, ...body } }]);
});

// Each row breaks one rule. The 201 characters are one over the bound, "a" and " a" collide once
// trimmed, and the last digest is well formed but lacks the "magentic" orchestrator.
test.each<[Fields, string]>([
  [{ compactionTargetTokens: 19_999 }, "Enter a whole number"],
  [{ executionEnvironmentId: " " }, "execution_environment_id_required"],
  [{ ...native, orchestrator: undefined }, "Native runtimes require an ordinary"],
  [{ ...native, permissionMode: "ask" }, "Native runtimes require an ordinary"],
  [{ continuationSourceSessionId: "" }, "Invalid continuation source chat."],
  [{ continuationSourceSessionId: "x".repeat(201) }, "Invalid continuation source chat."],
  [{ selectedWorkItemRevision: 1 }, "A workbench launch requires"],
  [
    {
      ...fenced,
      workbenchLaunchStepRevisions: ["a", " a"].map((stepId) => ({ stepId, revision: 1 })),
    },
    "A workbench launch requires",
  ],
  [{ ...fenced, workbenchInitialPrompt: " " }, "requires its first-turn prompt"],
  [{ ...fenced, workbenchMagenticTeamDigest: "a".repeat(64) }, "team identity is invalid"],
])("an invalid request sends nothing (%#)", async (fields, message) => {
  const { requests } = setRecordingHost(started);
  await expect(start(fields)).rejects.toThrow(message);
  // The host would have answered with success, so the empty list shows that validation comes
  // before any request.
  expect(requests).toEqual([]);
});

const unknown = (detail: string) => ({ message: `Session creation outcome is unknown: ${detail}` });
const pricing = { error: "pricing_consent_required", model: "m" };
/**
 * The number 1 is not a usable name, and the expected message lists only "key".
 */
const setup = { error: "setup_required", missing: ["key", 1] };

// The same 409 status leads to different errors depending on the body. A consent refusal yields a
// pricing route only when it names a provider account; without one it becomes a plain Error with
// advice. Status 408, status 503 and a success without an ID are unknown outcomes.
test.each([
  [200, { session_id: " " }, unknown("The response omitted the session ID.")],
  [408, {}, unknown("HTTP 408")],
  [503, { error: "busy", message: "Try later" }, unknown("busy: Try later")],
  [
    409,
    { error: "workbench_launch_scope_mismatch" },
    { rejectionZoda: "workbench_launch_scope_mismatch" },
  ],
  [
    409,
    { ...pricing, provider_account_id: " p " },
    { pricingRoute: { providerAccountId: "p", model: "m" } },
  ],
  [
    409,
    pricing,
    {
      name: "Error",
      message: expect.stringMatching(/^Open the task.*\(pricing_consent_required\)$/),
    },
  ],
  [
    409,
    { ...setup, redirect: "/settings/keys" },
    { message: "Setup required: key", redirect: "/settings/keys" },
  ],
  [
    400,
    { error: "directory_creation_required", directory: "/new" },
    { message: "Directory creation requires approval: /new" },
  ],
  [403, { error: "no_access", message: "Ask an owner" }, { message: "no_access: Ask an owner" }],
])("the response %i %j", async (status, body, error) => {
  const { requests } = setRecordingHost(respondWith(status, body));
  await expect(start()).rejects.toMatchObject(error);
  // Exactly one request even after 408 or 503: repeating a start whose outcome is unknown could
  // create a second session.
  expect(requests).toHaveLength(1);
});

// The last three begin with a slash and look like local paths, yet URL parsers read a backslash as
// a slash and drop tabs, so all three would name another host. Each must fall back to the settings
// page.
test.each(["https://evil.example", "//evil.example", "/\\evil.example", "/\t/evil.example"])(
  "the set-up redirect %j does not lead out of the app",
  async (redirect) => {
    setRecordingHost(respondWith(409, { ...setup, redirect }));
    await expect(start()).rejects.toMatchObject({
      name: "SetupRequiredError",
      redirect: "/settings/llm",
    });
  },
);

test("a start is bound to the account and server for which it began", async () => {
  const { host } = setRecordingHost(started, { accountId: "a", serverUrl: "https://a.example" });
  // The spy still calls the real method, so the start completes and the identity can be read from
  // its first argument.
  const send = vi.spyOn(host.api, "fetchForIdentity");
  await start();
  expect(send.mock.lastCall?.[0]).toEqual({ accountId: "a", serverUrl: "https://a.example" });
});

test("a plain chat sends only its own fields, and is refused by the code alone", async () => {
  const { requests } = setRecordingHost(respondWith(404, { error: "gone", message: "Detail" }));
  // The anchored pattern matters: the body also carries "Detail", which an ordinary start would
  // append to the code, as the "no_access" row shows.
  await expect(startPlainChat({ executionEnvironmentId: "env", model: "m" })).rejects.toThrow(
    /^gone$/,
  );
  expect(requests[0]?.body).toEqual({
    plain_chat: true,
    execution_environment_id: "env",
    model: "m",
  });
});

describe("when the account changes", () => {
  test("during the runtime lookup, nothing is sent to either account", async () => {
    const first = setRecordingHost(started);
    // Not awaited, so the start has captured the first account and is still in its lookup when the
    // next line replaces the host.
    const starting = start({ cwd: "/private" });
    const second = setRecordingHost(started, { accountId: "other" });
    await expect(starting).rejects.toMatchObject(ownerChanged);
    expect([...first.requests, ...second.requests]).toEqual([]);
  });

  test("and changes back while the request is out, the outcome is still unknown", async () => {
    // The responder switches to another account and back before it answers. Comparing only the
    // current account with the captured one would see no difference, so this requires that the
    // change itself is noticed.
    const { host } = setRecordingHost(() => {
      setRecordingHost(started, { accountId: "other" });
      setDefaultZanvoZodaHost(host);
      return started();
    });
    await expect(start()).rejects.toMatchObject(ownerChanged);
  });

  test("while the response is read, its session is not returned", async () => {
    // The account is cleared after the response arrives, so a check made only before the body is
    // read would miss it.
    setHostClearedDuringRead({ session_id: "s1" });
    await expect(start()).rejects.toMatchObject(ownerChanged);
  });

  test("during the runtime lookup, an embedded runtime starts nothing", async () => {
    const startSession = vi.fn();
    const { host } = setEmbeddedHost({ startSession });
    const starting = start({ executionEnvironmentId: "embedded" });
    // Clears the account while the same host stays installed, so the change must be seen through
    // the store and not just through a replaced host.
    host.store.getSnapshot().clearAccountData();
    await expect(starting).rejects.toMatchObject(ownerChanged);
    expect(startSession).not.toHaveBeenCalled();
  });

  test("during an embedded start, its session is not returned", async () => {
    const { host } = setEmbeddedHost({
      // Reading host inside the callback works because it runs only after setEmbeddedHost has
      // returned and assigned it.
      async startSession() {
        host.store.getSnapshot().clearAccountData();
        return { sessionId: "s1", executionEnvironmentId: "embedded" };
      },
    });
    await expect(start({ executionEnvironmentId: "embedded" })).rejects.toMatchObject(ownerChanged);
  });
});

test("an embedded runtime starts ordinary sessions in place of the server", async () => {
  const startSession = vi.fn();
  const { requests } = setEmbeddedHost({ startSession });
  // The environment comes after the spread here, so no row of fields can steer the start away from
  // the embedded runtime.
  const startEmbedded = (fields?: Fields) =>
    start({ ...fields, executionEnvironmentId: "embedded" });

  // Each queued answer serves one call, so the order of these steps matters. The first shows that
  // the ID is trimmed, a missing workspace becomes null and extra fields survive.
  startSession.mockResolvedValueOnce({
    sessionId: " s ",
    executionEnvironmentId: "embedded",
    extra: 1,
  });
  expect(await startEmbedded()).toMatchObject({ sessionId: "s", workspaceId: null, extra: 1 });
  startSession.mockResolvedValueOnce({});
  await expect(startEmbedded()).rejects.toMatchObject(
    unknown("The selected runtime returned an invalid session id."),
  );
  // A rejection made for the embedded runtime must arrive with its code and message intact, not
  // turned into an unknown outcome.
  startSession.mockRejectedValueOnce(
    StartSessionRejectedError.forEmbeddedRuntime("full", "No room."),
  );
  await expect(startEmbedded()).rejects.toMatchObject({
    rejectionZoda: "full",
    message: "No room.",
  });
  await expect(startEmbedded(native)).rejects.toThrow("registered Host");
  await expect(startEmbedded(fenced)).rejects.toThrow("durable workbench launch");
  // Covers all five starts above, including the refused native and workbench ones: none of them
  // falls back to the server.
  expect(requests).toEqual([]);
});
