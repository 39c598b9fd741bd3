/** Writes a session's metadata one patch at a time, retrying when another client wrote first. */
import type { ReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { createKeyedQueue } from "@zanvo/zoda/lib/concurrency";
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import {
  applySessionUpdates,
  type HostContext,
  isCurrentOwner,
  stillHoldsSession,
} from "../hostContext";
import type { StandaloneSyncClient } from "../syncClient/syncClientTypes";
import { applyMetadataPatch } from "./metadataPatch";

const MAX_ATTEMPTS = 3;

export interface MetadataWrites {
  patchSessionMetadata(sessionId: string, patch: UnknownRecord): Promise<void>;
  /** Waits for the latest write that can change how a message is run, and rejects as it does. */
  waitForSessionMetadataWrites(sessionId: string): Promise<void>;
}

export function createMetadataWrites(context: HostContext): MetadataWrites {
  const enqueue = createKeyedQueue<string>();
  const blockingWrites = new Map<string, Promise<void>>();
  return {
    async patchSessionMetadata(sessionId, patch) {
      const owner = context.readCurrentOwnerScope();
      const write = enqueue(sessionId, () => writeMetadata(context, owner, sessionId, patch));
      if (Object.keys(patch).some((key) => key !== "title" && key !== "models"))
        blockingWrites.set(sessionId, write);
      try {
        await write;
      } finally {
        if (blockingWrites.get(sessionId) === write) blockingWrites.delete(sessionId);
      }
    },
    async waitForSessionMetadataWrites(sessionId) {
      await blockingWrites.get(sessionId);
    },
  };
}

async function writeMetadata(
  context: HostContext,
  owner: ReadOwnerScope,
  sessionId: string,
  patch: UnknownRecord,
): Promise<void> {
  const { store, syncClient } = context;
  const assertOwner = (): void => {
    if (!isCurrentOwner(context, owner))
      throw new Error("The active account changed while this metadata update was pending.");
  };
  const patchedRow = () => {
    const session = store.getSnapshot().sessions.get(sessionId);
    return {
      id: sessionId,
      metadata: applyMetadataPatch(session?.metadata, patch),
      metadataVersion: (session?.metadataVersion ?? 0) + 1,
    };
  };

  assertOwner();
  if (!syncClient) return applySessionUpdates(context, [patchedRow()], owner);
  if (!isReadable(context, syncClient, sessionId)) {
    await syncClient.start();
    assertOwner();
    await syncClient.refreshSession(sessionId);
  }

  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
    assertOwner();
    // Without the key the push sends nothing and still reports success.
    if (!syncClient.hasKey(sessionId))
      throw new Error(`Session encryption not found for ${sessionId}.`);
    const row = patchedRow();
    const accepted = await syncClient.pushSessionMetadata(
      sessionId,
      row.metadata,
      row.metadataVersion,
    );
    assertOwner();
    if (accepted) {
      if (stillHoldsSession(context, sessionId, owner)) applySessionUpdates(context, [row], owner);
      return;
    }
    if (!(await syncClient.refreshSession(sessionId)))
      throw new Error("Could not reload the session after a metadata update.");
  }
  throw new Error("The session metadata changed during the update.");
}

/** The bootstrap lists sessions before their keys are opened and their metadata is decrypted. */
function isReadable(
  context: HostContext,
  client: StandaloneSyncClient,
  sessionId: string,
): boolean {
  return (
    client.hasKey(sessionId) &&
    Boolean(context.store.getSnapshot().sessions.get(sessionId)?.metadata)
  );
}
