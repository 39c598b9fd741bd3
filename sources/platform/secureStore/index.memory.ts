/*
 * Replaces the device's secure store with nested maps in memory, which all stores opened in the
 * same process share. Two stores opened with the same service therefore see each other's items.
 */
import type { SecureStore } from "./index.web";

export type { SecureStore };

/** The fake store's contents by service and key, for tests to inspect. */
export const memorySecureItems = new Map<string, Map<string, string>>();

export function openSecureStore(service = ""): SecureStore {
  // Looks the map up on each call, so a store that is already open keeps working after a test
  // clears `memorySecureItems`.
  const items = (): Map<string, string> => {
    const current = memorySecureItems.get(service) ?? new Map<string, string>();
    memorySecureItems.set(service, current);
    return current;
  };
  return {
    get: async (key) => items().get(key) ?? null,
    set: async (key, value) => {
      items().set(key, value);
    },
    remove: async (key) => {
      items().delete(key);
    },
  };
}

export function openBiometricStore(service: string, _prompt: string): SecureStore {
  return openSecureStore(service);
}
