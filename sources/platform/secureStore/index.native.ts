import { encodeHex, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import * as SecureStore from "expo-secure-store";
import type { SecureStore as SecureItems } from "./index.web";

/**
 * Items readable only while the device is unlocked, and never moved to another device. Without a
 * service they stand among those that belong to none.
 */
export function openSecureStore(service?: string): SecureItems {
  return items(service ? { keychainService: service } : {});
}

/** Items behind the device's biometrics; reading and writing ask the person with `prompt`. */
export function openBiometricStore(service: string, prompt: string): SecureItems {
  return items({
    keychainService: service,
    requireAuthentication: true,
    authenticationPrompt: prompt,
  });
}

function items(options: SecureStore.SecureStoreOptions): SecureItems {
  const bound = { ...options, keychainAccessible: SecureStore.WHEN_UNLOCKED_THIS_DEVICE_ONLY };
  return {
    get: (key) => SecureStore.getItemAsync(storedKey(key), bound),
    set: (key, value) => SecureStore.setItemAsync(storedKey(key), value, bound),
    remove: (key) => SecureStore.deleteItemAsync(storedKey(key), bound),
  };
}

/** The device takes only letters, digits, ".", "-" and "_" in a key; other keys are stored as "_" and hex. */
function storedKey(key: string): string {
  return /^[A-Za-z0-9.-][\w.-]*$/.test(key) ? key : `_${encodeHex(encodeUtf8(key))}`;
}
