/** The pieces that all requests of the workflow designer's session have in common. */
import { discardResponseBody } from "@zanvo/zoda/host/discardResponseBody";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { asRecord, nullableString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { pathSegment } from "@zanvo/zoda/lib/urlPath";
import { withWorkflowCreatorRequestDeadline } from "./requestDeadline";

export const WORKFLOW_APPLICATION_ID = "app.zanvo-workflow-designer";
export const WORKFLOW_REVOKE_TIMEOUT_MS = 2200;
export const ACTIVATIONS_PATH = "/v1/workflow-creator/activations";

/** The designer's requests carry its own tokens, never the account's cookies. */
export const WITHOUT_CREDENTIALS = {
  credentials: "omit",
  cache: "no-store",
  redirect: "error",
} as const;

export interface JsonReply {
  readonly ok: boolean;
  readonly status: number;
  /** Empty when the body is not a JSON object. */
  readonly body: UnknownRecord;
}

export function activationPath(id: string, action: "redeem" | "close" | "close-from-code"): string {
  return `${ACTIVATIONS_PATH}/${pathSegment(id)}/${action}`;
}

export function jsonPost(body: object, headers: Record<string, string> = {}): RequestInit {
  return {
    method: "POST",
    headers: { Accept: "application/json", "Content-Type": "application/json", ...headers },
    body: JSON.stringify(body),
  };
}

export async function readJsonReply(response: Response): Promise<JsonReply> {
  const body: unknown = await response.json().catch(() => null);
  return { ok: response.ok, status: response.status, body: asRecord(body) };
}

export async function fetchWorkflowCreatorAuthJson(
  fetchImpl: FetchFunction,
  url: string,
  init: RequestInit,
): Promise<JsonReply> {
  return readJsonReply(await fetchImpl(url, { ...init, ...WITHOUT_CREDENTIALS }));
}

export function responseError(prefix: string, { status, body }: JsonReply): Error {
  const detail = nullableString(body.message) ?? nullableString(body.error) ?? `HTTP ${status}`;
  return new Error(`${prefix}: ${detail}`);
}

/** An activation that the server no longer knows (404) counts as revoked. */
export function assertRevoked(response: Response, subject: string): void {
  void discardResponseBody(response);
  if (response.ok || response.status === 404) return;
  throw new Error(`${subject} could not be revoked (HTTP ${response.status}).`);
}

/** Revokes an activation with the account's own authorization. */
export async function closeActivationFromCode(
  authorizedFetch: FetchFunction,
  activationId: string,
  headers?: Record<string, string>,
): Promise<void> {
  const path = activationPath(activationId, "close-from-code");
  const response = await withWorkflowCreatorRequestDeadline(
    (signal) => authorizedFetch(path, { method: "POST", cache: "no-store", headers, signal }),
    { timeoutMs: WORKFLOW_REVOKE_TIMEOUT_MS, timeoutMessage: "Flow session revocation timed out." },
  );
  assertRevoked(response, "Flow session");
}
