import {
  type PreviewSearch,
  resolveSessionPreview,
  type SessionPreview,
} from "@zanvo/zoda/projection/turns/sessionPreview";
import type { SessionEncryption } from "../encryptionTypes";
import type { MessageRangeLoader } from "../transcripts/messagePages";
import type { WireMessageRow } from "../transcripts/wireMessageRow";

interface KnownPreview extends PreviewSearch {
  /** Another program's encryption may open several sessions with one object. */
  readonly sessionId: string;
  readonly preview: SessionPreview;
  /** The rows that the preview was made from. */
  readonly source: string;
}

/** By the session's key, so that a preview is forgotten together with the account or the session. */
const knownPreviews = new WeakMap<SessionEncryption, KnownPreview>();

/** Decrypts the rows only if they have changed, and reads no older row twice. */
export async function decryptPreview(
  key: SessionEncryption,
  session: { readonly id: string; readonly lastMessages: readonly WireMessageRow[] },
  fence: number,
  loadRange?: MessageRangeLoader,
): Promise<SessionPreview> {
  const { id: sessionId, lastMessages } = session;
  const source = JSON.stringify([fence, ...lastMessages.map(({ id }) => id)]);
  const last = knownPreviews.get(key);
  const known = last?.sessionId === sessionId ? last : null;
  if (known?.source === source) return known.preview;

  const search: PreviewSearch = { searched: known?.searched ?? null };
  const preview = await resolveSessionPreview(
    lastMessages,
    (rows) => key.decryptMessages(rows),
    async (afterSeq, upToSeq) => loadRange?.(sessionId, afterSeq, upToSeq) ?? [],
    fence,
    search,
  );
  if (search.searched) knownPreviews.set(key, { ...search, sessionId, preview, source });
  return preview;
}
