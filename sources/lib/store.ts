import { createLog } from "./log";

const log = createLog("listeners");

/**
 * A value that lives as long as the module which owns it, with the listeners that follow it.
 * `getSnapshot` returns the same reference until the value changes, as React's external stores need.
 */
export interface Store<Value> {
  getSnapshot(): Value;
  /** Replaces the value and tells the listeners; an identical value (`Object.is`) tells nobody. */
  set(next: Value): void;
  update(change: (current: Value) => Value): void;
  /** Returns the function that ends the subscription. */
  subscribe(listener: () => void): () => void;
  /** How many times the value has changed. */
  version(): number;
}

export interface StoreOptions {
  /** Lets a listener's failure reach whoever changed the value. Otherwise failures are ignored. */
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
 * Listeners in the order of their subscription. Each subscription counts on its own, also when two
 * share one function, and one that ends while an event is being told no longer hears that event.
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
