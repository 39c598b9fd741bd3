/*
 * Encrypts user messages with the session's key and posts them to the server. One path sends a
 * single typed message and then shows the accepted row in the store; the other posts a batch of
 * prepared records. Both capture the read context before their first wait and hand it to the
 * write, which ties the request to the account that was active at the start. The helpers at the
 * end pick the posted row out of a response and recognise a session that is gone.
 */
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { asArray, asRecord, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import type { SeedRecord, UserMessageOptions } from "@zanvo/zoda/records/outgoingMessage";
import { sessionMessagesPath } from "@zanvo/zoda/server/apiPaths";
import type { SyncClientCore } from "../clientCore";
import type { SessionEncryption } from "../encryptionTypes";
import type { TranscriptLoader } from "../transcripts/transcriptLoader";
import { jsonRequest, makeLocalId } from "../wireValues";
import { showAcceptedMessage } from "./acceptedMessage";
import { activeOutboundModel, buildUserMessageRecord } from "./userMessageRecord";

/** Sends messages into a session. Nothing is shown before the server accepts it, so nothing is rolled back. */
export class OutgoingMessages {
  constructor(
    private readonly core: SyncClientCore,
    private readonly loader: TranscriptLoader,
    private readonly forgetDeletedSession: (sessionId: string) => void,
  ) {}

  async sendMessage(
    sessionId: string,
    text: string,
    options: UserMessageOptions = {},
  ): Promise<void> {
    const { core } = this;
    const context = core.captureReadContext();
    const key = this.requireKey(sessionId);
    const session = core.session(sessionId);
    if (!session) throw new Error(`Session ${sessionId} is not loaded.`);

    // A blank id such as "  " trims to an empty string and is replaced by a new one. The same id
    // marks the message in the request and finds its row in the response.
    const localId = options.localId?.trim() || makeLocalId();
    const content = await key.encryptRawRecord(buildUserMessageRecord(session, text, options));
    const request = jsonRequest("POST", {
      explicitUserInputLocalIds: [localId],
      messages: [{ localId, content }],
    });
    const response = await core
      .write(context, sessionMessagesPath(sessionId), request)
      .catch((error: unknown) => {
        // Only a vanished session is translated: its local state is dropped first, then the caller
        // gets the readable error. Other failures pass through unchanged.
        if (!isSessionGoneError(error)) throw error;
        this.forgetDeletedSession(sessionId);
        throw sessionGoneError();
      });
    // This stands before the first change to the store. If it throws, the message is not shown and
    // no reload starts.
    core.assertOutcomeKnown(context);

    const posted = firstPostedMessage(asRecord(response).messages, localId);
    const accepted = { text, displayText: options.displayText, localId, posted, now: Date.now() };
    showAcceptedMessage(core, session, accepted, activeOutboundModel(options.meta?.model, session));
    // `session` was read before the waits, so the store is asked again: a session removed
    // meanwhile gets no reload.
    if (core.session(sessionId)) {
      this.loader.reloadInBackground(sessionId, "posted message reconciliation failed");
    }
  }

  /** Posts ready-made records in one request and returns their number. It leaves the store alone. */
  async appendSeedRecords(sessionId: string, seeds: readonly SeedRecord[]): Promise<number> {
    const context = this.core.captureReadContext();
    const key = this.requireKey(sessionId);
    const messages = [];
    // Encrypting one record after another keeps the order of the seeds. If one fails, nothing has
    // been posted yet.
    for (const { localId, record } of seeds) {
      messages.push({ localId, content: await key.encryptRawRecord(record) });
    }
    await this.core.write(
      context,
      sessionMessagesPath(sessionId),
      jsonRequest("POST", { messages }),
    );
    return messages.length;
  }

  private requireKey(sessionId: string): SessionEncryption {
    const key = this.core.sessionKey(sessionId);
    if (!key) throw new Error(`Session encryption not found for ${sessionId}.`);
    return key;
  }
}

/**
 * The row with the sent local id wins, else the first record, else null. With rows "a" and "b",
 * looking for "b" gives the second row and looking for "c" gives the first.
 */
export function firstPostedMessage(rows: unknown, localId: string): UnknownRecord | null {
  const posted = asArray(rows).filter(isRecord);
  return posted.find((row) => row.localId === localId) ?? posted[0] ?? null;
}

export function sessionGoneError(): Error {
  return new Error(
    "This session no longer exists. Your message was not sent. Start a new session to continue.",
  );
}

export function isSessionGoneError(error: unknown): boolean {
  // One sign is enough: the status, the error code or the message text.
  const { status, zoda } = asRecord(error);
  return (
    status === 410 || zoda === "session_gone" || /session_gone|Session gone/.test(messageOf(error))
  );
}
