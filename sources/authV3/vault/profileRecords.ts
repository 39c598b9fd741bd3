/** The stored format of the phone's account profiles, with its validation. */
import { isFilledText, parseJson } from "@zanvo/zoda/lib/records";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import * as v from "valibot";

export const PROFILE_RECORD_FORMAT = "zanvo-account-profile-v3";

/** XChaCha20-Poly1305 with a fresh nonce; both fields in unpadded base64url. */
const sealedPayloadSchema = v.object({ nonce: v.string(), ciphertext: v.string() });

const protectionSchema = v.picklist(["device", "pin", "passkey"]);
const transportPreferenceSchema = v.picklist(["auto", "direct", "webrtc"]);

const headerSchema = v.object({
  /** `<server id>--<account id>`. */
  profileId: v.string(),
  serverId: v.string(),
  serverUrl: v.string(),
  accountId: v.string(),
  accountName: v.string(),
  pairedMachine: v.optional(
    v.object({
      machineId: v.string(),
      hostInstanceId: v.optional(v.string()),
      displayName: v.optional(v.string()),
    }),
  ),
  protection: protectionSchema,
  biometricQuickUnlock: v.boolean(),
  transportPreference: transportPreferenceSchema,
  createdAt: v.number(),
  updatedAt: v.number(),
  /** Failed unlocks since the last successful one. */
  failedAttempts: v.number(),
  blockedUntil: v.nullable(v.number()),
});

const protectorSchema = v.variant("kind", [
  v.object({
    kind: v.literal("device"),
    /** The full name of the secure-store item that holds the device key. */
    keyId: v.string(),
    wrappedUnlockKey: sealedPayloadSchema,
  }),
  v.object({
    kind: v.literal("pin"),
    salt: v.string(),
    wrappedUnlockKey: sealedPayloadSchema,
  }),
  v.object({
    kind: v.literal("passkey"),
    credentialId: v.string(),
    prfSalt: v.string(),
    wrappedUnlockKey: sealedPayloadSchema,
  }),
]);

const recordSchema = v.object({
  format: v.literal(PROFILE_RECORD_FORMAT),
  header: headerSchema,
  /** The profile's `AccountProfileSecrets`, encrypted with its unlock key. */
  payload: sealedPayloadSchema,
  protector: protectorSchema,
  /**
   * A second copy of the unlock key, wrapped under a key that the device releases after a biometric
   * check.
   */
  biometricProtector: v.nullable(sealedPayloadSchema),
});

export type SealedPayload = v.InferOutput<typeof sealedPayloadSchema>;
export type ProfileProtection = v.InferOutput<typeof protectionSchema>;
export type TransportPreference = v.InferOutput<typeof transportPreferenceSchema>;
/** The part of a profile that is readable while it is locked. */
export type AccountProfileHeader = v.InferOutput<typeof headerSchema>;
export type UnlockKeyProtector = v.InferOutput<typeof protectorSchema>;
export type AccountProfileRecord = v.InferOutput<typeof recordSchema>;

/** The computer that a phone is paired with, and the phone's device id in that pairing. */
export interface PairedWebRtcSecrets {
  clientDeviceId: string;
  machineId: string;
  signalingEndpoint: string;
  machineSigningPublicKey: string;
  machineExchangePublicKey: string;
  machineDisplayName?: string;
  hostInstanceId?: string;
}

/** Keys are base64 as their producer wrote it: either alphabet, with or without padding. */
export interface AccountProfileSecrets {
  signingSeed: string;
  dpopSigningSeed: string;
  keyExchangePrivateKey: string;
  refreshToken: string;
  accountContentKey: string;
  cacheEncryptionKey: string;
  transportTickets: Record<string, unknown>;
  pairedWebRtc?: PairedWebRtcSecrets;
}

const REQUIRED_SECRETS = [
  "signingSeed",
  "dpopSigningSeed",
  "keyExchangePrivateKey",
  "refreshToken",
  "accountContentKey",
  "cacheEncryptionKey",
] as const satisfies readonly (keyof AccountProfileSecrets)[];

/** Returns null unless the string is a profile record in this format. */
export function parseProfileRecord(text: string): AccountProfileRecord | null {
  const record = parseJson(text);
  // Return the original rather than a parsed copy, to keep any fields that a newer client added.
  return v.is(recordSchema, record) ? record : null;
}

export function validateSecrets(secrets: AccountProfileSecrets): void {
  for (const name of REQUIRED_SECRETS) {
    if (!isFilledText(secrets[name])) {
      throw new Error(`Account profile secret ${name} is required.`);
    }
  }
  const paired = secrets.pairedWebRtc;
  if (!paired) return;
  const identities = [
    paired.clientDeviceId,
    paired.machineId,
    paired.machineSigningPublicKey,
    paired.machineExchangePublicKey,
  ];
  if (!identities.every(isFilledText)) {
    throw new Error("Paired WebRTC profile requires exact client and machine identities.");
  }
  const production = new URL(buildSettings.signalingEndpoint).href;
  if (new URL(paired.signalingEndpoint).href !== production) {
    throw new Error("Paired WebRTC profile requires the production Zanvo signaling endpoint.");
  }
}

export function profileIdentity(serverId: string, accountId: string): string {
  return `${required(serverId, "serverId")}--${required(accountId, "accountId")}`;
}

/** Returns the trimmed value; throws if it is missing or blank. */
export function required(value: string | null | undefined, name: string): string {
  const trimmed = value?.trim();
  if (!trimmed) throw new Error(`${name} is required.`);
  return trimmed;
}
