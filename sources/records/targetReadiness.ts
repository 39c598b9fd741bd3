/** Whether the place where a session or project runs can take work, and what to show when not. */
import type { ExecutionEnvironment } from "./executionEnvironment";
import type { Machine } from "./machine";
import { isMachineOnline } from "./machineRuntimeReaders";
import type { Session } from "./session";
import type { Workspace } from "./workspace";

/**
 * Several causes share a kind. "unavailable" stands for a workspace that is neither ready nor
 * preparing, an environment absent from the list, and an environment without a machine, so only
 * `reason` tells them apart.
 */
export type TargetNotReadyKind =
  "loading" | "unavailable" | "not-running" | "unhealthy" | "not-linked" | "offline";

/**
 * `ready` discriminates the union: the ids can be read only after it was tested true, `kind` and
 * `reason` only after false. `machineId` is null when readiness was decided without looking at a
 * machine.
 */
export type TargetReadiness =
  | {
      readonly ready: true;
      readonly executionEnvironmentId: string;
      readonly machineId: string | null;
    }
  | { readonly ready: false; readonly kind: TargetNotReadyKind; readonly reason: string };

export interface ExecutionEnvironmentSnapshotGate {
  readonly kind: "loading" | "hard";
  readonly message: string;
}

type WorkspaceTarget = Pick<Workspace, "state"> &
  Partial<Pick<Workspace, "lastError" | "executionEnvironmentId">>;

/**
 * The first failing check decides the result, so a workspace that is still preparing hides a
 * missing environment id. The order runs from the session's own data to the lists, which are read
 * last.
 */
export function getSessionTargetReadiness(
  session: Pick<Session, "executionEnvironmentId" | "executionTarget"> | null | undefined,
  workspace: WorkspaceTarget | null | undefined,
  machines: readonly Machine[],
  environments: readonly ExecutionEnvironment[],
  hostConnected?: boolean,
): TargetReadiness {
  if (!session) return notReady("loading", "Opening the chat…");
  // A missing workspace is passed over here, and the session is then judged by its environment
  // alone.
  if (workspace && workspace.state !== "ready") return workspaceNotReady(workspace);
  // An id of blanks trims to "" and is answered like a missing one, as "not-linked".
  const environmentId = session.executionEnvironmentId?.trim();
  if (!environmentId) {
    return notReady("not-linked", "No execution environment is linked to this session.");
  }
  // This must stay ahead of the host check and the list lookups: a browser sandbox is ready while
  // the host is disconnected and both lists are empty.
  if (session.executionTarget?.kind === "browser-sandbox") return ready(environmentId, null);
  // Only an explicit false stops here. An omitted `hostConnected` leaves the decision to the
  // machine list.
  if (hostConnected === false) {
    return notReady(
      "offline",
      "The paired execution host is reconnecting. Session history is still available.",
    );
  }
  return environmentReadiness(environmentId, machines, environments, "chat");
}

/** `readyEnvironmentId` names an environment that is known to be usable without a machine. */
export function getWorkspaceTargetReadiness(
  workspace: WorkspaceTarget | null | undefined,
  machines: readonly Machine[],
  environments: readonly ExecutionEnvironment[],
  readyEnvironmentId?: string | null,
): TargetReadiness {
  if (!workspace) return notReady("loading", "Opening the project…");
  if (workspace.state !== "ready") return workspaceNotReady(workspace);
  const environmentId = workspace.executionEnvironmentId?.trim();
  if (!environmentId) {
    return notReady("not-linked", "No execution environment is linked to this project.");
  }
  // `environmentId` is not empty at this point, so an undefined, null or blank
  // `readyEnvironmentId` cannot match it.
  if (environmentId === readyEnvironmentId?.trim()) return ready(environmentId, null);
  return environmentReadiness(environmentId, machines, environments, "project");
}

/** What to show instead of the readiness while the environment list itself is missing. */
export function getExecutionEnvironmentSnapshotGate(
  readiness: TargetReadiness,
  environments: readonly ExecutionEnvironment[],
  loading: boolean,
  message?: string | null,
): ExecutionEnvironmentSnapshotGate | null {
  // One entry in the list is enough to drop the gate; the caller then shows the reason in
  // `readiness`.
  if (readiness.ready || environments.length > 0) return null;
  if (loading) return { kind: "loading", message: "Loading the execution environment…" };
  // An empty message counts as no message and gives null.
  return message ? { kind: "hard", message } : null;
}

/** The machine's default sandbox, else the machine itself. */
export function preferredRunnableEnvironmentForMachine<Environment extends ExecutionEnvironment>(
  machineId: string,
  environments: readonly Environment[],
): Environment | null {
  // State and health are judged as in `environmentReadiness`, but whether the machine is online is
  // not looked at. A health status other than "unhealthy" passes.
  const runnable = environments.filter(
    (environment) =>
      environment.machineId === machineId &&
      environment.lifecycleState === "running" &&
      environment.healthStatus !== "unhealthy",
  );
  // A running sandbox that is not the default is never picked. With an unhealthy default sandbox
  // and a running host, the filter has removed the sandbox and the host is returned. Among equals
  // the first in the list wins.
  return (
    runnable.find(({ kind, isDefault }) => kind === "sandbox" && isDefault === true) ??
    runnable.find(({ kind }) => kind === "host") ??
    null
  );
}

function environmentReadiness(
  environmentId: string,
  machines: readonly Machine[],
  environments: readonly ExecutionEnvironment[],
  noun: "chat" | "project",
): TargetReadiness {
  const environment = environments.find(({ id }) => id === environmentId);
  if (!environment) {
    return notReady(
      "unavailable",
      `The execution details for this ${noun} could not be loaded. Its history is still available.`,
    );
  }
  const { name, lifecycleState } = environment;
  if (lifecycleState !== "running") {
    // Underscores become spaces because the state goes into a sentence for the user: "a_b" would
    // read "a b".
    const state = lifecycleState.replaceAll("_", " ");
    return notReady("not-running", `${name} is ${state}. Start or repair it, then try again.`);
  }
  if (environment.healthStatus === "unhealthy") {
    return notReady("unhealthy", `${name} is unhealthy. Repair it, then try again.`);
  }
  const machineId = environment.machineId?.trim();
  if (!machineId) {
    return notReady(
      "unavailable",
      `${name} is not attached to an execution host. Its history is still available.`,
    );
  }
  // The environment may name a machine that the list lacks; `isMachineOnline` then gets undefined
  // instead of a record.
  if (isMachineOnline(machines.find(({ id }) => id === machineId))) {
    return ready(environmentId, machineId);
  }
  return notReady(
    "offline",
    `The paired execution host for ${name} is offline. Session history is still available.`,
  );
}

/**
 * Expects a workspace whose state is not "ready", which both callers check first. A recorded
 * `lastError` replaces the waiting text in each state, "preparing" included.
 */
function workspaceNotReady(workspace: WorkspaceTarget): TargetReadiness {
  return notReady(
    workspace.state === "preparing" ? "loading" : "unavailable",
    workspace.lastError ?? "Waiting for the project folder to finish setting up…",
  );
}

function ready(executionEnvironmentId: string, machineId: string | null): TargetReadiness {
  return { ready: true, executionEnvironmentId, machineId };
}

function notReady(kind: TargetNotReadyKind, reason: string): TargetReadiness {
  return { ready: false, kind, reason };
}
