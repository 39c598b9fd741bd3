/** Requests to the agent that runs a session. */
import { asRecord, nullableString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import type { HostContext } from "../hostContext";
import { jsonRequest } from "../syncClient/wireValues";
import { getSessionMachineId } from "./sessionRuntime";

export interface AgentVerdict {
  readonly ok: boolean;
  readonly error: string | null;
}

export function agentRequest(
  context: HostContext,
  sessionId: string,
  route: "abort" | "permission-mode" | "permission/answer",
  fields: UnknownRecord = {},
): [path: string, init: RequestInit] {
  const body = { ...fields, machine_id: getSessionMachineId(context, sessionId) };
  return [`${requestPath`/v1/agent-sessions/${sessionId}`}/${route}`, jsonRequest("POST", body)];
}

/** Fails closed: a body without JSON (null here), such as a proxy's error page, accepts nothing. */
export function readAgentVerdict(body: unknown): AgentVerdict {
  const { ok, error } = asRecord(body);
  return { ok: body !== null && ok !== false, error: nullableString(error) || null };
}
