/** Creates and recovers accounts from the phone. */
import { encodeBase64, wipe } from "@zanvo/zoda/lib/bytes";
import { definedFields } from "@zanvo/zoda/lib/records";
import {
  cryptoReady,
  exchangeKeyPair,
  type KeyPair,
  randomBytes,
  signingKeyPair,
} from "@zanvo/zoda/platform/crypto";
import { NATIVE_ACCOUNT_CREATION_TAG, NATIVE_ACCOUNT_RECOVERY_TAG } from "../crypto/contextTags";
import {
  fetchRecoveryBundle,
  openRecoveryBundle,
  RECOVERY_VERSION,
  type RecoveryBundleContext,
  sealRecoveryBundle,
} from "../crypto/recoveryBundle";
import {
  deriveRecoveryKeys,
  formatRecoveryCredentialId,
  formatRecoveryKey,
  parseRecoveryKey,
  type RecoveryKeys,
} from "../crypto/recoveryKey";
import { PRODUCT, signStatement } from "../crypto/signedStatement";
import { sha256Bytes } from "../session/dpop";
import {
  CLIENT_LABEL,
  type NativeAuthSession,
  postJson,
  readAuthSession,
} from "../session/nativeSession";
import { type AccountProfileSecrets, required } from "../vault/profileRecords";
import type { NewAccountProfile } from "../vault/profileVault";
import { discoverServerCapabilities } from "./capabilities";
import { limitRequests } from "./requestLimit";
import { normalizeServerUrl } from "./serverUrlPolicy";

export interface NativeAuthV3AccountOptions
  extends Pick<
    NewAccountProfile,
    | "serverUrl"
    | "accountName"
    | "protection"
    | "pin"
    | "biometricQuickUnlock"
    | "transportPreference"
  > {
  readonly fetchImpl?: typeof fetch;
}

export interface NativeAuthV3AccountResult {
  /** Ready for the profile vault. It has not been stored yet. */
  readonly profile: NewAccountProfile;
  /** Must be shown to the user: it is not stored anywhere. */
  readonly recoveryKey: string;
  readonly initialAccessToken: string;
}

/** Creates an account on the server, along with its recovery key. */
export async function createNativeAuthV3Account(
  options: NativeAuthV3AccountOptions,
): Promise<NativeAuthV3AccountResult> {
  await cryptoReady();
  const fetchImpl = limitRequests(options.fetchImpl ?? fetch);
  const serverUrl = normalizeServerUrl(options.serverUrl);
  const { serverIdentity } = await discoverServerCapabilities(serverUrl, fetchImpl);
  const accountName = required(options.accountName, "Account name");

  const device = createDeviceKeys();
  const contentRoot = randomBytes(32);
  const recoverySeed = randomBytes(32);
  let recovery: RecoveryKeys | undefined;
  try {
    recovery = await deriveRecoveryKeys(recoverySeed, sha256Bytes);
    const context: RecoveryBundleContext = {
      serverIdentity,
      recoveryCredentialId: formatRecoveryCredentialId(randomBytes(18)),
      recoveryVersion: RECOVERY_VERSION,
      recoveryPublicKey: encodeBase64(recovery.signingPublicKey),
    };
    const { recoveryCredentialId, recoveryPublicKey } = context;
    const { signingPublicKey, keyExchangePublicKey, dpopPublicKey } = device.publicKeys;
    const timestampMs = Date.now();
    const response = await postJson(fetchImpl, `${serverUrl}/v3/auth/native/accounts`, {
      accountName,
      signingPublicKey,
      keyExchangePublicKey,
      recoveryCredentialId,
      recoveryPublicKey,
      recoveryVersion: RECOVERY_VERSION,
      recoveryBundle: sealRecoveryBundle(context, contentRoot, recovery.encryptionKey),
      timestampMs,
      signature: signStatement(device.signing.privateKey, [
        NATIVE_ACCOUNT_CREATION_TAG,
        accountName,
        timestampMs,
        signingPublicKey,
        keyExchangePublicKey,
        recoveryCredentialId,
        recoveryPublicKey,
        RECOVERY_VERSION,
        dpopPublicKey,
      ]),
      product: PRODUCT,
      label: CLIENT_LABEL,
      dpopPublicKey,
    });
    const session = await readAuthSession(response, "Account creation failed");
    return accountResult(options, session, recoverySeed, {
      serverId: serverIdentity,
      serverUrl,
      accountId: session.accountId,
      accountName,
      secrets: buildProfileSecrets(device, session.refreshToken, contentRoot),
    });
  } finally {
    wipeDeviceKeys(device);
    wipe(contentRoot, recoverySeed, recovery?.signingPrivateKey, recovery?.encryptionKey);
  }
}

/** Recovers an account with its recovery key, generating new device keys for this phone. */
export async function recoverNativeAuthV3Account(
  options: NativeAuthV3AccountOptions & { readonly recoveryKey: string },
): Promise<NativeAuthV3AccountResult> {
  await cryptoReady();
  const fetchImpl = limitRequests(options.fetchImpl ?? fetch);
  const serverUrl = normalizeServerUrl(options.serverUrl);
  const accountName = required(options.accountName, "Account name");
  const recoverySeed = parseRecoveryKey(options.recoveryKey);

  const device = createDeviceKeys();
  let recovery: RecoveryKeys | undefined;
  let contentRoot: Uint8Array | undefined;
  try {
    const { serverIdentity } = await discoverServerCapabilities(serverUrl, fetchImpl);
    recovery = await deriveRecoveryKeys(recoverySeed, sha256Bytes);
    const bundle = await fetchRecoveryBundle({
      authUrl: `${serverUrl}/v3/auth/native`,
      serverIdentity,
      accountName,
      keys: recovery,
      fetchImpl,
    });
    const { accountId, recoveryCredentialId, recoveryVersion, challengeId } = bundle;
    contentRoot = openRecoveryBundle(
      {
        serverIdentity,
        recoveryCredentialId,
        recoveryVersion,
        recoveryPublicKey: encodeBase64(recovery.signingPublicKey),
      },
      bundle.recoveryBundle,
      recovery.encryptionKey,
    );
    const { signingPublicKey, keyExchangePublicKey, dpopPublicKey } = device.publicKeys;
    const response = await postJson(fetchImpl, `${serverUrl}/v3/auth/native/recovery/complete`, {
      accountId,
      recoveryCredentialId,
      challengeId,
      signature: signStatement(recovery.signingPrivateKey, [
        NATIVE_ACCOUNT_RECOVERY_TAG,
        accountId,
        recoveryCredentialId,
        challengeId,
        bundle.challenge,
        signingPublicKey,
        keyExchangePublicKey,
        dpopPublicKey,
      ]),
      signingPublicKey,
      keyExchangePublicKey,
      product: PRODUCT,
      label: CLIENT_LABEL,
      dpopPublicKey,
    });
    const session = await readAuthSession(response, "Account recovery failed");
    if (session.accountId !== accountId) {
      throw new Error("Server returned a different account identity during recovery.");
    }
    return accountResult(options, session, recoverySeed, {
      serverId: serverIdentity,
      serverUrl,
      accountId,
      accountName: bundle.accountName,
      secrets: buildProfileSecrets(device, session.refreshToken, contentRoot),
    });
  } finally {
    wipeDeviceKeys(device);
    wipe(recoverySeed, recovery?.signingPrivateKey, recovery?.encryptionKey, contentRoot);
  }
}

interface DeviceKeys {
  readonly signingSeed: Uint8Array;
  readonly signing: KeyPair;
  readonly dpopSeed: Uint8Array;
  readonly dpop: KeyPair;
  readonly exchange: KeyPair;
  readonly cacheKey: Uint8Array;
  /** Standard base64, as sent to the server. */
  readonly publicKeys: {
    readonly signingPublicKey: string;
    readonly keyExchangePublicKey: string;
    readonly dpopPublicKey: string;
  };
}

function createDeviceKeys(): DeviceKeys {
  const signingSeed = randomBytes(32);
  const signing = signingKeyPair(signingSeed);
  const dpopSeed = randomBytes(32);
  const dpop = signingKeyPair(dpopSeed);
  const exchange = exchangeKeyPair();
  return {
    signingSeed,
    signing,
    dpopSeed,
    dpop,
    exchange,
    cacheKey: randomBytes(32),
    publicKeys: {
      signingPublicKey: encodeBase64(signing.publicKey),
      keyExchangePublicKey: encodeBase64(exchange.publicKey),
      dpopPublicKey: encodeBase64(dpop.publicKey),
    },
  };
}

function wipeDeviceKeys(keys: DeviceKeys): void {
  wipe(keys.signingSeed, keys.signing.privateKey, keys.dpopSeed, keys.dpop.privateKey);
  wipe(keys.exchange.privateKey, keys.cacheKey);
}

function buildProfileSecrets(
  keys: DeviceKeys,
  refreshToken: string,
  contentRoot: Uint8Array,
): AccountProfileSecrets {
  return {
    signingSeed: encodeBase64(keys.signingSeed),
    dpopSigningSeed: encodeBase64(keys.dpopSeed),
    keyExchangePrivateKey: encodeBase64(keys.exchange.privateKey),
    refreshToken,
    accountContentKey: encodeBase64(contentRoot),
    cacheEncryptionKey: encodeBase64(keys.cacheKey),
    transportTickets: {},
  };
}

function accountResult(
  { protection, pin, biometricQuickUnlock, transportPreference }: NativeAuthV3AccountOptions,
  session: NativeAuthSession,
  recoverySeed: Uint8Array,
  account: Pick<
    NewAccountProfile,
    "serverId" | "serverUrl" | "accountId" | "accountName" | "secrets"
  >,
): NativeAuthV3AccountResult {
  return {
    profile: definedFields({
      ...account,
      protection,
      pin,
      biometricQuickUnlock,
      transportPreference,
    }),
    recoveryKey: formatRecoveryKey(recoverySeed),
    initialAccessToken: session.accessToken,
  };
}
