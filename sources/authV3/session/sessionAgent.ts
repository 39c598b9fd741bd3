import { discardResponseBody } from "@zanvo/zoda/host/discardResponseBody";
import { raceWithSignal } from "@zanvo/zoda/lib/abort";
import { joinBytes } from "@zanvo/zoda/lib/bytes";
import { createSharedOperations, type SharedOperations } from "@zanvo/zoda/lib/concurrency";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { isFilledText, isRecord, parseJson } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import type { AccountProfileVault } from "../vault/profileVault";
import type { UnlockedAccountProfile } from "../vault/unlockedProfile";
import type { AccountAuthority } from "./accountSessionAgentTypes";
import {
  createProfileDpopProof,
  type NativeAuthSession,
  openEnrolledNativeAuthV3Session,
  refreshNativeAuthV3Session,
} from "./nativeSession";
import { throwIfAborted } from "./requestAbort";

type RequestTarget = string | URL | Request;

/** A request without its body. The body is read separately because it may be sent twice. */
interface PreparedRequest
  extends Pick<RequestInit, "signal" | "credentials" | "cache" | "redirect"> {
  readonly url: string;
  readonly method: string;
  readonly headers: HeadersInit | undefined;
}

/**
 * Sends the requests of one unlocked profile to its account server, each with the access token and
 * a new DPoP proof. After a 401 it refreshes the session and retries once.
 */
export class NativeAccountSessionAgent {
  /** Never call this as a method: browsers throw when `fetch` gets another object as `this`. */
  private fetchImpl = fetch;
  private accessToken: string | undefined;
  private refreshInFlight: Promise<void> | undefined;
  private transportPending: Promise<void> | undefined;
  private disposed = false;

  constructor(
    private readonly profile: UnlockedAccountProfile,
    private readonly vault: AccountProfileVault,
  ) {
    profile.assertOpen();
  }

  async authorizedFetch(target: RequestTarget, options: RequestInit = {}): Promise<Response> {
    await this.waitForSession(signalOf(target, options));
    return this.sendRenewing(target, options);
  }

  /**
   * Rejects if the account, server or profile changes, whether before sending or before the
   * response is returned.
   */
  async authorizedFetchForIdentity(
    authority: AccountAuthority,
    identity: RequestIdentity,
    path: string,
    options: RequestInit = {},
  ): Promise<Response> {
    const check = (): void => this.assertAuthority(authority, identity);
    check();
    if (!path.startsWith("/") || path.startsWith("//")) {
      throw new Error("Identity-bound authenticated requests require a relative path.");
    }
    await this.waitForSession(options.signal);
    check();
    const response = await this.sendRenewing(path, options, check);
    try {
      check();
    } catch (error) {
      void discardResponseBody(response);
      throw error;
    }
    return response;
  }

  /** Returns the request's authorized headers, for transports that send the request themselves. */
  async authorizationHeaders(target: RequestTarget, options: RequestInit = {}): Promise<Headers> {
    await this.waitForSession(signalOf(target, options));
    return this.createAuthorizationHeaders(this.createRequest(target, options));
  }

  /** Sends over the current transport, without authorization. */
  async transportFetch(target: RequestTarget, options?: RequestInit): Promise<Response> {
    this.assertActive();
    await this.waitForTransport(signalOf(target, options));
    const { fetchImpl } = this;
    return fetchImpl(target, options);
  }

  async bootstrap(): Promise<unknown> {
    const response = await this.authorizedFetch("/v3/bootstrap", {
      method: "GET",
      headers: { Accept: "application/json" },
    });
    if (!response.ok) throw new Error(`Account bootstrap failed with HTTP ${response.status}.`);
    return response.json();
  }

  async getClientDeviceId(options: { readonly signal?: AbortSignal } = {}): Promise<string> {
    const response = await this.authorizedFetch("/v3/auth/principal", {
      method: "GET",
      headers: { Accept: "application/json" },
      signal: options.signal,
    });
    const principal = parseJson(await response.text());
    const clientDeviceId = isRecord(principal) ? principal.clientDeviceId : undefined;
    if (!response.ok || !isFilledText(clientDeviceId)) {
      throw new Error("The authenticated profile is not an enrolled client device.");
    }
    return clientDeviceId;
  }

  /**
   * Routes later requests and refreshes through `fetchImpl`, such as the tunnel to the paired
   * computer.
   */
  useTransport(fetchImpl: typeof fetch): void {
    this.assertActive();
    this.fetchImpl = fetchImpl;
  }

  /**
   * Makes requests wait for `operation`. If it rejects, so do they, until another hold replaces it.
   */
  holdRequestsUntil(operation: Promise<unknown>): void {
    const hold = operation.then(() => {
      if (this.transportPending === hold) this.transportPending = undefined;
    });
    hold.catch(() => undefined);
    this.transportPending = hold;
  }

  dispose(): void {
    this.disposed = true;
    this.accessToken = undefined;
  }

  private assertActive(): void {
    if (this.disposed) throw new Error("The native account session is closed.");
    this.profile.assertOpen();
  }

  private assertAuthority(authority: AccountAuthority, identity: RequestIdentity): void {
    this.assertActive();
    const { header } = this.profile;
    const serverUrl = canonicalServerUrl(authority.serverUrl);
    if (
      identity.accountId !== authority.accountId ||
      canonicalServerUrl(identity.serverUrl) !== serverUrl ||
      header.profileId !== authority.profileId ||
      header.accountId !== authority.accountId ||
      canonicalServerUrl(header.serverUrl) !== serverUrl
    ) {
      throw new Error(
        "The selected native authenticated profile changed before the request could be sent.",
      );
    }
  }

  private async waitForSession(signal: AbortSignal | null | undefined): Promise<void> {
    this.assertActive();
    await this.waitForTransport(signal);
    if (!this.accessToken) await this.refresh();
  }

  private async waitForTransport(signal: AbortSignal | null | undefined): Promise<void> {
    if (!this.transportPending) return;
    throwIfAborted(signal);
    await raceWithSignal(this.transportPending, signal, "The request was cancelled.");
    this.assertActive();
  }

  private refresh(): Promise<void> {
    this.refreshInFlight ??= this.renewSession().finally(() => {
      this.refreshInFlight = undefined;
    });
    return this.refreshInFlight;
  }

  private async renewSession(): Promise<void> {
    const session = await establishNativeSession(this.profile, this.vault, this.fetchImpl);
    this.assertActive();
    this.profile.secrets.refreshToken = session.refreshToken;
    this.accessToken = session.accessToken;
  }

  private createRequest(target: RequestTarget, options: RequestInit): PreparedRequest {
    const server = canonicalServerUrl(this.profile.header.serverUrl);
    const given = asRequest(target);
    const url = new URL(given ? given.url : String(target), `${server}/`);
    const { protocol, host } = new URL(server);
    // Never send the token or the proof to another origin.
    if (url.protocol !== protocol || url.host !== host) {
      throw new Error("Authenticated native requests cannot leave the selected broker origin.");
    }
    return {
      url: url.href,
      method: (options.method ?? given?.method ?? "GET").toUpperCase(),
      headers: options.headers ?? given?.headers,
      signal: signalOf(target, options),
      credentials: options.credentials ?? given?.credentials,
      cache: options.cache ?? given?.cache,
      redirect: options.redirect ?? given?.redirect,
    };
  }

  private async sendRenewing(
    target: RequestTarget,
    options: RequestInit,
    check?: () => void,
  ): Promise<Response> {
    const request = this.createRequest(target, options);
    const body = takesBody(request.method) ? await repeatableBody(target, options) : undefined;
    const response = await this.send(request, body, check);
    if (response.status !== 401) return response;
    void discardResponseBody(response);
    await this.refresh();
    return this.send(request, body, check);
  }

  private async send(
    request: PreparedRequest,
    body: BodyInit | undefined,
    check?: () => void,
  ): Promise<Response> {
    this.assertActive();
    const headers = await this.createAuthorizationHeaders(request);
    check?.();
    throwIfAborted(request.signal);
    const { url, ...init } = request;
    const { fetchImpl } = this;
    return fetchImpl(url, { ...init, headers, body });
  }

  private async createAuthorizationHeaders(request: PreparedRequest): Promise<Headers> {
    const { accessToken } = this;
    if (!accessToken) throw new Error("The native access session is not established.");
    const { dpopSigningSeed } = this.profile.secrets;
    const headers = new Headers(request.headers);
    headers.set("Authorization", `DPoP ${accessToken}`);
    headers.set(
      "DPoP",
      await createProfileDpopProof(request.method, request.url, accessToken, dpopSigningSeed),
    );
    return headers;
  }
}

/**
 * The session refreshes in flight, shared process-wide: two at once for one profile would spend the
 * same token twice.
 */
export function nativeSessionRefreshes(): SharedOperations<string, NativeAuthSession> {
  const shared = globalThis as {
    __zanvoNativeSessionRefreshes__?: SharedOperations<string, NativeAuthSession>;
  };
  shared.__zanvoNativeSessionRefreshes__ ??= createSharedOperations();
  return shared.__zanvoNativeSessionRefreshes__;
}

async function establishNativeSession(
  profile: UnlockedAccountProfile,
  vault: AccountProfileVault,
  fetchImpl: typeof fetch,
): Promise<NativeAuthSession> {
  profile.assertOpen();
  const { serverId, profileId } = profile.header;
  return nativeSessionRefreshes().run(`${serverId}\n${profileId}`, () =>
    recoverNativeSession(profile, vault, fetchImpl),
  );
}

/**
 * Reads the secrets from storage, because another agent or an earlier run may have rotated the
 * refresh token.
 */
async function recoverNativeSession(
  profile: UnlockedAccountProfile,
  vault: AccountProfileVault,
  fetchImpl: typeof fetch,
): Promise<NativeAuthSession> {
  const { profileId, accountId, serverUrl } = profile.header;
  const sessionKey = profile.exportSessionKey();
  const { refreshToken, signingSeed, dpopSigningSeed } = await vault.readSecretsWithSessionKey(
    profileId,
    sessionKey,
  );
  const session = await refreshNativeAuthV3Session(
    serverUrl,
    refreshToken,
    dpopSigningSeed,
    fetchImpl,
  ).then(
    (tokens) => ({ ...tokens, accountId }),
    (error: unknown) => {
      if (!isRecoverableRefreshFailure(error)) throw error;
      return openEnrolledNativeAuthV3Session(serverUrl, signingSeed, dpopSigningSeed, fetchImpl);
    },
  );
  if (session.accountId !== accountId) {
    throw new Error("The recovered device session belongs to a different account.");
  }
  // Save the new refresh token before the session is used: the old one is already spent.
  await vault.updateSecretsWithSessionKey(profileId, sessionKey, {
    refreshToken: session.refreshToken,
  });
  return session;
}

/** The refresh token is spent or rejected, but the device may still be enrolled. */
function isRecoverableRefreshFailure(error: unknown): boolean {
  return /\b(?:invalid_refresh_token|refresh_token_reuse)\b/i.test(messageOf(error));
}

/** Normalizes a server URL for comparison and for building requests. */
function canonicalServerUrl(serverUrl: string): string {
  const url = new URL(serverUrl.trim());
  url.pathname = withoutTrailingSlashes(url.pathname);
  url.search = "";
  url.hash = "";
  return url.href.replace(/\/$/, "");
}

function takesBody(method: string): boolean {
  return method !== "GET" && method !== "HEAD";
}

function asRequest(target: RequestTarget): Request | null {
  return typeof target === "string" || target instanceof URL ? null : target;
}

function signalOf(target: RequestTarget, options?: RequestInit): AbortSignal | undefined {
  return options?.signal ?? asRequest(target)?.signal;
}

/** Buffers a stream body, because a stream can be read only once and a 401 is retried. */
async function repeatableBody(
  target: RequestTarget,
  { body }: RequestInit,
): Promise<BodyInit | undefined> {
  if (body instanceof ReadableStream) {
    // Avoid `new Response(stream)`: on the phone it turns a stream into "[object Object]".
    const chunks: Uint8Array[] = [];
    for await (const chunk of body) chunks.push(chunk);
    return joinBytes(chunks);
  }
  if (body !== undefined && body !== null) return body;
  const given = asRequest(target);
  return given && takesBody(given.method) ? given.arrayBuffer() : undefined;
}
