import { encodeHex, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import * as SecureStore from "expo-secure-store";
import type { SecureStore as SecureItems } from "./index.web";

/**
 * Opens a store whose items are readable only while the device is unlocked and never move to
 * another device. Without `service`, it uses the default keychain service.
 */
export function openSecureStore(service?: string): SecureItems {
  return items(service ? { keychainService: service } : {});
}

/** Opens a store protected by biometrics; reads and writes show `prompt` to the user. */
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

/**
 * The device allows only letters, digits, ".", "-" and "_" in a key; other keys are stored as "_"
 * plus hex.
 */
function storedKey(key: string): string {
  return /^[A-Za-z0-9.-][\w.-]*$/.test(key) ? key : `_${encodeHex(encodeUtf8(key))}`;
}
