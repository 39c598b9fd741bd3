/** The sessions of browsers: each has a proof key that never leaves its session worker. */
import { createHash } from "node:crypto";
import type { AccountRegistry, AuthenticatedDevice } from "../accountRegistry";
import { Refusal } from "../refusal";

const DAY_MS = 86_400_000;

/** A device's signed request for a new session. */
export interface SessionProof {
  readonly signingPublicKey: string;
  readonly proofPublicKey: string;
  readonly timestampMs: number;
  readonly signature: string;
}

export class BrowserSessions {
  private readonly sessions = new Map<string, AuthenticatedDevice>();
  private readonly usedNonces = new Set<string>();
  private readonly senders = new WeakMap<Request, AuthenticatedDevice>();

  constructor(private readonly registry: AccountRegistry) {}

  /** Verifies the proof, then runs `enrol` for a device that joins with this very request. */
  open(proof: SessionProof, enrol?: () => void): object {
    const { signingPublicKey, proofPublicKey, timestampMs, signature } = proof;
    const { serverIdentity } = this.registry;
    this.registry.requireStatement({
      publicKey: signingPublicKey,
      signature,
      timestampMs,
      lines: [
        "zanvo-browser-session-v1",
        serverIdentity,
        signingPublicKey,
        proofPublicKey,
        timestampMs,
      ],
    });
    enrol?.();
    const device = this.registry.deviceOf(signingPublicKey);
    if (!device) {
      throw new Refusal(401, "client_enrollment_required", "This browser profile is not enrolled.");
    }
    this.sessions.set(proofPublicKey, device);
    return {
      ...device,
      serverIdentity,
      principalId: device.deviceId,
      idleExpiresAtMs: Date.now() + DAY_MS,
      absoluteExpiresAtMs: Date.now() + 30 * DAY_MS,
    };
  }

  /** Ends the sessions of one account, or of all. Their workers have to sign in again. */
  end(accountId?: string): void {
    for (const [proofKey, device] of this.sessions) {
      if (accountId === undefined || device.accountId === accountId) this.sessions.delete(proofKey);
    }
  }

  /**
   * Checks the worker's proof, if the request carries one. The proof covers the body and works only
   * once, so this runs before any route, and `senderOf` then answers without reading anything.
   */
  async verify(request: Request): Promise<void> {
    const header = (name: string): string => request.headers.get(`X-Zanvo-Proof-${name}`) ?? "";
    const proofKey = header("Key");
    if (!proofKey || this.senders.has(request)) return;
    const device = this.sessions.get(proofKey);
    if (!device) {
      throw new Refusal(
        401,
        "invalid_browser_session",
        "The browser session is invalid or expired.",
      );
    }
    const nonce = header("Nonce");
    if (this.usedNonces.has(nonce)) {
      throw new Refusal(
        401,
        "replayed_browser_proof",
        "The browser session proof has already been used.",
      );
    }

    const { pathname, search } = new URL(request.url);
    const body = Buffer.from(await request.clone().arrayBuffer());
    const digest = createHash("sha256").update(body).digest("base64");
    const time = header("Time");
    const refused = this.registry.proofs.refuseStatement({
      publicKey: proofKey,
      signature: header("Signature"),
      timestampMs: Number(time),
      lines: ["zanvo-browser-request-v1", request.method, pathname + search, digest, time, nonce],
    });
    if (refused) {
      throw new Refusal(401, "invalid_browser_proof", "The browser session proof is invalid.");
    }
    this.usedNonces.add(nonce);
    this.senders.set(request, device);
  }

  /** Null unless `verify` has accepted this request. */
  senderOf(request: Request): AuthenticatedDevice | null {
    return this.senders.get(request) ?? null;
  }
}
