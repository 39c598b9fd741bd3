/** Reads the patches that agents apply: Git's, and those with lines like "*** Update File: src/a.ts". */
import { textOf } from "@zanvo/zoda/lib/records";
import { recordOf } from "@zanvo/zoda/projection/turns/toolValues";
import { filePathOf } from "./filePaths";

export interface FilePatch {
  readonly path: string;
  readonly patch: string;
}

/** Git names a file as it was and as it is, one of which is "/dev/null" if the file is new or gone. */
const FILE_HEADER =
  /^(?:\*\*\* (?:Add|Update|Delete) File: (.+)|--- (?:a\/)?(.+)\n\+\+\+ (?:b\/)?(.+))\n?/gm;

/** The patch that a call applies, cut by file. */
export function patchesOf(input: unknown): FilePatch[] {
  const patch = textOf(recordOf(input), "patch");
  if (patch === null) return [];
  const path = filePathOf(input);
  const headers = [...patch.matchAll(FILE_HEADER)];
  if (path !== null && headers.length < 2) return [{ path, patch }];
  return headers.map(({ 0: header, 1: named, 2: before = "", 3: after = "", index }, position) => ({
    path: (named ?? (after === "/dev/null" ? before : after)).trim(),
    patch: patch.slice(index + header.length, headers[position + 1]?.index).trimEnd(),
  }));
}

export function isAddedLine(line: string): boolean {
  return /^\+(?!\+\+ )/.test(line);
}

export function isRemovedLine(line: string): boolean {
  return /^-(?!-- )/.test(line);
}
