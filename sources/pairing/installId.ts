import { cryptoReady, randomUuid } from "@zanvo/zoda/platform/crypto";
import { openSecureStore } from "@zanvo/zoda/platform/secureStore";

const INSTALL_ID_KEY = "zanvo.standalone.installId.v1";

const store = openSecureStore();

let idOfThisProcess: string | undefined;

/**
 * Returns the id that distinguishes this installation from the user's other phones. It is created
 * once and stored; storage errors are ignored.
 */
export async function getStandaloneInstallId(): Promise<string> {
  await cryptoReady();
  try {
    const stored = (await store.get(INSTALL_ID_KEY))?.trim();
    if (stored) return stored;
    await store.set(INSTALL_ID_KEY, ownId());
  } catch {
    // A store that failed to read may still hold an id, so do not overwrite it.
  }
  return ownId();
}

/**
 * The same store, for other ids of this installation. Failed reads yield null; failed writes are
 * ignored.
 */
export function getStandaloneDeviceIdStore(): {
  getItem(key: string): Promise<string | null>;
  setItem(key: string, value: string): Promise<void>;
} {
  return {
    getItem: (key) => store.get(key).catch(() => null),
    setItem: (key, value) => store.set(key, value).catch(() => undefined),
  };
}

function ownId(): string {
  idOfThisProcess ??= randomUuid();
  return idOfThisProcess;
}
