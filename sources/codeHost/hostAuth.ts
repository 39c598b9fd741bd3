/*
 * Adapts the host options to the auth interface. The token and the content key may each be a plain
 * value or a function, and a function is called again at every request for it, so a rotated value
 * is picked up without a new host. The sealing and locking callbacks are passed on unchanged.
 */
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { decodeAnyBase64 } from "@zanvo/zoda/lib/bytes";
import type { ZanvoZodaHostOptions } from "./hostOptions";

export function createHostAuth(options: ZanvoZodaHostOptions): StandaloneZanvoZodaHost["auth"] {
  const { accessToken, accountContentKey } = options;
  return {
    getAccessToken: async () =>
      (typeof accessToken === "function" ? await accessToken() : accessToken) ?? null,
    getAccountContentKey: async () =>
      normalizeAccountContentKey(
        typeof accountContentKey === "function" ? await accountContentKey() : accountContentKey,
      ),
    sealAccountContentKey: options.sealAccountContentKey,
    sealDevicePairingBundle: options.sealDevicePairingBundle,
    lockProfile: options.onLockProfile,
  };
}

/** Bytes are returned as they are, not copied, so that their owner's wipe reaches every user. */
export function normalizeAccountContentKey(
  value: Uint8Array | string | null | undefined,
): Uint8Array | null {
  // Only null and undefined become null here. An empty byte array is returned as it is, whereas a
  // blank string counts as no key.
  if (typeof value !== "string") return value ?? null;
  const text = value.trim();
  if (!text) return null;
  const key = decodeAnyBase64(text);
  if (!key) throw new Error("The account content key is not valid base64.");
  return key;
}
