/** The form that says where a backup is stored, and the request target that it amounts to. */

import { isFilledText } from "@zanvo/zoda/lib/records";
import {
  type BackupRemoteTarget,
  type BackupTargetKind,
  type CloudBackupTarget,
  emptyS3BackupTarget,
  emptyS3StaticKey,
  normalizedS3Target,
  type S3BackupTarget,
  type S3StaticKey,
  type SavedS3Target,
} from "./backupTargets";
import { needsSignIn, type StorageConnection } from "./storageConnections";

/**
 * Holds the fields of all kinds side by side, and `kind` decides which of them count. The folder
 * and the S3 target therefore survive a switch to another kind and back.
 */
export interface BackupSource {
  readonly kind: BackupTargetKind;
  readonly folder: string;
  readonly s3Target: S3BackupTarget;
  readonly s3Key: S3StaticKey;
  readonly connectionId: string;
  readonly repository: string;
}

export interface BackupSourceOptions {
  readonly initialFolder?: string;
  readonly initialCloud?: CloudBackupTarget;
  /** Cloud accounts are offered only when this list is given. */
  readonly cloudConnections?: readonly StorageConnection[];
  readonly savedS3?: SavedS3Target;
}

export function initialBackupSource({
  initialFolder = "",
  initialCloud,
  savedS3,
}: BackupSourceOptions): BackupSource {
  // A saved S3 target takes precedence over an initial cloud target; with neither, the form starts
  // on a folder.
  return {
    kind: savedS3 ? "s3" : (initialCloud?.provider ?? "folder"),
    folder: initialFolder,
    s3Target: emptyS3BackupTarget,
    s3Key: emptyS3StaticKey,
    connectionId: initialCloud?.connectionId ?? "",
    repository: initialCloud?.repository ?? "",
  };
}

export function withTargetKind(
  source: BackupSource,
  kind: BackupTargetKind,
  { initialCloud }: BackupSourceOptions,
): BackupSource {
  // The two cloud IDs make sense for one provider only. If the initial target is on Dropbox,
  // switching to OneDrive empties both, and switching back restores the initial IDs, not later
  // edits.
  const cloud = initialCloud?.provider === kind ? initialCloud : undefined;
  return {
    ...source,
    kind,
    s3Key: emptyS3StaticKey,
    connectionId: cloud?.connectionId ?? "",
    repository: cloud?.repository ?? "",
  };
}

export function isBackupSourceComplete(
  source: BackupSource,
  { savedS3, cloudConnections }: BackupSourceOptions,
): boolean {
  const { kind, s3Target, s3Key } = source;
  if (kind === "folder") return isFilledText(source.folder);
  if (kind === "s3") {
    // The endpoint and prefix may stay blank. The secret is compared with "" because it is sent
    // untrimmed, so spaces count as content.
    const texts = [s3Target.bucket, s3Target.region, s3Key.accessKeyId];
    return savedS3 !== undefined || (texts.every(isFilledText) && s3Key.secretAccessKey !== "");
  }
  // The ID must match an account of the chosen provider that is still in the list.
  const connection = cloudConnections?.find(
    ({ id, provider }) => id === source.connectionId && provider === kind,
  );
  // After trimming, the repository must be exactly 32 lowercase hexadecimal digits; uppercase ones
  // are refused.
  return (
    connection !== undefined &&
    !needsSignIn(connection) &&
    /^[0-9a-f]{32}$/.test(source.repository.trim())
  );
}

/** Undefined for a local folder. */
export function remoteTargetOf(
  source: BackupSource,
  { savedS3 }: BackupSourceOptions,
): BackupRemoteTarget | undefined {
  const { kind, connectionId, s3Key } = source;
  if (kind === "folder") return undefined;
  if (kind !== "s3")
    return { cloud: { provider: kind, connectionId, repository: source.repository.trim() } };
  // The saved connection ID replaces the keys, so nothing typed is sent.
  if (savedS3) return { s3: { target: savedS3.target, connectionId: savedS3.connectionId } };
  return {
    s3: {
      target: normalizedS3Target(source.s3Target),
      accessKeyId: s3Key.accessKeyId.trim(),
      // Spaces may be part of a secret.
      secretAccessKey: s3Key.secretAccessKey,
    },
  };
}
