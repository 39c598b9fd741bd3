import { createRoutedHost } from "@zanvo/zoda/codeHost/testing/routedHost";
import { afterEach, expect, test } from "vitest";
import { clearDefaultZanvoZodaHost } from "./defaultHost";
import {
  captureOwner,
  currentReadOwnerScope,
  readOwnerScopeKey,
  sameReadOwnerScope,
} from "./readOwnerScope";
import {
  defaultCwdForTargetMode,
  labelForTargetMode,
  resolveTargetRuntimeForMachine,
  resolveTargetRuntimeForSession,
  TARGET_OPERATION_SESSION_START,
  targetModeForMachineId,
} from "./targetOperations";
import { setTestHost, type TestHost } from "./testing/testHost";

afterEach(() => clearDefaultZanvoZodaHost());

test.each<[string, "current" | "same account" | "gone", (host: TestHost) => unknown]>([
  ["a store change", "current", (host) => host.store.getSnapshot().setDataReady(false)],
  ["a copy of its ui", "current", (host) => Object.assign(host, { ui: { ...host.ui } })],
  ["clearing its data", "same account", (host) => host.store.getSnapshot().clearAccountData()],
  ["a copy of its api", "same account", (host) => Object.assign(host, { api: { ...host.api } })],
  [
    "a new local state scope",
    "same account",
    (host) => Object.assign(host, { ui: { ...host.ui, localStateScopeId: "x" } }),
  ],
  ["signing out", "gone", (host) => Object.assign(host, { ui: {} })],
  ["another default host", "gone", () => setTestHost()],
])("after %s, a captured owner is: %s", (_name, expected, change) => {
  const host = setTestHost();
  const owner = captureOwner();
  change(host);
  expect([owner.isCurrent(), owner.isSameAccount()]).toEqual([
    expected === "current",
    expected !== "gone",
  ]);
});

test.each([
  { accountId: "other" },
  { serverUrl: "https://other.example" },
  { runtimeEpoch: 1 },
  { hostScopeId: "other" },
])("%j alone makes another scope, with another key", (difference) => {
  const scope = currentReadOwnerScope(setTestHost());
  const other = { ...scope, ...difference };
  expect(sameReadOwnerScope(scope, other)).toBe(false);
  expect(readOwnerScopeKey(other)).not.toBe(readOwnerScopeKey(scope));
});

test("two hosts of one account have different scopes", () => {
  expect(
    sameReadOwnerScope(currentReadOwnerScope(setTestHost()), currentReadOwnerScope(setTestHost())),
  ).toBe(false);
});

test("the target runtime serves only supported operations of its own environment", async () => {
  const targetRuntime = { embeddedTarget: { executionEnvironmentId: "e1", machineId: "m1" } };
  const { store } = setTestHost({ targetRuntime });
  store.getSnapshot().applySessions([{ id: "s", executionEnvironmentId: " e1 " }]);
  const resolve = (operation: string, environmentId?: string) =>
    resolveTargetRuntimeForSession("s", operation, environmentId);
  expect(await resolve(TARGET_OPERATION_SESSION_START)).toBeNull();

  store.getSnapshot().applyMachines([{ id: "m1", metadata: { platform: "browser" } }]);
  expect(await resolve(TARGET_OPERATION_SESSION_START)).toBe(targetRuntime);
  expect(await resolve("screen.capture")).toBeNull();
  expect(await resolve(TARGET_OPERATION_SESSION_START, "")).toBeNull();
  expect(await resolve(TARGET_OPERATION_SESSION_START, "e2")).toBeNull();
  expect(["m1", "m2"].map(targetModeForMachineId)).toEqual(["embedded", "userMachine"]);
});

test("a machine that the store lacks is looked up in the host's list", async () => {
  const { host } = createRoutedHost({
    "GET /v1/machines": [{ id: "m1", active: true, metadata: { platform: "browser" } }],
  });
  const targetRuntime = {};
  const resolve = (machineId: string) =>
    resolveTargetRuntimeForMachine(machineId, TARGET_OPERATION_SESSION_START, {
      ...host,
      targetRuntime,
    });
  expect(await resolve("m1")).toBe(targetRuntime);
  expect(await resolve("m2")).toBeNull();
});

test("target modes work without any host", () => {
  const mode = targetModeForMachineId(undefined);
  expect([labelForTargetMode(mode), defaultCwdForTargetMode(mode)]).toEqual(["User machine", "~"]);
});
