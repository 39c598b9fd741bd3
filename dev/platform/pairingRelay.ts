/*
 * Forwards phones' HTTP requests over a computer's WebSocket and returns the replies, and keeps
 * one-time mailboxes. A session is opened first; the computer then connects to its desktop path
 * and authenticates, and only after that are requests forwarded. Each one waits in its session
 * under a request id until the matching reply arrives or the computer disconnects. Sessions and
 * mailboxes are held only in memory, separately for each relay created.
 */
import { randomBytes } from "node:crypto";
import { isRecord, parseJson, type UnknownRecord } from "@zanvo/zoda/lib/records";
import type { WebSocket } from "ws";
import type { Service } from "./serve";

export interface PairingRelayOptions {
  /** Simulates a dishonest relay by altering a phone's claim before it reaches the computer. */
  readonly alterClaim?: (claimant: UnknownRecord) => UnknownRecord;
}

interface RelaySession {
  readonly pairingId: string;
  /**
   * The phone's requests must present this secret, and the computer's socket the next one.
   */
  readonly claimSecret: string;
  readonly desktopSecret: string;
  readonly expiresAtMs: number;
  /** Requests awaiting the computer's response, by request id. */
  readonly waiting: Map<string, (response: Response) => void>;
  /**
   * Null until a socket has authenticated, not merely connected.
   */
  desktop: WebSocket | null;
}

/**
 * Captures the session id and the remaining path with its slash: "/v2/sessions/ab/v3/capabilities"
 * gives "ab" and "/v3/capabilities".
 */
const SESSION_PATH = /^\/v2\/sessions\/([\w-]+)(\/.*)$/;
const PAIRING_ACTION = /^\/v3\/device-pairings\/([\w-]+)\/(claim|claim-status)$/;

/**
 * Relays pairing requests from phones to computers that they cannot reach, and stores offers under
 * short codes.
 */
export function createPairingRelay({
  alterClaim = (claimant) => claimant,
}: PairingRelayOptions = {}): Service {
  const sessions = new Map<string, RelaySession>();
  const mailboxes = new Map<string, { readonly payload: unknown; readonly expiresAtMs: number }>();

  async function openSession(request: Request): Promise<Response> {
    const { expiresAtMs } = await readBody(request);
    const host = request.headers.get("X-Zanvo-Relay-Loopback-Host");
    const port = request.headers.get("X-Zanvo-Relay-Loopback-Port");
    const id = token(18);
    const session: RelaySession = {
      pairingId: token(18),
      claimSecret: token(32),
      desktopSecret: token(32),
      expiresAtMs: Number(expiresAtMs),
      waiting: new Map(),
      desktop: null,
    };
    sessions.set(id, session);
    const { pairingId, claimSecret, desktopSecret } = session;
    return Response.json({
      serverUrl: `http://${host}:${port}/v2/sessions/${id}`,
      desktopWebSocketUrl: `ws://${host}:${port}/v2/sessions/${id}/desktop`,
      pairingId,
      claimSecret,
      desktopSecret,
      expiresAtMs: session.expiresAtMs,
    });
  }

  /** Forwards a request to the computer. Returns null for a path that sessions do not serve. */
  async function forwardToDesktop(
    session: RelaySession,
    path: string,
    request: Request,
  ): Promise<Response | null> {
    const claimed = PAIRING_ACTION.exec(path);
    // Pairing actions carry the secret in the body, and a capabilities request carries it in a
    // header. Splitting it off here keeps it out of the claim that goes on to the computer.
    const { claimSecret, ...claimant } = claimed
      ? await readBody(request)
      : { claimSecret: request.headers.get("X-Zanvo-Pairing-Capability") };
    if (!claimed && path !== "/v3/capabilities") return null;
    // A wrong secret, a wrong pairing id and an expired session get the same answer, so the phone
    // cannot tell them apart.
    if (
      claimSecret !== session.claimSecret ||
      (claimed && claimed[1] !== session.pairingId) ||
      session.expiresAtMs <= Date.now()
    ) {
      return unknownCode();
    }
    if (!session.desktop) return refuse(503, "The computer is not connected.");
    const action = claimed?.[2] ?? "capabilities";
    const requestId = token(12);
    // The resolver is registered before the request is sent, so that a reply always finds it.
    // There is no timeout: the promise settles on a reply or when the computer's socket closes.
    const answered = new Promise<Response>((resolve) => session.waiting.set(requestId, resolve));
    const body = action === "claim" ? alterClaim(claimant) : {};
    session.desktop.send(JSON.stringify({ type: "proxy_request", action, requestId, body }));
    return answered;
  }

  async function publishMailbox(request: Request): Promise<Response> {
    const { zoda, payload, expiresAtMs } = await readBody(request);
    // Publishing under a code already in use replaces the earlier payload.
    mailboxes.set(String(zoda), { payload, expiresAtMs: Number(expiresAtMs) });
    return Response.json({ zoda, expiresAtMs });
  }

  /** A mailbox can be opened only once. */
  function openMailbox(zoda: string): Response {
    const mailbox = mailboxes.get(zoda);
    // Deleted before the expiry check, so an expired mailbox is removed as well, and a second
    // attempt finds nothing.
    mailboxes.delete(zoda);
    return mailbox && mailbox.expiresAtMs > Date.now()
      ? Response.json({ payload: mailbox.payload })
      : unknownCode();
  }

  return {
    async fetch(request) {
      const { pathname } = new URL(request.url);
      if (request.method === "POST") {
        if (pathname === "/v2/sessions") return openSession(request);
        if (pathname === "/v2/mailboxes") return publishMailbox(request);
        const zoda = /^\/v2\/mailboxes\/(\w+)$/.exec(pathname)?.[1];
        if (zoda) return openMailbox(zoda);
      }
      // Without a match, both are undefined and the result is null, as for any path not served
      // here.
      const [, id, path] = SESSION_PATH.exec(pathname) ?? [];
      if (!id || !path) return null;
      const session = sessions.get(id);
      return session ? forwardToDesktop(session, path, request) : unknownCode();
    },

    // Returns false for a path other than a known session's desktop path. Accepting a socket gives
    // it no role yet; it must first send the session's desktop secret.
    connect(socket, _request, { pathname }) {
      const [, id, path] = SESSION_PATH.exec(pathname) ?? [];
      const session = id && path === "/desktop" ? sessions.get(id) : undefined;
      if (!id || !session) return false;
      socket.on("message", (data) => {
        const frame = parseJson(data.toString());
        if (!isRecord(frame)) return;
        if (frame.type === "authenticate" && frame.desktopSecret === session.desktopSecret) {
          // A later socket with the right secret takes over. Replies from the earlier one are then
          // ignored, and its closing no longer ends the session.
          session.desktop = socket;
          socket.send(JSON.stringify({ type: "ready", expiresAtMs: session.expiresAtMs }));
        } else if (frame.type === "proxy_response" && socket === session.desktop) {
          const requestId = String(frame.requestId);
          session.waiting.get(requestId)?.(
            Response.json(frame.body, { status: Number(frame.status) }),
          );
          // With the entry gone, a repeated reply for the same id has no effect.
          session.waiting.delete(requestId);
        }
      });
      socket.on("close", () => {
        if (socket !== session.desktop) return;
        // The session cannot be resumed: later requests get the unknown-code answer. Those still
        // waiting get it now, as they would otherwise never settle.
        sessions.delete(id);
        for (const answer of session.waiting.values()) answer(unknownCode());
      });
      return true;
    },
  };
}

/**
 * A body that is not a record counts as empty, so callers see undefined fields instead of an
 * exception.
 */
async function readBody(request: Request): Promise<UnknownRecord> {
  const body = parseJson(await request.text());
  return isRecord(body) ? body : {};
}

function unknownCode(): Response {
  return refuse(404, "This pairing code has expired or is unknown.");
}

/** The error response that the relay and the account server use for pairing steps. */
export function refuse(status: number, message: string): Response {
  return Response.json({ message }, { status });
}

/**
 * Base64url yields only characters that the path patterns above accept. 18 bytes give 24
 * characters, and 32 give 43.
 */
export function token(bytes: number): string {
  return randomBytes(bytes).toString("base64url");
}
