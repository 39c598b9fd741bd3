/** The title of an ordinary file, search or command tool call. */
import { finiteNumberOrNull, textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { collapseWhitespace, cutText } from "@zanvo/zoda/lib/text";
import { commandOf, firstFilledField, recordOf } from "../messages/toolValues";

const MAX_COMMAND_LENGTH = 90;
const PATH_FIELDS = [
  "path",
  "file_path",
  "filePath",
  "file",
  "target_file",
  "filename",
  "notebook_path",
];

/** The kinds are "read", "search", "list", "edit" and "command"; any other gives null. */
export function ordinaryToolTitle(kind: string, input: unknown): string | null {
  const record = recordOf(input);
  const path = firstFilledField(record, ...PATH_FIELDS);
  switch (kind) {
    case "read":
      return path ? `Read ${baseName(path)}${lineRange(record)}` : "Read";
    case "search":
      return searchTitle(record);
    case "list":
      return path ? `List ${path}` : "List";
    case "edit":
      return path ? `Edit ${baseName(path)}${lineChange(record)}` : "Edit";
    case "command": {
      const command = commandOf(record);
      // Whitespace is collapsed before the cut, so line breaks and indentation do not use up the
      // length.
      return command ? `Run ${cutText(collapseWhitespace(command), MAX_COMMAND_LENGTH)}` : "Run";
    }
    default:
      return null;
  }
}

function baseName(path: string): string {
  // Skips the empty segment after a trailing separator: "src/app/" gives "app". A path of
  // separators alone is returned whole.
  return path.split(/[/\\]/).findLast((segment) => segment !== "") ?? path;
}

function lineRange(input: UnknownRecord): string {
  const start = finiteNumberOrNull(input.offset) ?? finiteNumberOrNull(input.start_line);
  const limit = finiteNumberOrNull(input.limit);
  if (limit === null) return "";
  if (start !== null) return ` lines ${start}–${start + limit - 1}`;
  return limit === 1 ? " line 1" : ` lines 1–${limit}`;
}

function searchTitle(input: UnknownRecord): string {
  const pattern = firstFilledField(input, "pattern", "query", "regex");
  if (!pattern) return "Search";
  const where = firstFilledField(input, "path", "glob");
  return where ? `Search “${pattern}” in ${where}` : `Search “${pattern}”`;
}

/**
 * Counts the lines of both texts and does not compare them: replacing "a" by "a\nb" gives "+2 −1".
 * A field that yields no text counts 0, and two such fields leave the title without numbers.
 */
function lineChange(input: UnknownRecord): string {
  const added = textOf(input, "new_string")?.split("\n").length ?? 0;
  const removed = textOf(input, "old_string")?.split("\n").length ?? 0;
  return added + removed === 0 ? "" : ` +${added} −${removed}`;
}
