/*
 * Maps the keys and tokens of a pairing claim onto the secrets of a profile, with a fresh cache
 * key and no transport tickets yet.
 */
import type { AccountProfileSecrets } from "@zanvo/zoda/authV3/vault/profileRecords";
import { encodeBase64Url, wipe } from "@zanvo/zoda/lib/bytes";
import { randomBytes } from "@zanvo/zoda/platform/crypto";
import type { DevicePairingClaimResult } from "./devicePairingClaim";

/** Builds the secrets for a newly paired phone's profile, generating its cache key. */
export function pairedProfileSecrets(claim: DevicePairingClaimResult): AccountProfileSecrets {
  const cacheKey = randomBytes(32);
  const cacheEncryptionKey = encodeBase64Url(cacheKey);
  // Must come after the encoding, which needs the raw bytes. The encoded copy lives on in the
  // returned secrets.
  wipe(cacheKey);
  return {
    signingSeed: claim.deviceSigningSeed,
    dpopSigningSeed: claim.dpopSigningSeed,
    keyExchangePrivateKey: claim.keyExchangePrivateKey,
    refreshToken: claim.refreshToken,
    accountContentKey: claim.accountContentKey,
    cacheEncryptionKey,
    transportTickets: {},
    pairedWebRtc: claim.pairedWebRtc,
  };
}
