/** Lists, chooses, creates and changes the places where sessions run. */
import { asArray, asRecord, isOneOf, nullableString, trimmedOrNull } from "@zanvo/zoda/lib/records";
import { actionPath } from "@zanvo/zoda/lib/urlPath";
import type { ExecutionEnvironment } from "@zanvo/zoda/records/executionEnvironment";
import { executionEnvironmentPath, executionEnvironmentsPath } from "@zanvo/zoda/server/apiPaths";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { requestJson } from "@zanvo/zoda/server/requests";

export const WORKFLOW_RUNTIME_APPLICATION_ID = "app.zanvo-workflow-runtime";
export const ENVIRONMENT_UNAVAILABLE_MESSAGE =
  "The workspace execution environment is unavailable.";

/**
 * `as const` keeps the three literals, so the guard below can narrow to their union. A kind added
 * here widens both the run-time check and the type.
 */
export const knownExecutionEnvironmentKinds = ["host", "sandbox", "browser"] as const;

export interface ExecutionEnvironmentTarget {
  readonly executionEnvironmentId: string;
  readonly machineId: string | null;
}

/** A kind that this client does not know passes, so that a newer server's list stays usable. */
export function decodeExecutionEnvironmentKind(value: unknown): string {
  // The limit applies to the trimmed text: 80 characters pass, 81 throw, and so does a value with
  // no text. The throw leaves the `map` in listExecutionEnvironments, so one entry with a bad kind
  // fails the whole list.
  const kind = trimmedOrNull(value);
  if (kind === null || kind.length > 80) throw new Error("invalid_execution_environment_kind");
  return kind;
}

export function isKnownExecutionEnvironmentKind(
  value: unknown,
): value is (typeof knownExecutionEnvironmentKinds)[number] {
  return isOneOf(knownExecutionEnvironmentKinds, value);
}

export async function listExecutionEnvironments(): Promise<ExecutionEnvironment[]> {
  const { executionEnvironments } = asRecord(await requestJson(executionEnvironmentsPath()));
  return asArray(executionEnvironments).map(readEnvironment);
}

function readEnvironment(value: unknown): ExecutionEnvironment {
  const entry = asRecord(value);
  // The spread comes first so that the four checked members win over the raw ones. Everything
  // else, `machineId` and `isDefault` included, passes as the server sent it, which is why later
  // code puts `machineId` through trimmedOrNull.
  return {
    ...entry,
    id: nullableString(entry.id) ?? "",
    name: nullableString(entry.name) ?? "",
    kind: decodeExecutionEnvironmentKind(entry.kind),
    lifecycleState: nullableString(entry.lifecycleState) ?? "",
  };
}

/** A sandbox is chosen only when it is the preferred or the default one. */
export function preferredExecutionEnvironmentForMachine(
  environments: readonly ExecutionEnvironment[],
  machineId: string,
  preferredId?: string | null,
): ExecutionEnvironment | null {
  // Browsers and unknown kinds are listed but drop out here. A preferred environment that is
  // stopped or belongs to another machine drops out too, so its id then matches nothing below.
  const candidates = environments.filter(
    (environment) =>
      environment.machineId === machineId &&
      environment.lifecycleState === "running" &&
      isOneOf(["sandbox", "host"], environment.kind),
  );
  // The order decides: preferred id, default sandbox, first host. With a host h1 and a sandbox s1
  // that is not the default, no preference gives h1 and a preference for s1 gives s1. With s1
  // alone and no preference the result is null.
  return (
    candidates.find(({ id }) => id === preferredId) ??
    candidates.find(({ kind, isDefault }) => kind === "sandbox" && isDefault) ??
    candidates.find(({ kind }) => kind === "host") ??
    null
  );
}

export function executionEnvironmentMachineId(
  environments: readonly ExecutionEnvironment[],
  id: string | null | undefined,
): string | null {
  // Null can mean that no entry has this id or that the entry names no machine; the caller cannot
  // tell which.
  const wanted = trimmedOrNull(id);
  return trimmedOrNull(environments.find((environment) => environment.id === wanted)?.machineId);
}

/**
 * A blank id rejects before any request is sent. Otherwise the list is fetched anew, and an id
 * that is not in it rejects with the shared message. The lifecycle state is not looked at, so an
 * environment that is not running still resolves.
 */
export async function resolveExecutionEnvironmentTarget(
  id: string | null | undefined,
): Promise<ExecutionEnvironmentTarget> {
  const executionEnvironmentId = trimmedOrNull(id);
  if (executionEnvironmentId === null) {
    throw new Error(
      "This workspace has no execution environment. Choose one before starting work.",
    );
  }
  const environment = (await listExecutionEnvironments()).find(
    (entry) => entry.id === executionEnvironmentId,
  );
  if (!environment) throw new Error(ENVIRONMENT_UNAVAILABLE_MESSAGE);
  return { executionEnvironmentId, machineId: trimmedOrNull(environment.machineId) };
}

export async function createExecutionEnvironment(
  machineId: string,
  body: unknown = {},
): Promise<unknown> {
  // The `requestPath` tag encodes the id as one segment, so "a/b" is sent as "a%2Fb". Without a
  // `body` argument an empty JSON object is sent.
  return requestJson(
    requestPath`/v1/machines/${machineId}/execution-environments`,
    withJson("POST", body),
  );
}

export async function renameExecutionEnvironment(id: string, name: string): Promise<unknown> {
  return requestJson(executionEnvironmentPath(id), withJson("PATCH", { name }));
}

export async function mutateExecutionEnvironment(
  id: string,
  action: string,
  body: unknown = {},
): Promise<unknown> {
  return requestJson(
    `${executionEnvironmentPath(id)}/${actionPath(action)}`,
    withJson("POST", body),
  );
}
