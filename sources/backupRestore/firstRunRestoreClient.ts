/** The requests that restore a backup into a local Cell which has no account yet. */

import { isRecord } from "@zanvo/zoda/lib/records";
import {
  privateProbeFirstRunRestore,
  privateReadRestoreOutcome,
  privateSendFirstRunRestore,
} from "@zanvo/zoda/server/privateOperations/facade";
import * as v from "valibot";
import type { BackupRemoteTarget } from "./backupTargets";
import { BACKUP_PROOF_HEADER, isLocalBackupServer } from "./localBackupServer";

export interface BackupSnapshot {
  readonly id: string;
  /**
   * This client passes on "" when the server's value is neither text nor a number.
   */
  readonly createdAt: string | number;
}

/** "completed" and "failed" are final; any other state means that the restore is still running. */
export interface RestoreOutcome {
  readonly state: string;
}

/** A remote target, when given, takes the place of the folder. */
export interface FirstRunRestoreClient {
  /**
   * Optional, and its presence has meaning: the panel offers a new S3 target only for a client
   * that has it.
   */
  authorize?(hostCode: string): Promise<void>;
  list(
    folder: string,
    recoveryKey: string,
    remoteTarget?: BackupRemoteTarget,
  ): Promise<{ readonly snapshots: readonly BackupSnapshot[] }>;
  apply(
    folder: string,
    recoveryKey: string,
    snapshotId: string,
    remoteTarget?: BackupRemoteTarget,
  ): Promise<{ readonly operationId: string }>;
  outcome(operationId: string): Promise<RestoreOutcome>;
}

/**
 * The message is the same for each failure, so callers must tell failures apart by `status` and
 * `zoda`.
 */
export class RestoreRequestError extends Error {
  override readonly name = "RestoreRequestError";

  constructor(
    readonly status: number,
    readonly zoda?: string,
  ) {
    super("The Cell could not process the restore.");
  }
}

const authorization = v.object({ clientProof: v.string() });
/**
 * The fallback keeps one odd `createdAt` from failing the whole list, whereas a snapshot without a
 * text `id` still does.
 */
const snapshotList = v.object({
  snapshots: v.array(
    v.object({ id: v.string(), createdAt: v.fallback(v.union([v.string(), v.number()]), "") }),
  ),
});
const acceptedRestore = v.object({ operationId: v.string() });
const restoreOutcome = v.object({ state: v.string() });

/** Never rejects. */
export async function firstRunRestoreAvailable(
  serverUrl: string,
  signal?: AbortSignal,
): Promise<boolean> {
  try {
    requireLocalCell(serverUrl);
    // `v.unknown()` accepts any content, so a success status with parsable JSON, or a 204, is
    // enough. An aborted request ends in the catch and reads as false.
    await readResponse(await privateProbeFirstRunRestore(serverUrl, signal), v.unknown());
    return true;
  } catch {
    return false;
  }
}

export function firstRunRestoreClient(serverUrl: string): Required<FirstRunRestoreClient> {
  // Held per client object, so `authorize` has to be called on the same client that later lists
  // and applies.
  let proof: string | undefined;

  async function post<Result>(
    action: string,
    body: object,
    schema: v.GenericSchema<unknown, Result>,
  ): Promise<Result> {
    // Checked before the body is sent, because `list` and `apply` put the recovery key in it.
    requireLocalCell(serverUrl);
    const headers = {
      "content-type": "application/json",
      ...(proof && { [BACKUP_PROOF_HEADER]: proof }),
    };
    return readResponse(
      await privateSendFirstRunRestore(serverUrl, action, JSON.stringify(body), headers),
      schema,
    );
  }

  return {
    // The proof is replaced only after a valid reply; a failed attempt leaves the former one in
    // use.
    async authorize(zoda) {
      proof = (await post("authorize", { zoda }, authorization)).clientProof;
    },
    // The body holds either the remote target's own key or `folder`, not both: `{ cloud,
    // recoveryKey }` or `{ folder, recoveryKey }`.
    list: (folder, recoveryKey, remoteTarget) =>
      post("list", { ...(remoteTarget ?? { folder }), recoveryKey }, snapshotList),
    apply: (folder, recoveryKey, snapshotId, remoteTarget) =>
      post(
        "apply",
        { ...(remoteTarget ?? { folder }), recoveryKey, snapshotId, confirmed: true },
        acceptedRestore,
      ),
    outcome: (operationId) => readBackupRestoreOutcome(serverUrl, operationId),
  };
}

export async function readBackupRestoreOutcome(
  serverUrl: string,
  operationId: string,
): Promise<RestoreOutcome> {
  requireLocalCell(serverUrl);
  return readResponse(await privateReadRestoreOutcome(serverUrl, operationId), restoreOutcome);
}

/**
 * Throws directly, but its callers are async, so users of the exported functions see a rejected
 * promise, or false from the availability check.
 */
function requireLocalCell(serverUrl: string): void {
  if (!isLocalBackupServer(serverUrl)) throw new Error("Restore requires a local Cell.");
}

async function readResponse<Result>(
  response: Response,
  schema: v.GenericSchema<unknown, Result>,
): Promise<Result> {
  if (!response.ok) {
    // An error body need not be JSON; swallowing the parse failure keeps the status reportable.
    const body: unknown = await response.json().catch(() => undefined);
    throw new RestoreRequestError(
      response.status,
      isRecord(body) && typeof body.error === "string" ? body.error : undefined,
    );
  }
  // A 204 has no JSON to read, so undefined is validated instead: it passes `v.unknown()` and
  // fails the object schemas. A success body that is not JSON rejects with the parser's own error.
  const parsed = v.safeParse(schema, response.status === 204 ? undefined : await response.json());
  // The status here is a successful one, such as 200, because only the shape of the body was
  // wrong.
  if (!parsed.success) throw new RestoreRequestError(response.status);
  return parsed.output;
}
