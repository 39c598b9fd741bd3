/** The workflow designer's own account session, bound to keys that exist only for it. */
import { createDpopProof } from "@zanvo/zoda/authV3/session/dpop";
import { discardResponseBody } from "@zanvo/zoda/host/discardResponseBody";
import { wipe } from "@zanvo/zoda/lib/bytes";
import { createSharedOperations } from "@zanvo/zoda/lib/concurrency";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { cryptoReady } from "@zanvo/zoda/platform/crypto";
import * as v from "valibot";
import {
  type ActivationKeys,
  enroll,
  type SessionActivation,
  type SessionTokens,
  tokensSchema,
} from "./creatorEnrollment";
import {
  activationPath,
  assertRevoked,
  fetchWorkflowCreatorAuthJson,
  jsonPost,
  responseError,
  WITHOUT_CREDENTIALS,
} from "./creatorRequests";
import { type OpeningLimits, runOpeningStep } from "./requestDeadline";

export class WorkflowCreatorAuthSession {
  private disposed = false;
  /** Keyed by the rejected access token. */
  private readonly refreshes = createSharedOperations<string, void>();

  private constructor(
    private readonly activation: SessionActivation,
    private readonly keys: ActivationKeys,
    private tokens: SessionTokens,
    private readonly fetchImpl: FetchFunction,
  ) {}

  /** Takes ownership of the key buffers: they are wiped on failure and by `dispose`. */
  static async open(
    given: SessionActivation,
    keys: ActivationKeys,
    fetchImpl: FetchFunction = (url, init) => fetch(url, init),
    limits: OpeningLimits = {},
  ): Promise<WorkflowCreatorAuthSession> {
    const secrets = [keys.signingSeed, keys.keyExchangePrivateKey, keys.dpopSigningSeed];
    try {
      await runOpeningStep(cryptoReady, limits);
      const activation = { ...given, serverUrl: normalizeServerUrl(given.serverUrl) };
      if (secrets.some((key) => key.length !== 32)) {
        throw new Error("Workflow Creator activation keys are invalid.");
      }
      const tokens = await enroll(activation, keys, fetchImpl, limits);
      return new WorkflowCreatorAuthSession(activation, keys, tokens, fetchImpl);
    } catch (error) {
      wipe(...secrets);
      throw error;
    }
  }

  get activationId(): string {
    return this.activation.activationId;
  }

  get serverBaseUrl(): string {
    this.assertActive();
    return this.activation.serverUrl;
  }

  get accountId(): string {
    this.assertActive();
    return this.activation.accountId;
  }

  /** After a 401 it refreshes the token and sends the request once more. */
  async authorizedFetch(input: RequestInfo | URL, init: RequestInit = {}): Promise<Response> {
    const { response, accessToken } = await this.send(input, init);
    if (response.status !== 401) return response;
    void discardResponseBody(response);
    await this.refreshRejectedAccessToken(accessToken);
    return (await this.send(input, init)).response;
  }

  async revokeServerActivation(): Promise<void> {
    if (this.disposed) return;
    const url = this.serverBaseUrl + activationPath(this.activationId, "close");
    assertRevoked(await this.authorizedFetch(url, { method: "POST" }), "Workflow Creator session");
  }

  dispose(): void {
    this.disposed = true;
    this.tokens = { accessToken: "", refreshToken: "" };
    wipe(this.keys.signingSeed, this.keys.dpopSigningSeed);
  }

  async send(input: RequestInfo | URL, init: RequestInit = {}) {
    const request = input instanceof Request ? input : null;
    const server = new URL(`${this.serverBaseUrl}/`);
    const url = new URL(request ? request.url : String(input), server);
    if (url.origin !== server.origin) {
      throw new Error("Workflow Creator requests cannot leave the selected server.");
    }
    const method = init.method ?? request?.method ?? "GET";
    const authorization = await this.authorizationHeaders(method, url.href);
    const headers = new Headers(request?.headers);
    for (const layer of [init.headers, authorization.headers]) {
      new Headers(layer).forEach((value, name) => {
        headers.set(name, value);
      });
    }
    const copiesBody = request && init.body == null && !["GET", "HEAD"].includes(request.method);
    const body = copiesBody ? await request.clone().arrayBuffer() : init.body;
    this.assertActive();
    const response = await this.fetchImpl(url.href, {
      ...init,
      body,
      method,
      headers,
      ...WITHOUT_CREDENTIALS,
    });
    return { response, accessToken: authorization.accessToken };
  }

  async authorizationHeaders(method: string, url: string) {
    this.assertActive();
    const { accessToken } = this.tokens;
    const proof = await createDpopProof(method, url, accessToken, this.keys.dpopSigningSeed);
    this.assertActive();
    return { headers: { Authorization: `DPoP ${accessToken}`, DPoP: proof }, accessToken };
  }

  /** Requests that were rejected with the same token share one refresh. */
  async refreshRejectedAccessToken(rejected: string): Promise<void> {
    this.assertActive();
    if (this.tokens.accessToken === rejected)
      await this.refreshes.run(rejected, () => this.refresh());
  }

  async refresh(): Promise<void> {
    const url = `${this.serverBaseUrl}/v3/auth/native/refresh`;
    const proof = await createDpopProof("POST", url, null, this.keys.dpopSigningSeed);
    this.assertActive();
    const request = jsonPost({ refreshToken: this.tokens.refreshToken }, { DPoP: proof });
    const reply = await fetchWorkflowCreatorAuthJson(this.fetchImpl, url, request);
    this.assertActive();
    const tokens = v.safeParse(tokensSchema, reply.body);
    if (!reply.ok || !tokens.success)
      throw responseError("Workflow Creator session expired", reply);
    this.tokens = tokens.output;
  }

  assertActive(): void {
    if (this.disposed) throw new Error("Workflow Creator session is closed.");
  }
}

function normalizeServerUrl(serverUrl: string): string {
  const url = URL.canParse(serverUrl) ? new URL(serverUrl) : null;
  if (!url || !/^https?:$/.test(url.protocol))
    throw new Error("Workflow Creator server URL is invalid.");
  return url.href.replace(/\/$/, "");
}
