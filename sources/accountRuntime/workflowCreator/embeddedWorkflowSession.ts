/** Opens a workflow designer session: fresh keys, an activation for them, then the session. */
import { onAbort } from "@zanvo/zoda/lib/abort";
import { encodeBase64, wipe } from "@zanvo/zoda/lib/bytes";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { isFilledText } from "@zanvo/zoda/lib/records";
import { filledText } from "@zanvo/zoda/lib/schemas";
import {
  cryptoReady,
  exchangeKeyPair,
  randomBytes,
  signingKeyPair,
} from "@zanvo/zoda/platform/crypto";
import * as v from "valibot";
import type { ActivationKeys, SessionActivation } from "./creatorEnrollment";
import {
  ACTIVATIONS_PATH,
  closeActivationFromCode,
  type JsonReply,
  jsonPost,
  readJsonReply,
  WORKFLOW_APPLICATION_ID,
} from "./creatorRequests";
import { type OpeningLimits, runOpeningStep, throwIfOpeningCancelled } from "./requestDeadline";
import { WorkflowCreatorAuthSession } from "./workflowCreatorAuth";

export interface WorkflowAccount {
  readonly accountId: string;
  readonly serverUrl: string;
  readonly serverIdentity: string;
  readonly authorizedFetch: FetchFunction;
  /** Sends the designer session's own requests. */
  readonly fetchImpl?: FetchFunction;
}

export interface EmbeddedWorkflowOptions extends WorkflowAccount, OpeningLimits {
  readonly onActivationCreated?: (activationId: string) => void | Promise<void>;
  readonly revokeOpeningActivation?: (activationId: string) => Promise<void>;
}

const time = v.pipe(v.number(), v.finite());
const activationSchema = v.pipe(
  v.object({
    activationId: filledText,
    nonce: filledText,
    nonceExpiresAt: time,
    expiresAt: time,
    accountId: v.string(),
    applicationId: v.literal(WORKFLOW_APPLICATION_ID),
  }),
  v.check(
    ({ nonceExpiresAt, expiresAt }) => Date.now() < nonceExpiresAt && nonceExpiresAt < expiresAt,
  ),
);
type WorkflowCreatorActivation = v.InferOutput<typeof activationSchema>;

/** Aborting `signal` after the session has opened still ends its requests and wipes its keys. */
export async function openEmbeddedWorkflowSession(
  options: EmbeddedWorkflowOptions,
): Promise<WorkflowCreatorAuthSession> {
  const { accountId, serverIdentity, signal } = options;
  throwIfOpeningCancelled(signal);
  const serverUrl = normalizeAccountServer(options.serverUrl);
  if (!isFilledText(accountId) || !isFilledText(serverIdentity)) {
    throw new Error("The current Zoda account and server identity are required.");
  }
  await runOpeningStep(cryptoReady, options);
  throwIfOpeningCancelled(signal);

  const { keys, publicKeys } = generateKeys();
  const wipeKeys = (): void =>
    wipe(keys.signingSeed, keys.keyExchangePrivateKey, keys.dpopSigningSeed);
  const stopWipingOnAbort = onAbort(signal, wipeKeys);
  let createdId: string | null = null;
  try {
    const reply = await requestActivation(publicKeys, options);
    // Even a refusal may have left an activation on the server.
    if (isFilledText(reply.body.activationId)) createdId = reply.body.activationId;
    throwIfOpeningCancelled(signal);
    const activation = parseActivation(reply, accountId);
    await options.onActivationCreated?.(activation.activationId);
    return await openSession({ ...activation, serverUrl, serverIdentity }, keys, options);
  } catch (error) {
    stopWipingOnAbort();
    wipeKeys();
    if (createdId !== null) await revoke(createdId, options).catch(() => undefined);
    throw error;
  }
}

function normalizeAccountServer(serverUrl: string): string {
  if (!isFilledText(serverUrl)) throw new Error("The current Zoda server URL is required.");
  const url = URL.canParse(serverUrl) ? new URL(serverUrl) : null;
  if (
    !url ||
    !/^https?:$/.test(url.protocol) ||
    url.username ||
    url.password ||
    url.search ||
    url.hash
  ) {
    throw new Error("The current Zoda server URL is invalid.");
  }
  return url.href.replace(/\/$/, "");
}

function generateKeys(): { keys: ActivationKeys; publicKeys: object } {
  const exchange = exchangeKeyPair();
  const keys = {
    signingSeed: randomBytes(32),
    keyExchangePrivateKey: exchange.privateKey,
    dpopSigningSeed: randomBytes(32),
  };
  const publicKeys = {
    signingPublicKey: publicKeyOf(keys.signingSeed),
    keyExchangePublicKey: encodeBase64(exchange.publicKey),
    // This endpoint expects standard base64 here, not a JWK's usual base64url.
    dpopPublicJwk: { kty: "OKP", crv: "Ed25519", x: publicKeyOf(keys.dpopSigningSeed) },
  };
  return { keys, publicKeys };
}

function publicKeyOf(seed: Uint8Array): string {
  const { publicKey, privateKey } = signingKeyPair(seed);
  wipe(privateKey);
  return encodeBase64(publicKey);
}

function requestActivation(
  publicKeys: object,
  options: EmbeddedWorkflowOptions,
): Promise<JsonReply> {
  return runOpeningStep(async (signal) => {
    const init: RequestInit = { ...jsonPost(publicKeys), cache: "no-store", signal };
    return readJsonReply(await options.authorizedFetch(ACTIVATIONS_PATH, init));
  }, options);
}

function parseActivation(
  { ok, status, body }: JsonReply,
  accountId: string,
): WorkflowCreatorActivation {
  const parsed = v.safeParse(activationSchema, body);
  if (ok && parsed.success && parsed.output.accountId === accountId) return parsed.output;
  throw new Error(`Workflow Creator activation could not be prepared (HTTP ${status}).`);
}

async function openSession(
  activation: SessionActivation,
  keys: ActivationKeys,
  options: EmbeddedWorkflowOptions,
): Promise<WorkflowCreatorAuthSession> {
  const { signal, fetchImpl = (url, init) => fetch(url, init) } = options;
  let isOpen = false;
  const sessionFetch: FetchFunction = async (url, init) => {
    throwIfOpeningCancelled(signal);
    // The open session's requests follow the opening's signal, so that closing it ends them all.
    return fetchImpl(url, isOpen && signal ? { ...init, signal } : init);
  };
  const session = await WorkflowCreatorAuthSession.open(activation, keys, sessionFetch, options);
  isOpen = true;
  if (signal?.aborted) session.dispose();
  throwIfOpeningCancelled(signal);
  return session;
}

async function revoke(activationId: string, options: EmbeddedWorkflowOptions): Promise<void> {
  if (options.revokeOpeningActivation) return options.revokeOpeningActivation(activationId);
  return closeActivationFromCode(options.authorizedFetch, activationId, {
    Accept: "application/json",
  });
}
