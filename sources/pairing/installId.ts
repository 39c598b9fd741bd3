import { cryptoReady, randomUuid } from "@zanvo/zoda/platform/crypto";
import { openSecureStore } from "@zanvo/zoda/platform/secureStore";

const INSTALL_ID_KEY = "zanvo.standalone.installId.v1";

const store = openSecureStore();

let idOfThisProcess: string | undefined;

/** Tells the installations of a person's phones apart. Made once, then kept. Never fails. */
export async function getStandaloneInstallId(): Promise<string> {
  await cryptoReady();
  try {
    const stored = (await store.get(INSTALL_ID_KEY))?.trim();
    if (stored) return stored;
    await store.set(INSTALL_ID_KEY, ownId());
  } catch {
    // A store that could not be read may well hold an id, so nothing is written over it.
  }
  return ownId();
}

/** The same store for other ids of this installation. It takes its failures for absent items. */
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
