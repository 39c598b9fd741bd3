import { createLog } from "@zanvo/zoda/lib/log";

const log = createLog("realtime");

/**
 * Handlers in insertion order. Unlike the listeners of `lib/store`, a function added twice is
 * called once.
 */
export interface HandlerSet<Arguments extends readonly unknown[]> {
  /** Returns the function that removes the handler. */
  add(handler: (...args: Arguments) => void): () => void;
  /** A handler that throws is logged and does not stop the others. */
  call(...args: Arguments): void;
}

export function createHandlerSet<Arguments extends readonly unknown[]>(): HandlerSet<Arguments> {
  const handlers = new Set<(...args: Arguments) => void>();
  return {
    add(handler) {
      handlers.add(handler);
      return () => {
        handlers.delete(handler);
      };
    },
    call(...args) {
      for (const handler of [...handlers]) {
        try {
          handler(...args);
        } catch (error) {
          log.warn("A handler threw.", error);
        }
      }
    },
  };
}
