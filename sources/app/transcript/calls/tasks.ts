import { asArray, asRecord, isFilledText } from "@zanvo/zoda/lib/records";
import { recordOf } from "@zanvo/zoda/projection/messages/toolValues";

/** A step of the list that the agent keeps of its own work. */
export interface Task {
  readonly text: string;
  readonly status: "completed" | "in_progress" | "pending";
}

export function tasksOf(input: unknown): Task[] {
  return asArray(recordOf(input).todos).flatMap((entry) => {
    const { content, status } = asRecord(entry);
    if (!isFilledText(content)) return [];
    const isBegun = status === "completed" || status === "in_progress";
    return [{ text: content.trim(), status: isBegun ? status : "pending" }];
  });
}
