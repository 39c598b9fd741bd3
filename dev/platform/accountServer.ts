/*
 * Serves account creation, recovery, sign-in, token refresh and bootstrap for native devices, and
 * adds the routes for browsers. A request first has its browser signature verified, then goes to
 * the route under its method and path; a refusal thrown on the way becomes a JSON error. The
 * native sign-in routes check a signed statement, then open a session for an enrolled key and
 * issue a token pair. Later requests prove themselves with the access token and a DPoP proof by
 * the key that the session was opened with. Accounts, devices and challenges live in the shared
 * registry, while the native tokens live in maps here.
 */
import { randomBytes } from "node:crypto";
import * as v from "valibot";
import {
  AccountRegistry,
  type AuthenticatedDevice,
  type DeviceEnrolment,
  deviceKeysSchema,
  recoveryClaimSchema,
  recoverySchema,
  text,
} from "./accountRegistry";
import { browserAccountRoutes } from "./browser/browserAccountRoutes";
import { BrowserSessions } from "./browser/browserSessions";
import { Refusal, type Routes, readBody } from "./refusal";
import type { Service } from "./serve";

/**
 * These tags open the signed lines, so a signature made for creating an account cannot pass as one
 * for recovery.
 */
const NATIVE_ACCOUNT_CREATION_TAG = "zanvo-native-account-creation-v3";
const NATIVE_ACCOUNT_RECOVERY_TAG = "zanvo-native-account-recovery-v3";

export interface AccountServerOptions {
  readonly serverIdentity?: string;
  /** The lifetime of an access token. The client discovers its expiry through a 401. */
  readonly accessTokenSeconds?: number;
  /** Extra fields for the capability document, such as the signaling endpoint. */
  readonly capabilities?: () => object;
  /** The account's machines, projects, workspaces and sessions; without it the lists are empty. */
  readonly bootstrap?: (accountId: string) => object;
}

export interface AccountServer extends Service {
  readonly serverIdentity: string;
  /**
   * The authenticated sender, or null. A phone sends its access token and a fresh DPoP proof, a
   * browser its worker's signature. The signature is checked in `fetch`, so list this service
   * first.
   */
  authenticate(request: Request): AuthenticatedDevice | null;
  /** Enrols a paired device and returns its device id. */
  enrolDevice(enrolment: DeviceEnrolment): string;
  /** Expires every browser session. */
  endBrowserSessions(): void;
}

/**
 * Ties the tokens to one DPoP key: a token is of no use without a proof by that key.
 */
interface Session extends AuthenticatedDevice {
  readonly dpopPublicKey: string;
}

const clientSchema = v.object({
  signature: text,
  product: v.literal("zanvo-code"),
  label: text,
  dpopPublicKey: text,
});
/**
 * Combines the fields of several schemas in one flat body, as the client sends them.
 */
const creationSchema = v.object({
  accountName: text,
  timestampMs: v.number(),
  ...recoverySchema.entries,
  ...deviceKeysSchema.entries,
  ...clientSchema.entries,
});
const completionSchema = v.object({
  ...recoveryClaimSchema.entries,
  ...deviceKeysSchema.entries,
  ...clientSchema.entries,
});
const sessionSchema = v.object({
  publicKey: text,
  timestampMs: v.number(),
  ...clientSchema.entries,
});
const refreshSchema = v.object({ refreshToken: text });

/** The local platform's account server. It keeps its accounts in memory. */
export function createAccountServer(options: AccountServerOptions = {}): AccountServer {
  // The defaults apply when the option is left out; 900 seconds make an access token last 15
  // minutes.
  const { serverIdentity = "local-platform", accessTokenSeconds = 900 } = options;
  const registry = new AccountRegistry(serverIdentity);
  const { proofs } = registry;
  const browserSessions = new BrowserSessions(registry);
  // The end is in milliseconds since the epoch. An expired token stays in the map and is refused
  // by comparing the time.
  const accessTokens = new Map<string, { readonly session: Session; readonly endsAt: number }>();
  // Spent tokens are kept, so that a second use can be told apart from an unknown token.
  const refreshTokens = new Map<string, { readonly session: Session; spent: boolean }>();

  // Issues a new pair without touching earlier ones: an older access token stays valid until its
  // own end.
  function issueTokens(session: Session): object {
    const accessToken = randomBytes(32).toString("base64url");
    const refreshToken = randomBytes(32).toString("base64url");
    accessTokens.set(accessToken, { session, endsAt: Date.now() + accessTokenSeconds * 1000 });
    refreshTokens.set(refreshToken, { session, spent: false });
    return { accessToken, refreshToken, expiresInSeconds: accessTokenSeconds, scopes: ["account"] };
  }

  // Expects that the caller has already checked a signature by this key; here it is just looked
  // up. An account or recovery route must therefore enrol the device first, or this refuses with
  // 401.
  function openSession(publicKey: string, dpopPublicKey: string): object {
    const device = registry.deviceOf(publicKey);
    if (!device) throw new Refusal(401, "unknown_device", "This device is not enrolled.");
    const session = { ...device, dpopPublicKey };
    return { ...device, principalId: device.deviceId, ...issueTokens(session) };
  }

  // Tries the browser sender first, then the access token. It runs synchronously and relies on the
  // verification that `fetch` has awaited before.
  function authenticate(request: Request): AuthenticatedDevice | null {
    const browser = browserSessions.senderOf(request);
    if (browser) return browser;
    // "DPoP abc" gives "abc". A missing header or another scheme gives an empty string, which is
    // never issued as a token and so finds no session.
    const token = /^DPoP (\S+)$/.exec(request.headers.get("Authorization") ?? "")?.[1] ?? "";
    const access = accessTokens.get(token);
    // At the exact end the token already counts as expired.
    if (!access || access.endsAt <= Date.now()) return null;
    const { accountId, deviceId, dpopPublicKey } = access.session;
    // The proof is checked against the session's key and this very token.
    if (proofs.refuseDpopProof(request, dpopPublicKey, token)) return null;
    return { accountId, deviceId };
  }

  function requireDevice(request: Request): AuthenticatedDevice {
    const device = authenticate(request);
    if (!device) throw new Refusal(401, "unauthorized", "Sign in to this account again.");
    return device;
  }

  // The browser routes are spread first, so a native route with the same method and path would
  // replace one of them.
  const routes: Routes = {
    ...browserAccountRoutes(registry, browserSessions),

    "GET /v3/capabilities": () => ({
      serverIdentity,
      protocolVersions: [3],
      transports: ["direct"],
      pairedTransports: [],
      accountBackends: ["remote"],
      executionBackends: ["registered-machine"],
      ...options.capabilities?.(),
    }),

    "POST /v3/auth/native/accounts": async (request) => {
      const body = await readBody(request, creationSchema);
      // The spread brings the signature along; the body names its key signingPublicKey, so it is
      // passed as publicKey here. The order of the lines is part of what was signed and must match
      // the client's.
      registry.requireStatement({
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
      // Nothing is stored until the signature has passed. Then the order matters: the device needs
      // the account's id, and the session needs the enrolled device.
      const accountId = registry.createAccount(body.accountName, body);
      registry.enrolDevice({ accountId, signingPublicKey: body.signingPublicKey });
      return openSession(body.signingPublicKey, body.dpopPublicKey);
    },

    "POST /v3/auth/native/recovery/challenges": (request) => registry.startRecovery(request),
    "POST /v3/auth/native/recovery/bundle": (request) => registry.releaseRecoveryBundle(request),

    "POST /v3/auth/native/recovery/complete": async (request) => {
      const body = await readBody(request, completionSchema);
      const { accountId } = body;
      // Throws unless the recovery was proven and this signature fits, so no device is enrolled
      // before that. The new device's keys are among the signed lines, so they cannot be swapped
      // for others.
      registry.completeRecovery(body, body.signature, (challenge) => [
        NATIVE_ACCOUNT_RECOVERY_TAG,
        accountId,
        body.recoveryCredentialId,
        body.challengeId,
        challenge,
        body.signingPublicKey,
        body.keyExchangePublicKey,
        body.dpopPublicKey,
      ]);
      registry.enrolDevice({ accountId, signingPublicKey: body.signingPublicKey });
      return openSession(body.signingPublicKey, body.dpopPublicKey);
    },

    "POST /v3/auth/native/refresh": async (request) => {
      const refresh = refreshTokens.get((await readBody(request, refreshSchema)).refreshToken);
      if (!refresh) {
        throw new Refusal(401, "invalid_refresh_token", "The refresh token is unknown.");
      }
      // Comes before the check for reuse, so a sender without the session's key learns nothing
      // about whether the token was spent. No access token goes with a refresh, hence the null.
      const reason = proofs.refuseDpopProof(request, refresh.session.dpopPublicKey, null);
      if (reason) throw new Refusal(401, "invalid_dpop_proof", `The request carries ${reason}.`);
      if (refresh.spent) {
        throw new Refusal(401, "refresh_token_reuse", "The refresh token was used before.");
      }
      // No await lies between the check and this line, so of two simultaneous refreshes with one
      // token just one succeeds.
      refresh.spent = true;
      return issueTokens(refresh.session);
    },

    "POST /v3/auth/native/sessions": async (request) => {
      const body = await readBody(request, sessionSchema);
      // Here the body already has its key under publicKey, so the spread supplies it together with
      // the signature.
      registry.requireStatement({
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
      // The option's fields are spread last and replace the empty lists, or any other field of the
      // same name.
      return {
        authSchema: 3,
        accountId,
        account: { displayName: registry.accountName(accountId) },
        machines: [],
        workspaces: [],
        sessions: [],
        projects: [],
        ...options.bootstrap?.(accountId),
      };
    },
  };

  return {
    serverIdentity,
    authenticate,
    enrolDevice: (enrolment) => registry.enrolDevice(enrolment),
    endBrowserSessions: () => browserSessions.end(),
    // Resolves with null when no route fits, which leaves the request to another service.
    async fetch(request) {
      // The pathname carries no query, so "/v3/bootstrap?x=1" still finds "GET /v3/bootstrap".
      const route = routes[`${request.method} ${new URL(request.url).pathname}`];
      try {
        // Runs even when no route fits, because other services may call `authenticate` for the
        // same request afterwards. A refusal here ends the request before its route runs.
        await browserSessions.verify(request);
        return route ? Response.json(await route(request)) : null;
      } catch (error) {
        // Just refusals become answers with a status; an unexpected error goes on to the caller.
        if (!(error instanceof Refusal)) throw error;
        const { status, code, message } = error;
        return Response.json({ error: code, message }, { status });
      }
    },
  };
}
