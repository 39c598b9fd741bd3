/** One window's unsent texts and shared drafts, kept in step with the origin's other windows. */
import { quietly } from "@zanvo/zoda/lib/quietly";
import { isRecord } from "@zanvo/zoda/lib/records";
import { createListeners, createStore } from "@zanvo/zoda/lib/store";
import { openBroadcastChannel } from "@zanvo/zoda/platform/browser/crossWindow";
import { localStringStorage, sessionStringStorage } from "@zanvo/zoda/platform/webStorage";
import {
  type DraftStorage,
  namesAccount,
  SHARED_DRAFT_KEY_PREFIX,
  STARTING_TEXT_KEY_PREFIX,
  UNCONFIRMED_SEND_KEY_PREFIX,
  UNSENT_REPLIES_KEY_PREFIX,
} from "./draftStorage";
import { readDraftChange, SharedDraft, type SharedDraftChange } from "./sharedDraft";

export const DRAFT_CHANNEL = "zanvo.session-composer-draft.v1";

const STORED_KEY_PREFIXES = [
  SHARED_DRAFT_KEY_PREFIX,
  UNCONFIRMED_SEND_KEY_PREFIX,
  STARTING_TEXT_KEY_PREFIX,
  UNSENT_REPLIES_KEY_PREFIX,
];

export type DraftChannelMessage =
  | { readonly type: "catchup" }
  | { readonly type: "forget" | "allow"; readonly accountId: string }
  | { readonly type: "hello"; readonly name: string }
  | { readonly type: "edit"; readonly name: string; readonly change: SharedDraftChange };

export interface DraftChannel {
  onmessage: ((event: MessageEvent<unknown>) => void) | null;
  postMessage(message: DraftChannelMessage): void;
  close(): void;
}

/** Null where there are no broadcast channels, as on the phone. */
export function openDraftChannel(): DraftChannel | null {
  return openBroadcastChannel(DRAFT_CHANNEL);
}

export class WindowDraftMemory implements DraftStorage {
  private readonly texts = new Map<string, string>();
  /**
   * Only the draft that changed last is kept as a replica, the others as the change that rebuilds it:
   * a replica takes some 200 bytes for each character ever typed, long after the text was sent.
   */
  private readonly drafts = new Map<string, SharedDraft | SharedDraftChange>();
  private readonly forgotten = new Set<string>();
  private readonly changes = createListeners<[]>();
  readonly onChange = this.changes.subscribe;
  /** The phone could not write the texts to its disk, so they are lost with the app. */
  readonly isUnsaved = createStore(false);
  private channel: DraftChannel | null = null;

  readonly getItem = (key: string): string | null => this.texts.get(key) ?? null;

  readonly setItem = (key: string, text: string): void => {
    if (this.refused(key)) return;
    this.texts.set(key, text);
    this.changes.emit();
  };

  readonly removeItem = (key: string): void => {
    if (this.texts.delete(key)) this.changes.emit();
  };

  /** The account's texts by key. */
  textsOf(accountId: string): Record<string, string> {
    return Object.fromEntries([...this.texts].filter(([key]) => namesAccount(key, accountId)));
  }

  listen(open: () => DraftChannel | null = openDraftChannel): void {
    if (this.channel) return;
    this.channel = open();
    if (!this.channel) return;
    this.channel.onmessage = (event) => this.hear(event.data);
    this.channel.postMessage({ type: "catchup" });
  }

  record(name: string, change: SharedDraftChange): void {
    if (!this.refused(name)) this.replicaOf(name).apply(change);
  }

  recall(name: string): SharedDraftChange | null {
    const held = this.drafts.get(name);
    return held instanceof SharedDraft ? held.state() : (held ?? null);
  }

  /** Drops the account's texts and drafts in every window, and refuses new ones until `allow`. */
  forget(accountId: string | null | undefined): void {
    if (!accountId) return;
    this.listen();
    this.drop(accountId);
    this.channel?.postMessage({ type: "forget", accountId });
  }

  allow(accountId: string): void {
    this.forgotten.delete(accountId);
    this.channel?.postMessage({ type: "allow", accountId });
  }

  /** True when the key or draft name belongs to a forgotten account. */
  refused(key: string): boolean {
    return [...this.forgotten].some((accountId) => namesAccount(key, accountId));
  }

  private replicaOf(name: string): SharedDraft {
    const held = this.drafts.get(name);
    if (held instanceof SharedDraft) return held;
    for (const [other, draft] of this.drafts) {
      if (draft instanceof SharedDraft) this.drafts.set(other, draft.state());
    }
    const replica = new SharedDraft();
    if (held) replica.apply(held);
    this.drafts.set(name, replica);
    return replica;
  }

  private drop(accountId: string): void {
    this.forgotten.add(accountId);
    for (const entries of [this.texts, this.drafts]) {
      for (const key of [...entries.keys()]) if (namesAccount(key, accountId)) entries.delete(key);
    }
    // No other window reaches this one's session storage.
    quietly(() => removeStoredDrafts(sessionStringStorage(), accountId));
  }

  private answer(name: string): void {
    const change = this.recall(name);
    if (change) this.channel?.postMessage({ type: "edit", name, change });
  }

  private hear(message: unknown): void {
    if (!isRecord(message)) return;
    const { type, accountId, name } = message;
    if (type === "catchup") {
      for (const held of [...this.drafts.keys()]) this.answer(held);
    } else if (type === "forget" && typeof accountId === "string" && accountId) {
      this.drop(accountId);
    } else if (type === "allow" && typeof accountId === "string") {
      this.forgotten.delete(accountId);
    } else if (type === "hello" && typeof name === "string") {
      this.answer(name);
    } else if (type === "edit" && typeof name === "string") {
      const change = readDraftChange(message.change);
      if (change) this.record(name, change);
    }
  }
}

export const windowDraftMemory = new WindowDraftMemory();

/** Removes a removed profile's unsent text from every window and from local storage. */
export function forgetAccountDrafts(accountId: string | null | undefined): void {
  windowDraftMemory.forget(accountId);
  if (accountId) quietly(() => removeStoredDrafts(localStringStorage(), accountId));
}

function removeStoredDrafts(storage: Storage | null, accountId: string): void {
  if (!storage) return;
  const keys = Array.from({ length: storage.length }, (_, index) => storage.key(index));
  for (const key of keys) {
    if (
      key &&
      STORED_KEY_PREFIXES.some((prefix) => key.startsWith(prefix)) &&
      namesAccount(key, accountId)
    ) {
      storage.removeItem(key);
    }
  }
}
