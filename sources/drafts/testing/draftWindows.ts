/** Stand-ins for what a browser's windows share: a broadcast channel and local storage. */
import { createListeners } from "@zanvo/zoda/lib/store";
import type { DraftStorage } from "../draftStorage";
import { type DraftKeeperEnvironment, SharedDraftKeeper } from "../sharedDraftKeeper";
import type { DraftChannel } from "../windowDraftMemory";

/**
 * Composers opened without a name of their own get this one, so two of them in a test edit the
 * same draft.
 */
export const DRAFT_NAME = '["https://code.example","ada","session:1"]';

/** Holds every posted message in `inFlight` until the test delivers it. */
export function createNetwork() {
  const channels = new Set<DraftChannel>();
  const inFlight: (() => void)[] = [];
  function open(): DraftChannel {
    const channel: DraftChannel = {
      onmessage: null,
      postMessage(message) {
        // Cloning when the message is posted fixes its content: a sender that changes its object
        // before delivery does not alter what arrives.
        const data = structuredClone(message);
        for (const other of channels) {
          // A broadcast channel does not hear its own messages, so the sender is left out.
          if (other === channel) continue;
          // The handler is looked up on delivery, not on posting, so one that is set in between
          // still gets the message.
          inFlight.push(() => other.onmessage?.(new MessageEvent("message", { data })));
        }
      },
      close: () => void channels.delete(channel),
    };
    channels.add(channel);
    return channel;
  }
  function deliverAll(): void {
    // The length is read again after each delivery, so replies that handlers post meanwhile go out
    // in the same call, oldest first.
    while (inFlight.length > 0) inFlight.shift()?.();
  }
  return { open, inFlight, deliverAll };
}

export function createStorage(): DraftStorage & { readonly items: Map<string, string> } {
  const items = new Map<string, string>();
  return {
    items,
    getItem: (key) => items.get(key) ?? null,
    setItem: (key, value) => void items.set(key, value),
    removeItem: (key) => void items.delete(key),
  };
}

/** A composer's text with its keeper. */
export function openComposer(env: Partial<DraftKeeperEnvironment>, text = "", name = DRAFT_NAME) {
  const changes = createListeners<[]>({ throwListenerFailures: true });
  const retiring = createListeners<[]>();
  const entry = {
    text,
    isRetired: false,
    isCurrent: () => !entry.isRetired,
    getSnapshot: () => ({ text: entry.text }),
    subscribe: changes.subscribe,
    beforeRetire: retiring.subscribe,
    follow(next: string) {
      entry.text = next;
      changes.emit();
    },
  };
  const environment = { channel: () => null, storage: null, memory: null, ...env };
  return {
    keeper: new SharedDraftKeeper(entry, name, environment),
    text: () => entry.text,
    type: entry.follow,
    // The retiring listeners run while `isCurrent()` is still true; the change listeners run after
    // it has become false.
    close() {
      retiring.emit();
      entry.isRetired = true;
      changes.emit();
    },
  };
}
