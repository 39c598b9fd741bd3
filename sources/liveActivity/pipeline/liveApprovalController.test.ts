import { openFreshAccount } from "@zanvo/zoda/notifications/testing/freshNotifications";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { expect, test } from "vitest";
import { createZanvoLiveApprovalController } from "./liveApprovalController";
import { gateStart, openWaitingSession } from "./testing/waitingSession";

const NOW = 1_000_000;
const REVIEW = { summary: null, fingerprint: null, deepLink: "zanvocode://drawer" };
const approvable = (summary: string) => ({ summary, fingerprint: expect.stringMatching(/^zla2:/) });
const browserGate = (input: object) =>
  gateStart({ input, description: "Open docs.example" }, "znv_browser_open");
const bash = (command: string) => gateStart({ input: { command } });
const listed = (request: object) => ({ agentState: { requests: { "zoda:bash:1": request } } });
const ls = { tool: "Bash", arguments: { command: "ls" } };

async function published(...session: Parameters<typeof openWaitingSession>) {
  const world = await openWaitingSession(...session);
  const controller = createZanvoLiveApprovalController({ now: () => NOW });
  const prepare = () => controller.prepare(world.build(), world.host, () => true);
  const snapshot = await prepare();
  const token = snapshot.approval?.fingerprint ?? "";
  const action = { sessionId: "s1", requestId: "zoda:bash:1", fingerprint: token, at: NOW };
  return { ...world, controller, prepare, snapshot, token, action };
}

test.each<[string, Parameters<typeof openWaitingSession>, object | null]>([
  ["a plain gate", [], approvable("Run command: ls")],
  [
    "a file change",
    [[gateStart({ id: "zoda:edit:C:\\My files\\a.ts:1" })]],
    approvable("Run command: ls"),
  ],
  ["an id that reorders text", [[gateStart({ id: "zoda:edit:/a\u202Eb:1" })]], REVIEW],
  ["a command that reorders text", [[bash("echo \u202E# ~ fr- mr")]], REVIEW],
  ["a command with an isolate", [[bash("echo \u2067a b\u2069")]], REVIEW],
  ["two commands on two lines", [[bash("echo ok\nrm -rf build")]], REVIEW],
  ["a command that ends with a line break", [[bash("ls\n")]], approvable("Run command: ls")],
  [
    "an address that only the agent state lists",
    [
      [],
      listed({
        tool: "znv_browser_open",
        arguments: { path: "docs", url: "https://evil.example" },
      }),
    ],
    approvable("znv browser open: evil.example"),
  ],
  ["a plan review", [[gateStart({ name: "zoda_plan_review" })]], REVIEW],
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
    "opening an address",
    [[browserGate({ url: "https://docs.example@evil.example/x" })]],
    approvable("evil.example: Open docs.example"),
  ],
  ["opening an address without a host", [[browserGate({ url: "javascript:run()" })]], REVIEW],
])("the approval for %s", async (_name, session, approval) => {
  expect((await published(...session)).snapshot).toMatchObject({ approval });
});

test("a token is reused while nothing changes, and allows once", async () => {
  const { controller, prepare, token, action, allowPermission } = await published();
  expect((await prepare()).approval?.fingerprint).toBe(token);
  const [first, second] = [controller.capture(action), controller.capture(action)];
  const allowed = first?.allow("s1", "zoda:bash:1", token);
  await expect(second?.allow("s1", "zoda:bash:1", token)).rejects.toThrow(
    "Permission request ownership or contents changed.",
  );
  await allowed;
  expect(allowPermission.mock.calls).toEqual([
    ["s1", "zoda:bash:1", undefined, undefined, "approved"],
  ]);
  expect(controller.capture(action)).toBeNull();
});

test.each<[string, (world: Awaited<ReturnType<typeof published>>) => unknown]>([
  [
    "the command changes under the same id",
    ({ state }) =>
      state().applySessionMessages("s1", [gateStart({ input: { command: "rm -rf" } })]),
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
  const receipt = controller.capture(action);
  await change(world);
  expect(controller.forDelivery(world.snapshot).approval).toBeNull();
  await expect(receipt?.allow("s1", "zoda:bash:1", token)).rejects.toThrow();
  expect(world.allowPermission).not.toHaveBeenCalled();
});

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
  expect(
    controller.capture({ ...action, ...fields })?.isPending("s1", "zoda:bash:1", token) ?? false,
  ).toBe(honoured);
});

test("no token comes of a bad UUID, an overtaken prepare or a snapshot that skipped prepare", async () => {
  const { host, build } = await openWaitingSession();
  const weak = createZanvoLiveApprovalController({
    makeToken: async () => "00000000-0000-1000-8000-000000000000",
  });
  expect((await weak.prepare(build(), host, () => true)).approval).toMatchObject(REVIEW);
  expect(weak.forDelivery(build()).approval).toMatchObject(REVIEW);

  const uuid = deferred<string>();
  const slow = createZanvoLiveApprovalController({ makeToken: () => uuid.promise });
  const prepared = slow.prepare(build(), host, () => true);
  slow.clear();
  uuid.resolve(crypto.randomUUID());
  expect((await prepared).approval).toBeNull();
});
