/*
 * Lets devices of the same account find each other over WebSockets and passes their connection
 * messages on. A device gets in by one of two paths: a handshake in the URL signed with the
 * account's key, or a ticket that the caller's `admitTicket` checks. Either way its first frame
 * has to be a hello, and only then does `welcome` put it into the account's room. From then on the
 * room's members are told of every arrival and departure, and offers, answers and candidates go to
 * the one device they name. Rooms live in memory and vanish with their last member.
 */
import {
  buildHandshakeMessage,
  buildPeerIdentityMessage,
  type ClientSignalingMessage,
  decodeBase64Url,
  HANDSHAKE_QUERY,
  parseClientSignalingMessage,
  type ServiceSignalingMessage,
  SIGNALING_CLOSE,
  SIGNALING_PATH,
  SIGNALING_TICKET_PATH,
  SIGNALING_TICKET_QUERY,
  type SignalingHandshake,
  type SignalingPeer,
  serializeSignalingMessage,
} from "@zanvo/signaling";
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { cryptoReady, verifySignature } from "@zanvo/zoda/platform/crypto";
import type { WebSocket } from "ws";
import type { Service } from "./serve";

/**
 * Applies in both directions, so a client clock that runs up to five minutes ahead is accepted as
 * well.
 */
const HANDSHAKE_LIFETIME_MS = 5 * 60_000;

/**
 * Clients reject a list without a TURN relay and fall back to public STUN servers. Nothing listens
 * at this address, so the only candidate that they find is the loopback address.
 */
const ICE_SERVERS = [
  { urls: "turn:127.0.0.1:3478?transport=tcp", username: "loopback", credential: "loopback" },
];

interface Member {
  readonly socket: WebSocket;
  readonly peer: SignalingPeer;
}

/** The devices of one account, by device id. */
type Room = Map<string, Member>;

type Hello = Extract<ClientSignalingMessage, { type: "hello" }>;

/** Returns the room that a ticket admits to, or null if the ticket or its proof is invalid. */
export type AdmitTicket = (request: {
  readonly ticket: string;
  readonly proof: string;
  readonly uri: string;
}) => Promise<string | null>;

/** Connects the devices of one account and relays their offers, answers and ICE candidates. */
export async function createSignalingService(
  admitTicket: AdmitTicket = async () => null,
): Promise<Service> {
  // Signatures are checked synchronously later on, and `isSigned` turns any exception into a
  // refusal. The crypto library therefore has to be ready before the first connection.
  await cryptoReady();
  const rooms = new Map<string, Room>();

  function welcome(socket: WebSocket, roomId: string, peer: SignalingPeer): void {
    const room = rooms.get(roomId) ?? new Map<string, Member>();
    rooms.set(roomId, room);
    // A device that connects again takes the place of its old socket. The old socket's close event
    // comes after the new member is set, and the close handler below depends on that.
    room.get(peer.deviceId)?.socket.close(SIGNALING_CLOSE.REPLACED);
    room.set(peer.deviceId, { socket, peer });
    send(socket, { type: "welcome" });
    broadcastPeers(room);

    socket.on("message", (data) => {
      const message = parseClientSignalingMessage(data.toString());
      // A second hello is a protocol error, and so is a message in another device's name. A `bye`
      // needs no answer, since the close event does the cleaning up.
      if (!message || message.type === "hello" || message.from !== peer.deviceId) {
        socket.close(SIGNALING_CLOSE.PROTOCOL_ERROR);
      } else if (message.type !== "bye") {
        relay(room, socket, message);
      }
    });
    socket.on("close", () => {
      // A replaced socket closes when its device id already belongs to the new one. Without this
      // check, it would remove the device that has just reconnected.
      if (room.get(peer.deviceId)?.socket !== socket) return;
      room.delete(peer.deviceId);
      if (room.size === 0) rooms.delete(roomId);
      broadcastPeers(room);
    });
  }

  return {
    // Returns true for both signaling paths, even if the socket is then refused, and false for a
    // path that belongs to someone else.
    connect(socket, request, url) {
      if (url.pathname === SIGNALING_PATH) {
        const handshake = readHandshake(url);
        if (!handshake) {
          socket.close(SIGNALING_CLOSE.UNAUTHORIZED);
          return true;
        }
        // `once` limits this listener to the hello. `welcome` adds the lasting one for the frames
        // after it.
        socket.once("message", (data) => {
          const peer = announcedPeer(readHello(data.toString()), handshake);
          if (peer) welcome(socket, handshake.accountPublicKey, peer);
          else socket.close(SIGNALING_CLOSE.UNAUTHORIZED);
        });
        return true;
      }
      if (url.pathname !== SIGNALING_TICKET_PATH) return false;

      // The check starts at once but is awaited only when the hello arrives, so the listener below
      // is in place in time for an early frame. The `catch` belongs here: a rejection before the
      // hello would otherwise go unhandled. It counts as an invalid ticket.
      const room = admitTicket({
        ticket: url.searchParams.get(SIGNALING_TICKET_QUERY.ticket) ?? "",
        proof: url.searchParams.get(SIGNALING_TICKET_QUERY.proof) ?? "",
        uri: `http://${request.headers.host}${url.pathname}`,
      }).catch(() => null);
      socket.once("message", async (data) => {
        const roomId = await room;
        const hello = readHello(data.toString());
        // A ticket vouches for no identity, so the others see only the device id of such a peer.
        if (roomId !== null && hello) welcome(socket, roomId, { deviceId: hello.deviceId });
        else socket.close(SIGNALING_CLOSE.UNAUTHORIZED);
      });
      return true;
    },

    fetch(request) {
      const url = new URL(request.url);
      if (url.pathname !== "/ice-servers") return null;
      if (!readHandshake(url)) return new Response(null, { status: 401 });
      return Response.json({ iceServers: ICE_SERVERS });
    },
  };
}

/** Null unless the URL carries a recent handshake signed by the account's key. */
function readHandshake(url: URL): SignalingHandshake | null {
  const accountPublicKey = url.searchParams.get(HANDSHAKE_QUERY.publicKey) ?? "";
  const timestampMs = Number(url.searchParams.get(HANDSHAKE_QUERY.timestamp));
  const signature = url.searchParams.get(HANDSHAKE_QUERY.signature) ?? "";
  // Written as a negated `<=` so that an unreadable timestamp is refused too: every comparison
  // with NaN is false. A missing one becomes 0, which is far too old.
  if (!(Math.abs(Date.now() - timestampMs) <= HANDSHAKE_LIFETIME_MS)) return null;
  const message = buildHandshakeMessage(accountPublicKey, timestampMs);
  return isSigned(message, signature, accountPublicKey)
    ? { accountPublicKey, timestampMs, signature }
    : null;
}

function readHello(frame: string): Hello | null {
  const message = parseClientSignalingMessage(frame);
  return message?.type === "hello" ? message : null;
}

/** Null unless the hello repeats the URL's handshake and the same key signed the identity. */
function announcedPeer(hello: Hello | null, handshake: SignalingHandshake): SignalingPeer | null {
  // Comparing the signatures ties the hello to this connection's URL, so a hello made for another
  // handshake is refused.
  if (!hello || !("identity" in hello) || hello.handshake.signature !== handshake.signature) {
    return null;
  }
  const { deviceId, identity, identitySignature } = hello;
  const message = buildPeerIdentityMessage(handshake, deviceId, identity);
  return isSigned(message, identitySignature, handshake.accountPublicKey)
    ? { ...identity, deviceId }
    : null;
}

function isSigned(message: string, signature: string, publicKey: string): boolean {
  // Malformed base64 or a key of the wrong size may throw, and that means the same as a wrong
  // signature.
  try {
    return verifySignature(
      decodeBase64Url(signature),
      encodeUtf8(message),
      decodeBase64Url(publicKey),
    );
  } catch {
    return false;
  }
}

function relay(
  room: Room,
  sender: WebSocket,
  message: Extract<ClientSignalingMessage, { type: "offer" | "answer" | "candidate" }>,
): void {
  // The lookup stays within the sender's room, so devices of another account cannot be reached. If
  // the target is absent, the sender gets an error that is not fatal and its connection stays
  // open.
  const target = room.get(message.to);
  if (target) target.socket.send(serializeSignalingMessage(message));
  else {
    send(sender, {
      type: "error",
      zoda: "peer_not_found",
      message: `device ${message.to}`,
      fatal: false,
    });
  }
}

function broadcastPeers(room: Room): void {
  // The list includes the device that receives it.
  const peers = [...room.values()].map(({ peer }) => peer);
  for (const { socket } of room.values()) send(socket, { type: "peers", peers });
}

function send(socket: WebSocket, message: ServiceSignalingMessage): void {
  socket.send(serializeSignalingMessage(message));
}
