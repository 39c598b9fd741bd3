/*
 * Connects one device to the signaling service over a WebSocket and turns the service's messages
 * into events. Connecting first builds a URL and a hello, from a ticket with a proof or from a
 * signed handshake, then opens the socket, sends the hello and waits for the welcome. Incoming
 * frames are parsed, validated and dispatched to listeners. The socket field names the current
 * connection: each handler compares its own socket with it, so events of a replaced or closed one
 * are not passed on.
 */
import { encodeBase64Url, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { handshakeQuery, preparePairedSignalingAuth } from "./pairedSignalingAuth";
import {
  buildPeerIdentityMessage,
  type ClientSignalingMessage,
  type PeerIdentity,
  parseSignalingMessage,
  readServiceMessage,
  type ServiceSignalingMessage,
  SIGNALING_CLOSE,
  SIGNALING_PATH,
  SIGNALING_PROTOCOL_VERSION,
  SIGNALING_TICKET_PATH,
  SIGNALING_TICKET_PROTOCOL_VERSION,
  SIGNALING_TICKET_QUERY,
  type SignalingCandidate,
  type SignalingDescription,
  serializeSignalingMessage,
} from "./signalingProtocol";
import { type SignalingAuth, SignalingEvents, type SignalingProvider } from "./signalingProvider";

/**
 * Counted from the creation of the socket, so time spent on signing or on creating a proof is not
 * included.
 */
const WELCOME_MS = 15_000;

/** The URL to connect to and the first message to send. */
interface Introduction {
  readonly url: string;
  readonly hello: ClientSignalingMessage;
}

/** A device's WebSocket to the signaling service. It never reconnects: that is the caller's job. */
export class CloudflareSignalingProvider extends SignalingEvents implements SignalingProvider {
  private readonly baseUrl: string;
  private socket: WebSocket | null = null;
  private closed = false;

  constructor(config: { readonly baseUrl?: string | undefined }) {
    super();
    if (!config.baseUrl) throw new Error("CloudflareSignalingProvider requires config.baseUrl");
    this.baseUrl = toSocketBase(config.baseUrl);
  }

  async connect(auth: SignalingAuth, deviceId: string, identity?: PeerIdentity): Promise<void> {
    this.closed = false;
    this.deviceId = deviceId;
    // The identity matters for a signed hello only; a ticket hello carries just the device id.
    const introduction =
      "ticket" in auth
        ? await this.introduceByTicket(auth, deviceId)
        : await this.introduceBySignature(auth, deviceId, identity);
    // close may have run during the await above, when there was no new socket for it to close.
    // Without this check a socket would still open afterwards.
    if (this.closed) throw new Error("connection closed before welcome");
    await this.openSocket(introduction);
  }

  sendOffer(to: string, sdp: SignalingDescription<"offer">): void {
    this.sendRaw({ type: "offer", to, from: this.requireDevice(), sdp });
  }

  sendAnswer(to: string, sdp: SignalingDescription<"answer">): void {
    this.sendRaw({ type: "answer", to, from: this.requireDevice(), sdp });
  }

  sendCandidate(to: string, candidate: SignalingCandidate): void {
    this.sendRaw({ type: "candidate", to, from: this.requireDevice(), candidate });
  }

  close(): void {
    this.closed = true;
    // The bye has to go out before the field is cleared, because sendRaw reads the socket from it.
    if (this.deviceId !== null) this.sendRaw({ type: "bye", from: this.deviceId });
    const { socket } = this;
    // Cleared before closing, so the close handler no longer finds its socket current and emits no
    // error. A connect still waiting for its welcome is rejected all the same.
    this.socket = null;
    if (socket) closeSocket(socket);
  }

  private async introduceByTicket(
    { ticket, createProof }: Extract<SignalingAuth, { ticket: string }>,
    deviceId: string,
  ): Promise<Introduction> {
    const url = this.endpoint(SIGNALING_TICKET_PATH);
    // The proof covers the HTTP form of the address: only the leading ws is replaced, so wss
    // becomes https. The query is added later, since it contains the proof itself.
    const uri = url.replace(/^ws/, "http");
    const proof = await createProof({ method: "GET", uri, ticket });
    return {
      url: withQuery(url, {
        [SIGNALING_TICKET_QUERY.ticket]: ticket,
        [SIGNALING_TICKET_QUERY.proof]: proof,
      }),
      hello: { type: "hello", protocolVersion: SIGNALING_TICKET_PROTOCOL_VERSION, deviceId },
    };
  }

  private async introduceBySignature(
    auth: Exclude<SignalingAuth, { ticket: string }>,
    deviceId: string,
    identity: PeerIdentity = {
      peerKind: "client",
      clientDeviceId: deviceId,
      protocolVersion: SIGNALING_PROTOCOL_VERSION,
      capabilities: ["webrtc-data"],
    },
  ): Promise<Introduction> {
    const { handshake, identitySign } =
      "accountPublicKey" in auth ? await preparePairedSignalingAuth(auth) : auth;
    // Covers the same handshake, device id and identity that the hello carries. If one of them
    // changed after this point, the signature would no longer match.
    const identityMessage = buildPeerIdentityMessage(handshake, deviceId, identity);
    return {
      url: withQuery(this.endpoint(SIGNALING_PATH), handshakeQuery(handshake)),
      hello: {
        type: "hello",
        protocolVersion: SIGNALING_PROTOCOL_VERSION,
        handshake,
        deviceId,
        identity,
        identitySignature: encodeBase64Url(await identitySign(encodeUtf8(identityMessage))),
      },
    };
  }

  private endpoint(path: string): string {
    return this.baseUrl.endsWith(path) ? this.baseUrl : this.baseUrl + path;
  }

  /**
   * Settles on the first of: welcome, fatal error, socket error, close, timeout. A refused socket
   * is closed at once and its messages are ignored, because a later peer list would start
   * connections that have no owner. The same applies to a socket superseded by `connect` or
   * `close`.
   */
  private openSocket({ url, hello }: Introduction): Promise<void> {
    return new Promise((resolve, reject) => {
      const previous = this.socket;
      const socket = new WebSocket(url);
      // The field moves to the new socket before the old one is closed, so the old one's handlers
      // find themselves superseded and emit nothing.
      this.socket = socket;
      if (previous) closeSocket(previous);

      // Changes once: to admitted on the welcome, or to refused on the first failure. From then on
      // refuse does nothing, so a close after the welcome affects only the error event.
      let outcome: "pending" | "admitted" | "refused" = "pending";
      const refuse = (reason: string): void => {
        if (outcome !== "pending") return;
        outcome = "refused";
        clearTimeout(timer);
        reject(new Error(reason));
      };
      const timer = setTimeout(() => {
        refuse("connection timed out before welcome");
        closeSocket(socket);
      }, WELCOME_MS);

      socket.addEventListener("open", () => {
        // On the phone, closing a socket that is still connecting has no effect: it opens anyway.
        if (this.socket !== socket || outcome === "refused") closeSocket(socket);
        else this.sendRaw(hello);
      });

      socket.addEventListener("message", ({ data }) => {
        if (this.socket !== socket || outcome === "refused") return;
        const message = readServiceMessage(
          parseSignalingMessage(typeof data === "string" ? data : ""),
        );
        if (!message) return;
        if (message.type === "welcome" && outcome === "pending") {
          outcome = "admitted";
          clearTimeout(timer);
          resolve();
        }
        // A fatal error before the welcome rejects connect and is still dispatched below, so error
        // listeners hear of it too.
        if (message.type === "error" && message.fatal && outcome === "pending") {
          refuse(`${message.zoda}: ${message.message}`);
          closeSocket(socket);
        }
        this.dispatch(message);
      });

      socket.addEventListener("error", () => {
        // Runs before the check for the current socket, so that a superseded connect also rejects
        // instead of waiting for its timeout.
        refuse("websocket error");
        if (this.socket !== socket) return;
        this.events.error.emit({
          zoda: "connection_failed",
          message: "websocket error",
          fatal: true,
        });
      });

      socket.addEventListener("close", () => {
        refuse("connection closed before welcome");
        if (this.socket !== socket) return;
        this.socket = null;
        this.events.error.emit({ zoda: "closed", message: "connection closed", fatal: true });
      });
    });
  }

  /**
   * A welcome gets here too but matches no case: its whole effect is to settle connect.
   */
  private dispatch(message: ServiceSignalingMessage): void {
    switch (message.type) {
      case "peers":
        this.replacePeers(message.peers);
        break;
      case "offer":
        this.events.offer.emit({ from: message.from, sdp: message.sdp });
        break;
      case "answer":
        this.events.answer.emit({ from: message.from, sdp: message.sdp });
        break;
      case "candidate":
        this.events.candidate.emit({ from: message.from, candidate: message.candidate });
        break;
      case "error": {
        const { zoda, message: text, fatal } = message;
        this.events.error.emit({ zoda, message: text, fatal });
        break;
      }
    }
  }

  private sendRaw(message: ClientSignalingMessage): void {
    // Messages are dropped, not queued, while the socket is missing, connecting or closing. An
    // offer sent before the socket opens is lost without an error.
    if (this.socket?.readyState !== WebSocket.OPEN) return;
    this.socket.send(serializeSignalingMessage(message));
  }
}

function toSocketBase(baseUrl: string): string {
  // The optional s is carried over: https becomes wss and http becomes ws. An address without a
  // scheme gets wss below.
  const address = withoutTrailingSlashes(baseUrl.replace(/^http(s?):\/\//, "ws$1://"));
  return /^wss?:\/\//.test(address) ? address : `wss://${address}`;
}

function withQuery(url: string, query: Readonly<Record<string, string>>): string {
  // Expects a URL that has no query yet, because the question mark is added unconditionally.
  // Values are escaped, names are not.
  const pairs = Object.entries(query).map(
    ([name, value]) => `${name}=${encodeURIComponent(value)}`,
  );
  return `${url}?${pairs.join("&")}`;
}

function closeSocket(socket: WebSocket): void {
  try {
    socket.close(SIGNALING_CLOSE.NORMAL);
  } catch {
    // The socket is being discarded, so a failed close does not matter.
  }
}
