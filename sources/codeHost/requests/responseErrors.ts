/** Words the failure of a JSON request. */
import { asRecord, firstString, isOneOf } from "@zanvo/zoda/lib/records";
import { ZODA_MACHINE_RPC_OPERATIONS } from "../machineOperations/machineRpc";
import { isAbsoluteHttpUrl } from "./serverUrl";

/** Callers tell these failures apart by `status` and `zoda`. */
export type HostRequestError = Error & { readonly status: number; readonly zoda?: string };

/**
 * Text and body come from the same response. The text is kept because it is the only detail left
 * when the body is not JSON.
 */
export interface JsonResponse {
  readonly ok: boolean;
  readonly status: number;
  readonly text: string;
  /** Null when the text is empty or not JSON. */
  readonly body: unknown;
}

/**
 * Without a zoda value the property is left off entirely, not set to undefined.
 */
export function requestError(message: string, status: number, zoda?: string): HostRequestError {
  return Object.assign(new Error(message), { status }, zoda === undefined ? {} : { zoda });
}

export function failedResponseError(
  path: string,
  { status, text, body }: JsonResponse,
): HostRequestError {
  // Tested first, since an empty 404 would otherwise be worded as just "HTTP 404".
  const routeMissing = serverRouteMissingMessage(path, status, body);
  if (routeMissing) return requestError(routeMissing, status, "machine_rpc_route_not_found");
  // Null is folded into undefined, so it does not become the string "null". Other values are
  // turned into text, as 7 into "7".
  const zoda = asRecord(body).zoda ?? undefined;
  return requestError(
    responseErrorDetail(body, text, status),
    status,
    zoda === undefined ? undefined : String(zoda),
  );
}

/**
 * A JSON object with neither field falls back to its raw text, and blank text to the status.
 */
export function responseErrorDetail(body: unknown, text: string, status: number): string {
  const { message, error } = asRecord(body);
  return firstString(message, error) ?? (text.trim() || `HTTP ${status}`);
}

/** A 404 without a JSON body comes from a server too old to know the route. Null otherwise. */
export function serverRouteMissingMessage(
  path: string,
  status: number,
  body: unknown,
): string | null {
  if (status !== 404 || body !== null) return null;
  // Both forms are reduced to the bare path: "/v1/machines/m/read-file?x" yields the operation
  // "read-file".
  const route =
    isAbsoluteHttpUrl(path) && URL.canParse(path)
      ? new URL(path).pathname
      : path.replace(/\?.*/s, "");
  // Exactly one segment may follow the machine id, so deeper paths keep the ordinary wording.
  const operation = /^\/v1\/machines\/[^/]+\/([^/]+)$/.exec(route)?.[1];
  if (isOneOf(ZODA_MACHINE_RPC_OPERATIONS, operation)) {
    return `This Zanvo server does not expose target-machine RPC routes yet. Deploy or restart zanvo-server with /v1/machines/:machineId/{${ZODA_MACHINE_RPC_OPERATIONS.join(",")}}, then try again.`;
  }
  if (route === "/v1/agent-sessions/launch-witnesses") {
    return "This Zanvo server does not expose code launch witness routes yet. Deploy or restart zanvo-server with /v1/agent-sessions/launch-witnesses, then try again.";
  }
  return null;
}
