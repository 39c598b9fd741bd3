/** Gathers what a turn changed in each file from the calls that changed it. */
import { type AgentToolCallMessage, calculateUnifiedDiff } from "@zanvo/zoda/agentChat";
import type { DiffStats } from "@zanvo/zoda/agentChat/shared/unifiedDiff";
import type { AgentEditedFileRow } from "@zanvo/zoda/agentTools/disclosures/editedFileRow";
import { recordOf } from "@zanvo/zoda/projection/messages/toolValues";
import { type FileEdit, fileEdits } from "./fileEdits";
import { filePathOf, shortFolder, splitPath } from "./filePaths";
import { type FilePatch, isAddedLine, isRemovedLine, patchesOf } from "./patches";
import { toolKindOf } from "./toolKinds";

export interface EditedFile extends AgentEditedFileRow {
  /** In the order in which the agent made them. */
  readonly changes: readonly FileChange[];
}

export type FileChange = FileEdit | FilePatch;

export interface EditedFiles {
  /** The paths leave out the folder that all files share. */
  readonly files: readonly EditedFile[];
  readonly title: string;
}

export function editedFilesOf(calls: readonly AgentToolCallMessage[]): EditedFiles {
  const changes = new Map<string, FileChange[]>();
  const add = (path: string, change: FileChange) =>
    changes.set(path, [...(changes.get(path) ?? []), change]);
  for (const { tool } of calls.filter(hasEdited)) {
    for (const edit of fileEdits(tool.input)) add(edit.filePath, edit);
    for (const patch of patchesOf(tool.input)) add(patch.path, patch);
    // No diff can show that a file was emptied.
    const emptied = recordOf(tool.input).content === "" ? filePathOf(tool.input) : null;
    if (emptied !== null) changes.set(emptied, changes.get(emptied) ?? []);
  }
  const shared = sharedFolders([...changes.keys()]);
  const files = Array.from(changes, ([path, ofFile]) => {
    const { name, folders } = splitPath(path);
    const stats = ofFile.map(statsOf);
    return {
      key: path,
      // The name comes first, since a narrow screen cuts off the end.
      filePath: [name, folders.slice(shared.length).join("/")].filter(Boolean).join(" · "),
      additions: stats.reduce((sum, { additions }) => sum + additions, 0),
      deletions: stats.reduce((sum, { deletions }) => sum + deletions, 0),
      changes: ofFile,
      hasDiff: ofFile.length > 0,
      ...outcomeOf(ofFile),
    };
  });
  const count = `Edited ${files.length} ${files.length === 1 ? "file" : "files"}`;
  return { files, title: [count, ...shortFolder(shared)].join(" in ") };
}

/** Says so if the file is no longer where it was, or if its added lines may have replaced unknown ones. */
function outcomeOf(
  changes: readonly FileChange[],
): Pick<AgentEditedFileRow, "kindLabel" | "movePath"> {
  const last = changes.at(-1);
  if (last && isPatch(last) && last.kind !== "edit")
    return { kindLabel: last.kind, movePath: last.movePath };
  const isWritten = changes.some((change) => !isPatch(change) && change.isWholeFile);
  return isWritten || !last ? { kindLabel: "write" } : {};
}

export function hasEdited({ tool }: AgentToolCallMessage): boolean {
  return tool.state === "completed" && toolKindOf(tool.name) === "edit";
}

function sharedFolders(paths: readonly string[]): string[] {
  const [first = [], ...others] = paths.map((path) => splitPath(path).folders);
  const end = first.findIndex((folder, index) => others.some((other) => other[index] !== folder));
  return end === -1 ? first : first.slice(0, end);
}

export function isPatch(change: FileChange): change is FilePatch {
  return "patch" in change;
}

export function statsOf(change: FileChange): DiffStats {
  if (!isPatch(change)) return calculateUnifiedDiff(change.oldText, change.newText).stats;
  const lines = change.patch.split("\n");
  return {
    additions: lines.filter(isAddedLine).length,
    deletions: lines.filter(isRemovedLine).length,
  };
}
