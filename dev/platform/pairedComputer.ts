import { generateKeyPairSync, type KeyObject, randomUUID, sign } from "node:crypto";
import {
  buildPrincipalIdentityMessage,
  createSignalingProvider,
  type PeerIdentity,
} from "@zanvo/signaling";
import {
  createPairedSignalingSigner,
  derivePairedSignalingKeypair,
} from "@zanvo/zoda/host/multiDevice/pairedSignalingKey";
import { encodeBase64Url } from "@zanvo/zoda/lib/bytes";
import type { PairableMachine } from "@zanvo/zoda/pairing/devicePairingBundle";
import {
  type ComputerChannel,
  createComputerChannel,
  createExchangeKeyPair,
} from "./pairedComputerChannel";
import { createExchanges, type Exchanges } from "./pairedComputerExchanges";
import { createLink, type Link, type Tampering } from "./pairedComputerLink";
import { provideWebSocket, type Service } from "./serve";

export interface PairedComputerOptions {
  /** The 32-byte key that all devices of the account share. */
  readonly accountContentKey: Uint8Array;
  /** "ws://127.0.0.1:<port>" */
  readonly signalingEndpoint: string;
  /** The origin that the services see in request URLs. */
  readonly serverUrl: string;
  /** These handle the requests that come through the tunnel. */
  readonly services: readonly Service[];
}

/** A simulated computer for phones to pair with. */
export interface PairedComputer {
  /** As the account's devices know it, with its public keys. */
  readonly machine: PairableMachine;
  /**
   * Drops the connections to all phones but stays in the signaling room. Resolves once they have
   * reconnected, which takes a browser about 20 seconds. Data in flight is lost, which breaks that
   * tunnel: its frames are numbered and never resent.
   */
  cut(): Promise<void>;
  /** While off, the computer is not in the signaling room and has no phones connected. */
  setOn(isOn: boolean): Promise<void>;
  /** Replaces the current tampering. Call it without an argument to stop tampering. */
  tamper(tampering?: Tampering): void;
  close(): void;
}

interface Phone {
  /** Outlives a link, so that a phone that reconnects resumes where it was. */
  readonly channel: ComputerChannel;
  readonly exchanges: Exchanges;
  link: Link | undefined;
  onConnected: () => void;
}

/** Joins the account's signaling room and serves every phone that connects. */
export async function startPairedComputer(options: PairedComputerOptions): Promise<PairedComputer> {
  provideWebSocket();
  const { accountContentKey, signalingEndpoint, services, serverUrl } = options;
  const machineId = `mach_${randomUUID()}`;
  const signingKey = generateKeyPairSync("ed25519").privateKey;
  const exchangeKeys = createExchangeKeyPair();
  const roomKey = await derivePairedSignalingKeypair(accountContentKey);
  const identity = signIdentity(machineId, signingKey, exchangeKeys.publicKey);
  const signaling = createSignalingProvider({ kind: "cloudflare", baseUrl: signalingEndpoint });
  const phones = new Map<string, Phone>();
  let tampering: Tampering = {};

  function meet(deviceId: string): Phone {
    const exchanges = createExchanges({
      services,
      serverUrl,
      send: (frame, exchangeId) => phone.channel.send(frame, exchangeId),
      drained: async () => phone.link?.drained(),
    });
    const phone: Phone = {
      exchanges,
      link: undefined,
      onConnected: () => undefined,
      channel: createComputerChannel({
        roomId: encodeBase64Url(roomKey.publicKey),
        machineId,
        exchangeKeys,
        clientDeviceId: deviceId,
        clientExchangePublicKey: () =>
          signaling.getPeers().find((peer) => peer.deviceId === deviceId)?.keyExchangePublicKey ??
          "",
        send(message) {
          if (!phone.link) throw new Error("The phone is not connected.");
          phone.link.send(message);
        },
        onFrame: exchanges.receive,
      }),
    };
    phones.set(deviceId, phone);
    return phone;
  }

  async function acceptConnection(from: string, offer: string): Promise<void> {
    const phone = phones.get(from) ?? meet(from);
    phone.link?.close();
    const link = createLink({
      sendCandidate: (candidate) => signaling.sendCandidate(from, candidate),
      onOpen: () => phone.onConnected(),
      onMessage: (message) => phone.channel.receive(message),
      tampering: () => tampering,
    });
    phone.link = link;
    signaling.sendAnswer(from, { type: "answer", sdp: await link.accept(offer) });
  }

  signaling.onOffer(({ from, sdp }) => {
    acceptConnection(from, sdp.sdp).catch((error) => console.warn("[paired computer]", error));
  });
  signaling.onCandidate(({ from, candidate }) => phones.get(from)?.link?.addCandidate(candidate));

  const signer = {
    accountPublicKey: roomKey.publicKey,
    sign: createPairedSignalingSigner(roomKey.privateKey),
  };
  const join = (): Promise<void> => signaling.connect(signer, machineId, identity);

  function leave(): void {
    signaling.close();
    for (const { exchanges, link } of phones.values()) {
      exchanges.close();
      link?.close();
    }
  }

  await join();
  let isOn = true;
  return {
    machine: {
      id: machineId,
      active: true,
      metadata: {
        signingPublicKey: identity.principalSigningPublicKey,
        keyExchangePublicKey: identity.keyExchangePublicKey,
        displayName: "Local computer",
      },
    },
    async cut() {
      // A phone that has left the room will not reconnect.
      const room = signaling.getPeers().map(({ deviceId }) => deviceId);
      const connected = [...phones].filter(
        ([deviceId, { link }]) => link?.isOpen && room.includes(deviceId),
      );
      const returns = connected.map(
        ([, phone]) =>
          new Promise<void>((resolve) => {
            phone.onConnected = resolve;
            phone.link?.close();
          }),
      );
      await Promise.all(returns);
    },
    tamper(changes = {}) {
      tampering = changes;
    },
    async setOn(next) {
      if (next === isOn) return;
      isOn = next;
      if (isOn) await join();
      else leave();
    },
    close: leave,
  };
}

function signIdentity(machineId: string, signingKey: KeyObject, exchangePublicKey: string) {
  const identity = {
    peerKind: "machine",
    machineId,
    protocolVersion: 4,
    capabilities: ["webrtc-data", "zoda-server-tunnel", "xchacha20-poly1305-hkdf-sha256-v1"],
    keyExchangePublicKey: exchangePublicKey,
    principalSigningPublicKey: signingKey.export({ format: "jwk" }).x,
  } satisfies PeerIdentity;
  const message = buildPrincipalIdentityMessage(machineId, identity);
  const signature = sign(null, Buffer.from(message), signingKey);
  return { ...identity, principalSignature: signature.toString("base64url") };
}
