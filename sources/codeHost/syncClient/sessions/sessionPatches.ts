/*
 * Carries changes to a single session in both directions: metadata that this client encrypts and
 * sends under a version, and realtime update bodies that end up in the store. A new message leads
 * to a forced transcript load or to a preview refresh. A session patch is decrypted here and
 * applied directly if the session's key and its stored record both exist; otherwise the whole
 * session is read again. Updates for deleted sessions are dropped before any of this.
 */
import { nullableString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import type { SessionRow } from "@zanvo/zoda/records/session";
import { sessionPath } from "@zanvo/zoda/server/apiPaths";
import type { SyncClientCore } from "../clientCore";
import type { SessionEncryption } from "../encryptionTypes";
import type { TranscriptCache } from "../transcripts/transcriptCache";
import type { TranscriptLoader } from "../transcripts/transcriptLoader";
import { hasUnreadableMetadata } from "../transcripts/transcriptResults";
import { isRefusal, jsonRequest, versionedEncryptedOrNull } from "../wireValues";
import type { SessionInventory } from "./sessionInventory";
import { decryptAgentState, decryptMetadata, normalizeAttention } from "./sessionRows";

/** Writes session metadata, and applies the realtime updates that change one session. */
export class SessionPatches {
  constructor(
    private readonly core: SyncClientCore,
    private readonly cache: TranscriptCache,
    private readonly loader: TranscriptLoader,
    private readonly sessions: SessionInventory,
  ) {}

  /**
   * False when another writer got there first. Without the session's key it sends nothing and still
   * resolves to true, so check `hasKey` first. The caller writes the result to the store.
   */
  async pushSessionMetadata(
    sessionId: string,
    metadata: object,
    metadataVersion: number,
  ): Promise<boolean> {
    const { core } = this;
    const context = core.captureReadContext();
    const key = core.sessionKey(sessionId);
    if (!key) return true;
    // Stops before anything is encrypted, so a push cannot replace metadata that this device never
    // managed to read.
    if (hasUnreadableMetadata(core.session(sessionId))) {
      throw new Error(
        "This session's settings cannot be read on this device, so they cannot be changed here.",
      );
    }
    // `metadataVersion` is the new version, not the current one: pushing version 8 sends
    // `expectedVersion` 7.
    const request = jsonRequest("PATCH", {
      metadata: await key.encryptMetadata(metadata),
      metadataVersion,
      expectedVersion: metadataVersion - 1,
    });
    try {
      await core.write(context, `${sessionPath(sessionId)}/metadata`, request);
      return true;
    } catch (error) {
      // Only this refusal counts as a lost race. Another 409, or a network failure, reaches the
      // caller as an error.
      if (isRefusal(error, 409, "session_metadata_changed")) return false;
      throw error;
    }
  }

  async handleNewMessageUpdate(body: UnknownRecord): Promise<void> {
    const sessionId = nullableString(body.sid);
    if (!sessionId || this.core.isDeleted(sessionId)) return;
    // A first load that is still running may have read its last page before this message.
    if (this.cache.isLoaded(sessionId) || this.cache.loadingMessages.has(sessionId)) {
      await this.loader.loadMessages(sessionId, { force: true });
    } else {
      await this.sessions.refreshSessionPreview(sessionId);
    }
  }

  async handleSessionPatchUpdate(body: UnknownRecord): Promise<void> {
    const { core } = this;
    // Taken before the decryption below awaits, so both store updates carry the context in which
    // the event arrived.
    const context = core.captureReadContext();
    const sessionId = nullableString(body.id);
    if (!sessionId || core.isDeleted(sessionId)) return;
    const key = core.sessionKey(sessionId);
    // A patch needs a key to decrypt it and a record to change. The refresh reads the complete row
    // instead, so the body's own fields are not used.
    if (!key || !core.session(sessionId)) {
      await this.sessions.refreshSession(sessionId);
      return;
    }
    // These two carry no version, so they are applied before a later update can overtake them.
    const plain = {
      ...("attention" in body && { attention: normalizeAttention(body.attention) }),
      ...(typeof body.archived === "boolean" && { archived: body.archived }),
    };
    // `SessionReader` asks for the same names, such as "archived s1", with the time its read
    // began, and then keeps the stored flag over the value in an older row.
    for (const flag of Object.keys(plain)) core.flagNews.accept(`${flag} ${sessionId}`);
    core.applySessionUpdates([{ id: sessionId, ...plain }], context);
    const decrypted = await decryptVersionedFields(key, body);
    core.applySessionUpdates([{ id: sessionId, ...decrypted }], context);
  }
}

/**
 * Metadata without a value adds no fields, so the stored metadata stays. An agent state is passed
 * on with its version even when its value is null.
 */
async function decryptVersionedFields(
  key: SessionEncryption,
  body: UnknownRecord,
): Promise<Omit<SessionRow, "id">> {
  const metadata = versionedEncryptedOrNull(body.metadata);
  const agentState = versionedEncryptedOrNull(body.agentState);
  return {
    ...(metadata?.value && (await decryptMetadata(key, metadata.version, metadata.value))),
    ...(agentState && {
      agentState: await decryptAgentState(key, agentState.version, agentState.value),
      agentStateVersion: agentState.version,
    }),
  };
}
