/** The outcome of one maintenance operation, as the server reports it. */
import {
  count,
  filledText,
  nonEmptyText,
  requireValid,
  textList,
  textUpTo,
} from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import { maintenanceSourceSchema } from "../projectIntelligenceSources";
import { nullableText, nullishText } from "../valueSchemas";

export const INVALID_RECEIPT = "The project maintenance response was not valid.";

/**
 * recordKind may be null or missing, which matters for a queue_top receipt: a target given there
 * has to be marked "workbench_plan".
 */
export const targetSchema = v.object({
  workItemId: nonEmptyText,
  /** A short code such as ZNV-12. */
  displayZoda: nullableText,
  title: filledText,
  workKind: v.pipe(textUpTo(100), v.nonEmpty()),
  recordKind: v.nullish(
    v.picklist(["area", "work_item", "feature", "work_step", "workbench_plan"]),
  ),
});

/**
 * The list of action types is wider than the one in ACTION_RULES, so a receipt for "area.create"
 * can be read although this client does not send that operation.
 */
const receiptFields = v.object({
  operationId: filledText,
  status: v.picklist(["applied", "in_progress", "conflict", "rejected", "not_found"]),
  zoda: v.string(),
  /** The work item's revision after the operation. */
  revision: count,
  replayed: v.boolean(),
  source: v.nullable(maintenanceSourceSchema),
  target: v.nullable(targetSchema),
  actionType: v.picklist([
    "work.create",
    "work.update",
    "work.archive",
    "work.undo",
    "work.resolve",
    "work.merge",
    "area.create",
    "feature.create",
    "feature.update",
    "step.create",
    "step.update",
    "workbench.queue_top",
  ]),
  changedFields: textList,
  undoAvailable: v.boolean(),
  undoOfOperationId: nullishText,
});

export type MaintenanceTarget = v.InferOutput<typeof targetSchema>;
export type MaintenanceReceipt = v.InferOutput<typeof receiptFields>;

/**
 * Only an applied receipt has to name its source and target. The other statuses may leave both
 * null.
 */
const receiptSchema = v.pipe(
  receiptFields,
  v.check((receipt) => receipt.status !== "applied" || namesWhatWasApplied(receipt)),
);

function namesWhatWasApplied({
  source,
  target,
  actionType,
  revision,
}: MaintenanceReceipt): boolean {
  if (!source) return false;
  // Apart from queue_top, every applied action has to name the record it changed.
  if (actionType !== "workbench.queue_top") return target !== null;
  // Queueing may leave the target out, but it needs a revision of at least 1: revision 0 fails
  // even with a plan as target.
  return revision >= 1 && (target === null || target.recordKind === "workbench_plan");
}

export function isReceipt(value: unknown): value is MaintenanceReceipt {
  return v.is(receiptSchema, value);
}

/**
 * Applies the same rules as isReceipt but throws INVALID_RECEIPT, for callers that cannot go on
 * without a receipt.
 */
export function requireReceipt(value: unknown): MaintenanceReceipt {
  return requireValid(receiptSchema, value, INVALID_RECEIPT);
}
