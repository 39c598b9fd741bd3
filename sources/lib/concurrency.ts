/**
 * Deduplicates async work: callers that use the same key while an operation runs share its promise.
 */
export interface SharedOperations<Key, Result> {
  run(key: Key, operation: () => Promise<Result>): Promise<Result>;
  pending(key: Key): Promise<Result> | undefined;
  /** Makes later callers start a new operation; those already waiting keep their promise. */
  forget(key: Key): void;
  /** The keys of the running operations. */
  keys(): Iterable<Key>;
}

export function createSharedOperations<Key, Result>(): SharedOperations<Key, Result> {
  const running = new Map<Key, Promise<Result>>();
  return {
    run(key, operation) {
      const current = running.get(key);
      if (current) return current;
      const started = startAsync(operation);
      running.set(key, started);
      const settle = (): void => {
        if (running.get(key) === started) running.delete(key);
      };
      started.then(settle, settle);
      return started;
    },
    pending: (key) => running.get(key),
    forget: (key) => {
      running.delete(key);
    },
    keys: () => running.keys(),
  };
}

/** Runs operations one at a time, in call order. A failed one does not stop the next. */
export type SerialQueue = <Result>(operation: () => Promise<Result> | Result) => Promise<Result>;

export function createSerialQueue(): SerialQueue {
  let last: Promise<unknown> = Promise.resolve();
  return (operation) => {
    const result = last.then(operation);
    last = result.catch(() => undefined);
    return result;
  };
}

/** A serial queue per key; a key's queue is dropped when it is empty. */
export type KeyedQueue<Key> = <Result>(
  key: Key,
  operation: () => Promise<Result> | Result,
) => Promise<Result>;

export function createKeyedQueue<Key>(): KeyedQueue<Key> {
  const queues = new Map<Key, { readonly enqueue: SerialQueue; waiting: number }>();
  return async (key, operation) => {
    const queue = queues.get(key) ?? { enqueue: createSerialQueue(), waiting: 0 };
    queues.set(key, queue);
    queue.waiting += 1;
    try {
      return await queue.enqueue(operation);
    } finally {
      queue.waiting -= 1;
      if (queue.waiting === 0) queues.delete(key);
    }
  };
}

async function startAsync<Result>(operation: () => Promise<Result>): Promise<Result> {
  return operation();
}
