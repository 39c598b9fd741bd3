import { encodeBase64, encodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";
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

/** What the person chose for the stored profile, and who opens the session. */
export interface BrowserAccountOptions {
  readonly protection: ProfileProtection;
  /** For the protection "pin". */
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

/** Ready for the browser profile vault; nothing is stored yet. */
export interface NewBrowserProfile
  extends Pick<BrowserAccountOptions, "protection" | "pin" | "transportPreference"> {
  readonly serverIdentity: string;
  readonly serverUrl: string;
  readonly accountId: string;
  readonly accountName: string;
  readonly pairedMachine?: PairedMachineIdentity;
  /** By it the vault knows the recovery key that the person types back. */
  readonly recoveryConfirmationHash: string;
  readonly recoveryAlreadyEstablished?: true;
  readonly secrets: NewBrowserProfileSecrets;
}

export interface AuthV3AccountResult {
  readonly profile: NewBrowserProfile;
  /** With it the agent adopts the session. */
  readonly material: AccountSessionMaterial;
}

/** The new keys of this installation. */
export interface BrowserDeviceKeys {
  readonly signingSeed: Uint8Array;
  readonly signing: KeyPair;
  readonly exchange: KeyPair;
  readonly cacheKey: Uint8Array;
  /** As the server gets them: standard base64. */
  readonly signingPublicKey: string;
  readonly keyExchangePublicKey: string;
}

/**
 * Runs a flow on new keys for this installation. They are wiped when it ends, and with them all that
 * the flow has put among the secrets.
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

/** For an account that the server has not let this device into yet. */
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

/** `confirmation` is the text that the vault will know again by its hash. */
export async function newBrowserProfile(
  { protection, pin, transportPreference }: BrowserAccountOptions,
  device: BrowserDeviceKeys,
  material: AccountSessionMaterial,
  confirmation: string,
): Promise<NewBrowserProfile> {
  const { serverIdentity, serverUrl, accountId, accountName } = material;
  const { signingSeed, signingPublicKey, accountContentKey } = material;
  return {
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
  };
}

/** The worker forgets the session it has prepared when the flow around it fails. */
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
