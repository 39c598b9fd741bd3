/*
 * Verifies the turn markers of loaded rows and fills in at most one start and one receipt by exact
 * lookup. Each pass fixes the account and read context it began with and checks them again around
 * the requests, so nothing fetched for one account ends up in another's transcript. The rows are
 * verified three times: to find a missing start, then a missing receipt, then to sort out what did
 * not verify. A failed lookup costs only the marker, not the load.
 */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { linkAbort, raceWithSignal } from "@zanvo/zoda/lib/abort";
import { asRecord, isFilledText } from "@zanvo/zoda/lib/records";
import { type RequestIdentity, sameAccount } from "@zanvo/zoda/records/ownerScope";
import type { SyncClientCore } from "../clientCore";
import type { SessionEncryption } from "../encryptionTypes";
import type { ReadContext } from "../readContext";
import { MESSAGE_PAGE_TIMEOUT_MS } from "../transcripts/messagePages";
import { decryptWireRow } from "../transcripts/wireMessageRow";
import { type MarkerKind, ReceiptLookupAttempts } from "./receiptLookupAttempts";
import {
  exactLookupPath,
  filterUnverifiedZodaSessionTurnRows,
  normalizeReceiptServerUrl,
  readExactTerminalWireMessage,
  type ZodaTurnReceipt,
} from "./receiptRows";
import { type MissingMarker, verifyTurnMarkers } from "./turnMarkers";

export interface ZodaTurnReceiptRecovery {
  readonly messages: readonly DecryptedSessionMessage[];
  readonly receipts: readonly ZodaTurnReceipt[];
  /** The account changed during the pass; the caller drops its load. */
  readonly cancelled?: true;
}

interface RecoveryPass {
  readonly context: ReadContext;
  readonly identity: RequestIdentity;
  readonly sessionId: string;
  readonly key: SessionEncryption;
}

/** Keeps unverified turn markers out of a transcript and fetches the newest missing ones. */
export class TurnReceipts {
  /**
   * Kept across passes, so that the limits hold over repeated loads.
   */
  readonly zodaTurnReceiptLookupAttempts = new ReceiptLookupAttempts();

  constructor(private readonly core: SyncClientCore) {}

  /** Makes at most two lookups: one start row and one receipt row. */
  async recoverZodaSessionTurnReceipts(
    sessionId: string,
    context: ReadContext,
    key: SessionEncryption,
    rows: readonly DecryptedSessionMessage[],
  ): Promise<ZodaTurnReceiptRecovery> {
    const identity = currentIdentity(this.core);
    if (!identity || !this.core.isCurrentReadContext(context)) {
      return { messages: filterUnverifiedZodaSessionTurnRows(rows), receipts: [] };
    }
    const pass = { context, identity, sessionId, key };
    // Without a known fence no row counts as copied, and markers from seq 1 on are checked.
    const fence = this.core.session(sessionId)?.copiedHistoryFence ?? 0;
    const owner = { accountId: identity.accountId, sessionId, fence };
    const { missingStart } = verifyTurnMarkers(rows, owner);
    // The start has to come first: a receipt is named as missing only for a turn whose start
    // verified, so a start found here can lead to the second lookup.
    const started = withRow(rows, await this.lookUp(pass, "start", missingStart));
    const { missingReceipt } = verifyTurnMarkers(started, owner);
    const ended = withRow(started, await this.lookUp(pass, "terminal", missingReceipt));
    // Fetched rows get no credit for being asked for; one that does not verify is dropped like a
    // marker from the page.
    const { untrusted, receipts } = verifyTurnMarkers(ended, owner);
    const dropped = new Set(untrusted);
    const trusted = dropped.size > 0 ? ended.filter((row) => !dropped.has(row)) : ended;

    // After a change of account the rows go back unfiltered, so they must not be shown.
    return this.isCurrent(pass)
      ? { messages: trusted, receipts }
      : { messages: rows, receipts: [], cancelled: true };
  }

  /** Null when no lookup is due, the row does not exist or the request fails. */
  private async lookUp(
    pass: RecoveryPass,
    kind: MarkerKind,
    missing: MissingMarker | null,
  ): Promise<DecryptedSessionMessage | null> {
    if (!missing) return null;
    const { acceptedMessageId, localId } = missing;
    const { identity, sessionId } = pass;
    const target = { ...identity, sessionId, acceptedMessageId };
    // The order matters, as claim records an attempt: a pass that is out of date must not use one
    // up.
    if (!this.isCurrent(pass) || !this.zodaTurnReceiptLookupAttempts.claim(target, kind)) {
      return null;
    }
    const { signal, abort, release } = linkAbort([], {
      milliseconds: MESSAGE_PAGE_TIMEOUT_MS,
      reason: () => new Error("Zoda turn receipt lookup timed out."),
    });
    try {
      const path = exactLookupPath(sessionId, localId);
      const request = this.core.deps.fetchJsonForIdentity(identity, path, {
        method: "GET",
        signal,
      });
      const response = asRecord(await raceWithSignal(request, signal));
      const row = readExactTerminalWireMessage(response.message, localId);
      // The account may have changed during the request, so it is checked again before decrypting.
      // The await keeps a failed decryption inside this try, where it becomes null.
      return row && this.isCurrent(pass) ? await decryptWireRow(pass.key, row) : null;
    } catch {
      // The transcript loads without the marker, and a later load asks again.
      return null;
    } finally {
      release();
      abort();
    }
  }

  private isCurrent({ context, identity }: RecoveryPass): boolean {
    return this.core.isCurrentReadContext(context) && isCurrentIdentity(this.core, identity);
  }
}

/**
 * Null without an account id or a server URL. The URL is trimmed and loses its trailing slashes,
 * so spellings that differ only there give the same identity.
 */
export function currentIdentity({ deps }: SyncClientCore): RequestIdentity | null {
  const accountId = deps.getAuthenticatedAccountId();
  const serverUrl = normalizeReceiptServerUrl(deps.getServerUrl());
  return isFilledText(accountId) && serverUrl ? { accountId, serverUrl } : null;
}

export function isCurrentIdentity(core: SyncClientCore, identity: RequestIdentity): boolean {
  const current = currentIdentity(core);
  return current !== null && sameAccount(current, identity);
}

function withRow(
  rows: readonly DecryptedSessionMessage[],
  row: DecryptedSessionMessage | null,
): readonly DecryptedSessionMessage[] {
  // A row already held wins over a fetched one with the same id.
  if (!row || rows.some(({ id }) => id === row.id)) return rows;
  // Verification relies on rising seqs: seq 2 fetched for rows 1 and 4 gives 1, 2, 4. The sort
  // works on a new array and leaves the caller's rows untouched.
  return [...rows, row].sort((left, right) => left.seq - right.seq);
}
