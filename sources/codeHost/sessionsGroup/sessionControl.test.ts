/*
 * Drives the session operations of a routed host and checks the requests they send, the errors
 * they raise and what ends up in the store. createRoutedHost answers from a table keyed by method
 * and path, and records requests for lastBody, requests and lines. Tests about timing use
 * heldRoute: the test awaits reached, changes the account or the session while the request is
 * under way, then calls release and looks at what the late answer did. Served models are read
 * through a module function instead of the host.
 */
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { getSessionServedModels } from "@zanvo/zoda/sessions/sessionServedModels";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { createRoutedHost, heldRoute, PROJECT_SESSION } from "../testing/routedHost";

/**
 * These strings serve both as keys of the route table and as the values that lines() returns.
 */
const ANSWER = "POST /v1/agent-sessions/s1/permission/answer";
const ABORT = "POST /v1/agent-sessions/s1/abort";
const MODE = "POST /v1/agent-sessions/s1/permission-mode";

/**
 * Lets a table row name an operation before its host exists, since each test builds a host of its
 * own.
 */
type Action = (sessions: StandaloneZanvoZodaHost["sessions"]) => Promise<unknown>;

describe("permission answers", () => {
  // Each row pairs a call with the body fields it must add. The words differ on the two sides:
  // approved together with acceptEdits becomes allow_all_edits, and a denial's text is sent as
  // both reason and guidance.
  test.each<[Action, object]>([
    [(s) => s.allowPermission("s1", "r"), { decision: "allow" }],
    [
      (s) => s.allowPermission("s1", "r", "acceptEdits", [], "approved"),
      { decision: "allow_all_edits" },
    ],
    [
      (s) => s.allowPermission("s1", "r", "acceptEdits", [], "approved_for_session"),
      { decision: "allow_for_session" },
    ],
    [(s) => s.denyPermission("s1", "r"), { decision: "deny" }],
    [
      (s) => s.denyPermission("s1", "r", undefined, undefined, "abort", "No"),
      { decision: "abort", reason: "No", guidance: "No" },
    ],
    [
      (s) => s.answerUserInput("s1", "r", { state: "answered", choiceId: "c" }),
      { response_type: "user_input", state: "answered", choice_id: "c" },
    ],
  ])("case %# sends its fields", async (answer, fields) => {
    const { host, lastBody } = createRoutedHost({ [ANSWER]: { ok: true } });
    await answer(host.sessions);
    // toEqual fails on an extra field that has a value, so a plain approval may carry nothing
    // beyond request_id, decision and machine_id.
    expect(lastBody()).toEqual({ request_id: "r", ...fields, machine_id: "m1" });
  });

  // The same word is judged by the session's runtime: accept is refused at first, then passes once
  // the row names acme:agent, where leaving the decision out is the error.
  test("only a native runtime takes a decision of its own", async () => {
    const { host, state, requests } = createRoutedHost({ [ANSWER]: {} });
    const allow = (decision?: string) =>
      host.sessions.allowPermission("s1", "r", "acceptEdits", [], decision);
    await expect(allow("accept")).rejects.toThrow("Invalid permission approval decision.");
    state().applySessions([
      {
        id: "s1",
        executionEnvironmentId: null,
        agentRuntime: { runtimeId: "acme:agent", configurationId: "c" },
      },
    ]);
    await expect(allow()).rejects.toThrow("Choose an offered native permission response.");
    await allow("accept");
    // One entry for three calls proves that the two refused ones sent nothing. With this row
    // machine_id goes out as null and is not left out.
    expect(requests.map(({ body }) => body)).toEqual([
      { request_id: "r", decision: "accept", machine_id: null },
    ]);
  });

  // An HTML body and an HTTP 500 give the same message, even though the second body says ok. A
  // readable refusal shows the server's own error text if it has one, and a default sentence
  // otherwise.
  test.each([
    [() => new Response("<html>"), "could not be accepted"],
    [() => Response.json({ ok: true }, { status: 500 }), "could not be accepted"],
    [{ ok: false }, "The agent is no longer waiting for that permission."],
    [{ ok: false, error: "Expired." }, "Expired."],
  ])("response %# is no approval", async (response, message) => {
    const { host } = createRoutedHost({ [ANSWER]: response });
    await expect(host.sessions.allowPermission("s1", "r")).rejects.toThrow(message);
  });

  // Mirrors the approval rule: approved is no denial for the first runtime, while the native one
  // takes a free word within limits of form.
  test("a denial takes only the decisions of the session's runtime", async () => {
    const { host, state, requests } = createRoutedHost({ [ANSWER]: {} });
    const deny = (decision: string) =>
      host.sessions.denyPermission("s1", "r", undefined, [], decision);
    await expect(deny("approved")).rejects.toThrow("Invalid permission denial decision.");
    state().applySessions([
      { id: "s1", agentRuntime: { runtimeId: "acme:agent", configurationId: "c" } },
    ]);
    // 513 characters are too many, and a trailing newline is refused as well. Both fail before a
    // request is made.
    for (const decision of ["x".repeat(513), "decline\n"])
      await expect(deny(decision)).rejects.toThrow("Choose an offered native permission response.");
    await deny("decline:always");
    // toMatchObject also compares the length of the array, so the three refused calls must have
    // left no request.
    expect(requests).toMatchObject([{ body: { decision: "decline:always" } }]);
  });

  // The error code stale is translated into a sentence for the user; a refusal without an error
  // gets the general one.
  test.each([
    ["stale", "The agent is no longer waiting for that answer."],
    [undefined, "The daemon did not accept the answer."],
  ])("a question's answer that is refused with %s throws", async (error, message) => {
    const { host } = createRoutedHost({ [ANSWER]: { ok: false, error } });
    await expect(host.sessions.answerUserInput("s1", "r", { state: "answered" })).rejects.toThrow(
      message,
    );
  });

  test("a mode that the daemon refuses is not stored", async () => {
    const { host, state } = createRoutedHost({ [MODE]: { ok: false } });
    // toBe compares references, so even an equal copy written to the store would fail this test.
    const before = state().sessions.get("s1");
    await expect(host.sessions.setPermissionMode("s1", "bypassPermissions")).rejects.toThrow(
      "The daemon did not accept the permission mode.",
    );
    expect(state().sessions.get("s1")).toBe(before);
  });

  // Two changes start together and the first is held at the route. The account is cleared before
  // the second gets its turn, so bypassPermissions must never reach the daemon.
  test("a mode change that waits behind another is not sent for the next account", async () => {
    const held = heldRoute({ ok: true });
    const { host, lines } = createRoutedHost({ [MODE]: held.route });
    // allSettled takes both promises at once, so a rejection while the test awaits something else
    // is not reported as unhandled.
    const changes = Promise.allSettled(
      ["plan", "bypassPermissions"].map((mode) => host.sessions.setPermissionMode("s1", mode)),
    );
    await held.reached;
    host.clearAccountData();
    held.release();
    // Index 1 is the change that waited. The outcome of the first is left open, because it was
    // already on its way.
    expect((await changes)[1]?.status).toBe("rejected");
    expect(lines()).toEqual([MODE]);
  });

  // The same refusal makes an ordinary approval throw. Here the pending permission belongs to a
  // zoda_plan_review tool call, so the call resolves and the stored permission turns from pending
  // to canceled.
  test("a refused plan review is canceled instead of failing", async () => {
    const { host, state } = createRoutedHost({ [ANSWER]: { ok: false } });
    const tool = {
      id: "r",
      name: "zoda_plan_review",
      state: "running",
      permission: { id: "r", status: "pending" },
    };
    state().applySessionMessages("s1", [
      { id: "r", seq: 1, createdAt: 1, kind: "tool-call", tool },
    ]);
    await host.sessions.allowPermission("s1", "r");
    expect(state().sessionMessages.get("s1")?.messages[0]?.tool?.permission?.status).toBe(
      "canceled",
    );
  });

  // The server says ok, yet the approval must reject, because the account that gave it was cleared
  // between the request and the response.
  test("an answer is not accepted after the account was cleared", async () => {
    const held = heldRoute({ ok: true });
    const { host } = createRoutedHost({ [ANSWER]: held.route });
    const answering = host.sessions.allowPermission("s1", "r");
    await held.reached;
    host.clearAccountData();
    held.release();
    await expect(answering).rejects.toThrow("The permission request owner changed.");
  });

  // The answer has no ok field and still counts as accepted. The mode must then be found twice in
  // the session, as permissionMode and within its metadata.
  test("a new mode goes to the daemon, the metadata and the store", async () => {
    const { host, state, lastBody } = createRoutedHost({ [MODE]: {} });
    await host.sessions.setPermissionMode("s1", "plan", "");
    expect(lastBody()).toEqual({ mode: "plan", machine_id: "m1" });
    expect(state().sessions.get("s1")).toMatchObject({
      permissionMode: "plan",
      metadata: { currentOperatingModeZoda: "plan" },
    });
  });
});

describe("session control", () => {
  // An empty response body is no acceptance, so the turn goes on. The second half stops the same
  // session through killSession, whose terminal cleanup has no route here and must not get in the
  // way.
  test("only an accepted stop ends the turn", async () => {
    const { host, state, routes } = createRoutedHost({ [ABORT]: () => new Response("") });
    state().applySessions([{ id: "s1", thinking: true, turnInFlight: true }]);
    await expect(host.sessions.abortSession("s1")).rejects.toThrow(
      "The runtime did not accept the Stop request.",
    );
    expect(state().sessions.get("s1")?.thinking).toBe(true);
    // The table is read per request, so replacing an entry changes the next answer of a host that
    // is already running.
    routes[ABORT] = { ok: true };
    expect(await host.sessions.killSession("s1")).toEqual({
      success: true,
      message: "Session aborted.",
    });
    expect(state().sessions.get("s1")).toMatchObject({
      active: false,
      thinking: false,
      turnInFlight: false,
    });
  });

  // The stop was meant for turn 1. While it is held, turn 2 raises activeAt from 1 to 2, and the
  // late ok must leave the flags and the time of turn 2 alone.
  test("a stop whose response comes late does not end the turn that has begun since", async () => {
    const held = heldRoute({ ok: true });
    const { host, state } = createRoutedHost({ [ABORT]: held.route });
    const turn = (at: number) => ({ thinking: true, turnInFlight: true, turnInFlightAt: at });
    state().applySessions([{ id: "s1", activeAt: 1, ...turn(1) }]);
    const stopping = host.sessions.abortSession("s1");
    await held.reached;
    state().applySessions([{ id: "s1", activeAt: 2, ...turn(2) }]);
    held.release();
    await stopping;
    expect(state().sessions.get("s1")).toMatchObject({ active: true, ...turn(2) });
  });

  // With an empty route table both requests fail. The cleanup's failure is swallowed, and the
  // DELETE's becomes the message.
  test("a deletion survives a failed terminal cleanup and reports its own failure", async () => {
    const { host, state, routes, lines } = createRoutedHost();
    expect(await host.sessions.deleteSession("s1")).toEqual({
      success: false,
      message: "HTTP 404",
    });
    // The order counts: terminals are closed while the session still exists on the server.
    expect(lines()).toEqual(["POST /v1/machines/m1/pty-cleanup", "DELETE /v1/sessions/s1"]);
    routes["DELETE /v1/sessions/s1"] = {};
    expect(await host.sessions.deleteSession("s1")).toEqual({ success: true });
    // The failed first attempt kept the session in the store, and the successful second one
    // removes it.
    expect(state().sessions.size).toBe(0);
  });

  // The cleanup promise never settles, so the deletion can finish only through the time limit of
  // 3000 ms.
  test("a computer that does not answer delays a deletion by a few seconds only", async () => {
    vi.useFakeTimers();
    // Registered right after the switch, so real timers come back even when an assertion fails.
    onTestFinished(() => void vi.useRealTimers());
    const { host } = createRoutedHost({
      "POST /v1/machines/m1/pty-cleanup": () => new Promise<Response>(() => undefined),
      "DELETE /v1/sessions/s1": {},
    });
    const deleting = host.sessions.deleteSession("s1");
    // The async variant also lets pending promises run, which the deletion needs in order to set
    // its timer.
    await vi.advanceTimersByTimeAsync(3000);
    expect(await deleting).toEqual({ success: true });
  });

  // Each of these operations writes to the store after its response. The session is removed while
  // the request is held, and a write without a fresh check would create it anew.
  test.each<[string, Action]>([
    [ABORT, (s) => s.abortSession("s1")],
    [MODE, (s) => s.setPermissionMode("s1", "plan")],
    ["POST /v1/sessions/s1/archive", (s) => s.archiveSession("s1")],
  ])("%s does not bring back a session deleted meanwhile", async (line, act) => {
    const held = heldRoute({ ok: true });
    const { host, state } = createRoutedHost({ [line]: held.route });
    const acting = act(host.sessions);
    await held.reached;
    state().deleteSession("s1");
    held.release();
    await acting;
    expect(state().sessions.size).toBe(0);
  });

  // The outcome depends on where the switch falls. During the cleanup the DELETE is never sent and
  // success is false; during the DELETE the server has already deleted the session, so success is
  // true.
  test.each([
    ["POST /v1/machines/m1/pty-cleanup", false],
    ["DELETE /v1/sessions/s1", true],
  ])(
    "a deletion spares the next account's session after a switch during %s",
    async (line, success) => {
      const held = heldRoute({});
      const { host, state, lines } = createRoutedHost({ [line]: held.route });
      const deleting = host.sessions.deleteSession("s1");
      await held.reached;
      host.clearAccountData();
      // The next account holds a session with the same id, so deleting by id alone would hit the
      // wrong one.
      state().applySessions([PROJECT_SESSION]);
      held.release();
      expect(await deleting).toMatchObject({ success });
      expect(lines().at(-1)).toBe(line);
      expect(state().sessions.has("s1")).toBe(true);
    },
  );

  // As a path segment, two dots would lead to a parent route. deleteSession turns the error into a
  // result while abortSession rejects, and the empty list shows that the terminal cleanup was not
  // sent either.
  test('the session id ".." reaches no other route', async () => {
    const { host, requests } = createRoutedHost();
    expect(await host.sessions.deleteSession("..")).toMatchObject({ success: false });
    await expect(host.sessions.abortSession("..")).rejects.toThrow("The request path is invalid.");
    expect(requests).toEqual([]);
  });
});

// The first refresh has no account i1 in its query, so it finds no route and is reported as a
// failure.
test("served models are stored per session, and an equal list is kept", async () => {
  const { host, state, showError } = createRoutedHost({
    "GET /v1/llm/models?machine_id=m1&integration_account_id=i1": { models: ["a"] },
  });
  expect(await host.sessions.refreshServedModels("s1")).toBe(false);
  expect(showError).toHaveBeenCalledWith("Failed to refresh served models.", expect.any(Error));

  // The account in zodaConfig wins over the one beside it: the query asks for i1, not for old.
  state().applySessions([
    {
      id: "s1",
      metadata: { integrationAccountId: "old", zodaConfig: { integrationAccountId: "i1" } },
    },
  ]);
  expect(await host.sessions.refreshServedModels("s1")).toBe(true);
  const models = getSessionServedModels("s1");
  expect(models).toMatchObject([{ zoda: "a", integrationAccountId: "i1" }]);
  await host.sessions.refreshServedModels("s1");
  // The same array must come back, since an equal answer is not stored again.
  expect(getSessionServedModels("s1")).toBe(models);
});

// Each row has its own id for both session and machine. Served models are looked up by session id
// without a host, so a shared id could let one row see what another stored.
test.each<[string, (host: StandaloneZanvoZodaHost) => void]>([
  ["account", (host) => host.clearAccountData()],
  [
    "provider",
    (host) =>
      host.store
        .getSnapshot()
        .applySessions([{ id: "provider", metadata: { integrationAccountId: "i2" } }]),
  ],
])("served models that arrive after a change of %s are dropped", async (id, change) => {
  const held = heldRoute({ models: ["a"] });
  // The session has no account yet, so the query names just the machine.
  const { host, state } = createRoutedHost({ [`GET /v1/llm/models?machine_id=${id}`]: held.route });
  state().applySessions([
    { ...PROJECT_SESSION, id, executionTarget: { kind: "registered-machine", machineId: id } },
  ]);
  const refreshing = host.sessions.refreshServedModels(id);
  await held.reached;
  change(host);
  held.release();
  expect(await refreshing).toBe(false);
  expect(getSessionServedModels(id)).toBeUndefined();
});

// Two different hosts lack a sync client. Without server persistence the message gets a local
// reply; with it the send is refused and also shown as an error.
test("without a sync client, a message is answered locally or refused", async () => {
  const local = createRoutedHost({}, { serverPersistence: false });
  await local.host.sessions.sendMessage("s1", "hi");
  expect(
    local
      .state()
      .sessionMessages.get("s1")
      ?.messages.map(({ kind }) => kind),
  ).toEqual(["user-text", "agent-text"]);
  await expect(local.host.sessions.allowPermission("s1", "r")).rejects.toThrow(
    "Permission approvals require a connected Zanvo Zoda agent runtime.",
  );

  const { host, showError } = createRoutedHost();
  await expect(host.sessions.sendMessage("s1", "hi")).rejects.toThrow(
    "Sending messages requires standalone sync crypto.",
  );
  expect(showError).toHaveBeenCalledWith("Failed to send message.", expect.any(Error));
});

test("without an error display a background failure is logged", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const { host } = createRoutedHost({}, { ui: undefined });
  await host.sessions.refreshServedModels("s1");
  expect(warn.mock.calls[0]?.[0]).toBe("[code host] Failed to refresh served models.");
  warn.mockRestore();
});
