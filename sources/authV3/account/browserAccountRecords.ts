/**
 * Device keys, session material and profile records shared by the browser's create, recover and
 * pair flows.
 */
import { encodeBase64, encodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";
import { definedFields } from "@zanvo/zoda/lib/records";
import type { PairedMachineIdentity } from "@zanvo/zoda/pairing/pairingIdentity";
import {
  exchangeKeyPair,
  type KeyPair,
  randomBytes,
  signingKeyPair,
} from "@zanvo/zoda/platform/crypto";
import type {
  AccountSessionAgent,
  AccountSessionMaterial,
} from "../session/accountSessionAgentTypes";
import { sha256Bytes } from "../session/dpop";
import type { ProfileProtection, TransportPreference } from "../vault/profileRecords";

/** The user's choices for the stored profile, and the agent that opens the session. */
export interface BrowserAccountOptions {
  readonly protection: ProfileProtection;
  /** Used when `protection` is "pin". */
  readonly pin?: string | null | undefined;
  readonly transportPreference?: TransportPreference | undefined;
  readonly agent: AccountSessionAgent;
  readonly fetchImpl?: typeof fetch | undefined;
}

/** Keys are standard base64. */
export interface NewBrowserProfileSecrets {
  readonly signingSeed: string;
  readonly signingPublicKey: string;
  readonly keyExchangePrivateKey: string;
  readonly accountContentKey: string;
  readonly cacheEncryptionKey: string;
  readonly pairedMachine?: PairedMachineIdentity;
}

/** A profile ready for the browser vault. It has not been stored yet. */
export interface NewBrowserProfile
  extends Pick<BrowserAccountOptions, "protection" | "pin" | "transportPreference"> {
  readonly serverIdentity: string;
  readonly serverUrl: string;
  readonly accountId: string;
  readonly accountName: string;
  readonly pairedMachine?: PairedMachineIdentity;
  /** Lets the vault verify the recovery key when the user types it back. */
  readonly recoveryConfirmationHash: string;
  readonly recoveryAlreadyEstablished?: true;
  readonly secrets: NewBrowserProfileSecrets;
}

export interface AuthV3AccountResult {
  readonly profile: NewBrowserProfile;
  /** The agent needs this to adopt the session. */
  readonly material: AccountSessionMaterial;
}

/** Newly generated keys for this installation. */
export interface BrowserDeviceKeys {
  readonly signingSeed: Uint8Array;
  readonly signing: KeyPair;
  readonly exchange: KeyPair;
  readonly cacheKey: Uint8Array;
  /** The public keys in standard base64, as sent to the server. */
  readonly signingPublicKey: string;
  readonly keyExchangePublicKey: string;
}

/**
 * Runs `flow` with new device keys. When it ends, the keys and everything that it pushed onto
 * `secrets` are wiped.
 */
export async function withBrowserDeviceKeys<Result>(
  flow: (device: BrowserDeviceKeys, secrets: Uint8Array[]) => Promise<Result>,
): Promise<Result> {
  const signingSeed = randomBytes(32);
  const signing = signingKeyPair(signingSeed);
  const exchange = exchangeKeyPair();
  const cacheKey = randomBytes(32);
  const secrets = [signingSeed, signing.privateKey, exchange.privateKey, cacheKey];
  const signingPublicKey = encodeBase64(signing.publicKey);
  const keyExchangePublicKey = encodeBase64(exchange.publicKey);
  try {
    return await flow(
      { signingSeed, signing, exchange, cacheKey, signingPublicKey, keyExchangePublicKey },
      secrets,
    );
  } finally {
    wipe(...secrets);
  }
}

/** Session material for an account that the server has not yet admitted this device to. */
export function pendingMaterial(
  device: BrowserDeviceKeys,
  contentKey: Uint8Array,
  account: Pick<
    AccountSessionMaterial,
    "serverUrl" | "serverIdentity" | "accountId" | "accountName" | "protection"
  >,
): AccountSessionMaterial {
  return {
    ...account,
    profileId: `pending:${account.serverIdentity}`,
    signingSeed: encodeBase64(device.signingSeed),
    signingPublicKey: device.signingPublicKey,
    accountContentKey: encodeBase64(contentKey),
  };
}

export function finalMaterial(
  pending: AccountSessionMaterial,
  accountId: string,
): AccountSessionMaterial {
  return { ...pending, profileId: `${pending.serverIdentity}::${accountId}`, accountId };
}

/** The hash of `confirmation` is stored, so that the vault can verify it later. */
export async function newBrowserProfile(
  { protection, pin, transportPreference }: BrowserAccountOptions,
  device: BrowserDeviceKeys,
  material: AccountSessionMaterial,
  confirmation: string,
): Promise<NewBrowserProfile> {
  const { serverIdentity, serverUrl, accountId, accountName } = material;
  const { signingSeed, signingPublicKey, accountContentKey } = material;
  return definedFields({
    serverIdentity,
    serverUrl,
    accountId,
    accountName,
    protection,
    pin,
    transportPreference,
    recoveryConfirmationHash: encodeBase64(await sha256Bytes(encodeUtf8(confirmation))),
    secrets: {
      signingSeed,
      signingPublicKey,
      keyExchangePrivateKey: encodeBase64(device.exchange.privateKey),
      accountContentKey,
      cacheEncryptionKey: encodeBase64(device.cacheKey),
    },
  });
}

/** Runs `flow`; if it throws, makes the worker discard the session that it prepared. */
export async function abortSessionOnFailure<Result>(
  agent: AccountSessionAgent,
  flow: () => Promise<Result>,
): Promise<Result> {
  try {
    return await flow();
  } catch (error) {
    await agent.abortPreparedSession().catch(() => undefined);
    throw error;
  }
}
