/*
 * Builds sample notifications for tests, passing server-shaped records through the real item
 * reader so that samples have the shape the program works with.
 */
import { normalizeItem } from "../items/itemReader";
import type { ActionableNotification } from "../items/itemTypes";

/** An open approval as the server lists it. Its tokens name the id and the task version. */
export function approvalEnvelope(
  id: string,
  {
    taskVersion = 1,
    ...fields
  }: { readonly taskVersion?: number; readonly [field: string]: unknown } = {},
) {
  // For id "n1" the approve token is "ntcmd_n1approve1", and with taskVersion 2 it ends in 2, so
  // tokens of different versions never coincide for one choice.
  const action = (choiceId: string, label: string) => ({
    id: choiceId,
    choiceId,
    label,
    kind: "human-task-respond",
    commandToken: `ntcmd_${id}${choiceId}${taskVersion}`,
  });
  return {
    id,
    sourceApplicationId: "app.zanvo-workflow-runtime",
    resourceKind: "human-task",
    taskVersion,
    actions: [action("approve", "Approve"), action("reject", "Reject")],
    ...fields,
  };
}

export function approval(...args: Parameters<typeof approvalEnvelope>): ActionableNotification {
  return normalizeItem(approvalEnvelope(...args));
}

export function notice(id: string, fields: object = {}): ActionableNotification {
  return normalizeItem({ id, title: id, ...fields });
}
