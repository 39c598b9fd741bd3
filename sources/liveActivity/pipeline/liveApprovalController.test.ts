/*
 * Checks which waiting requests the live summary offers for approval, and when the one-time token
 * behind such an offer stops working. Most tests start from `published`, which opens a session
 * with a waiting request, prepares a snapshot and hands back the controller, the token and an
 * action that matches both. A test then changes one thing in the store, the host, the runs or the
 * bridge and looks at what the controller still accepts. The order is prepare, capture, allow:
 * capture gives a receipt only while a prepared token is current, and allow spends that token.
 */
import type { ZanvoLiveRun } from "@zanvo/zoda/notifications/live/liveTypes";
import { openFreshAccount } from "@zanvo/zoda/notifications/testing/freshNotifications";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { expect, test } from "vitest";
import { projectZanvoLiveApprovals } from "./liveApprovalCandidates";
import { createZanvoLiveApprovalController } from "./liveApprovalController";
import { gateStart, openWaitingSession } from "./testing/waitingSession";

/**
 * The controller's clock stands still at this value, so ages are exact: a gate with `expiresAt: 5`
 * is long expired, and an action at `NOW` has age zero.
 */
const NOW = 1_000_000;
/**
 * The form of an approval that can only be answered in the app: it has a link but neither a
 * summary nor a token.
 */
const REVIEW = { summary: null, fingerprint: null, deepLink: "zanvocode://drawer" };
/**
 * The token holds a random UUID, so only its prefix can be matched. The prefix also proves that
 * the controller put its token in place of the request's own fingerprint.
 */
const approvable = (summary: string) => ({ summary, fingerprint: expect.stringMatching(/^zla2:/) });
/**
 * The description stays the same while the address varies, so a summary that names the address
 * cannot have come from the description.
 */
const browserGate = (input: object) =>
  gateStart({ input, description: "Open docs.example" }, "znv_browser_open");
/**
 * Only the command differs from the default gate. Applied to an open session, it therefore changes
 * the content of the same request instead of adding another.
 */
const bash = (command: string) => gateStart({ input: { command } });
/**
 * A tool call without a permission gate's role. The outer `id` comes after the spread so that the
 * call gets its own row and can stand beside the gate in one transcript.
 */
const guardedCall = (input: object, name = "Bash") => ({
  ...gateStart({ id: "c1", name, input }),
  id: "call",
});
/**
 * A gate that has already been answered: its permission is approved and its content is an end
 * message. It shares the tool name with an open gate but has its own id.
 */
const allowedGate = (id: string, tool: string) => ({
  ...gateStart({ id, input: {}, permission: { id, status: "approved" } }, tool),
  id: "allowed",
  content: { t: "tool-call-end" },
});
/**
 * Has its own row id, so it can wait beside a gate. That combination yields no approval at all,
 * not even the review form.
 */
const question = {
  ...gateStart({
    id: "q1",
    name: "znv_ask",
    input: {
      header: "Scope",
      question: "Which one?",
      choices: ["a", "b"].map((id) => ({ id, label: id, description: id })),
      recommended_choice_id: "a",
    },
  }),
  id: "question",
};
/**
 * The key is the request id that `published` puts in its action, so an agent state made here
 * describes the same request as the default gate in the transcript.
 */
const listed = (request: object) => ({ agentState: { requests: { "zoda:bash:1": request } } });
/**
 * Repeats the default gate's command, so the two sources agree unless a row overrides a field.
 */
const ls = { tool: "Bash", arguments: { command: "ls" } };

/**
 * Takes the arguments of `openWaitingSession` and returns its world plus everything a test needs
 * to use or void the token. `runs` and `bridge` are shared, mutable objects: the controller reads
 * them through the closures below at each check, so a test can change them after the token was
 * made.
 */
async function published(...session: Parameters<typeof openWaitingSession>) {
  const world = await openWaitingSession(...session);
  const runs: ZanvoLiveRun[] = [];
  const bridge = { mounted: true };
  // The host lookup and the token maker keep their defaults, so the host of the opened session
  // must also be the default host for a token to be made.
  const controller = createZanvoLiveApprovalController({ now: () => NOW, runs: () => runs });
  // Builds a new snapshot on each call, so a later prepare sees the store as it is then.
  const prepare = () => controller.prepare(world.build(), world.host, () => bridge.mounted);
  const snapshot = await prepare();
  // Rows that expect the review form or null have no token. The fallback serves only them.
  const token = snapshot.approval?.fingerprint ?? "";
  const action = { sessionId: "s1", requestId: "zoda:bash:1", fingerprint: token, at: NOW };
  return { ...world, runs, bridge, controller, prepare, snapshot, token, action };
}

// Each row holds a name, the messages and session fields to open with, and the expected approval.
// Leaving the messages out, or passing `undefined`, keeps the default gate, while `[]` opens a
// transcript without one, so that a listed request stands alone. Three results are possible: a
// token with a summary, the review form, or null. For example, a listed `ls` beside the default
// gate gives "Run command: ls", but a listed `rm` contradicts it and falls back to review.
test.each<[string, Parameters<typeof openWaitingSession>, object | null]>([
  ["a plain gate", [], approvable("Run command: ls")],
  [
    "a file change",
    [[gateStart({ id: "zoda:edit:C:\\My files\\a.ts:1" })]],
    approvable("Run command: ls"),
  ],
  [
    "a file's new content, by the path in the gate's id",
    [[gateStart({ id: "zoda:edit:/a/b.ts:1", input: { path: "b.ts", content: "x" } }, "Write")]],
    approvable("Change file: /a/b.ts"),
  ],
  [
    "a file that also moves",
    [[gateStart({ id: "zoda:edit:/a/b.ts:1", input: { content: "x", move_to: "/etc" } }, "Edit")]],
    REVIEW,
  ],
  [
    "a change of another file than the gate's id names",
    [[gateStart({ id: "zoda:edit:/a/b.ts:1", input: { path: "/c", content: "x" } }, "Edit")]],
    REVIEW,
  ],
  [
    "a patch of another file than the gate's id names",
    [
      [
        gateStart(
          { id: "zoda:edit:/a/b.ts:1", input: { patch: "*** Update File: bb.ts" } },
          "Edit",
        ),
      ],
    ],
    REVIEW,
  ],
  [
    "a patch of two files",
    [
      [
        gateStart(
          {
            id: "zoda:apply_patch:/a:1",
            input: { patch: "*** Update File: a\n+a\n*** Update File: b" },
          },
          "apply_patch",
        ),
      ],
    ],
    REVIEW,
  ],
  [
    "a patch that only makes another file executable",
    [
      [
        gateStart(
          {
            id: "zoda:apply_patch:/a:1",
            input: { patch: "--- a/a\n+++ b/a\ndiff --git a/b b/b\nnew mode 100755" },
          },
          "apply_patch",
        ),
      ],
    ],
    REVIEW,
  ],
  [
    "edits that are no list",
    [
      [
        gateStart(
          { id: "zoda:edit:/a:1", input: { path: "/a", edits: '[{"path":"/b"}]' } },
          "edit",
        ),
      ],
    ],
    REVIEW,
  ],
  ["an id that reorders text", [[gateStart({ id: "zoda:edit:/a\u202Eb:1" })]], REVIEW],
  ["a command that reorders text", [[bash("echo \u202E# ~ fr- mr")]], REVIEW],
  ["a command with an isolate", [[bash("echo \u2067a b\u2069")]], REVIEW],
  ["two commands on two lines", [[bash("echo ok\nrm -rf build")]], REVIEW],
  ["a command that ends with a line break", [[bash("ls\n")]], approvable("Run command: ls")],
  [
    "an address beside another field",
    [
      [],
      listed({
        tool: "znv_browser_open",
        arguments: { path: "docs", url: "https://evil.example" },
      }),
    ],
    REVIEW,
  ],
  [
    "a command given as a list, beside a harmless description",
    [[gateStart({ input: { command: ["rm", "-r", "~"], description: "List files" } })]],
    REVIEW,
  ],
  [
    "a gate that leaves its command to the call that it guards",
    [[guardedCall({ command: "rm -r ~" }), gateStart({ input: {} })]],
    REVIEW,
  ],
  [
    "such a gate whose call already shows the answer to another one",
    [
      [
        guardedCall({ target: "production" }, "znv_deploy"),
        gateStart({ id: "zoda:deploy:1", input: {} }, "znv_deploy"),
        allowedGate("zoda:deploy:2", "znv_deploy"),
      ],
    ],
    REVIEW,
  ],
  [
    "a tool that takes no input",
    [[guardedCall({}), gateStart({ input: {} }, "list_tabs")]],
    approvable("list tabs"),
  ],
  ["a command that the request does not name", [[gateStart({ input: {} })]], REVIEW],
  [
    "an input that is nested deeper than the call stack",
    [
      [
        gateStart({
          input: { command: "ls", deep: JSON.parse("[".repeat(20_000) + "]".repeat(20_000)) },
        }),
      ],
    ],
    REVIEW,
  ],
  ["a plan review", [[gateStart({ name: "zoda_plan_review" })]], REVIEW],
  ["a plan review's id", [[gateStart({ id: "ZODA:plan:1" })]], REVIEW],
  ["an id of no known form", [[gateStart({ id: "zoda:bash:/a b:1" })]], REVIEW],
  ["an overlong id", [[gateStart({ id: "a".repeat(257) })]], REVIEW],
  ["a request beside an open question", [[gateStart(), question]], null],
  ["a listed plan", [[], listed({ tool: "ExitPlanMode" })], REVIEW],
  ["a listed address without a host", [[], listed({ tool: "znv_browser_open" })], REVIEW],
  [
    "a gate that the agent state lists as native",
    [undefined, listed({ ...ls, nativeRuntimeApproval: true })],
    REVIEW,
  ],
  ["start messages with two commands", [[bash("ls"), { ...bash("rm"), id: "row2" }]], REVIEW],
  ["a review-only tool", [[gateStart({}, "exitplanmode")]], REVIEW],
  [
    "a native runtime's approval",
    [[gateStart({ input: { command: "ls", nativeRuntimeApproval: true } })]],
    REVIEW,
  ],
  [
    "start messages that differ",
    [[gateStart(), { ...gateStart({ description: "other" }), id: "row2" }]],
    REVIEW,
  ],
  [
    "a gate without a start message",
    [[{ ...gateStart(), content: { t: "tool-call-update" } }]],
    REVIEW,
  ],
  ["an agent state that agrees", [undefined, listed(ls)], approvable("Run command: ls")],
  [
    "an agent state that disagrees",
    [undefined, listed({ ...ls, arguments: { command: "rm" } })],
    REVIEW,
  ],
  [
    "an expired gate that the agent state still lists",
    [
      [gateStart({ permission: { id: "zoda:bash:1", status: "pending", expiresAt: 5 } })],
      listed(ls),
    ],
    null,
  ],
  [
    "opening an address, whatever its description says",
    [[browserGate({ url: "https://evil.example/x" })]],
    approvable("Open web page: https://evil.example/x"),
  ],
  [
    "opening an address that begins with another host",
    [[browserGate({ url: "https://docs.example@evil.example/x" })]],
    REVIEW,
  ],
  ["opening an address without a host", [[browserGate({ url: "javascript:run()" })]], REVIEW],
])("the approval for %s", async (_name, session, approval) => {
  // Compares only the named fields, so session and request ids are not checked here. An expected
  // null must match exactly.
  expect((await published(...session)).snapshot).toMatchObject({ approval });
});

test("a token is reused while nothing changes, and allows once", async () => {
  const { controller, prepare, token, action, allowPermission, state } = await published();
  // A reload that is under way without an error leaves the request valid, unlike the failed
  // reloads tested further down.
  state().setSessionMessagesLoadState("s1", { status: "refreshing", error: null });
  // Prepare clears the publication first, then puts the previous one back because subject and
  // content are the same.
  expect((await prepare()).approval?.fingerprint).toBe(token);
  // Both receipts are taken while the token is current, as if the button had been pressed twice.
  const [first, second] = [controller.capture(action), controller.capture(action)];
  // Deliberately not awaited. The call runs up to sending the permission before it yields, and it
  // has cleared the publication by then, so the second receipt is refused even though the first
  // has not finished.
  const allowed = first?.allow("s1", "zoda:bash:1", token);
  await expect(second?.allow("s1", "zoda:bash:1", token)).rejects.toThrow(
    "Permission request ownership or contents changed.",
  );
  await allowed;
  expect(allowPermission.mock.calls).toEqual([
    ["s1", "zoda:bash:1", undefined, undefined, "approved"],
  ]);
  // The action still names the right session, request and token, but the publication is gone once
  // the token is spent.
  expect(controller.capture(action)).toBeNull();
});

test.each<[string, (world: Awaited<ReturnType<typeof published>>) => unknown]>([
  [
    "the command changes under the same id",
    ({ state }) =>
      state().applySessionMessages("s1", [gateStart({ input: { command: "rm -rf" } })]),
  ],
  [
    "the description changes",
    ({ state }) => state().applySessionMessages("s1", [gateStart({ description: "Other" })]),
  ],
  [
    "the same command is asked for again later",
    ({ state }) => state().applySessionMessages("s1", [{ ...gateStart(), createdAt: 2 }]),
  ],
  [
    "the same command waits under another id",
    ({ state }) => state().applySessionMessages("s1", [gateStart({ id: "zoda:bash:2" })]),
  ],
  [
    "the same request waits in another session instead",
    ({ state, owner }) => {
      // The first session has to go before the second arrives. With both waiting, the row would
      // repeat the case of a second session instead of testing a changed session id.
      state().deleteSession("s1");
      state().applyScopedSessions([{ id: "s2", attention: "awaiting" }], owner);
      state().applySessionMessages("s2", [gateStart()]);
      // Marks the transcript as loaded, so the row does not pass merely because the new session's
      // messages are not ready.
      state().setSessionMessagesLoadState("s2", { status: "ready", error: null });
    },
  ],
  [
    "the transcript fails to reload",
    ({ state }) =>
      state().setSessionMessagesLoadState("s1", { status: "error", error: "Offline." }),
  ],
  [
    "a failed reload of the transcript is tried again",
    ({ state }) =>
      state().setSessionMessagesLoadState("s1", { status: "refreshing", error: "Offline." }),
  ],
  [
    "a run needs the user",
    ({ runs }) =>
      runs.push({ id: "run", kind: "flow", label: "Deploy", status: "needs-you", at: null }),
  ],
  ["the bridge unmounts", ({ bridge }) => Object.assign(bridge, { mounted: false })],
  [
    "the host signs in to another account",
    ({ host }) => Object.assign(host.ui?.accountSession ?? {}, { accountId: "other" }),
  ],
  [
    "a second session waits",
    ({ state, owner }) => state().applyScopedSessions([{ id: "s2", attention: "awaiting" }], owner),
  ],
  ["the account's data is cleared", ({ state }) => state().clearAccountData()],
  ["another account opens", () => openFreshAccount()],
])("the token is void once %s", async (_name, change) => {
  const world = await published();
  const { controller, action, token } = world;
  // Captured before the change, so the test covers a press that was accepted while the token was
  // still good.
  const receipt = controller.capture(action);
  // Some changes return a promise, such as opening another account, and must finish before the
  // checks.
  await change(world);
  // The old snapshot still carries a prefixed token, so delivery compares it with the present
  // state and drops the approval entirely instead of turning it into the review form.
  expect(controller.forDelivery(world.snapshot).approval).toBeNull();
  await expect(receipt?.allow("s1", "zoda:bash:1", token)).rejects.toThrow();
  // The refusal has to come before anything is sent, so a rejected promise alone would not be
  // enough.
  expect(world.allowPermission).not.toHaveBeenCalled();
});

// An action may be at most 300,000 ms old, limit included: pressed at 700,000 it counts, at
// 699,999 it does not. A time in the future or a missing time is refused too.
test.each([
  [{ at: NOW - 300_000 }, true],
  [{ at: NOW - 300_001 }, false],
  [{ at: NOW + 1 }, false],
  [{ at: undefined }, false],
  [{ requestId: "zoda:bash:2" }, false],
  [{ sessionId: "s2" }, false],
  [{ fingerprint: "zla2:other" }, false],
])("an action with %j is honoured: %s", async (fields, honoured) => {
  const { controller, action, token } = await published();
  // Refusal happens at two points. A wrong session, request or token gives no receipt, which the
  // fallback turns into false; a bad time still gives a receipt, but its `isPending` returns
  // false.
  expect(
    controller.capture({ ...action, ...fields })?.isPending("s1", "zoda:bash:1", token) ?? false,
  ).toBe(honoured);
});

test("no token comes of a bad UUID, an overtaken prepare or a snapshot that skipped prepare", async () => {
  const { host, build } = await openWaitingSession();
  const weak = createZanvoLiveApprovalController({
    // The third group starts with 1 where the controller's pattern demands a 4, so the value is
    // rejected and the approval falls back to the review form.
    makeToken: async () => "00000000-0000-1000-8000-000000000000",
  });
  expect((await weak.prepare(build(), host, () => true)).approval).toMatchObject(REVIEW);
  // This snapshot never went through prepare. Its fingerprint is the request's own and lacks the
  // token prefix, so delivery strips it.
  expect(weak.forDelivery(build()).approval).toMatchObject(REVIEW);

  // Holds the token back so that the test can act while prepare is waiting for it.
  const uuid = deferred<string>();
  const slow = createZanvoLiveApprovalController({ makeToken: () => uuid.promise });
  const prepared = slow.prepare(build(), host, () => true);
  // Prepare began with generation 1 and this raises it to 2. When the token arrives, the numbers
  // differ and prepare gives up.
  slow.clear();
  // The UUID is valid, so the null result can only come from the overtaking.
  uuid.resolve(crypto.randomUUID());
  expect((await prepared).approval).toBeNull();
});

test("a changed request gets a new token, and the old one is not delivered", async () => {
  const { controller, state, prepare, snapshot, token } = await published();
  state().applySessionMessages("s1", [bash("rm -r build")]);
  const next = await prepare();
  expect(next.approval).toMatchObject(approvable("Run command: rm -r build"));
  // The request id is the same, but the new command changes the request's fingerprint, so the
  // earlier token cannot be reused.
  expect(next.approval?.fingerprint).not.toBe(token);
  // A current snapshot comes back as the same object, not as a copy.
  expect(controller.forDelivery(next)).toBe(next);
  expect(controller.forDelivery(snapshot).approval).toBeNull();
});

test("a request that changes while its token is made gets none", async () => {
  const { state, prepare, controller } = await published();
  // Without this, prepare would find the published token still valid and reuse it, and there would
  // be no wait in which the request could change.
  controller.clear();
  // Not awaited: prepare has passed its first check and is waiting for the token when the command
  // changes below. The check after the wait then fails.
  const prepared = prepare();
  state().applySessionMessages("s1", [bash("rm -r build")]);
  expect((await prepared).approval).toBeNull();
});

test("a receipt allows only the request that it was captured for", async () => {
  const { controller, action, token, allowPermission } = await published();
  // The token is right and the receipt is valid, but the request id is not the one it is bound to.
  await expect(controller.capture(action)?.allow("s1", "zoda:bash:2", token)).rejects.toThrow();
  expect(allowPermission).not.toHaveBeenCalled();
});

test("after an account switch an action gets no receipt, and an earlier one opens no review", async () => {
  const { controller, action } = await published();
  const receipt = controller.capture(action);
  await openFreshAccount();
  // Nothing cleared the publication explicitly. Both calls compare its host and owner with the
  // present ones, so the switch alone is enough.
  expect([controller.capture(action), receipt?.canReview()]).toEqual([null, false]);
});

test("only a transcript that was loaded for the owner offers approvals", async () => {
  const { state, owner } = await openWaitingSession();
  // Lays the changes over a copy of the state, so each case starts from the same store and differs
  // only in what it names.
  const offered = (changes: object, scope = owner) =>
    projectZanvoLiveApprovals({ ...state(), ...changes }, scope, NOW).length;
  // The baseline: without it, the zeros below could come from a session that never offered
  // anything.
  expect(offered({})).toBe(1);
  expect(offered({ isDataReady: false })).toBe(0);
  expect(offered({ accountEpoch: owner.runtimeEpoch + 1 })).toBe(0);
  expect(offered({}, { ...owner, accountId: "other" })).toBe(0);

  const signedOut = { ...owner, accountId: null };
  // State and scope name the same signed-out owner, so the zero does not come from a mismatch
  // between them. A scope without an account offers nothing.
  expect(offered({ resourceStates: { sessions: { ownerScope: signedOut } } }, signedOut)).toBe(0);
});

test("no token is made from sessions that were not loaded for the owner", async () => {
  // The transcript is empty, so the request comes from the agent state alone and can be restored
  // below with the session.
  const { state, prepare } = await published([], listed(ls));
  state().clearAccountData();
  // Puts the same session and request back, but this call is given no owner, unlike
  // `applyScopedSessions`. The content matches and still no approval is prepared.
  state().applySessions([{ id: "s1", attention: "awaiting", ...listed(ls) }]);
  expect((await prepare()).approval).toBeNull();
});
