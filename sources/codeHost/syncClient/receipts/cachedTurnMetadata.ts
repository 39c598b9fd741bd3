/*
 * Reads the metadata of the turn that belongs to an accepted message, and answers with an
 * unavailable result and a reason when it cannot. The ids, the identity and the held session key
 * are checked before any request goes out. The read then works through an io object bound to that
 * identity and key, and its result counts only if both session and identity are still current at
 * the end.
 */
import { linkAbort, raceWithSignal } from "@zanvo/zoda/lib/abort";
import { type RequestIdentity, sameAccount } from "@zanvo/zoda/records/ownerScope";
import type { ZodaTurnMetadata } from "@zanvo/zoda/records/turnMetadata";
import {
  readZodaTurnMetadataWith,
  unavailableZodaTurnMetadata,
  ZODA_TURN_METADATA_TIMEOUT_MS,
  type ZodaTurnMetadataIo,
  zodaTurnMetadataRoutes,
} from "../../zodaTurnMetadata";
import type { SyncClientCore } from "../clientCore";
import type { ReadContext } from "../readContext";
import { decryptWireRow } from "../transcripts/wireMessageRow";
import { normalizeReceiptServerUrl } from "./receiptRows";
import { currentIdentity, isCurrentIdentity } from "./turnReceipts";

/** Reads turn metadata with the session key that the client already holds; it never fetches a key. */
export class CachedTurnMetadata {
  constructor(private readonly core: SyncClientCore) {}

  /** Never rejects. */
  readZodaTurnMetadata(
    sessionId: string,
    acceptedMessageId: string,
    options: { readonly signal?: AbortSignal } = {},
  ): Promise<ZodaTurnMetadata> {
    // Since `read` is async, whatever it throws, even before its first wait, arrives here as a
    // rejection.
    return this.read(sessionId, acceptedMessageId, options.signal).catch(() =>
      unavailableZodaTurnMetadata("request-failed"),
    );
  }

  private async read(
    sessionId: string,
    acceptedMessageId: string,
    callerSignal: AbortSignal | undefined,
  ): Promise<ZodaTurnMetadata> {
    if (!zodaTurnMetadataRoutes(sessionId, acceptedMessageId)) {
      return unavailableZodaTurnMetadata("invalid-identifiers");
    }
    const { core } = this;
    const identity = currentIdentity(core);
    const key = core.sessionKey(sessionId);
    if (!identity || !key || !ownsIdentity(core.captureReadContext(), identity)) {
      return unavailableZodaTurnMetadata("no-cached-session-context");
    }
    const isCurrent = core.watchSession(sessionId);
    const io: ZodaTurnMetadataIo = {
      // Requests use the identity captured at the start, so an account switch halfway cannot send
      // the rest under another account.
      fetchExact: (path, signal) =>
        core.deps.fetchJsonForIdentity(identity, path, { method: "GET", signal }),
      decryptRow: (row) => decryptWireRow(key, row),
      isCurrent: () => isCurrent() && isCurrentIdentity(core, identity),
    };
    // The caller's abort and the timeout end the read through one signal.
    const { signal, abort, release } = linkAbort([callerSignal], {
      milliseconds: ZODA_TURN_METADATA_TIMEOUT_MS,
      reason: () => new Error("The turn metadata read timed out."),
    });
    try {
      const request = { accountId: identity.accountId, sessionId, acceptedMessageId, signal };
      // An abort by the caller also lands here as "timed-out"; the check below turns it into
      // "aborted", even if a result has arrived.
      const result = await raceWithSignal(readZodaTurnMetadataWith(request, io), signal).catch(() =>
        unavailableZodaTurnMetadata("timed-out"),
      );
      if (callerSignal?.aborted) return unavailableZodaTurnMetadata("aborted");
      return io.isCurrent() ? result : unavailableZodaTurnMetadata("identity-changed");
    } finally {
      release();
      // Ends work that still listens to the signal after the answer is settled.
      abort();
    }
  }
}

function ownsIdentity({ epoch, ownerScope }: ReadContext, identity: RequestIdentity): boolean {
  // The owner scope must stem from the same epoch as the context: epoch 4 with a runtimeEpoch of 3
  // is refused, even for the same account.
  if (!ownerScope?.hostScopeId || ownerScope.runtimeEpoch !== epoch) return false;
  const { accountId, serverUrl } = ownerScope;
  return sameAccount(
    { accountId, serverUrl: normalizeReceiptServerUrl(serverUrl ?? "") },
    identity,
  );
}
