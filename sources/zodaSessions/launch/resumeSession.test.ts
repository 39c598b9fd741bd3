/*
 * Checks resuming a session along its three routes: through the server, on a native runtime with
 * saved settings, and on an embedded runtime. Fake hosts record the requests, so a test can show
 * that a refused call sent nothing. Many cases turn on when something goes wrong: a failure before
 * sending is a plain error, while a recovery that fails after sending has an unknown outcome. The
 * previews of a recovery and the rise of a limit are covered as well.
 */
import { getSessionAgentRuntimeBinding } from "@zanvo/zoda/sessions/agentRuntimeDiscovery";
import { expect, test, vi } from "vitest";
import {
  respondWith,
  setEmbeddedHost,
  setHostClearedDuringRead,
  setRecordingHost,
} from "../testing/launchHost";
import { previewWorkbenchRecovery } from "./recoveryPreview";
import {
  continueSessionWithHigherLimit,
  resumeZodaSession,
  type ZodaSessionResumeRequest,
} from "./resumeSession";

type Fields = Partial<ZodaSessionResumeRequest>;

/**
 * The space in the id shows that it is encoded in the path and yet returned unchanged.
 */
const request = { sessionId: "s 1", executionEnvironmentId: "env" };
const resume = (fields: Fields = {}) => resumeZodaSession({ ...request, ...fields });
const recover = () => resume({ workbenchRecovery: { scopeDigest: " digest " } });
const agentRuntime = { runtimeId: "acme:agent", configurationId: "c1" };
/**
 * A complete reply to a recovery. A sequence of 0 makes its receipt count as unconfirmed.
 */
const recovered = (message_seq: number) => ({
  session_id: "s 1",
  workbench_initial_prompt_owned: true,
  workbench_initial_message_receipt: { message_id: "m", local_id: "l", message_seq },
});

test("sends the valid settings and falls back to the requested id", async () => {
  const { requests } = setRecordingHost(respondWith(200, { session_id: "", resumed: true }));
  const fields = {
    reasoningEffort: "extreme",
    permissionMode: "readOnly",
    fastMode: false,
    maxTurnTotalTokens: null,
    maxSessionCostUsd: 0.01,
  };
  // The empty id in the reply is replaced by the requested one.
  expect(await resume(fields)).toEqual({ sessionId: "s 1", resumed: true });
  // The unknown effort "extreme" and the null limit are left out, while the explicit false stays.
  expect(requests).toEqual([
    {
      path: "/v1/agent-sessions/s%201/resume",
      body: { permission_mode: "readOnly", fast_mode: false, max_session_cost_usd: 0.01 },
    },
  ]);
});

// 2 ** 31 is one more than the largest accepted number of seconds. In the last row even a null
// limit is refused, because a native runtime takes no limits beside its saved settings.
test.each<[Fields, string]>([
  [{ maxTurnTotalTokens: 0 }, "reported-token limit"],
  [{ maxTurnActiveTimeSeconds: 2 ** 31 }, "active-time limit"],
  [{ maxSessionCostUsd: Infinity }, "session cost limit"],
  [{ workbenchRecovery: { scopeDigest: " " } }, "scope digest is required"],
  [{ agentRuntime, maxTurnTotalTokens: null }, "its saved runtime settings"],
])("the request with %j sends nothing", async (fields, message) => {
  const { requests } = setRecordingHost(respondWith(200));
  await expect(resume(fields)).rejects.toThrow(message);
  expect(requests).toEqual([]);
});

// A code with a sentence of its own gives that sentence, an unknown code is shown as it is, and a
// body without a code leaves the status.
test.each([
  [{ error: "session_turn_limits_require_idle_resume" }, "Turn limits were not changed"],
  [{ error: "machine_offline" }, "machine_offline"],
  [{}, "HTTP 409"],
])("the refusal %j is reported as %j", async (body, message) => {
  setRecordingHost(respondWith(409, body));
  await expect(resume()).rejects.toThrow(message);
});

// As a path segment "." or ".." would be resolved away and address another endpoint. The resume,
// the preview and the runtime lookup each have to refuse it.
test.each([" ", ".", ".."])("the session id %j never reaches a path", async (sessionId) => {
  const { requests } = setRecordingHost(respondWith(200));
  await expect(resume({ sessionId })).rejects.toThrow();
  await expect(previewWorkbenchRecovery({ ...request, sessionId })).rejects.toThrow();
  await expect(getSessionAgentRuntimeBinding(sessionId, "env")).rejects.toThrow();
  expect(requests).toEqual([]);
});

test("a recovery returns the receipt of its first message", async () => {
  const { requests } = setRecordingHost(respondWith(200, recovered(4)));
  expect((await recover()).workbenchInitialMessageReceipt).toEqual({
    messageId: "m",
    localId: "l",
    sequence: 4,
  });
  // The digest is sent trimmed, and no other setting goes with it.
  expect(requests[0]?.body).toEqual({ workbench_recovery: { scope_digest: "digest" } });
});

// In all rows but the last the first message may have been sent, so the error must not invite a
// repeat. The 409 is a definite refusal and stays an ordinary error.
test.each([
  [
    "an unconfirmed message",
    respondWith(200, recovered(0)),
    "WorkbenchRecoveryOutcomeUnknownError",
  ],
  [
    "a receipt for another session",
    respondWith(200, { ...recovered(4), session_id: "other" }),
    "WorkbenchRecoveryOutcomeUnknownError",
  ],
  [
    "a prompt that the server did not take over",
    respondWith(200, { ...recovered(4), workbench_initial_prompt_owned: false }),
    "WorkbenchRecoveryOutcomeUnknownError",
  ],
  ["a server error", respondWith(502), "WorkbenchRecoveryOutcomeUnknownError"],
  ["a lost response", () => Promise.reject(new Error("")), "WorkbenchRecoveryOutcomeUnknownError"],
  ["a refusal", respondWith(409, { error: "workbench_recovery_review_changed" }), "Error"],
])("a recovery after %s", async (_, respond, name) => {
  setRecordingHost(respond);
  await expect(recover()).rejects.toMatchObject({ name });
});

test("an account change stops a recovery before it is sent, and leaves it unknown after", async () => {
  const { host, requests } = setRecordingHost(respondWith(200, recovered(4)));
  const recovering = recover();
  // Runs as soon as the recovery reaches its first await, after it has noted its owner but before
  // it has sent anything.
  host.store.getSnapshot().clearAccountData();
  await expect(recovering).rejects.toThrow(/^The active Zoda account/);
  expect(requests).toEqual([]);

  // Here the account goes while the reply is being read. The request is already out, so even a
  // complete receipt no longer settles the outcome.
  setHostClearedDuringRead(recovered(4));
  await expect(recover()).rejects.toMatchObject({ name: "WorkbenchRecoveryOutcomeUnknownError" });
});

test("an account change while the body is read wins over the need for set-up", async () => {
  const { host } = setRecordingHost(() => {
    const response = respondWith(409, { error: "setup_required" })();
    // Made before clone is replaced, because the replacement would otherwise have to call itself.
    const copy = response.clone();
    // Cloning marks the moment at which the body is looked at, so the account disappears exactly
    // between the reply and its evaluation.
    vi.spyOn(response, "clone").mockImplementation(() => {
      host.store.getSnapshot().clearAccountData();
      return copy;
    });
    return response;
  });
  await expect(resume()).rejects.toThrow("owner changed during session resume");
});

test("an embedded runtime resumes, but takes no limits", async () => {
  const { requests } = setEmbeddedHost({
    resumeSession: async () => ({ sessionId: "s 1", resumed: true }),
  });
  const embedded = { executionEnvironmentId: "embedded" };
  expect(await resume(embedded)).toEqual({ sessionId: "s 1", resumed: true });
  // The refusal is about the runtime and not the value: the same call without the target succeeds
  // just above.
  await expect(resume({ ...embedded, compactionTargetTokens: 50_000 })).rejects.toThrow(
    "explicit turn limits",
  );
  expect(requests).toEqual([]);
});

test("a native session resumes only on its saved runtime", async () => {
  // Answers the resume with a session and every other path with the saved binding, against which
  // the requested one is compared.
  const { requests } = setRecordingHost((path) =>
    Response.json(path.endsWith("/resume") ? { session_id: "s 1" } : agentRuntime),
  );
  // Each variant differs in one part only, so both the configuration and the runtime have to
  // match.
  for (const other of [{ configurationId: "c2" }, { runtimeId: "acme:other" }]) {
    await expect(resume({ agentRuntime: { ...agentRuntime, ...other } })).rejects.toThrow(
      "does not match",
    );
  }
  expect(await resume({ agentRuntime, cwd: "/repo" })).toEqual({
    sessionId: "s 1",
    resumed: false,
  });
  // Requests without a body, such as the binding lookups, drop out here. The single body left
  // shows that the two mismatches never got as far as a resume.
  expect(requests.flatMap(({ body }) => body ?? [])).toEqual([
    { cwd: "/repo", runtime_mode: "none" },
  ]);
});

test.each([
  ["another session", "other", "could not be resumed"],
  ["an account that has gone", "s 1", "owner changed"],
])("a native resume of %s does not count", async (_, session_id, message) => {
  const { host } = setRecordingHost((path) => {
    if (!path.endsWith("/resume")) return Response.json(agentRuntime);
    // Only the row with the right session id loses its account. Each row thus fails for one
    // reason, and the message tells which.
    if (session_id === request.sessionId) host.store.getSnapshot().clearAccountData();
    return Response.json({ session_id });
  });
  await expect(resume({ agentRuntime })).rejects.toThrow(message);
});

test("raising the limit resumes and then asks the agent to continue", async () => {
  const sendMessage = vi.fn(async () => {});
  setRecordingHost(respondWith(200, { resumed: true }), { sessions: { sendMessage } });
  await continueSessionWithHigherLimit({ ...request, maxSessionCostUsd: 2.5 });
  // The local id is built from the session id, the new limit of 2.5 and a number. The message
  // opens a new turn, since the resume alone does not make the agent go on.
  expect(sendMessage).toHaveBeenCalledWith("s 1", "Continue.", {
    localId: expect.stringMatching(/^continue-higher-limit:s 1:2\.5:\d+$/),
    meta: { flavor: "zanvo-code", turnIntent: "new", resumedSession: true },
  });
});

test("a recovery review must be complete and of the requested session", async () => {
  const review = {
    session_id: "s 1",
    work_item_id: "w",
    current_work_revision: 2,
    original_reviewed_work_revision: 1,
    workbench_plan_revision: 1,
    steps: [{}],
    work: {},
    versions: {},
    item_plan: {},
    launch_settings: {},
    prompt: "Go",
    scope_digest: " digest ",
    requires_explicit_review: true,
  };
  setRecordingHost(respondWith(200, review));
  expect(await previewWorkbenchRecovery(request)).toMatchObject({
    workItemId: "w",
    scopeDigest: "digest",
  });
  // Each fault breaks one rule of an otherwise valid review: its session, the kind of a field, and
  // the demand for an explicit review, which JSON leaves out when it is undefined.
  for (const fault of [
    { session_id: "other" },
    { work: [] },
    { requires_explicit_review: undefined },
  ]) {
    setRecordingHost(respondWith(200, { ...review, ...fault }));
    await expect(previewWorkbenchRecovery(request)).rejects.toThrow(
      "invalid workbench recovery review",
    );
  }
});
