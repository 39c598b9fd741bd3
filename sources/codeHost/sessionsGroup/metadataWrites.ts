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
  /** Holds messages back until a change of the agent's settings is through. Settles as the change does. */
  holdMessages(sessionId: string, change: Promise<void>): Promise<void>;
  /** Waits until no such change is under way, and rejects as the latest one does. */
  waitForSessionMetadataWrites(sessionId: string): Promise<void>;
}

export function createMetadataWrites(context: HostContext): MetadataWrites {
  const enqueue = createKeyedQueue<string>();
  const changes = new Map<string, Promise<unknown>>();

  function holdMessages(sessionId: string, change: Promise<void>): Promise<void> {
    // A change of the permission mode writes metadata on its way, and goes on after that.
    const earlier = changes.get(sessionId)?.catch(() => undefined);
    const latest = Promise.all([change, earlier]);
    changes.set(sessionId, latest);
    const forget = (): void => {
      if (changes.get(sessionId) === latest) changes.delete(sessionId);
    };
    latest.then(forget, forget);
    return change;
  }

  return {
    patchSessionMetadata(sessionId, patch) {
      const owner = context.readCurrentOwnerScope();
      const write = enqueue(sessionId, () => writeMetadata(context, owner, sessionId, patch));
      const isHarmless = Object.keys(patch).every((key) => key === "title" || key === "models");
      return isHarmless ? write : holdMessages(sessionId, write);
    },
    holdMessages,
    async waitForSessionMetadataWrites(sessionId) {
      await changes.get(sessionId);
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
