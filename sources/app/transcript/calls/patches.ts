/** Reads the patches that agents apply: Git's, and those with lines like "*** Update File: src/a.ts". */
import { textOf } from "@zanvo/zoda/lib/records";
import { recordOf } from "@zanvo/zoda/projection/messages/toolValues";
import { filePathOf } from "./filePaths";

export interface FilePatch {
  readonly path: string;
  /** The file's new path, if the patch moves it. */
  readonly movePath?: string;
  /** What happens to the file as a whole. */
  readonly kind: "edit" | "move" | "delete";
  /** Without the lines that name the file. */
  readonly patch: string;
}

/** Git's lines before "---" are missing in other programs' patches, and are all there is for an empty file. */
const FILE_HEADER =
  /^(?:\*\*\* (?:Add|Update|Delete) File: .+\n(?:\*\*\* Move to: .+\n)?|diff .+\n(?:(?!diff )[A-Za-z].*\n)*(?:--- .+\n\+\+\+ .+\n)?|--- .+\n\+\+\+ .+\n)/gm;
const FRAME_LINE = /^\*\*\* (?:Begin Patch|End Patch|End of File)\n/gm;

/** A header's names of the file, the best one first. One of Git's is "/dev/null" if the file is new or gone. */
const NAMES = [
  /^\*\*\* \w+ File: (.+)/,
  /^rename from (.+)/m,
  /^\+\+\+ (?!\/dev\/null)(?:b\/)?([^\t\n]+)/m,
  /^--- (?:a\/)?([^\t\n]+)/m,
  /^diff --git a\/(.+?) b\//,
];
const NEW_PLACE = /^(?:\*\*\* Move to:|rename to) (.+)/m;
const DELETION = /^(?:\*\*\* Delete|deleted file|\+\+\+ \/dev\/null)/m;

/** The patch that a call applies, cut by file. */
export function patchesOf(input: unknown): FilePatch[] {
  const written = textOf(recordOf(input), "patch");
  if (written === null) return [];
  const patch = `${written}\n`.replaceAll("\r\n", "\n").replace(FRAME_LINE, "");
  const path = filePathOf(input);
  const headers = [...patch.matchAll(FILE_HEADER)];
  if (path !== null && headers.length < 2) {
    return [{ ...readHeader(headers[0]?.[0] ?? ""), path, patch: patch.trimEnd() }];
  }
  return headers.map(({ 0: header, index }, position) => ({
    ...readHeader(header),
    patch: patch.slice(index + header.length, headers[position + 1]?.index).trimEnd(),
  }));
}

function readHeader(header: string): Omit<FilePatch, "patch"> {
  const path = NAMES.map((name) => name.exec(header)?.[1]?.trim()).find(Boolean) ?? "";
  const movePath = NEW_PLACE.exec(header)?.[1]?.trim();
  return { path, movePath, kind: DELETION.test(header) ? "delete" : movePath ? "move" : "edit" };
}

/** The parameters are those of `Array.filter`. Only in Git's header, "--- " stands right above "+++ ". */
export function isAddedLine(line: string, index: number, lines: readonly string[]): boolean {
  return line.startsWith("+") && !(line.startsWith("+++ ") && lines[index - 1]?.startsWith("--- "));
}

export function isRemovedLine(line: string, index: number, lines: readonly string[]): boolean {
  return line.startsWith("-") && !(line.startsWith("--- ") && lines[index + 1]?.startsWith("+++ "));
}
