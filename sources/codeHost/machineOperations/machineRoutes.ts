/** Sends machine operations through the code server. */
import { linkAbort, raceWithSignal } from "@zanvo/zoda/lib/abort";
import { asRecord, firstString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import type { MachineControlContext } from "@zanvo/zoda/records/machineFiles";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { type HostContext, prepareAsOwner } from "../hostContext";
import { jsonRequest } from "../syncClient/wireValues";
import { type MachineRpcOperation, machineTransportError } from "./machineRpc";

const FILE_DEADLINE_MS = 30_000;

/** `capability` names what a host without a server cannot do, for example "file reading". */
export function requireServer(context: HostContext, capability: string): void {
  if (!context.serverPersistence) throw machineTransportError(capability);
}

export function machineRoute(
  machineId: string,
  operation: MachineRpcOperation | "control-context",
): string {
  return requestPath`/v1/machines/${machineId}/${operation}`;
}

export function postToMachine(
  context: HostContext,
  machineId: string,
  operation: MachineRpcOperation,
  body: object,
): Promise<unknown> {
  return context.api.fetchJson(machineRoute(machineId, operation), jsonRequest("POST", body));
}

/** For reads that a screen waits on: an unreachable machine must not leave it loading forever. */
export async function fetchMachineFileJson(
  context: HostContext,
  machineId: string,
  operation: "list-directory" | "read-file",
  body: object,
): Promise<unknown> {
  const { signal, release } = linkAbort([], {
    milliseconds: FILE_DEADLINE_MS,
    reason: () => new Error("The machine did not answer within 30 seconds."),
  });
  try {
    const request = { ...jsonRequest("POST", body), signal };
    return await raceWithSignal(
      context.api.fetchJson(machineRoute(machineId, operation), request),
      signal,
    );
  } finally {
    release();
  }
}

/** Never cached: the server authorizes every operation anew. */
export async function fetchControlContext(
  context: HostContext,
  machineId: string,
): Promise<MachineControlContext> {
  return readControlContext(
    await prepareAsOwner(context, () =>
      context.api.fetchJson(machineRoute(machineId, "control-context"), jsonRequest("POST", {})),
    ),
  );
}

export function readControlContext(body: unknown): MachineControlContext {
  const record = asRecord(body);
  if (typeof record.root !== "string")
    throw new Error("The server did not authorize a project root on this machine.");
  return {
    ...record,
    root: record.root,
    sessionId: firstString(record.sessionId),
    projectId: firstString(record.projectId),
  };
}

/** A machine reports a failure inside a successful response, by `ok` or by `success`. */
export function reportsFailure(body: UnknownRecord): boolean {
  return body.ok === false || body.success === false;
}

/** The response as a record; throws the machine's error, else the fallback, when it reports one. */
export function successfulResponse(body: unknown, fallback: string): UnknownRecord {
  const record = asRecord(body);
  if (reportsFailure(record)) throw machineError(record, fallback);
  return record;
}

export function machineError(body: UnknownRecord, fallback: string): Error {
  return new Error(firstString(body.error) || fallback);
}
