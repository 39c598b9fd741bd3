/** The state of the restore panel and its two operations: listing snapshots and applying one. */

import { delay, linkAbort, raceWithSignal, throwIfAborted } from "@zanvo/zoda/lib/abort";
import { isFilledText, isRecord, lookUp } from "@zanvo/zoda/lib/records";
import { useEffect, useRef, useState } from "react";
import {
  type BackupSourceOptions,
  initialBackupSource,
  isBackupSourceComplete,
  remoteTargetOf,
} from "./backupSource";
import { type BackupTargetKind, emptyS3StaticKey } from "./backupTargets";
import type { BackupSnapshot, FirstRunRestoreClient } from "./firstRunRestoreClient";

/**
 * This limits the whole wait rather than a single request. With a pause of one second between
 * reads, it leaves room for at most about 120 of them.
 */
const RESTORE_DEADLINE_MS = 120_000;
const POLL_INTERVAL_MS = 1000;

const CLOUD_FAILURE =
  "The backup could not be opened. Check the storage account, repository ID and recovery key.";
const LIST_FAILURES: Readonly<Record<BackupTargetKind, string>> = {
  folder: "The backup could not be opened. Check the folder, recovery key and host authorization.",
  s3: "The backup could not be opened. Check the S3 target, access keys and recovery key.",
  onedrive: CLOUD_FAILURE,
  dropbox: CLOUD_FAILURE,
};

const APPLY_FAILURE = "The Cell did not complete the restore. Check the backup and try again.";
/**
 * Keyed by the `zoda` field of a failure. Failures with other codes get the general message.
 */
const APPLY_FAILURES_BY_CODE = {
  local_backup_package_rebind_required:
    "A local package uses a path tied to the source machine. Update the package to use relative paths or a runtime from PATH, then create a new backup.",
  pinned_backup_package_unavailable:
    "The catalog no longer offers a package at the version and digest in this backup.",
};

export interface BackupRestoreOptions extends BackupSourceOptions {
  readonly client: FirstRunRestoreClient;
  /** The snapshot to select when the list contains it. */
  readonly initialSnapshot?: string;
  readonly onRestored: () => void;
}

/**
 * `selectedId` is undefined when the list is empty, and a restore starts only once `confirmed` is
 * true.
 */
export interface SnapshotChoice {
  readonly snapshots: readonly BackupSnapshot[];
  readonly selectedId: string | undefined;
  readonly confirmed: boolean;
}

export type BackupRestore = ReturnType<typeof useBackupRestore>;

export function useBackupRestore(options: BackupRestoreOptions) {
  const { client } = options;
  const [source, setSource] = useState(() => initialBackupSource(options));
  const [recoveryKey, setRecoveryKey] = useState("");
  const [hostCode, setHostCode] = useState("");
  const [isAuthorized, setIsAuthorized] = useState(false);
  const [choice, setChoice] = useState<SnapshotChoice | null>(null);
  const [busy, setBusy] = useState<"finding" | "applying" | null>(null);
  const [error, setError] = useState<string | null>(null);
  // A ref, because replacing the controller must not render again, and because the cleanup below
  // has to reach the newest one when the panel unmounts.
  const polling = useRef<AbortController>(null);
  useEffect(() => () => polling.current?.abort(), []);

  // A client without an `authorize` method needs no host code at all.
  const needsHostCode = client.authorize !== undefined && !isAuthorized;

  async function findBackups(): Promise<void> {
    setBusy("finding");
    setError(null);
    try {
      if (needsHostCode) {
        await client.authorize?.(hostCode.trim());
        // Recorded before the list is requested, so a wrong recovery key does not make the person
        // enter the host code again.
        setIsAuthorized(true);
        setHostCode("");
      }
      const { snapshots } = await client.list(
        source.folder.trim(),
        recoveryKey.trim(),
        remoteTargetOf(source, options),
      );
      // Falls back to the first snapshot when the wanted one is not in the list. With an empty
      // list the selection stays undefined, and `applyRestore` then returns at once.
      const selected = snapshots.find(({ id }) => id === options.initialSnapshot) ?? snapshots[0];
      // Each new list starts unconfirmed, so an earlier confirmation cannot carry over to another
      // snapshot.
      setChoice({ snapshots, selectedId: selected?.id, confirmed: false });
    } catch (failure) {
      setError(LIST_FAILURES[source.kind]);
      // A 403 means that the host authorization no longer holds. Resetting it makes
      // `needsHostCode` true again, and `canFind` then waits for a new code.
      if (isRecord(failure) && failure.status === 403) setIsAuthorized(false);
    } finally {
      setBusy(null);
    }
  }

  async function applyRestore(): Promise<void> {
    if (choice?.selectedId === undefined || !choice.confirmed) return;
    polling.current = new AbortController();
    const { signal } = polling.current;
    setBusy("applying");
    setError(null);
    try {
      const { operationId } = await client.apply(
        source.folder.trim(),
        recoveryKey.trim(),
        choice.selectedId,
        remoteTargetOf(source, options),
      );
      // The secrets leave the state once the Cell has accepted the operation, as polling needs
      // only its id. If `apply` itself rejects, they stay for another try.
      setRecoveryKey("");
      // The updater form keeps edits made to the source while the request was running, which the
      // captured `source` would overwrite.
      setSource((current) => ({ ...current, s3Key: emptyS3StaticKey }));
      await waitForRestore(client, operationId, signal);
      options.onRestored();
    } catch (failure) {
      // A failure without a code becomes the text "undefined", which matches no entry and so leads
      // to the general message.
      const code = isRecord(failure) ? String(failure.zoda) : "";
      setError(lookUp(APPLY_FAILURES_BY_CODE, code) ?? APPLY_FAILURE);
      // Dropping the choice forces a new listing and a new confirmation before the next attempt.
      setChoice(null);
    } finally {
      setBusy(null);
    }
  }

  return {
    source,
    setSource,
    recoveryKey,
    setRecoveryKey,
    hostCode,
    setHostCode,
    needsHostCode,
    choice,
    setChoice,
    busy,
    error,
    canFind:
      !busy &&
      isBackupSourceComplete(source, options) &&
      isFilledText(recoveryKey) &&
      (!needsHostCode || isFilledText(hostCode)),
    findBackups,
    applyRestore,
  };
}

/** Resolves when the restore has completed. Rejects when it fails, times out or is abandoned. */
async function waitForRestore(
  client: FirstRunRestoreClient,
  operationId: string,
  abandoned: AbortSignal,
): Promise<void> {
  // Joins the unmount signal and the deadline into one signal, so the loop has a single thing to
  // watch.
  const { signal, release } = linkAbort([abandoned], {
    milliseconds: RESTORE_DEADLINE_MS,
    reason: () => new Error(APPLY_FAILURE),
  });
  try {
    for (;;) {
      throwIfAborted(signal);
      // The Cell restarts during a restore, so a failed read means "still running".
      const outcome = await raceWithSignal(
        client.outcome(operationId).catch(() => null),
        signal,
      );
      // A failed read yields null, which passes both checks and leads to the next pause. Only a
      // reported state or the signal ends the loop.
      if (outcome?.state === "completed") return;
      if (outcome?.state === "failed") throw new Error(APPLY_FAILURE);
      await delay(POLL_INTERVAL_MS, signal);
    }
  } finally {
    // Runs on success and failure alike, so the deadline does not outlive the wait.
    release();
  }
}
