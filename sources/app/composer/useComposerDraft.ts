/** A composer's text as a shared draft: it survives a reload and follows edits in other windows. */
import {
  type DraftKeeperEntry,
  defaultDraftKeeperEnvironment,
  sharedDraftKeeper,
} from "@zanvo/zoda/drafts/sharedDraftKeeper";
import { windowDraftMemory } from "@zanvo/zoda/drafts/windowDraftMemory";
import { createListeners, createStore, type Store } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { localStringStorage } from "@zanvo/zoda/platform/webStorage";
import { useLayoutEffect, useState } from "react";

export interface ComposerDraft {
  readonly text: string;
  setText(text: string): void;
  /** Hands the text to `send`, and takes it out of the draft only once that has succeeded. */
  submit(send: (text: string) => Promise<unknown>): Promise<void>;
}

/** `name` comes from `draftScopeName`. Mount the component anew for another name. */
export function useComposerDraft(name: string): ComposerDraft {
  const [text] = useState(() => createStore(""));
  useLayoutEffect(() => keepDraft(name, text), [name, text]);

  return {
    text: useStore(text),
    setText: text.set,
    async submit(send) {
      const sent = text.getSnapshot();
      // The user may leave before the server responds; the sent text must still leave the draft.
      const release = keepDraft(name, text);
      try {
        await send(sent.trim());
        text.update((now) => (now.startsWith(sent) ? now.slice(sent.length).trimStart() : now));
      } finally {
        release();
      }
    },
  };
}

const entries = new WeakMap<Store<string>, DraftEntry>();

/** Keeps the text saved and in sync until every caller has released it. */
function keepDraft(name: string, text: Store<string>): () => void {
  const kept = entries.get(text);
  const entry = kept && !kept.isRetired ? kept : new DraftEntry(name, text);
  entries.set(text, entry);
  // The phone has no local storage: there the draft lasts as long as the app runs.
  sharedDraftKeeper(entry, name, () =>
    defaultDraftKeeperEnvironment(localStringStorage() !== null),
  );
  return entry.retain();
}

class DraftEntry implements DraftKeeperEntry {
  isRetired = false;
  private users = 0;
  private readonly retiring = createListeners<[]>();
  private readonly retired = createListeners<[]>();
  readonly beforeRetire = this.retiring.subscribe;

  constructor(
    private readonly name: string,
    private readonly text: Store<string>,
  ) {}

  isCurrent(): boolean {
    return !this.isRetired && !windowDraftMemory.refused(this.name);
  }

  getSnapshot(): { readonly text: string } {
    return { text: this.text.getSnapshot() };
  }

  follow(text: string): void {
    this.text.set(text);
  }

  subscribe(listener: () => void): () => void {
    const stops = [this.text.subscribe(listener), this.retired.subscribe(listener)];
    return () => {
      for (const stop of stops) stop();
    };
  }

  retain(): () => void {
    this.users += 1;
    return () => {
      this.users -= 1;
      if (this.users > 0) return;
      // A pending save must not bring back the draft of an account that was just removed.
      if (this.isCurrent()) this.retiring.emit();
      this.isRetired = true;
      this.retired.emit();
    };
  }
}
