/** Which servers may restore a backup, and the authorization proof that this client holds for them. */

import { openSecureStore } from "@zanvo/zoda/platform/secureStore";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";

export const BACKUP_PROOF_HEADER = "X-Zanvo-Backup-Proof";

const LOCAL_HOSTS = ["127.0.0.1", "localhost", "[::1]"];
const PROOF = /^[\w-]{43}$/;

const proofs = new Map<string, string>();

/** Deliberately narrower than `isLoopbackServerUrl`: recovery keys are sent to this server. */
export function isLocalBackupServer(serverUrl: string): boolean {
  if (!URL.canParse(serverUrl)) return false;
  const { protocol, hostname } = new URL(serverUrl);
  return ["http:", "https:"].includes(protocol) && LOCAL_HOSTS.includes(hostname);
}

export async function backupProofHeaders(
  scope: RequestIdentity,
): Promise<Record<string, string> | undefined> {
  if (!isLocalBackupServer(scope.serverUrl)) return undefined;
  const key = scopeKey(scope);
  // Another window may have stored a newer proof.
  const proof =
    (await openSecureStore()
      .get(key)
      .catch(() => null)) ?? proofs.get(key);
  return proof ? { [BACKUP_PROOF_HEADER]: proof } : undefined;
}

export async function setBackupClientProof(scope: RequestIdentity, proof: string): Promise<void> {
  if (!isLocalBackupServer(scope.serverUrl) || !PROOF.test(proof)) {
    throw new Error("The local backup authorization is invalid.");
  }
  const key = scopeKey(scope);
  proofs.set(key, proof);
  // Without protected storage the proof still lasts until the page is reloaded.
  await openSecureStore()
    .set(key, proof)
    .catch(() => undefined);
}

function scopeKey({ serverUrl, accountId }: RequestIdentity): string {
  return `zanvo-backup-client:${JSON.stringify([new URL(serverUrl).origin, accountId])}`;
}
