/** Turns an activation into tokens: check the server, redeem the activation, open a session. */
import { WORKFLOW_CREATOR_ACTIVATION_TAG } from "@zanvo/zoda/authV3/crypto/contextTags";
import { signStatement } from "@zanvo/zoda/authV3/crypto/signedStatement";
import { encodeBase64, wipe } from "@zanvo/zoda/lib/bytes";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { signingKeyPair } from "@zanvo/zoda/platform/crypto";
import * as v from "valibot";
import {
  activationPath,
  fetchWorkflowCreatorAuthJson,
  jsonPost,
  responseError,
  WORKFLOW_APPLICATION_ID,
} from "./creatorRequests";
import { type OpeningLimits, runOpeningStep } from "./requestDeadline";

const PRODUCT = "zanvo-workflow-designer";

export interface SessionActivation {
  readonly activationId: string;
  readonly nonce: string;
  readonly nonceExpiresAt: number;
  readonly expiresAt: number;
  readonly accountId: string;
  readonly serverUrl: string;
  readonly serverIdentity: string;
}

export interface ActivationKeys {
  readonly signingSeed: Uint8Array;
  readonly keyExchangePrivateKey: Uint8Array;
  readonly dpopSigningSeed: Uint8Array;
}

export const tokensSchema = v.object({ accessToken: v.string(), refreshToken: v.string() });
export type SessionTokens = v.InferOutput<typeof tokensSchema>;

const sessionSchema = v.object({
  ...tokensSchema.entries,
  accountId: v.string(),
  principalId: v.string(),
  scopes: v.pipe(v.array(v.string()), v.includes("workflows:read")),
});

export async function enroll(
  activation: SessionActivation,
  keys: ActivationKeys,
  fetchImpl: FetchFunction,
  limits: OpeningLimits,
): Promise<SessionTokens> {
  const request = (path: string, init: RequestInit) =>
    runOpeningStep(
      (signal) =>
        fetchWorkflowCreatorAuthJson(fetchImpl, activation.serverUrl + path, { ...init, signal }),
      limits,
    );
  const { redemption, sessionRequest } = signRequests(activation, keys);

  const server = await request("/v3/capabilities", { headers: { Accept: "application/json" } });
  if (!server.ok || server.body.serverIdentity !== activation.serverIdentity) {
    throw new Error("Workflow Creator backend identity does not match the unlocked Zoda profile.");
  }

  const redeemed = await request(
    activationPath(activation.activationId, "redeem"),
    jsonPost(redemption),
  );
  const { applicationId, principalId } = redeemed.body;
  if (
    !redeemed.ok ||
    applicationId !== WORKFLOW_APPLICATION_ID ||
    typeof principalId !== "string"
  ) {
    throw responseError("Workflow Creator activation was rejected", redeemed);
  }
  wipe(keys.keyExchangePrivateKey);

  const opened = await request("/v3/auth/native/sessions", jsonPost(sessionRequest));
  const { body } = opened;
  if (!opened.ok || !v.is(sessionSchema, body) || body.accountId !== activation.accountId) {
    throw responseError("Workflow Creator session could not be opened", opened);
  }
  return { accessToken: body.accessToken, refreshToken: body.refreshToken };
}

/** Signs both requests up front, so that the derived secret keys never outlive this call. */
function signRequests(activation: SessionActivation, keys: ActivationKeys) {
  const { activationId, nonce } = activation;
  const timestampMs = Date.now();
  if (activation.nonceExpiresAt <= timestampMs || activation.expiresAt <= timestampMs) {
    throw new Error("Workflow Creator activation challenge expired. Reopen it from Zanvo Zoda.");
  }
  const signing = signingKeyPair(keys.signingSeed);
  const dpop = signingKeyPair(keys.dpopSigningSeed);
  try {
    const publicKey = encodeBase64(signing.publicKey);
    const dpopPublicKey = encodeBase64(dpop.publicKey);
    const signLines = (...lines: (string | number)[]) => signStatement(signing.privateKey, lines);
    return {
      redemption: {
        nonce,
        timestampMs,
        signature: signLines(WORKFLOW_CREATOR_ACTIVATION_TAG, activationId, nonce, timestampMs),
      },
      sessionRequest: {
        publicKey,
        timestampMs,
        signature: signLines(PRODUCT, timestampMs, publicKey, dpopPublicKey),
        product: PRODUCT,
        label: "Workflow Creator window",
        dpopPublicKey,
      },
    };
  } finally {
    wipe(signing.privateKey, dpop.privateKey);
  }
}
