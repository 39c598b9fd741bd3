/** Sends maintenance operations. A conflict, a rejection or a missing item is a receipt, not an error. */
import { assertRequestIdentity, captureRequestIdentity } from "@zanvo/zoda/host/http";
import { readJsonWithin } from "@zanvo/zoda/lib/responseBody";
import { HttpResponseError, httpFailureMessage } from "@zanvo/zoda/server/httpResponseError";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { requestOk } from "@zanvo/zoda/server/requests";
import { type MaintenanceOperationRequest, validateOperationRequest } from "./operationRequest";
import { maintenancePath } from "./paths";
import { INVALID_RECEIPT, isReceipt, type MaintenanceReceipt } from "./receipt";

/**
 * Posts one maintenance operation and turns the response into a receipt. The request is validated
 * before the identity is captured, the body is read within a byte limit, and `readReceipt` then
 * matches the receipt with the request and the HTTP status. An undo takes the same path with an
 * action of its own. A failure status that carries a fitting receipt yields that receipt; without
 * one it becomes an `HttpResponseError`.
 */
const MAXIMUM_RESPONSE_BYTES = 65_536;

/**
 * The keys are the outcomes of `readJsonWithin` other than "parsed", so the outcome itself picks
 * the message.
 */
const UNREADABLE_BODY = {
  oversized: "The project maintenance response exceeded its size limit.",
  "no-body": "The project maintenance response was empty.",
  malformed: "The project maintenance response was not valid JSON.",
};

/**
 * The ranges overlap: 404 fits both rejected and not_found, and 202 fits both applied and
 * in_progress. The code can therefore only confirm the status in the receipt, not replace it.
 */
const FITS_HTTP_STATUS: Record<MaintenanceReceipt["status"], (status: number) => boolean> = {
  applied: (status) => status >= 200 && status <= 299,
  in_progress: (status) => status === 202,
  conflict: (status) => status === 409,
  rejected: (status) => status === 400 || status === 404 || status === 422,
  not_found: (status) => status === 404,
};

export interface MaintenanceUndoRequest extends Omit<MaintenanceOperationRequest, "action"> {
  readonly workItemId: string;
  readonly targetOperationId: string;
}

/** Never retries. After an error the write may have been applied: read its receipt by operation id. */
export async function submitProjectIntelligenceMaintenanceOperation(
  projectId: string,
  request: MaintenanceOperationRequest,
  signal?: AbortSignal,
): Promise<MaintenanceReceipt> {
  validateOperationRequest(projectId, request);
  const identity = await captureRequestIdentity();
  const response = await requestOk(
    maintenancePath(projectId, "operations"),
    withJson("POST", request, signal),
  );
  const body = await readJsonWithin(response, MAXIMUM_RESPONSE_BYTES);
  // Asserted before the outcome is examined, so a changed identity is reported ahead of an
  // unreadable body.
  await assertRequestIdentity(identity);
  if (body.outcome !== "parsed") throw new Error(UNREADABLE_BODY[body.outcome]);
  return readReceipt(body.value, response, request);
}

export function undoProjectIntelligenceMaintenanceOperation(
  projectId: string,
  { operationId, expectedRevision, source, workItemId, targetOperationId }: MaintenanceUndoRequest,
  signal?: AbortSignal,
): Promise<MaintenanceReceipt> {
  // Both ids go into the action rather than the top level of the request. `operationId` names the
  // undo itself, and `targetOperationId` the operation to be undone.
  const action = { type: "work.undo", workItemId, targetOperationId } as const;
  return submitProjectIntelligenceMaintenanceOperation(
    projectId,
    { operationId, expectedRevision, source, action },
    signal,
  );
}

function readReceipt(
  body: unknown,
  { ok, status, statusText }: Response,
  request: MaintenanceOperationRequest,
): MaintenanceReceipt {
  if (!isReceipt(body)) {
    // Success without a receipt is an invalid answer; a failure without one is an ordinary HTTP
    // error, whose message is built from the body.
    if (ok) throw new Error(INVALID_RECEIPT);
    throw new HttpResponseError(
      status,
      null,
      httpFailureMessage(status, statusText, JSON.stringify(body)),
    );
  }
  if (body.operationId !== request.operationId) throw new Error(INVALID_RECEIPT);

  // An id that the request leaves unset is not compared, and a receipt without a source skips both
  // comparisons.
  const differs = (key: "sessionId" | "messageId") =>
    request.source[key] && body.source?.[key] !== request.source[key];
  if (body.source && (differs("sessionId") || differs("messageId"))) {
    throw new Error("The project maintenance receipt was outside the requested source.");
  }
  if (!FITS_HTTP_STATUS[body.status](status)) {
    throw new Error(`The project maintenance response status ${status} did not match its receipt.`);
  }
  return body;
}
