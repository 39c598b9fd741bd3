import type { SecureStore } from "./index.web";

export type { SecureStore };

/** The device's store as tests see it: `memorySecureItems` holds what was written, by service and key. */
export const memorySecureItems = new Map<string, Map<string, string>>();

export function openSecureStore(service = ""): SecureStore {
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
