/** Ties one composer's text to a shared draft: restores it, saves it and syncs it between windows. */
import { quietly } from "@zanvo/zoda/lib/quietly";
import { isRecord } from "@zanvo/zoda/lib/records";
import { createStore } from "@zanvo/zoda/lib/store";
import { onWindowEvent } from "@zanvo/zoda/platform/browser/page";
import { localStringStorage } from "@zanvo/zoda/platform/webStorage";
import { DRAFT_SAVE_FAILURE, type DraftStorage, SHARED_DRAFT_KEY_PREFIX } from "./draftStorage";
import { readDraftChange, SharedDraft, type SharedDraftChange } from "./sharedDraft";
import {
  type DraftChannel,
  openDraftChannel,
  type WindowDraftMemory,
  windowDraftMemory,
} from "./windowDraftMemory";

export const DRAFT_SAVE_INTERVAL_MS = 500;

/** The composer's text as its host holds it. */
export interface DraftKeeperEntry {
  isCurrent(): boolean;
  readonly isRetired: boolean;
  getSnapshot(): { readonly text: string };
  subscribe(listener: () => void): () => void;
  beforeRetire(callback: () => void): () => void;
  follow(text: string): void;
}

/** An editor that reports its own edits through `publish` and may apply remote ones itself. */
export interface DraftKeeperView {
  writes(): boolean;
  receive(change: SharedDraftChange): void;
}

export interface DraftKeeperEnvironment {
  readonly channel: () => DraftChannel | null;
  readonly storage: DraftStorage | null;
  readonly memory: WindowDraftMemory | null;
}

export function defaultDraftKeeperEnvironment(persist: boolean): DraftKeeperEnvironment {
  return {
    channel: openDraftChannel,
    storage: persist ? localStringStorage() : null,
    memory: persist ? null : windowDraftMemory,
  };
}

const keepers = new WeakMap<DraftKeeperEntry, SharedDraftKeeper>();
const pendingDraftSaves = new Set<SharedDraftKeeper>();

/** The entry's keeper, created on first use. */
export function sharedDraftKeeper(
  entry: DraftKeeperEntry,
  name: string,
  createEnvironment: () => DraftKeeperEnvironment,
): SharedDraftKeeper {
  const keeper = keepers.get(entry) ?? new SharedDraftKeeper(entry, name, createEnvironment());
  keepers.set(entry, keeper);
  return keeper;
}

/** Writes every unsaved draft and returns the first failure's message. */
export function saveSharedDraftsNow(): string | null {
  let failure: string | null = null;
  for (const keeper of [...pendingDraftSaves]) {
    keeper.saveNow();
    failure ??= keeper.saveError;
  }
  return failure;
}

export class SharedDraftKeeper {
  readonly draft = new SharedDraft();
  private readonly failure = createStore<string | null>(null);
  readonly onSaveErrorChange = this.failure.subscribe;
  private channel: DraftChannel | null = null;
  private readonly views = new Set<DraftKeeperView>();
  private readonly stops: (() => void)[] = [];
  private disposed = false;
  private timer: ReturnType<typeof setTimeout> | null = null;
  private savedAt = 0;
  /** The stored state shows text that has been sent or deleted since. */
  private isStoredTextOutdated = false;

  constructor(
    private readonly entry: DraftKeeperEntry,
    readonly name: string,
    private readonly env: DraftKeeperEnvironment,
  ) {
    if (!entry.isCurrent()) {
      this.disposed = true;
      return;
    }
    this.restore();
    quietly(() => {
      this.channel = env.channel();
      if (this.channel) this.channel.onmessage = (event) => this.hear(event.data);
    });
    this.stops.push(
      entry.subscribe(() => this.entryChanged()),
      entry.beforeRetire(() => this.saveNow()),
    );
    if (env.storage) this.stops.push(onWindowEvent("pagehide", () => this.saveNow()));
    this.channel?.postMessage({ type: "hello", name });
    this.offer();
  }

  get saveError(): string | null {
    return this.failure.getSnapshot();
  }

  get live(): boolean {
    return !this.disposed && this.entry.isCurrent();
  }

  attach(view: DraftKeeperView): () => void {
    this.views.add(view);
    return () => {
      this.views.delete(view);
    };
  }

  /** Records, saves and broadcasts a change that was already applied to `draft`. */
  publish(change: SharedDraftChange): void {
    if (!this.live) return;
    this.keep(change);
    this.channel?.postMessage({ type: "edit", name: this.name, change });
  }

  /** Applies another window's change, after recording what was typed here in the meantime. */
  take(change: SharedDraftChange): void {
    if (!this.live) return;
    this.typed(this.entry.getSnapshot().text);
    this.draft.apply(change);
    this.keep(change);
    this.entry.follow(this.draft.text());
  }

  typed(text: string): void {
    const change = this.draft.type(text);
    if (change) this.publish(change);
  }

  seed(text: string): boolean {
    const change = this.live ? this.draft.seed(text) : null;
    if (change) this.publish(change);
    return change !== null;
  }

  save(): void {
    if (!this.env.storage || !this.live) return;
    pendingDraftSaves.add(this);
    // The clock may have been set back since the last save.
    const wait = DRAFT_SAVE_INTERVAL_MS - Math.max(0, Date.now() - this.savedAt);
    if (wait <= 0 || this.empty()) this.saveNow();
    else this.timer ??= setTimeout(() => this.saveNow(), wait);
  }

  saveNow(): void {
    this.cancelTimer();
    const { storage } = this.env;
    // A pending save must not bring back the draft of an account that was just removed.
    if (windowDraftMemory.refused(this.name)) pendingDraftSaves.delete(this);
    if (!storage || !pendingDraftSaves.has(this)) return;
    this.savedAt = Date.now();
    try {
      if (this.empty()) storage.removeItem(this.storageKey);
      else this.store(storage);
      this.isStoredTextOutdated = false;
      this.failure.set(null);
      pendingDraftSaves.delete(this);
    } catch {
      this.failure.set(DRAFT_SAVE_FAILURE);
    }
  }

  /** Does not save: the entry's `beforeRetire` callback has done that. */
  dispose(): void {
    this.disposed = true;
    this.cancelTimer();
    pendingDraftSaves.delete(this);
    for (const stop of this.stops.splice(0)) stop();
    quietly(() => this.channel?.close());
    this.channel = null;
    this.views.clear();
  }

  empty(): boolean {
    return this.draft.text() === "" && this.draft.attachments().length === 0;
  }

  private get storageKey(): string {
    return SHARED_DRAFT_KEY_PREFIX + this.name;
  }

  /** When the storage is full, outdated text makes room: a reload must not bring it back. */
  private store(storage: DraftStorage): void {
    const state = JSON.stringify(this.draft.state());
    try {
      storage.setItem(this.storageKey, state);
    } catch (error) {
      if (!this.isStoredTextOutdated) throw error;
      storage.removeItem(this.storageKey);
      storage.setItem(this.storageKey, state);
    }
  }

  private keep(change: SharedDraftChange): void {
    if (change.gone.length > 0) this.isStoredTextOutdated = true;
    this.env.memory?.record(this.name, change);
    this.save();
  }

  private cancelTimer(): void {
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = null;
  }

  private restore(): void {
    const { text } = this.entry.getSnapshot();
    const { state, damaged } = this.readKeptState();
    if (state && damaged) {
      this.draft.salvage(state);
      // A second window that salvaged the same record would type the text again under other ids.
      this.save();
    } else if (state) this.draft.apply(state);

    const seed = this.empty() ? this.draft.seed(text) : null;
    if (seed) this.keep(seed);
    if (state) this.entry.follow(this.draft.text());
  }

  private readKeptState(): { state: SharedDraftChange | null; damaged: boolean } {
    try {
      const stored = this.env.storage?.getItem(this.storageKey);
      if (stored) {
        const parsed: unknown = JSON.parse(stored);
        const state = readDraftChange(parsed);
        const storedRuns = isRecord(parsed) && Array.isArray(parsed.runs) ? parsed.runs : [];
        return { state, damaged: state?.runs.length !== storedRuns.length };
      }
    } catch {
      this.failure.set(DRAFT_SAVE_FAILURE);
    }
    return { state: this.env.memory?.recall(this.name) ?? null, damaged: false };
  }

  private entryChanged(): void {
    if (this.entry.isRetired) this.dispose();
    else this.recordTyping();
  }

  /** An attached view publishes its own edits. */
  private recordTyping(): void {
    if (this.views.size === 0) this.typed(this.entry.getSnapshot().text);
  }

  private offer(): void {
    const change = this.draft.state();
    if (change.runs.length > 0 || change.files.length > 0) {
      this.channel?.postMessage({ type: "edit", name: this.name, change });
    }
  }

  private hear(message: unknown): void {
    if (!isRecord(message) || message.name !== this.name || !this.live) return;
    if (message.type === "hello") {
      this.recordTyping();
      this.offer();
      return;
    }
    const change = message.type === "edit" ? readDraftChange(message.change) : null;
    if (!change) return;
    const writer = [...this.views].find((view) => view.writes());
    if (writer) writer.receive(change);
    else this.take(change);
  }
}
