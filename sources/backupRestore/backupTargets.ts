/** The places other than a local folder where a backup can be stored. */

import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";

export interface S3BackupTarget {
  readonly bucket: string;
  readonly region: string;
  /** Absent for the provider's regional endpoint. */
  readonly endpoint?: string | null;
  readonly prefix?: string | null;
  readonly forcePathStyle: boolean;
  /** "sse-s3", or "sse-kms:" followed by the key id. Absent for the provider's default. */
  readonly encryption?: string | null;
  readonly storageClass?: string | null;
}

export interface S3StaticKey {
  readonly accessKeyId: string;
  readonly secretAccessKey: string;
}

/** An S3 target whose keys the Cell already stores. */
export interface SavedS3Target {
  readonly target: S3BackupTarget;
  readonly connectionId: string;
}

export const storageProviderLabel = { onedrive: "OneDrive", dropbox: "Dropbox" } as const;

export type CloudStorageProvider = keyof typeof storageProviderLabel;
export type BackupTargetKind = "folder" | CloudStorageProvider | "s3";

export interface CloudBackupTarget {
  readonly provider: CloudStorageProvider;
  readonly connectionId: string;
  readonly repository: string;
}

export type BackupRemoteTarget =
  | { readonly s3: SavedS3Target | ({ readonly target: S3BackupTarget } & S3StaticKey) }
  | { readonly cloud: CloudBackupTarget };

export const emptyS3BackupTarget: S3BackupTarget = {
  bucket: "",
  region: "us-east-1",
  forcePathStyle: false,
};
export const emptyS3StaticKey: S3StaticKey = { accessKeyId: "", secretAccessKey: "" };

export function isCloudStorageProvider(id: string): id is CloudStorageProvider {
  return Object.hasOwn(storageProviderLabel, id);
}

export function normalizedS3Target(target: S3BackupTarget): S3BackupTarget {
  return {
    ...target,
    bucket: target.bucket.trim(),
    region: target.region.trim(),
    endpoint: target.endpoint?.trim() || null,
    prefix: withoutTrailingSlashes(target.prefix?.trim() ?? "").replace(/^\/+/, "") || null,
    encryption: target.encryption?.trim() || null,
    storageClass: target.storageClass?.trim() || null,
  };
}
