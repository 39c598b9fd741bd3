/*
 * Collects a person's cloud storage accounts from a paged inventory and derives what an account
 * picker shows of them. The reader receives its page loader as a parameter and follows the cursors
 * until a page names no next one. The label and sign-in helpers each judge one connection by its
 * own fields, without another request.
 */
import { lookUp } from "@zanvo/zoda/lib/records";
import { isCloudStorageProvider, storageProviderLabel } from "./backupTargets";

/** One account of the person's connection inventory. */
export interface StorageConnection {
  readonly id: string;
  readonly provider: string;
  readonly kind: string;
  readonly label?: string | null;
  readonly account?: {
    readonly email?: string | null;
    readonly displayName?: string | null;
  } | null;
  readonly health?: { readonly status: string } | null;
}

export interface StorageConnectionPage {
  readonly connections: readonly StorageConnection[];
  readonly nextCursor?: string | null;
}

/** Reads every page of the inventory and keeps the cloud storage accounts. */
export async function readStorageConnections(
  readPage: (cursor: string | null) => Promise<StorageConnectionPage>,
): Promise<StorageConnection[]> {
  const connections: StorageConnection[] = [];
  const seenCursors = new Set<string>();
  let cursor: string | null = null;
  for (;;) {
    const page: StorageConnectionPage = await readPage(cursor);
    connections.push(
      ...page.connections.filter(
        ({ kind, provider }) => kind === "oauth2" && isCloudStorageProvider(provider),
      ),
    );
    if (!page.nextCursor) return connections;
    cursor = page.nextCursor;
    // A repeated cursor would make the loop run forever. If the pages answer with a, b and then a
    // again, the third page throws and nothing is returned.
    if (seenCursors.has(cursor)) throw new Error("The connection inventory repeated its cursor.");
    seenCursors.add(cursor);
  }
}

/**
 * The `||` chain passes over empty strings as well as null, so an empty email with the label
 * "Work" gives "Work".
 */
export function storageConnectionLabel({ account, label, provider }: StorageConnection): string {
  return (
    account?.email ||
    label ||
    account?.displayName ||
    (lookUp(storageProviderLabel, provider) ?? provider)
  );
}

export function needsSignIn(connection: StorageConnection): boolean {
  return connection.health?.status === "error";
}
