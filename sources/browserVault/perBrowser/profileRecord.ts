/** A profile as the browser's database holds it, and the rules for what may go into one. */
import { isPin } from "@zanvo/zoda/authV3/vault/pinRule";
import { PROFILE_RECORD_FORMAT } from "@zanvo/zoda/authV3/vault/profileRecords";
import { asRecord, isFilledText, isRecord } from "@zanvo/zoda/lib/records";
import { filledText } from "@zanvo/zoda/lib/schemas";
import { normalizePairedMachineIdentity } from "@zanvo/zoda/pairing/pairingIdentity";
import * as v from "valibot";
import {
  encryptedBytesSchema,
  ProfileDecryptionError,
  type SealedSecrets,
} from "../profileEncryption";
import { headerSchema } from "../profileRules";
import type { BrowserProfileHeader, BrowserProfileSecrets } from "../profileTypes";

const COMMON_PINS = new Set(
  "0000 1111 1234 1212 7777 1004 2000 4444 2222 6969 9999 3333 5555 6666 1122 1313 8888 4321 2001 1010".split(
    " ",
  ),
);

const protectorSchema = v.variant("kind", [
  v.object({ kind: v.literal("device"), keyId: filledText }),
  v.object({ kind: v.literal("pin"), salt: filledText, pepperKeyId: filledText }),
  v.object({ kind: v.literal("passkey"), credentialId: filledText, prfSalt: filledText }),
]);

const recordSchema = v.object({
  format: v.literal(PROFILE_RECORD_FORMAT),
  recordVersion: v.literal(1),
  header: headerSchema,
  payload: encryptedBytesSchema,
  wrappedProfileKey: encryptedBytesSchema,
  protector: protectorSchema,
  recoveryConfirmationHash: v.fallback(v.string(), ""),
  attemptGuardKeyId: filledText,
  attemptGuard: filledText,
});

export type BrowserProfileProtector = v.InferOutput<typeof protectorSchema>;

export interface BrowserProfileRecord extends SealedSecrets {
  readonly format: typeof PROFILE_RECORD_FORMAT;
  readonly recordVersion: 1;
  readonly header: BrowserProfileHeader;
  readonly protector: BrowserProfileProtector;
  readonly recoveryConfirmationHash: string;
  readonly attemptGuardKeyId: string;
  /** A MAC over the header's failure count and block time. */
  readonly attemptGuard: string;
}

/** Null for a record of an older format, which stays stored but is never listed or unlocked. */
export function parseCurrentProfileRecord(stored: unknown): BrowserProfileRecord | null {
  const record = v.safeParse(recordSchema, stored);
  return record.success ? record.output : null;
}

/** The ids of the keys that a stored value names, whatever its format. */
export function keyIdsOf(stored: unknown): string[] {
  const { protector, attemptGuardKeyId } = asRecord(stored);
  const { keyId, pepperKeyId } = asRecord(protector);
  return [keyId, pepperKeyId, attemptGuardKeyId].filter(isFilledText);
}

/** Judges the trimmed PIN but returns it as typed, which is what the key is derived from. */
export function validatePin(pin: string | null | undefined): string {
  if (!pin || !isPin(pin.trim())) {
    throw new Error("PIN must contain at least four digits.");
  }
  return pin;
}

/** Only whoever chooses a PIN is told that it is common: typed to unlock, it is a wrong one. */
export function validateNewPin(pin: string | null | undefined): string {
  const typed = validatePin(pin);
  if (COMMON_PINS.has(typed.trim())) throw new Error("Choose a less common PIN.");
  return typed;
}

/** Judges only the secrets that are there: whoever needs one checks that it is. */
export function validateSecrets(secrets: unknown): asserts secrets is BrowserProfileSecrets {
  if (!isRecord(secrets)) throw new ProfileDecryptionError();
  const { pairedMachine, ...entries } = secrets;
  const missing = Object.keys(entries).find((name) => !isFilledText(entries[name]));
  if (missing !== undefined) throw new Error(`Profile secret '${missing}' is missing.`);
  if (pairedMachine !== undefined && !normalizePairedMachineIdentity(pairedMachine)) {
    throw new Error("Profile paired-machine identity is invalid.");
  }
  if ("accessToken" in entries || "refreshToken" in entries) {
    throw new Error("Browser profile records must not contain access or refresh tokens.");
  }
}
