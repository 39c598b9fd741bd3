/** Holds the open account's content key, and seals it for other devices and machines. */
import { Encryption, encryptBox } from "@zanvo/sync";
import { decodeAnyBase64, decodeBase64, encodeBase64, wipe } from "@zanvo/zoda/lib/bytes";
import {
  buildDevicePairingBundle,
  type PairableMachine,
} from "@zanvo/zoda/pairing/devicePairingBundle";

const KEY_BYTES = 32;
const LOCKED = "The account is locked.";

export interface AccountContentKey {
  /** The key itself, not a copy. */
  read(): Uint8Array;
  /** Derives the account's content encryption, which is disposed together with the key. */
  createEncryption(): Promise<Encryption>;
  seal(recipientKey: string): string;
  sealPairingBundle(
    recipientKey: string,
    machines: ReadonlyMap<string, PairableMachine>,
    machineId?: string | null,
  ): string;
  /** Wipes the key. Every other method throws from then on: 32 zero bytes would pass for a key. */
  dispose(): void;
}

export function openAccountContentKey(encoded: string): AccountContentKey {
  // A paired phone stores the key in base64url, a browser in standard base64.
  const bytes = decodeAnyBase64(encoded);
  if (bytes?.length !== KEY_BYTES) {
    wipe(bytes);
    throw new Error("The account content key is invalid.");
  }
  const encryptions: Encryption[] = [];
  let disposed = false;
  const liveKey = (): Uint8Array => {
    if (disposed) throw new Error(LOCKED);
    return bytes;
  };
  return {
    read: liveKey,
    async createEncryption() {
      const encryption = await Encryption.create(liveKey());
      if (disposed) {
        // The key was wiped during the derivation, so the result may derive from zeros.
        encryption.dispose();
        throw new Error(LOCKED);
      }
      encryptions.push(encryption);
      return encryption;
    },
    seal: (recipientKey) => sealBytes(recipientKey, liveKey()),
    sealPairingBundle(recipientKey, machines, machineId) {
      const bundle = buildDevicePairingBundle(liveKey(), machines, machineId);
      try {
        return sealBytes(recipientKey, bundle);
      } finally {
        wipe(bundle);
      }
    },
    dispose() {
      disposed = true;
      wipe(bytes);
      for (const encryption of encryptions.splice(0)) encryption.dispose();
    },
  };
}

function sealBytes(recipientKey: string, plaintext: Uint8Array): string {
  const recipient = decodeBase64(recipientKey);
  if (recipient?.length !== KEY_BYTES)
    throw new Error("The recipient supplied an invalid key-exchange key.");
  return encodeBase64(encryptBox(plaintext, recipient));
}
