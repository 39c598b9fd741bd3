import { scriptResponses } from "@zanvo/zoda/host/testing/scriptedResponses";
import { expect, onTestFinished, test, vi } from "vitest";
import { setAccountDefaults, subscribeAccountDefaultsUpdates } from "./accountDefaults";
import { probeLlmAccountModels } from "./accountModels";
import { environmentControlPath, runExecutionEnvironmentCommand } from "./environmentCommands";
import { listExecutionEnvironmentDirectory } from "./environmentFolders";
import {
  mutateExecutionEnvironment,
  preferredExecutionEnvironmentForMachine,
  resolveExecutionEnvironmentTarget,
} from "./executionEnvironments";
import { deleteIntegrationAccount, getLlmAccountStatus } from "./integrationAccounts";
import { getModelProbeRecord } from "./modelProbes";
import { connectInstalledStorageProviderOAuth } from "./storageAndMemory";

const CONTEXT = { machineId: "m1", root: "/work", sessionId: "s1" };

test("a model listing is recorded as the account's probe, also when it fails", async () => {
  const { requests } = scriptResponses(
    { models: [{ id: "large" }], cached: true },
    Response.json(
      { kind: "rate_limited", upstreamStatus: 429 },
      { status: 429, statusText: "Slow down" },
    ),
  );
  expect(await probeLlmAccountModels("i 1", { refresh: true })).toMatchObject({
    ok: true,
    models: ["large"],
    cached: true,
  });
  expect(requests[0]?.path).toBe("/v1/llm/models?integration_account_id=i+1&refresh=true");
  await probeLlmAccountModels("i 1", { refresh: true });
  expect(getModelProbeRecord("i 1")).toMatchObject({
    ok: false,
    error: "http_429",
    detail: "Slow down",
    kind: "rate_limited",
    modelCount: 0,
  });
});

test.each([
  ["C:\\work\\", "~/src", "C:\\work\\src"],
  ["/home/u/", "docs/", "/home/u/docs/"],
  ["/home/u", "~//abs", "/abs"],
  ["/home/u", " ~ ", "/home/u"],
])("under %s the folder %s is %s", (root, path, expected) => {
  expect(environmentControlPath(root, path)).toBe(expected);
});

test.each([
  [{ exitZoda: 3 }, 3],
  [{}, 0],
  [{ success: false }, 1],
  [{ timedOut: true }, 1],
  [{ cancelled: true }, 1],
  [{ killed: true }, 1],
  [{ error: "gone" }, 1],
])("a command that ends with %j exits with %i", async (response, exitZoda) => {
  const { requests } = scriptResponses(CONTEXT, response);
  expect(await runExecutionEnvironmentCommand("e1", "ls", "src", 5)).toMatchObject({ exitZoda });
  expect(requests[1]).toMatchObject({
    path: "/v1/machines/m1/run-command",
    body: { command: "ls", cwd: "/work/src", timeoutMs: 5, sessionId: "s1" },
  });
});

test.each([
  [undefined, "The workspace execution environment is unavailable."],
  ["..", "The request path is invalid."],
])("no command is sent to the machine %j", async (machineId, message) => {
  const { requests } = scriptResponses({ machineId, root: "/work" });
  await expect(runExecutionEnvironmentCommand("e1", "ls")).rejects.toThrow(message);
  expect(requests).toHaveLength(1);
});

test("an id or action cannot redirect a request", async () => {
  const { requests } = scriptResponses({});
  for (const action of ["../../kv", "stop?force=1", "stop\n", ""]) {
    await expect(mutateExecutionEnvironment("e1", action)).rejects.toThrow(
      "The request path is invalid.",
    );
  }
  await expect(deleteIntegrationAccount("..")).rejects.toThrow("The request path is invalid.");
  await mutateExecutionEnvironment("e1", "set-default");
  expect(requests.map(({ path }) => path)).toEqual(["/v1/execution-environments/e1/set-default"]);
});

test("a sandbox is chosen only when it is preferred or the default", () => {
  const running = { name: "", machineId: "m1", lifecycleState: "running" };
  const others = [
    { ...running, id: "box", kind: "sandbox" },
    { ...running, id: "host", kind: "host" },
  ];
  const all = [...others, { ...running, id: "default", kind: "sandbox", isDefault: true }];
  expect(preferredExecutionEnvironmentForMachine(others, "m1")?.id).toBe("host");
  expect(preferredExecutionEnvironmentForMachine(all, "m1", "gone")?.id).toBe("default");
  expect(preferredExecutionEnvironmentForMachine(all, "m1", "box")?.id).toBe("box");
  expect(preferredExecutionEnvironmentForMachine(all, "m2")).toBeNull();
});

test("environments, folders and a missing status are read from their responses", async () => {
  scriptResponses(
    { executionEnvironments: [{ id: "e1", kind: " vm ", machineId: " m1 " }] },
    { entries: [{ name: "a", kind: "file", type: "directory" }, { path: "/nameless" }] },
    { success: false, error: "Denied." },
    new Response(null, { status: 204 }),
  );
  expect(await resolveExecutionEnvironmentTarget(" e1")).toEqual({
    executionEnvironmentId: "e1",
    machineId: "m1",
  });
  expect(await listExecutionEnvironmentDirectory("e1", "/")).toEqual([
    { name: "a", path: "", kind: "directory" },
  ]);
  await expect(listExecutionEnvironmentDirectory("e1", "/")).rejects.toThrow("Denied.");
  expect(await getLlmAccountStatus("i1")).toBeNull();
});

test.each([
  { ok: true, oauth: {} },
  { ok: false, oauth: { access_token: "t" } },
])("a storage sign-in that ends with %j fails", async (response) => {
  scriptResponses(response);
  await expect(connectInstalledStorageProviderOAuth("pkg.a")).rejects.toThrow(
    "did not return an access token",
  );
});

test("listeners learn only of defaults that were saved", async () => {
  scriptResponses(new Response(null, { status: 500 }), { model: "saved" });
  const listener = vi.fn();
  onTestFinished(subscribeAccountDefaultsUpdates(listener));
  await expect(setAccountDefaults({})).rejects.toThrow();
  await setAccountDefaults({});
  expect(listener.mock.calls).toEqual([[{ model: "saved" }]]);
});
