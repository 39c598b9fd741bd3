/** Reads a Workbench task's safety view, and pauses or stops exactly the attempt that the user saw. */
import {
  assertRequestIdentity,
  captureRequestIdentity,
  type RequestIdentity,
} from "@zanvo/zoda/host/http";
import { isFilledText } from "@zanvo/zoda/lib/records";
import { count, filledText, filledTextUpTo, positiveCount } from "@zanvo/zoda/lib/schemas";
import {
  privateControlTaskExecution,
  privateGetTaskSafety,
} from "@zanvo/zoda/server/privateOperations/facade";
import * as v from "valibot";
import {
  controlActionSchema,
  executionControlSchema,
  isSafetyOfTask,
  isWorkbenchTaskSafetyView,
  type WorkbenchTaskSafetyView,
} from "./projectIntelligence/execution/taskSafety";

export {
  type ControlAvailability,
  isWorkbenchTaskExecutionControl,
  isWorkbenchTaskSafetyEntry,
  isWorkbenchTaskSafetyView,
  type TaskCostCoverage,
  type WorkbenchTaskControlTarget,
  type WorkbenchTaskExecutionControl,
  type WorkbenchTaskSafetyEntry,
  type WorkbenchTaskSafetyState,
  type WorkbenchTaskSafetyView,
} from "./projectIntelligence/execution/taskSafety";

/**
 * The revision, owner and attempt that the user saw, sent along so that the action applies to
 * nothing newer. The owner epoch may be null but has to be given.
 */
const requestSchema = v.object({
  action: controlActionSchema,
  expectedRevision: positiveCount,
  expectedOwnerSessionId: filledText,
  expectedOwnerEpoch: v.nullable(count),
  expectedAttemptId: filledText,
  operationId: filledTextUpTo(128),
});

/**
 * A well-formed result is not yet a confirmation: confirms still has to tie it to the request.
 */
const resultSchema = v.object({
  zoda: v.literal("accepted"),
  revision: count,
  replayed: v.boolean(),
  control: executionControlSchema,
});

export type WorkbenchTaskControlRequest = v.InferOutput<typeof requestSchema>;
export type WorkbenchTaskControlResult = v.InferOutput<typeof resultSchema>;

/** Pass an `identity` to bind several calls to one account and server. */
export async function getWorkbenchTaskSafety(
  projectId: string,
  workItemId: string,
  accountId: string,
  signal?: AbortSignal,
  identity?: RequestIdentity,
): Promise<WorkbenchTaskSafetyView> {
  if (![projectId, workItemId, accountId].every(isFilledText))
    throw new Error("An account, project and task are required.");
  // The lookup runs inside asAccount, so it is bound to one identity from start to end.
  const view = await asAccount(accountId, identity, (bound) =>
    privateGetTaskSafety(bound, projectId, workItemId, signal),
  );
  // The first check establishes the shape, and the second that the view is of this project and
  // task.
  if (isWorkbenchTaskSafetyView(view) && isSafetyOfTask(view, projectId, workItemId)) return view;
  throw new Error("The task safety response is invalid.");
}

/** Sends the request once and never repeats it. */
export async function controlWorkbenchTask(
  projectId: string,
  workItemId: string,
  accountId: string,
  request: WorkbenchTaskControlRequest,
  signal?: AbortSignal,
  identity?: RequestIdentity,
): Promise<WorkbenchTaskControlResult> {
  // The request is checked at run time as well as by its type, so an incomplete one is refused
  // before an identity is captured or anything is sent.
  if (![projectId, workItemId, accountId].every(isFilledText) || !v.is(requestSchema, request)) {
    throw new Error("An exact task revision, owner and attempt are required.");
  }
  const result = await asAccount(accountId, identity, (bound) =>
    privateControlTaskExecution(bound, projectId, workItemId, request, signal),
  );
  if (v.is(resultSchema, result) && confirms(result, request)) return result;
  // Reached after the server has answered, so this error does not mean that the task was left
  // alone.
  throw new Error("The task control response does not match the requested attempt.");
}

function confirms(
  { revision, control }: WorkbenchTaskControlResult,
  request: WorkbenchTaskControlRequest,
): boolean {
  const { target } = control;
  // For an expected revision of 4, the task must now be at 5 or later, while the target must still
  // name 4, the revision acted on. A missing target makes the session comparison false, which
  // keeps the plain reads of target after it from being reached.
  return (
    revision > request.expectedRevision &&
    control.operationId === request.operationId &&
    control.requestedAction === request.action &&
    target?.sessionId === request.expectedOwnerSessionId &&
    target.ownerEpoch === request.expectedOwnerEpoch &&
    target.attemptId === request.expectedAttemptId &&
    target.workItemRevision === request.expectedRevision
  );
}

/**
 * Wraps both calls above so that request and response belong to the same account.
 */
async function asAccount(
  accountId: string,
  capturedIdentity: RequestIdentity | undefined,
  send: (identity: RequestIdentity) => Promise<unknown>,
): Promise<unknown> {
  // A given identity is used as it is, which lets several calls share one; otherwise the current
  // one is captured here.
  const identity = capturedIdentity ?? (await captureRequestIdentity());
  if (identity.accountId !== accountId) throw new Error("The active task account changed.");
  // Capturing is asynchronous and a given identity may be old, so it is asserted again right
  // before sending.
  await assertRequestIdentity(identity);
  const response = await send(identity);
  // The identity may change while the request runs, and the response is then withheld. By that
  // time a control request has already been sent.
  await assertRequestIdentity(identity);
  return response;
}
