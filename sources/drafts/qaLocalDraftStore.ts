/** Composer texts in local storage, with revisions and a compare-and-set against other windows. */
import { isBoundedText, parseJson } from "@zanvo/zoda/lib/records";
import { localStringStorage } from "@zanvo/zoda/platform/webStorage";
import * as v from "valibot";
import {
  DRAFT_SAVE_FAILURE,
  type DraftScope,
  type DraftStorage,
  draftScopeName,
} from "./draftStorage";

const MAX_TEXT_LENGTH = 131072;
const MAX_STORED_LENGTH = MAX_TEXT_LENGTH + 8192;
const TOO_LONG = "This unsent text is too long to preserve in the local QA profile.";
const CONFLICT =
  "This draft changed in another view. Keep this text open and resolve the other view before updating.";

const entrySchema = v.strictObject({
  version: v.literal(1),
  serverUrl: v.string(),
  accountId: v.string(),
  target: v.string(),
  revision: v.pipe(v.number(), v.safeInteger(), v.minValue(1)),
  text: v.pipe(v.string(), v.maxLength(MAX_TEXT_LENGTH)),
});

export type QaLocalDraftEntry = v.InferOutput<typeof entrySchema>;

/** The open record of one key, shared by the composers that use it. */
export interface DraftVisit {
  readonly key: string;
  readonly scope: DraftScope;
  /** The composer's text, kept even when it cannot be stored. */
  text: string;
  /** The exact string last read or written under the key. */
  raw: string | null;
  revision: number;
  error: string | null;
  /** After a conflict or an unreadable value, the visit stores nothing more. */
  blocked: boolean;
  activeCount: number;
}

export function qaLocalDraftScopeKey(scope: DraftScope): string {
  const { serverUrl, accountId, target } = scope;
  if (
    !isBoundedText(accountId, 200) ||
    !isBoundedText(target, 4096) ||
    !isBoundedText(serverUrl, 2048)
  ) {
    throw new Error("This composer has no stable local QA draft identity.");
  }
  if (!isPlainHttpUrl(serverUrl)) {
    throw new Error("This composer has no stable local QA server identity.");
  }
  return `zanvo.qa.localComposer.v1.${encodeURIComponent(draftScopeName(scope))}`;
}

export class QaLocalDraftStore {
  private readonly visits = new Map<string, DraftVisit>();
  private readonly guards = new Map<string, () => void>();

  constructor(protected readonly storage: () => DraftStorage = requiredLocalStorage) {}

  key(scope: DraftScope): string {
    return qaLocalDraftScopeKey(scope);
  }

  open(scope: DraftScope, text: string): DraftVisit {
    const key = this.key(scope);
    const existing = this.visits.get(key);
    if (existing) return existing;
    const visit: DraftVisit = {
      key,
      scope: { ...scope },
      text,
      raw: null,
      revision: 0,
      error: null,
      blocked: false,
      activeCount: 0,
    };
    this.load(visit);
    this.visits.set(key, visit);
    return visit;
  }

  /** Counts one user in; the returned function counts it out. */
  registerVisit(visit: DraftVisit): () => void {
    // React may run an effect's cleanup and set-up again for a visit that is still in use.
    if (!this.visits.has(visit.key)) this.visits.set(visit.key, visit);
    visit.activeCount += 1;
    let registered = true;
    return () => {
      if (!registered) return;
      registered = false;
      visit.activeCount -= 1;
      if (visit.activeCount === 0 && this.visits.get(visit.key) === visit) {
        this.visits.delete(visit.key);
      }
    };
  }

  /** Never throws: a failure is left in the visit's `error`. */
  write(visit: DraftVisit, text: string): void {
    visit.text = text;
    if (visit.blocked) return;
    try {
      this.store(visit, text);
      visit.error = null;
    } catch (failure) {
      visit.error = failureText(failure);
    }
  }

  registerGuard(id: string, guard: () => void): () => void {
    this.guards.set(id, guard);
    return () => {
      if (this.guards.get(id) === guard) this.guards.delete(id);
    };
  }

  /** Throws unless every text in use is stored and every guard passes. */
  checkpoint(): void {
    for (const visit of this.visits.values()) if (visit.activeCount > 0) this.assertStored(visit);
    for (const guard of [...this.guards.values()]) guard();
  }

  /** Fills a new visit from storage. */
  protected load(visit: DraftVisit): void {
    try {
      const raw = this.storage().getItem(visit.key);
      if (raw === null) return;
      const { text, revision } = parseEntry(raw, visit.scope);
      Object.assign(visit, { raw, text, revision });
    } catch (failure) {
      visit.error = failureText(failure);
      visit.blocked = true;
    }
  }

  private store(visit: DraftVisit, text: string): void {
    if (text.length > MAX_TEXT_LENGTH || (text && visit.revision >= Number.MAX_SAFE_INTEGER)) {
      throw new Error(TOO_LONG);
    }
    const revision = text ? visit.revision + 1 : 0;
    const { serverUrl, accountId, target } = visit.scope;
    const entry: QaLocalDraftEntry = { version: 1, serverUrl, accountId, target, revision, text };
    const raw = text ? JSON.stringify(entry) : null;
    // Escapes can make the entry longer than a later read accepts, which would lose the draft.
    if (raw && raw.length > MAX_STORED_LENGTH) throw new Error(TOO_LONG);

    this.assertUnchanged(visit);
    const storage = this.storage();
    if (raw === null) storage.removeItem(visit.key);
    else storage.setItem(visit.key, raw);
    if (storage.getItem(visit.key) !== raw) throw new Error(DRAFT_SAVE_FAILURE);
    visit.raw = raw;
    visit.revision = revision;
  }

  private assertUnchanged(visit: DraftVisit): void {
    if (this.storage().getItem(visit.key) === visit.raw) return;
    visit.blocked = true;
    throw new Error(CONFLICT);
  }

  private assertStored(visit: DraftVisit): void {
    if (visit.blocked) throw new Error(visit.error ?? DRAFT_SAVE_FAILURE);
    if (visit.error || (visit.raw === null && visit.text)) this.write(visit, visit.text);
    if (visit.error) throw new Error(visit.error);
    try {
      this.assertUnchanged(visit);
    } catch (failure) {
      visit.error = failureText(failure);
      throw new Error(visit.error);
    }
  }
}

function requiredLocalStorage(): DraftStorage {
  const storage = localStringStorage();
  if (!storage) throw new Error(DRAFT_SAVE_FAILURE);
  return storage;
}

function parseEntry(raw: string, scope: DraftScope): QaLocalDraftEntry {
  const entry = v.safeParse(entrySchema, raw.length > MAX_STORED_LENGTH ? null : parseJson(raw));
  if (!entry.success || draftScopeName(entry.output) !== draftScopeName(scope)) {
    throw new Error(DRAFT_SAVE_FAILURE);
  }
  return entry.output;
}

function isPlainHttpUrl(address: string): boolean {
  try {
    const { protocol, username, password, search, hash } = new URL(address);
    return /^https?:$/.test(protocol) && !username && !password && !search && !hash;
  } catch {
    return false;
  }
}

function failureText(failure: unknown): string {
  return (failure instanceof Error && failure.message) || DRAFT_SAVE_FAILURE;
}
