/** The parts of a stored profile that both vaults validate and build in the same way. */
import { decodeBase64, encodeUtf8, equalBytes, wipe } from "@zanvo/zoda/lib/bytes";
import { filledText } from "@zanvo/zoda/lib/schemas";
import { normalizePairedMachineIdentity } from "@zanvo/zoda/pairing/pairingIdentity";
import { sha256 } from "@zanvo/zoda/platform/crypto";
import * as v from "valibot";
import type {
  AccountKey,
  BrowserProfileHeader,
  BrowserProfileSecrets,
  NewBrowserProfile,
} from "./profileTypes";

export const PROFILE_NOT_FOUND = "Account profile was not found.";
export const PROFILE_ALREADY_SAVED =
  "This account is already saved on this client. Choose its existing profile instead; pairing again did not change it.";

export const headerSchema = v.looseObject({
  profileId: filledText,
  serverIdentity: v.string(),
  serverUrl: v.string(),
  accountId: v.string(),
  accountName: v.string(),
  pairedMachine: v.optional(v.looseObject({ machineId: v.string() })),
  protection: v.picklist(["device", "pin", "passkey"]),
  transportPreference: v.fallback(v.picklist(["auto", "direct", "webrtc"]), "auto"),
  createdAt: v.number(),
  updatedAt: v.number(),
  failedAttempts: v.number(),
  blockedUntil: v.nullish(v.number(), null),
  recoveryConfirmedAt: v.nullish(v.number(), null),
});

type HeaderIdentity = Pick<
  BrowserProfileHeader,
  "profileId" | "serverIdentity" | "serverUrl" | "accountId" | "accountName"
>;

/** `identity` comes in the form of the vault that stores the header. */
export function newProfileHeader(
  profile: NewBrowserProfile,
  identity: HeaderIdentity,
): BrowserProfileHeader {
  const now = Date.now();
  const pairedMachine = normalizePairedMachineIdentity(
    profile.secrets.pairedMachine ?? profile.pairedMachine,
  );
  return {
    ...identity,
    ...(pairedMachine && { pairedMachine }),
    protection: profile.protection,
    transportPreference: profile.transportPreference ?? "auto",
    createdAt: now,
    updatedAt: now,
    failedAttempts: 0,
    blockedUntil: null,
    recoveryConfirmedAt: profile.recoveryAlreadyEstablished ? now : null,
  };
}

/** Clears the failures and takes the paired machine from the secrets, which hold the trusted copy. */
export function headerAfterUnlock(
  header: BrowserProfileHeader,
  secrets: BrowserProfileSecrets,
): BrowserProfileHeader {
  const pairedMachine = normalizePairedMachineIdentity(secrets.pairedMachine);
  return {
    ...header,
    ...(pairedMachine && { pairedMachine }),
    failedAttempts: 0,
    blockedUntil: null,
    updatedAt: Date.now(),
  };
}

export function headerAfterRecoveryConfirmation(
  header: BrowserProfileHeader,
): BrowserProfileHeader {
  const now = Date.now();
  return { ...header, recoveryConfirmedAt: now, updatedAt: now };
}

/** Profile ids differ between the vaults, so an account is looked up by its key. */
export function findAccount<Profile extends AccountKey>(
  profiles: readonly Profile[],
  { serverIdentity, accountId }: AccountKey,
): Profile | undefined {
  return profiles.find(
    (profile) => profile.serverIdentity === serverIdentity && profile.accountId === accountId,
  );
}

export function newestFirst(headers: readonly BrowserProfileHeader[]): BrowserProfileHeader[] {
  return [...headers].sort((left, right) => right.updatedAt - left.updatedAt);
}

export function isRecoveryConfirmationHash(text: string): boolean {
  return /^[A-Za-z0-9+/]{43}=$/.test(text);
}

export function assertRecoveryConfirmationHash(text: string): void {
  if (!isRecoveryConfirmationHash(text)) throw new Error("Recovery confirmation hash is invalid.");
}

/** The key may be typed in either case, with blanks, and with or without its dashes. */
export async function assertRecoveryKeyMatches(typedKey: string, hash: string): Promise<void> {
  const keyBytes = encodeUtf8(typedKey.replace(/[-\s]/g, "").toUpperCase());
  const digest = await sha256(keyBytes);
  const matches = equalBytes(digest, decodeBase64(hash) ?? new Uint8Array());
  wipe(keyBytes, digest);
  if (!matches) throw new Error("Recovery key confirmation does not match.");
}
