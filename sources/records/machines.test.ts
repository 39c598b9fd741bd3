/*
 * Checks the rules that turn plain machine, environment, session and workspace records into
 * answers: a runtime phase and summary, one record per computer, and whether a target can run
 * work. A test starts from a small valid record and overrides just the fields under study, so a
 * result can be traced to those fields. The shared fixtures are spread into new objects and not
 * changed, which lets the tests run in any order.
 */
import { describe, expect, test } from "vitest";
import type { ExecutionEnvironment } from "./executionEnvironment";
import type { Machine } from "./machine";
import {
  machineRuntimeSummary,
  machineRuntimeSupportsScreenCapture,
} from "./machineRuntimeReaders";
import { deriveMachineRuntimeState, normalizeMachineRuntimeState } from "./machineRuntimeState";
import { deduplicatePhysicalMachines } from "./physicalMachines";
import {
  getExecutionEnvironmentSnapshotGate,
  getSessionTargetReadiness,
  getWorkspaceTargetReadiness,
  preferredRunnableEnvironmentForMachine,
} from "./targetReadiness";

/**
 * The overrides are spread last, so a field passed as undefined erases its default instead of
 * keeping it. The activity time test depends on this.
 */
function machine(fields: Partial<Machine> = {}): Machine {
  return {
    id: "m1",
    seq: 1,
    createdAt: 1,
    updatedAt: 5,
    active: true,
    activeAt: 1,
    metadata: null,
    daemonState: {},
    ...fields,
  };
}

describe("runtime state", () => {
  // The status is matched without regard to case or outer spaces. "constructor" is also the name
  // of a property that plain objects inherit, so it must count as an unknown status and leave an
  // active machine ready. An inactive machine is unavailable whatever its status says.
  test.each([
    [true, undefined, "ready"],
    [true, " STARTING ", "booting"],
    [true, "constructor", "ready"],
    [true, "failed", "error"],
    [false, "ready", "unavailable"],
  ])("active %s with status %s is %s", (active, status, phase) => {
    expect(deriveMachineRuntimeState(machine({ active, daemonState: { status } })).phase).toBe(
      phase,
    );
  });

  // The same machine without a stored state would be ready, as the first row above shows. The time
  // 5 is the machine's own updatedAt, since the stored state has none.
  test("a stored state wins over the daemon state, even an empty one", () => {
    expect(deriveMachineRuntimeState({ ...machine(), runtimeState: {} })).toEqual({
      kind: "unknown",
      phase: "unknown",
      updatedAt: 5,
    });
  });

  test("capabilities come from a contract of the known version only", () => {
    const derive = (contractVersion: string) =>
      deriveMachineRuntimeState(
        machine({
          daemonState: {
            screen_url: " http://screen ",
            capabilityContract: {
              contractVersion,
              capabilities: [
                { id: "pty.session", available: true },
                { id: "filesystem.list", available: true },
                { id: "screen.capture", available: false, reason: " no display " },
              ],
            },
          },
        }),
      );
    const state = derive("zanvo.machine.v1");
    // One available file operation is not enough for `files`, while "pty.session" alone gives
    // `terminal`. Reasons lose their outer spaces.
    expect(state.capabilities).toMatchObject({
      terminal: true,
      files: false,
      screen: false,
      operationReasons: { "screen.capture": "no display" },
    });
    // This holds although `capabilities.screen` is false, so the two answers are not
    // interchangeable.
    expect(machineRuntimeSupportsScreenCapture(state)).toBe(true);
    // The capabilities object must still exist: the optional chain would otherwise give undefined,
    // which does not equal an empty object.
    expect(derive("zanvo.machine.v2").capabilities?.operations).toEqual({});
  });

  // The percent is a fraction: 0.426 becomes 42.6 and is rounded to 43. One that is not a number
  // is left out, but the phase keeps its text.
  test.each([
    [{ phase: "downloading", progress: { percent: 0.426 } }, "Downloading runtime (43%)"],
    [{ phase: "downloading", progress: { percent: "half" } }, "Downloading runtime"],
    [{ phase: "error", lastError: " Disk full " }, "Disk full"],
    [{ phase: "error", message: "Restarting" }, "Restarting"],
    [{ phase: "sleeping" }, null],
  ])("%j is summarized as %s", (stored, summary) => {
    expect(machineRuntimeSummary(normalizeMachineRuntimeState(stored))).toBe(summary);
  });
});

// "online" replaces "recent" despite its earlier activity, 2 against 9. Setting an existing Map
// key keeps its place, so it stays ahead of "other". Records without metadata are told apart by
// their own ids.
test("of one computer's records the online one is kept, at the first one's position", () => {
  const metadata = { hostInstanceId: "h" };
  const kept = deduplicatePhysicalMachines([
    machine({ id: "recent", metadata, active: false, activeAt: 9 }),
    machine({ id: "other" }),
    machine({ id: "online", metadata, activeAt: 2 }),
    machine({ id: "older", metadata }),
    machine({ id: "unrelated" }),
  ]);
  expect(kept.map(({ id }) => id)).toEqual(["online", "other", "unrelated"]);
});

test("a record without an activity time counts with its last change, else its creation", () => {
  const metadata = { hostInstanceId: "h" };
  const of = (id: string, times: Partial<Machine>) =>
    machine({ id, metadata, activeAt: undefined, updatedAt: undefined, ...times });
  // The times 3, 4 and 5 run against the ids, because a tie goes to the greater id: if the times
  // were ignored, "c" would win.
  const records = [of("c", { createdAt: 3 }), of("b", { updatedAt: 4 }), of("a", { activeAt: 5 })];
  const keptOf = (machines: Machine[]) => deduplicatePhysicalMachines(machines)[0]?.id;
  // The second list starts with the expected winner, so a later record must not replace it merely
  // by coming last. `slice` makes a copy, which keeps `reverse` from reordering `records`.
  expect([keptOf(records), keptOf(records.slice(0, 2).reverse())]).toEqual(["a", "b"]);
});

describe("target readiness", () => {
  const environment: ExecutionEnvironment = {
    id: "e1",
    name: "Box",
    kind: "host",
    lifecycleState: "running",
    machineId: "m1",
  };
  const session = { executionEnvironmentId: " e1 " };

  // An environment with a blank machine id is unavailable, while one that names a machine absent
  // from the list is offline.
  test.each([
    [{}, { ready: true, executionEnvironmentId: "e1", machineId: "m1" }],
    [{ id: "e2" }, { kind: "unavailable" }],
    [
      { lifecycleState: "needs_a_repair" },
      { reason: "Box is needs a repair. Start or repair it, then try again." },
    ],
    [{ healthStatus: "unhealthy" }, { kind: "unhealthy" }],
    [{ machineId: " " }, { kind: "unavailable" }],
    [{ machineId: "unknown" }, { kind: "offline" }],
  ])("an environment with %j gives %j", (fields, expected) => {
    expect(
      getSessionTargetReadiness(session, null, [machine()], [{ ...environment, ...fields }]),
    ).toMatchObject(expected);
  });

  test("the workspace and the connection are checked before the environment", () => {
    const workspace = {
      state: "preparing",
      lastError: null,
      executionEnvironmentId: "e1",
    } as const;
    expect(getSessionTargetReadiness(session, workspace, [], [], false)).toMatchObject({
      kind: "loading",
    });
    expect(
      getSessionTargetReadiness(session, null, [machine()], [environment], false),
    ).toMatchObject({ kind: "offline" });
    // A ready workspace passes even when its environment is not in the list; the machine is then
    // null.
    expect(
      getWorkspaceTargetReadiness({ ...workspace, state: "ready" }, [], [], "e1"),
    ).toMatchObject({ ready: true, machineId: null });
  });

  test("a session or project needs an environment, but a browser sandbox needs no host", () => {
    // The connection is down and both lists are empty, so a missing link must be noticed before
    // the connection is looked at.
    const readinessOf = (target: Parameters<typeof getSessionTargetReadiness>[0]) =>
      getSessionTargetReadiness(target, null, [], [], false);
    expect(readinessOf({ executionEnvironmentId: " " })).toMatchObject({ kind: "not-linked" });
    expect(readinessOf({ ...session, executionTarget: { kind: "browser-sandbox" } })).toEqual({
      ready: true,
      executionEnvironmentId: "e1",
      machineId: null,
    });
    expect(getWorkspaceTargetReadiness({ state: "ready" }, [], [], "")).toMatchObject({
      kind: "not-linked",
    });
  });

  test("a missing environment list is reported instead of the readiness", () => {
    const workspace = { state: "ready", lastError: null, executionEnvironmentId: "e1" } as const;
    const gate = (environments: ExecutionEnvironment[], loading: boolean, message?: string) =>
      getExecutionEnvironmentSnapshotGate(
        getWorkspaceTargetReadiness(workspace, [], environments),
        environments,
        loading,
        message,
      );
    // Loading takes precedence over the message, which is reported once loading has ended with an
    // empty list. A filled list lifts the gate even during loading.
    expect(gate([], true, "Offline.")?.kind).toBe("loading");
    expect(gate([], false, "Offline.")).toEqual({ kind: "hard", message: "Offline." });
    expect(gate([environment], true)).toBeNull();
  });

  test("the default sandbox is preferred while it is healthy", () => {
    // The sandbox comes second in the lists, so being first cannot explain the choice. It shares
    // its id with the host environment, and `toBe` tells the two objects apart.
    const sandbox = { ...environment, kind: "sandbox", isDefault: true };
    expect(preferredRunnableEnvironmentForMachine("m1", [environment, sandbox])).toBe(sandbox);
    expect(preferredRunnableEnvironmentForMachine("m2", [environment, sandbox])).toBeNull();
    expect(
      preferredRunnableEnvironmentForMachine("m1", [
        environment,
        { ...sandbox, healthStatus: "unhealthy" },
      ]),
    ).toBe(environment);
  });
});
