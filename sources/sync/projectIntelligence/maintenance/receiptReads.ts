/** Reads receipts back: of one operation, of one session, or of one submitted message. */
import { assertRequestIdentity, captureRequestIdentity } from "@zanvo/zoda/host/http";
import { isAbortError } from "@zanvo/zoda/lib/abort";
import { isFilledText } from "@zanvo/zoda/lib/records";
import { filledText, requireValid } from "@zanvo/zoda/lib/schemas";
import { requestQuery } from "@zanvo/zoda/server/requestPath";
import { requestJson } from "@zanvo/zoda/server/requests";
import * as v from "valibot";
import { isNotFound } from "../identityRequests";
import { nullableText, pageSize } from "../valueSchemas";
import { maintenancePath } from "./paths";
import {
  INVALID_RECEIPT,
  type MaintenanceReceipt,
  type MaintenanceTarget,
  requireReceipt,
  targetSchema,
} from "./receipt";

/**
 * Three independent reads of maintenance receipts share one order: capture the request identity,
 * send the request, assert that identity again, and only then look at the body. Receipts in a body
 * pass through `requireReceipt` and are then compared with the ids the caller asked for, so a
 * well-formed answer about something else is refused. Reading a single operation turns a not-found
 * response into null, while the other two reads let request errors reach the caller.
 */
export interface MaintenanceHistoryOptions {
  readonly sessionId: string;
  readonly limit?: number;
  readonly cursor?: string | null;
}

export interface MaintenanceHistoryPage {
  readonly projectId: string;
  readonly items: readonly MaintenanceReceipt[];
  readonly nextCursor: string | null;
}

/**
 * `messageId` may be null while the status is pending; `readSubmission` refuses a found submission
 * without a filled one.
 */
export interface MaintenanceSubmission {
  readonly status: "pending" | "found";
  readonly sessionId: string;
  readonly localId: string;
  readonly messageId: string | null;
  readonly operations: readonly MaintenanceReceipt[];
  readonly appliedTargets: readonly MaintenanceTarget[];
  readonly truncated: boolean;
}

/** Null when the server knows no such operation. */
export async function fetchProjectIntelligenceMaintenanceOperation(
  projectId: string,
  operationId: string,
  signal?: AbortSignal,
): Promise<MaintenanceReceipt | null> {
  const identity = await captureRequestIdentity();
  let response: unknown;
  try {
    response = await requestJson(maintenancePath(projectId, "operations", operationId), { signal });
  } catch (error) {
    // An abort goes out before the identity assertion, so a cancelled caller sees the abort itself
    // and not a failure of that check.
    if (isAbortError(error)) throw error;
    // Another account's 404 says nothing about this account's operation.
    await assertRequestIdentity(identity);
    if (isNotFound(error)) return null;
    throw error;
  }
  await assertRequestIdentity(identity);
  const receipt = requireReceipt(response);
  // A receipt can be well formed and still belong to another operation: asking for op1 and
  // receiving op2 ends here.
  if (receipt.operationId !== operationId) throw new Error(INVALID_RECEIPT);
  return receipt;
}

export async function fetchProjectIntelligenceMaintenanceHistory(
  projectId: string,
  { sessionId, limit = 50, cursor }: MaintenanceHistoryOptions,
  signal?: AbortSignal,
): Promise<MaintenanceHistoryPage> {
  // Both arguments are checked before anything is captured or sent, so a bad limit or session
  // costs no request.
  requireValid(pageSize, limit, "The maintenance history limit must be between 1 and 100.");
  requireValid(filledText, sessionId, "A session is required to read maintenance history.");
  const identity = await captureRequestIdentity();
  const path =
    maintenancePath(projectId, "operations") + requestQuery({ limit, sessionId, cursor });
  const response = await requestJson(path, { signal });
  await assertRequestIdentity(identity);

  // The schema is built on each call because its literals are this call's account, project and
  // session. The operations stay unknown here, since `requireReceipt` checks them one by one
  // below.
  const pageSchema = v.object({
    accountId: v.literal(identity.accountId),
    projectId: v.literal(projectId),
    sessionId: v.literal(sessionId),
    operations: v.array(v.unknown()),
    nextCursor: nullableText,
  });
  const page = requireValid(
    pageSchema,
    response,
    "The project maintenance history response was not valid.",
  );
  const items = page.operations.map(requireReceipt);
  // A receipt without a source fails too, because undefined differs from the session id. This is
  // stricter than `readSubmission`, which lets a null source pass. One stray receipt refuses the
  // whole page.
  if (items.some(({ source }) => source?.sessionId !== sessionId)) {
    throw new Error("The project maintenance history response was outside the requested session.");
  }
  return { projectId, items, nextCursor: page.nextCursor };
}

export async function fetchProjectIntelligenceMaintenanceSubmission(
  projectId: string,
  sessionId: string,
  localId: string,
  signal?: AbortSignal,
): Promise<MaintenanceSubmission> {
  if (![projectId, sessionId, localId].every(isFilledText)) {
    throw new Error(
      "A project, session, and message identity are required to read maintenance receipts.",
    );
  }
  const identity = await captureRequestIdentity();
  const response = await requestJson(
    maintenancePath(projectId, "submissions", sessionId, localId),
    { signal },
  );
  await assertRequestIdentity(identity);
  return readSubmission(response, sessionId, localId);
}

/**
 * Checks the envelope first, then the receipts, then the targets, and last the rule that ties
 * `messageId` to the status. The literals make the response repeat the session and local id it was
 * asked about.
 */
function readSubmission(
  response: unknown,
  sessionId: string,
  localId: string,
): MaintenanceSubmission {
  const submissionSchema = v.object({
    status: v.picklist(["pending", "found"]),
    sessionId: v.literal(sessionId),
    localId: v.literal(localId),
    messageId: nullableText,
    operations: v.array(v.unknown()),
    appliedTargets: v.array(v.unknown()),
    truncated: v.boolean(),
  });
  const submission = requireValid(
    submissionSchema,
    response,
    "The project maintenance submission response was not valid.",
  );
  const { status, messageId } = submission;

  const operations = submission.operations.map(requireReceipt);
  // The message is compared only once the server has named one. With `messageId` null, a receipt
  // from the right session passes whatever its message; with "m1", a receipt from "m2" is foreign.
  const isForeign = ({ source }: MaintenanceReceipt): boolean =>
    source !== null &&
    (source.sessionId !== sessionId || (messageId !== null && source.messageId !== messageId));
  if (operations.some(isForeign)) {
    throw new Error(
      "The project maintenance submission included a receipt outside the requested message.",
    );
  }
  const appliedTargets = requireValid(
    v.array(targetSchema),
    submission.appliedTargets,
    "The project maintenance submission target was not valid.",
  );
  if (status === "found" && !isFilledText(messageId)) {
    throw new Error("The project maintenance submission message identity was not valid.");
  }
  // The spread keeps the plain members, and the two checked lists replace the unknown arrays of
  // the same names.
  return { ...submission, operations, appliedTargets };
}
