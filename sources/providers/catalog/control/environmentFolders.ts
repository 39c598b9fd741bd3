/** Browses and creates folders in an execution environment. */
import { asArray, asRecord, nullableString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { executionEnvironmentPath } from "@zanvo/zoda/server/apiPaths";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { requestJson } from "@zanvo/zoda/server/requests";

export interface ExecutionEnvironmentEntry {
  readonly name: string;
  readonly path: string;
  readonly kind: "directory" | "file" | "other";
}

export async function listExecutionEnvironmentDirectory(
  id: string,
  path: string,
): Promise<ExecutionEnvironmentEntry[]> {
  const response = asRecord(
    await requestJson(
      `${executionEnvironmentPath(id)}/browse-directory`,
      withJson("POST", { path }),
    ),
  );
  if (response.ok === false || response.success === false) {
    throw refusal(response, "Failed to list the execution-environment directory.");
  }
  return readEntries(response);
}

export async function listExecutionEnvironmentBrowseRoots(
  id: string,
): Promise<ExecutionEnvironmentEntry[]> {
  const response = asRecord(await requestJson(`${executionEnvironmentPath(id)}/browse-roots`));
  return readEntries(response)
    .filter(({ path }) => path !== "")
    .map((entry) => ({ ...entry, kind: "directory" }));
}

/** Resolves with the new folder's path. */
export async function createExecutionEnvironmentDirectory(
  id: string,
  parentPath: string,
  name: string,
): Promise<string> {
  const response = asRecord(
    await requestJson(
      `${executionEnvironmentPath(id)}/create-directory`,
      withJson("POST", { parentPath, name }),
    ),
  );
  const path = nullableString(response.path);
  if (response.ok === false || !path) {
    throw refusal(response, "The folder could not be created in this execution environment.");
  }
  return path;
}

function readEntries({ entries }: UnknownRecord): ExecutionEnvironmentEntry[] {
  return asArray(entries)
    .map(readEntry)
    .filter(({ name }) => name !== "");
}

function readEntry(value: unknown): ExecutionEnvironmentEntry {
  const entry = asRecord(value);
  const kinds = ["directory", "file"] as const;
  return {
    name: nullableString(entry.name) ?? "",
    path: nullableString(entry.path) ?? "",
    kind: kinds.find((kind) => entry.kind === kind || entry.type === kind) ?? "other",
  };
}

function refusal({ error }: UnknownRecord, fallback: string): Error {
  return new Error(nullableString(error) || fallback);
}
