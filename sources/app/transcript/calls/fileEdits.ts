/** Reads the edits of files out of a call's input. */
import { asRecord, isFilledText, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { recordOf } from "@zanvo/zoda/projection/messages/toolValues";
import { PATH_FIELDS } from "./filePaths";

export interface FileEdit {
  readonly filePath: string;
  readonly oldText: string;
  readonly newText: string;
  /** False when the texts are fragments, whose line numbers are not the file's. */
  readonly isWholeFile: boolean;
  /** The change is made wherever the old text occurs. */
  readonly replacesAll: boolean;
}

/** Many separate diffs would freeze the screen. */
export const MAX_DIFFS = 100;

const OLD_TEXT_FIELDS = ["old_string", "oldText"];
const NEW_TEXT_FIELDS = ["new_string", "newText", "content"];
const CHANGE_FIELDS = [...PATH_FIELDS, ...OLD_TEXT_FIELDS, ...NEW_TEXT_FIELDS];

/**
 * Empty unless every change that the call makes can be shown as a diff. Tools name their fields
 * differently, so a call that fills two names for one thing could show one and carry out the other.
 */
export function fileEdits(input: unknown): FileEdit[] {
  const fields = recordOf(input);
  const listed = Array.isArray(fields.edits) ? fields.edits.map(asRecord) : null;
  if (listed && valuesOf([fields], NEW_TEXT_FIELDS).length > 0) return [];
  const changes = listed ?? [fields];
  const [path, ...otherPaths] = valuesOf([fields, ...changes], PATH_FIELDS);
  if (!isFilledText(path) || otherPaths.length > 0) return [];
  const edits = changes.flatMap((change) => fileEdit(path.trim(), change) ?? []);
  return edits.length === changes.length ? edits : [];
}

/** Whether the diffs of these edits show every field of the input. */
export function isWholeEdit({ edits, ...fields }: UnknownRecord): boolean {
  const changes = Array.isArray(edits) ? edits.map(asRecord) : [fields];
  const isShown = ([name, value]: [string, unknown]) =>
    name === "replace_all" ? typeof value === "boolean" : CHANGE_FIELDS.includes(name);
  return (
    changes.every((change) => Object.entries(change).every(isShown)) &&
    (edits === undefined || Object.keys(fields).every((name) => PATH_FIELDS.includes(name)))
  );
}

function fileEdit(filePath: string, change: UnknownRecord): FileEdit | null {
  const [oldText, ...otherOld] = valuesOf([change], OLD_TEXT_FIELDS);
  const [newText, ...otherNew] = valuesOf([change], NEW_TEXT_FIELDS);
  if (typeof newText !== "string" || otherOld.length + otherNew.length > 0) return null;
  if (oldText !== undefined && typeof oldText !== "string") return null;
  // "content" replaces the whole file, also the lines that a diff with an invented old text leaves out.
  if (oldText !== undefined && newText === change.content) return null;
  const edit = { filePath, replacesAll: change.replace_all === true };
  if (oldText === undefined) {
    // The file's old text is unknown, so a diff would report "No changes" for emptying it.
    return newText === "" ? null : { ...edit, oldText: "", newText, isWholeFile: true };
  }
  // The diff ignores a final line feed, but adding or removing one splits or joins two lines.
  const movesLineEnd = oldText && newText && oldText.endsWith("\n") !== newText.endsWith("\n");
  const end = movesLineEnd ? "\n" : "";
  return { ...edit, oldText: oldText + end, newText: newText + end, isWholeFile: false };
}

/** The distinct values that the records hold under these names. */
function valuesOf(records: readonly UnknownRecord[], names: readonly string[]): unknown[] {
  return [...new Set(records.flatMap((record) => names.map((name) => record[name])))].filter(
    (value) => value !== undefined && value !== null,
  );
}
