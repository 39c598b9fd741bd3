/*
 * Opens a pairing session on a relay and serves it from this computer. A POST obtains a grant,
 * whose address, id and secret replace the local ones in the offer to share, while the server
 * identity stays. A local proxy then links the two offers, and a WebSocket carries phones'
 * requests to it and its answers back. The session is returned only after the relay reports ready;
 * from then on the caller owns it and must call `close`.
 */
import { parseJson } from "@zanvo/zoda/lib/records";
import * as v from "valibot";
import type { DevicePairingOobPayload } from "./devicePairingOffer";
import { createLocalPairingProxy, type ProxyRequest } from "./localPairingProxy";
import { pairingFetch, readJsonAnswer, refusalOf } from "./pairingHttp";
import { RELAY_SESSION_URL, resolvePairingRelayUrl } from "./pairingRelayAddress";

/** While it is open, phones that cannot reach this computer directly can pair through the relay. */
export interface PairingRelaySession {
  /** The offer to share instead of the local one. */
  readonly payload: DevicePairingOobPayload;
  /**
   * The earlier of the requested expiry and the relay's.
   */
  readonly expiresAtMs: number;
  close(): void;
}

/**
 * Covers the whole wait from creating the socket to the ready frame, authentication included.
 */
const READY_MS = 10_000;
/**
 * Counted in UTF-16 code units of the text, not in bytes.
 */
const MAX_FRAME_LENGTH = 49_152;

const token = (length: number) => v.pipe(v.string(), v.regex(/^[\w-]+$/), v.length(length));

/**
 * Strict, so an answer with an extra key is refused as a whole.
 */
const grantSchema = v.strictObject({
  serverUrl: v.pipe(v.string(), v.regex(RELAY_SESSION_URL)),
  desktopWebSocketUrl: v.string(),
  pairingId: token(24),
  claimSecret: token(43),
  desktopSecret: token(43),
  expiresAtMs: v.number(),
});

type RelaySessionGrant = v.InferOutput<typeof grantSchema>;

/**
 * A ready frame may carry extra keys, which are dropped, but a request with an extra key or
 * another action is ignored.
 */
const frameSchema = v.variant("type", [
  v.object({ type: v.literal("ready"), expiresAtMs: v.number() }),
  v.strictObject({
    type: v.literal("proxy_request"),
    action: v.picklist(["capabilities", "claim", "claim-status"]),
    requestId: token(16),
    body: v.unknown(),
  }),
]);

/**
 * `onVerificationZoda` receives the code of each claimant that the local server accepts. It must be
 * compared with the code on the phone before approval.
 */
export async function createPairingRelaySession(
  localOffer: DevicePairingOobPayload,
  expiresAtMs: number,
  onVerificationZoda: (zoda: string) => void = () => undefined,
  relayUrl?: string,
): Promise<PairingRelaySession> {
  const grant = await requestGrant(resolvePairingRelayUrl(relayUrl), expiresAtMs);
  const payload: DevicePairingOobPayload = {
    serverUrl: grant.serverUrl,
    serverIdentity: localOffer.serverIdentity,
    protocolVersion: 3,
    pairingId: grant.pairingId,
    claimSecret: grant.claimSecret,
  };
  // Created before the socket opens, because a request can arrive as soon as the relay is ready.
  const local = createLocalPairingProxy(localOffer, payload, onVerificationZoda);
  try {
    const socket = await openDesktopSocket(grant, local.answer);
    return {
      payload,
      expiresAtMs: Math.min(expiresAtMs, grant.expiresAtMs),
      close() {
        local.forget();
        socket.close(1000, "Pairing closed");
      },
    };
  } catch (error) {
    // Without a session the caller has no `close` to call, so the proxy has to be cleared here.
    local.forget();
    throw error;
  }
}

async function requestGrant(relay: string, expiresAtMs: number): Promise<RelaySessionGrant> {
  const response = await pairingFetch(`${relay}/v2/sessions`, {
    method: "POST",
    headers: loopbackHeaders(relay),
    json: { expiresAtMs },
    redirect: "error",
  });
  const answer = await readJsonAnswer(response);
  // A successful status is not enough: a grant that fails the checks ends in the same error as a
  // refusal.
  if (response.ok && isGrant(answer, relay)) return answer;
  throw new Error(`Secure pairing relay session failed: ${refusalOf(response, answer)}`);
}

function isGrant(answer: unknown, relay: string): answer is RelaySessionGrant {
  if (!v.is(grantSchema, answer) || !URL.canParse(answer.serverUrl)) return false;
  const { origin, protocol } = new URL(answer.serverUrl);
  return (
    origin === new URL(relay).origin &&
    (protocol === "https:" || loopbackHttpRelay(relay) !== null) &&
    answer.desktopWebSocketUrl === `${answer.serverUrl.replace("http", "ws")}/desktop`
  );
}

/** A local relay cannot know which host name and port it was reached by, so send them. */
function loopbackHeaders(relay: string): Record<string, string> {
  const loopback = loopbackHttpRelay(relay);
  if (!loopback) return {};
  return {
    "X-Zanvo-Relay-Loopback-Host": loopback.hostname,
    "X-Zanvo-Relay-Loopback-Port": loopback.port,
  };
}

/** Returns null unless the relay URL is a bare HTTP origin on this computer. */
function loopbackHttpRelay(relay: string): { hostname: string; port: string } | null {
  const { protocol, hostname, port, host, href } = new URL(relay);
  const isLoopback = protocol === "http:" && ["127.0.0.1", "localhost"].includes(hostname);
  // Comparing the full `href` rules out a path, query or credentials. The URL parser drops port 80
  // from an HTTP address, so it is put back.
  return isLoopback && href === `http://${host}/` ? { hostname, port: port || "80" } : null;
}

/**
 * Resolves once the relay is ready to forward phones' requests. A later disconnect is not reported.
 */
function openDesktopSocket(
  { desktopWebSocketUrl, desktopSecret }: RelaySessionGrant,
  answer: (request: ProxyRequest) => Promise<object>,
): Promise<WebSocket> {
  return new Promise((resolve, reject) => {
    const socket = new WebSocket(desktopWebSocketUrl);
    const send = (message: object): void => {
      // An answer can be ready after the socket has closed; it is then dropped.
      if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message));
    };
    // Also runs when the socket closes after the session is ready, where the rejection has no
    // effect on the settled promise.
    const fail = (reason: string): void => {
      clearTimeout(timer);
      socket.close();
      reject(new Error(reason));
    };
    const timer = setTimeout(() => fail("Secure pairing relay did not become ready."), READY_MS);
    let unsentSecret = desktopSecret;
    socket.addEventListener("open", () => {
      send({ type: "authenticate", desktopSecret: unsentSecret });
      unsentSecret = "";
    });
    socket.addEventListener("error", () => fail("Secure pairing relay connection failed."));
    socket.addEventListener("close", () =>
      fail("Secure pairing relay connection closed before it became ready."),
    );
    socket.addEventListener("message", async ({ data }) => {
      const frame = readFrame(data);
      if (frame?.type === "ready") {
        clearTimeout(timer);
        resolve(socket);
      } else if (frame) {
        const { requestId } = frame;
        // Requests are answered concurrently and may finish out of order, so each response repeats
        // its request's id.
        send({ type: "proxy_response", requestId, ...(await answer(frame)) });
      }
    });
  });
}

function readFrame(data: unknown): v.InferOutput<typeof frameSchema> | null {
  if (typeof data !== "string" || data.length > MAX_FRAME_LENGTH) return null;
  const frame = v.safeParse(frameSchema, parseJson(data));
  return frame.success ? frame.output : null;
}
