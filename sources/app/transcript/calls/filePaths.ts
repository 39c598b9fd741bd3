/** Reads the path out of a call's input, and writes it so that it fits into a row. */
import { firstFilledField, recordOf } from "@zanvo/zoda/projection/messages/toolValues";

export const PATH_FIELDS = ["path", "file_path", "filePath"];
const SHOWN_FOLDERS = 2;

export function filePathOf(input: unknown): string | null {
  return firstFilledField(recordOf(input), ...PATH_FIELDS);
}

/** Begins with the file's name, since a line that is too narrow cuts the end. */
export function nameBeforeFolder(path: string): string {
  const { name, folders } = splitPath(path);
  return [name, ...shortFolder(folders)].join(" · ");
}

export function splitPath(path: string) {
  const folders = path.split(/[/\\]/).filter((segment) => segment !== "");
  return { name: folders.pop() ?? path, folders };
}

/** The innermost folders; empty for a path without any. */
export function shortFolder(folders: readonly string[]): string[] {
  return folders.length > 0 ? [folders.slice(-SHOWN_FOLDERS).join("/")] : [];
}
