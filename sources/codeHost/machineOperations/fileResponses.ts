/** Turns a machine's responses to file and command operations into the host's records. */
import {
  asArray,
  asRecord,
  definedFields,
  finiteNumberOrNull,
  firstString,
  isFiniteNumber,
  numberOr,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import type {
  FileSystemUnwatchResult,
  FileSystemWatch,
  MachineCommandResult,
  MachineDirectoryEntry,
  MachineDirectoryTreeNode,
  MachineEntryKind,
  MachineFileContent,
  MachineFileWriteResult,
} from "@zanvo/zoda/records/machineFiles";
import * as v from "valibot";
import { childPath, splitPath } from "./machinePaths";
import { reportsFailure, successfulResponse } from "./machineRoutes";

/**
 * Empty content and a size of 0 are valid, as for an empty file. An empty hash or MIME type is
 * not.
 */
const fileContentSchema = v.object({
  content: v.string(),
  encoding: v.picklist(["base64", "utf8"]),
  size: v.pipe(v.number(), v.finite(), v.minValue(0)),
  modifiedAt: v.pipe(v.number(), v.finite()),
  hash: v.pipe(v.string(), v.nonEmpty()),
  mimeType: v.pipe(v.string(), v.nonEmpty()),
  kind: v.picklist(["text", "image", "binary"]),
});

/**
 * Accepts a bare array or an object that holds the list under `entries` or `items`. Entries
 * without a usable name are dropped, and the rest of the listing survives.
 */
export function normalizeServerDirectoryEntries(
  body: unknown,
  basePath: string,
): readonly MachineDirectoryEntry[] {
  const { entries, items } = successfulResponse(body, "Failed to list directory.");
  // The first candidate that is an array wins, so `items` is read only if `entries` is not one.
  return asArray([body, entries, items].find(Array.isArray)).flatMap((value) => {
    const entry = asRecord(value);
    const path = firstString(entry.path);
    // A nameless entry takes the last part of its path: "C:\a\b\" gives "b".
    const name = firstString(entry.name) ?? splitPath(path ?? "").name;
    if (!name) return [];
    const { modifiedAt } = entry;
    // Only a string that parses as a date is kept. For anything else the field is left out, and
    // the entry stays.
    const hasDate = typeof modifiedAt === "string" && !Number.isNaN(Date.parse(modifiedAt));
    return {
      name,
      path: path ?? childPath(basePath, name),
      kind: kindOf(entry),
      ...(hasDate && { modifiedAt }),
    };
  });
}

export function normalizeServerDirectoryTree(
  body: unknown,
  path: string,
): MachineDirectoryTreeNode {
  const response = successfulResponse(body, "Failed to read directory tree.");
  // The tree may be wrapped in `root` or be the response itself.
  return normalizeDirectoryTreeNode(asRecord(response.root ?? response), path);
}

export function normalizeServerFileReadResult(body: unknown): MachineFileContent {
  const response = successfulResponse(body, "Failed to read file.");
  // The alternative field names are folded into `hash` and `modifiedAt` before validation. They
  // come after the spread so that they override it.
  const parsed = v.safeParse(fileContentSchema, {
    ...response,
    hash: hashOf(response),
    modifiedAt: modifiedAtOf(response),
  });
  if (!parsed.success) throw new Error("File read response was malformed.");
  const { isBinary } = response;
  // The machine's own flag wins. Without one, everything but the kind "text" counts as binary, so
  // an image does too.
  return {
    ...parsed.output,
    isBinary: typeof isBinary === "boolean" ? isBinary : parsed.output.kind !== "text",
  };
}

export function normalizeServerFileWriteResult(body: unknown): MachineFileWriteResult {
  const response = successfulResponse(body, "Failed to write file.");
  const hash = hashOf(response);
  // A reply that reports success but has no hash still fails, because callers are promised the
  // hash of what was written.
  if (!hash) throw new Error("File write response did not include a hash.");
  const { size } = response;
  // Without a numeric time from the machine, the local clock stands in.
  return {
    hash,
    modifiedAt: numberOr(modifiedAtOf(response), Date.now()),
    ...(isFiniteNumber(size) && { size }),
  };
}

export function normalizeServerFileWatchResult(body: unknown): FileSystemWatch {
  const response = successfulResponse(body, "Failed to watch filesystem.");
  const watchId = firstString(response.watchId, response.id);
  if (!watchId) throw new Error("Filesystem watch response did not include a watchId.");
  return { watchId, path: firstString(response.path, response.root) ?? "." };
}

export function normalizeServerFileUnwatchResult(
  body: unknown,
  watchId: string,
): FileSystemUnwatchResult {
  const response = successfulResponse(body, "Failed to unwatch filesystem.");
  // Reaching this line means that no refusal was reported, so the id from the request will do if
  // the reply omits it.
  return { watchId: firstString(response.watchId) ?? watchId, success: true };
}

/** Never throws: a failure shows in the exit code. */
export function normalizeServerCommandResult(body: unknown): MachineCommandResult {
  // A numeric exit code is taken as it is, even if the response also reports a failure. Without
  // one, `{ ok: false, error: "No shell." }` gives exit code 1 and puts the message in `stderr`,
  // as long as no `stderr` string was sent.
  const response = asRecord(body);
  return {
    exitZoda: finiteNumberOrNull(response.exitZoda) ?? (reportsFailure(response) ? 1 : 0),
    stdout: firstString(response.stdout) ?? "",
    stderr: firstString(response.stderr, response.error) ?? "",
  };
}

/**
 * Works from the root down, since a child without a path gets its own from the parent's resolved
 * path and its name. Under "/a", a child "f" becomes "/a/f".
 */
function normalizeDirectoryTreeNode(
  node: UnknownRecord,
  fallbackPath: string,
): MachineDirectoryTreeNode {
  const path = firstString(node.path) ?? fallbackPath;
  const children = asArray([node.children, node.items].find(Array.isArray))
    .map(asRecord)
    .map((child) =>
      normalizeDirectoryTreeNode(child, childPath(path, firstString(child.name) ?? "")),
    );
  // Undefined fields are left out of the node, so an empty folder has no `children` at all. If the
  // path has no last part, the whole path serves as the name.
  return definedFields({
    name: firstString(node.name) ?? (splitPath(path).name || path),
    path,
    kind: kindOf(node),
    children: children.length > 0 ? children : undefined,
    truncated: typeof node.truncated === "boolean" ? node.truncated : undefined,
  });
}

function kindOf(entry: UnknownRecord): MachineEntryKind {
  // `kind` takes precedence over `type`. A string in `kind` that is neither "file" nor
  // "directory", such as "link", gives "other" without a look at `type`.
  const kind = firstString(entry.kind, entry.type);
  return kind === "file" || kind === "directory" ? kind : "other";
}

function hashOf(response: UnknownRecord): string | undefined {
  return firstString(response.hash, response.sha256, response.contentHash);
}

function modifiedAtOf(response: UnknownRecord): unknown {
  // A null `modifiedAt` falls through to `mtimeMs` as well. The value is unchecked, so each caller
  // validates it.
  return response.modifiedAt ?? response.mtimeMs;
}
