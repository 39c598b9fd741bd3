/** The maintenance operations that this client sends, and the checks they pass first. */
import { isFilledText } from "@zanvo/zoda/lib/records";
import { count, filledText, requireValid, textList } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import {
  isProjectIntelligenceMessageSource,
  isProjectIntelligenceUserSource,
  type ProjectIntelligenceMessageSource,
  type ProjectIntelligenceUserSource,
} from "../projectIntelligenceSources";
import { priority } from "../valueSchemas";

/**
 * Shared by create and update, so a changed rule here applies to both. A field may be left out,
 * but null is refused.
 */
const editableFields = { priority: v.optional(priority), tags: v.optional(textList) };
/**
 * Exactly 40 or exactly 64 hex digits in either case. The anchors matter: without them, a 41-digit
 * value would pass on its first 40.
 */
const commitSha = v.pipe(v.string(), v.regex(/^(?:[0-9a-f]{40}|[0-9a-f]{64})$/i));

/**
 * Each key has to equal the type literal in its schema, because validateOperationRequest looks up
 * the rule by action.type. MaintenanceAction is derived from the same table, so a new entry
 * extends the type as well. Resolving needs a target work item exactly when the resolution is
 * "duplicate": "done" with a target fails, and so does "duplicate" without one.
 */
const ACTION_RULES = {
  "work.create": {
    message: "The maintenance work item fields are invalid.",
    schema: v.object({ type: v.literal("work.create"), title: filledText, ...editableFields }),
  },
  "work.update": {
    message: "The maintenance work item update is invalid.",
    schema: v.object({
      type: v.literal("work.update"),
      workItemId: filledText,
      title: v.optional(filledText),
      ...editableFields,
    }),
  },
  "work.archive": {
    message: "The maintenance work item identity is invalid.",
    schema: v.object({ type: v.literal("work.archive"), workItemId: filledText }),
  },
  "work.resolve": {
    message: "The maintenance resolution is invalid.",
    schema: v.pipe(
      v.object({
        type: v.literal("work.resolve"),
        workItemId: filledText,
        resolution: v.picklist(["done", "obsolete", "wont_fix", "duplicate"]),
        commit: v.optional(v.looseObject({ sha: commitSha })),
        targetWorkItemId: v.optional(filledText),
      }),
      v.check(
        ({ resolution, targetWorkItemId }) =>
          (resolution === "duplicate") === (targetWorkItemId !== undefined),
      ),
    ),
  },
  "work.merge": {
    message: "The maintenance merge target is invalid.",
    schema: v.pipe(
      v.object({
        type: v.literal("work.merge"),
        workItemId: filledText,
        targetWorkItemId: filledText,
      }),
      v.check(({ workItemId, targetWorkItemId }) => workItemId !== targetWorkItemId),
    ),
  },
  "work.undo": {
    message: "The maintenance Undo target is invalid.",
    schema: v.object({
      type: v.literal("work.undo"),
      workItemId: filledText,
      targetOperationId: filledText,
    }),
  },
};

export type MaintenanceAction = v.InferOutput<
  (typeof ACTION_RULES)[keyof typeof ACTION_RULES]["schema"]
>;

export interface MaintenanceOperationRequest {
  /** Chosen by the client and echoed by the receipt. */
  readonly operationId: string;
  /** A user may only resolve and merge; every other action needs a message. */
  readonly source: ProjectIntelligenceMessageSource | ProjectIntelligenceUserSource;
  /**
   * This client only checks that it is a count, not that it is the work item's current revision.
   */
  readonly expectedRevision: number;
  readonly action: MaintenanceAction;
}

/**
 * Returns nothing and throws on the first problem. Identity, source and revision come before the
 * action, so a request with a bad source and a bad action reports only the former.
 */
export function validateOperationRequest(
  projectId: string,
  { operationId, source, expectedRevision, action }: MaintenanceOperationRequest,
): void {
  const userMayAct = action.type === "work.resolve" || action.type === "work.merge";
  // A message source fits every action. A user source fits only when userMayAct is true, so a
  // user's "work.archive" ends in the error below.
  const sourceFits =
    isProjectIntelligenceMessageSource(source) ||
    (userMayAct && isProjectIntelligenceUserSource(source));
  if (
    !isFilledText(projectId) ||
    !isFilledText(operationId) ||
    !sourceFits ||
    !v.is(count, expectedRevision)
  ) {
    throw new Error("The maintenance operation identity, source, or expected revision is invalid.");
  }
  // The message belongs to the action type, so the error names the part that was wrong, such as
  // the merge target.
  const { schema, message } = ACTION_RULES[action.type];
  requireValid(schema, action, message);
}
