import { createLog } from "./log";

const log = createLog("listeners");

/**
 * An observable value. `getSnapshot` returns the same reference until the value changes, as React's
 * `useSyncExternalStore` requires.
 */
export interface Store<Value> {
  getSnapshot(): Value;
  /** Replaces the value and notifies the listeners, unless it is identical (`Object.is`). */
  set(next: Value): void;
  update(change: (current: Value) => Value): void;
  /** Returns an unsubscribe function. */
  subscribe(listener: () => void): () => void;
  /** How many times the value has changed. */
  version(): number;
}

export interface StoreOptions {
  /**
   * Rethrows a listener's error to the code that changed the value. By default it is only logged.
   */
  readonly throwListenerFailures?: boolean;
}

export function createStore<Value>(initial: Value, options: StoreOptions = {}): Store<Value> {
  let value = initial;
  let version = 0;
  const listeners = createListeners<[]>(options);

  function set(next: Value): void {
    if (Object.is(next, value)) return;
    value = next;
    version += 1;
    listeners.emit();
  }

  return {
    getSnapshot: () => value,
    set,
    update: (change) => set(change(value)),
    subscribe: listeners.subscribe,
    version: () => version,
  };
}

export interface Listeners<Arguments extends readonly unknown[]> {
  subscribe(listener: (...args: Arguments) => void): () => void;
  emit(...args: Arguments): void;
  readonly size: number;
}

/**
 * Creates an emitter that calls listeners in subscription order. Subscribing one function twice
 * makes two independent subscriptions. A listener removed during an emit is not called for it.
 */
export function createListeners<Arguments extends readonly unknown[]>(
  options: StoreOptions = {},
): Listeners<Arguments> {
  const subscriptions = new Set<{ readonly listener: (...args: Arguments) => void }>();
  return {
    subscribe(listener) {
      const subscription = { listener };
      subscriptions.add(subscription);
      return () => {
        subscriptions.delete(subscription);
      };
    },
    emit(...args) {
      for (const subscription of [...subscriptions]) {
        if (!subscriptions.has(subscription)) continue;
        try {
          subscription.listener(...args);
        } catch (error) {
          if (options.throwListenerFailures) throw error;
          log.warn("A listener threw.", error);
        }
      }
    },
    get size() {
      return subscriptions.size;
    },
  };
}
