import { randomBytes, randomUUID } from "node:crypto";
import * as v from "valibot";
import { createProofChecker } from "./proofs";
import type { Service } from "./serve";

const NATIVE_ACCOUNT_CREATION_TAG = "zanvo-native-account-creation-v3";
const NATIVE_ACCOUNT_RECOVERY_TAG = "zanvo-native-account-recovery-v3";
const RECOVERY_BUNDLE_STATEMENT_TAG = "zanvo-recovery-bundle-request-v3";

export interface AccountServerOptions {
  readonly serverIdentity?: string;
  /** How long an access token lives; the client learns of its end by a 401. */
  readonly accessTokenSeconds?: number;
  /** Further members of the capability document, such as the signaling endpoint. */
  readonly capabilities?: () => object;
}

/** Who sent a request, as its token and its proof of possession show. */
export interface AuthenticatedDevice {
  readonly accountId: string;
  readonly deviceId: string;
}

export interface DeviceEnrolment {
  readonly accountId: string;
  /** Standard base64 of the device's Ed25519 key, by which it opens its sessions. */
  readonly signingPublicKey: string;
}

export interface AccountServer extends Service {
  readonly serverIdentity: string;
  /** Null unless the request carries a living access token and a fresh proof of its key. */
  authenticate(request: Request): AuthenticatedDevice | null;
  /** Lets a paired device in. Returns its device id. */
  enrolDevice(enrolment: DeviceEnrolment): string;
}

interface Account {
  readonly accountId: string;
  readonly accountName: string;
  readonly recovery: v.InferOutput<typeof recoverySchema>;
}

interface Session extends AuthenticatedDevice {
  readonly dpopPublicKey: string;
}

interface Challenge {
  readonly account: Account;
  readonly challenge: string;
  proven: boolean;
}

const text = v.pipe(v.string(), v.nonEmpty());

const recoverySchema = v.object({
  recoveryCredentialId: text,
  recoveryPublicKey: text,
  recoveryVersion: v.literal(3),
  recoveryBundle: v.object({ format: text, nonce: text, ciphertext: text }),
});
const clientSchema = v.object({
  signature: text,
  product: v.literal("zanvo-code"),
  label: text,
  dpopPublicKey: text,
});
const deviceKeysSchema = v.object({ signingPublicKey: text, keyExchangePublicKey: text });
const creationSchema = v.object({
  accountName: text,
  timestampMs: v.number(),
  ...recoverySchema.entries,
  ...deviceKeysSchema.entries,
  ...clientSchema.entries,
});
const challengeSchema = v.object({ accountName: text, recoveryPublicKey: text });
const bundleSchema = v.object({ challengeId: text, signature: text });
const completionSchema = v.object({
  accountId: text,
  recoveryCredentialId: text,
  challengeId: text,
  ...deviceKeysSchema.entries,
  ...clientSchema.entries,
});
const sessionSchema = v.object({
  publicKey: text,
  timestampMs: v.number(),
  ...clientSchema.entries,
});
const refreshSchema = v.object({ refreshToken: text });

class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/** The account server of the local platform. It knows accounts only as long as it runs. */
export function createAccountServer(options: AccountServerOptions = {}): AccountServer {
  const { serverIdentity = "local-platform", accessTokenSeconds = 900 } = options;
  const proofs = createProofChecker();
  const accounts = new Map<string, Account>();
  const devices = new Map<string, AuthenticatedDevice>();
  const challenges = new Map<string, Challenge>();
  const accessTokens = new Map<string, { readonly session: Session; readonly endsAt: number }>();
  const refreshTokens = new Map<string, { readonly session: Session; spent: boolean }>();

  function enrolDevice({ accountId, signingPublicKey }: DeviceEnrolment): string {
    const deviceId = `dev_${randomUUID()}`;
    devices.set(signingPublicKey, { accountId, deviceId });
    return deviceId;
  }

  function issueTokens(session: Session): object {
    const accessToken = randomBytes(32).toString("base64url");
    const refreshToken = randomBytes(32).toString("base64url");
    accessTokens.set(accessToken, { session, endsAt: Date.now() + accessTokenSeconds * 1000 });
    refreshTokens.set(refreshToken, { session, spent: false });
    return { accessToken, refreshToken, expiresInSeconds: accessTokenSeconds, scopes: ["account"] };
  }

  function openSession(publicKey: string, dpopPublicKey: string): object {
    const device = devices.get(publicKey);
    if (!device) throw new Refusal(401, "unknown_device", "This device is not enrolled.");
    const session = { ...device, dpopPublicKey };
    return { ...device, principalId: device.deviceId, ...issueTokens(session) };
  }

  function authenticate(request: Request): AuthenticatedDevice | null {
    const token = /^DPoP (\S+)$/.exec(request.headers.get("Authorization") ?? "")?.[1] ?? "";
    const access = accessTokens.get(token);
    if (!access || access.endsAt <= Date.now()) return null;
    const { accountId, deviceId, dpopPublicKey } = access.session;
    if (proofs.refuseDpopProof(request, dpopPublicKey, token)) return null;
    return { accountId, deviceId };
  }

  function requireDevice(request: Request): AuthenticatedDevice {
    const device = authenticate(request);
    if (!device) throw new Refusal(401, "unauthorized", "Sign in to this account again.");
    return device;
  }

  function requireStatement(statement: Parameters<typeof proofs.refuseStatement>[0]): void {
    const reason = proofs.refuseStatement(statement);
    if (reason) throw new Refusal(401, "invalid_signature", `The request carries ${reason}.`);
  }

  function requireChallenge(challengeId: string): Challenge {
    const challenge = challenges.get(challengeId);
    if (!challenge) throw new Refusal(410, "unknown_challenge", "This recovery has expired.");
    return challenge;
  }

  const routes: Record<string, (request: Request) => Promise<object> | object> = {
    "GET /v3/capabilities": () => ({
      serverIdentity,
      protocolVersions: [3],
      transports: ["direct"],
      accountBackends: ["remote"],
      executionBackends: ["registered-machine"],
      ...options.capabilities?.(),
    }),

    "POST /v3/auth/native/accounts": async (request) => {
      const body = await readBody(request, creationSchema);
      requireStatement({
        ...body,
        publicKey: body.signingPublicKey,
        lines: [
          NATIVE_ACCOUNT_CREATION_TAG,
          body.accountName,
          body.timestampMs,
          body.signingPublicKey,
          body.keyExchangePublicKey,
          body.recoveryCredentialId,
          body.recoveryPublicKey,
          body.recoveryVersion,
          body.dpopPublicKey,
        ],
      });
      const accountId = `acct_${randomUUID()}`;
      const recovery = v.parse(recoverySchema, body);
      accounts.set(accountId, { accountId, accountName: body.accountName, recovery });
      enrolDevice({ accountId, signingPublicKey: body.signingPublicKey });
      return openSession(body.signingPublicKey, body.dpopPublicKey);
    },

    "POST /v3/auth/native/recovery/challenges": async (request) => {
      const { accountName, recoveryPublicKey } = await readBody(request, challengeSchema);
      const account = [...accounts.values()].find(
        (candidate) =>
          candidate.recovery.recoveryPublicKey === recoveryPublicKey &&
          looseName(candidate.accountName) === looseName(accountName),
      );
      if (!account) {
        throw new Refusal(404, "unknown_account", "No account fits this name and recovery key.");
      }
      const challengeId = randomUUID();
      const challenge = randomBytes(32).toString("base64url");
      challenges.set(challengeId, { account, challenge, proven: false });
      return { challengeId, challenge };
    },

    "POST /v3/auth/native/recovery/bundle": async (request) => {
      const { challengeId, signature } = await readBody(request, bundleSchema);
      const pending = requireChallenge(challengeId);
      const { accountId, accountName, recovery } = pending.account;
      requireStatement({
        signature,
        publicKey: recovery.recoveryPublicKey,
        lines: [RECOVERY_BUNDLE_STATEMENT_TAG, serverIdentity, challengeId, pending.challenge],
      });
      pending.proven = true;
      const { recoveryCredentialId, recoveryVersion, recoveryBundle } = recovery;
      return { accountId, accountName, recoveryCredentialId, recoveryVersion, recoveryBundle };
    },

    "POST /v3/auth/native/recovery/complete": async (request) => {
      const body = await readBody(request, completionSchema);
      const { account, challenge, proven } = requireChallenge(body.challengeId);
      const { accountId, recovery } = account;
      const isForAccount =
        body.accountId === accountId && body.recoveryCredentialId === recovery.recoveryCredentialId;
      if (!proven || !isForAccount) {
        throw new Refusal(403, "recovery_not_proven", "This recovery was not proven.");
      }
      requireStatement({
        signature: body.signature,
        publicKey: recovery.recoveryPublicKey,
        lines: [
          NATIVE_ACCOUNT_RECOVERY_TAG,
          accountId,
          recovery.recoveryCredentialId,
          body.challengeId,
          challenge,
          body.signingPublicKey,
          body.keyExchangePublicKey,
          body.dpopPublicKey,
        ],
      });
      challenges.delete(body.challengeId);
      enrolDevice({ accountId, signingPublicKey: body.signingPublicKey });
      return openSession(body.signingPublicKey, body.dpopPublicKey);
    },

    "POST /v3/auth/native/refresh": async (request) => {
      const refresh = refreshTokens.get((await readBody(request, refreshSchema)).refreshToken);
      if (!refresh) {
        throw new Refusal(401, "invalid_refresh_token", "The refresh token is unknown.");
      }
      const reason = proofs.refuseDpopProof(request, refresh.session.dpopPublicKey, null);
      if (reason) throw new Refusal(401, "invalid_dpop_proof", `The request carries ${reason}.`);
      if (refresh.spent) {
        throw new Refusal(401, "refresh_token_reuse", "The refresh token was used before.");
      }
      refresh.spent = true;
      return issueTokens(refresh.session);
    },

    "POST /v3/auth/native/sessions": async (request) => {
      const body = await readBody(request, sessionSchema);
      requireStatement({
        ...body,
        lines: [body.product, body.timestampMs, body.publicKey, body.dpopPublicKey],
      });
      return openSession(body.publicKey, body.dpopPublicKey);
    },

    "GET /v3/auth/principal": (request) => {
      const { accountId, deviceId } = requireDevice(request);
      return { accountId, principalId: deviceId, clientDeviceId: deviceId };
    },

    "GET /v3/bootstrap": (request) => {
      const { accountId } = requireDevice(request);
      return {
        authSchema: 3,
        accountId,
        account: { displayName: accounts.get(accountId)?.accountName },
        machines: [],
        workspaces: [],
        sessions: [],
        projects: [],
      };
    },
  };

  return {
    serverIdentity,
    authenticate,
    enrolDevice,
    async fetch(request) {
      const route = routes[`${request.method} ${new URL(request.url).pathname}`];
      if (!route) return null;
      try {
        return Response.json(await route(request));
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        const { status, code, message } = error;
        return Response.json({ error: code, message }, { status });
      }
    },
  };
}

async function readBody<Schema extends v.GenericSchema>(
  request: Request,
  schema: Schema,
): Promise<v.InferOutput<Schema>> {
  const body = v.safeParse(schema, await request.json().catch(() => null));
  if (!body.success) throw new Refusal(400, "invalid_request", "The request is incomplete.");
  return body.output;
}

/** People type their account's name with other blanks and capitals. */
function looseName(name: string): string {
  return name.trim().replace(/\s+/g, " ").toLowerCase();
}
