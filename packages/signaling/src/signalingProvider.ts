import { createListeners } from "@zanvo/zoda/lib/store";
import type { PreparedSignalingAuth, SignalingSigner } from "./pairedSignalingAuth";
import type {
  PeerIdentity,
  SignalingCandidate,
  SignalingDescription,
  SignalingPeer,
} from "./signalingProtocol";

/** A ticket of the account server, with the proof that its holder makes for one request. */
export interface SignalingTicket {
  readonly ticket: string;
  createProof(request: {
    readonly method: "GET";
    readonly uri: string;
    readonly ticket: string;
  }): Promise<string> | string;
}

export type SignalingAuth = SignalingTicket | SignalingSigner | PreparedSignalingAuth;

export interface SignalingError {
  readonly zoda: string;
  readonly message: string;
  /** The connection to the service is of no further use. */
  readonly fatal: boolean;
}

export interface ReceivedDescription<Type extends "offer" | "answer"> {
  readonly from: string;
  readonly sdp: SignalingDescription<Type>;
}

export interface ReceivedCandidate {
  readonly from: string;
  readonly candidate: SignalingCandidate;
}

type Subscribe<Event> = (listener: (event: Event) => void) => () => void;

/** A device's place in the signaling room of its account. */
export interface SignalingProvider {
  /** Settles once the service has admitted the device, or refused it. */
  connect(auth: SignalingAuth, deviceId: string, identity?: PeerIdentity): Promise<void>;
  getPeers(): readonly SignalingPeer[];
  readonly onPeers: Subscribe<readonly SignalingPeer[]>;
  sendOffer(to: string, sdp: SignalingDescription<"offer">): void;
  readonly onOffer: Subscribe<ReceivedDescription<"offer">>;
  sendAnswer(to: string, sdp: SignalingDescription<"answer">): void;
  readonly onAnswer: Subscribe<ReceivedDescription<"answer">>;
  sendCandidate(to: string, candidate: SignalingCandidate): void;
  readonly onCandidate: Subscribe<ReceivedCandidate>;
  readonly onError: Subscribe<SignalingError>;
  close(): void;
}

/** The own device id, the listeners and the latest peer list, which every provider keeps alike. */
export abstract class SignalingEvents {
  protected deviceId: string | null = null;
  private peers: readonly SignalingPeer[] = [];
  protected readonly events = {
    peers: emitter<readonly SignalingPeer[]>(),
    offer: emitter<ReceivedDescription<"offer">>(),
    answer: emitter<ReceivedDescription<"answer">>(),
    candidate: emitter<ReceivedCandidate>(),
    error: emitter<SignalingError>(),
  };

  readonly onPeers = this.events.peers.subscribe;
  readonly onOffer = this.events.offer.subscribe;
  readonly onAnswer = this.events.answer.subscribe;
  readonly onCandidate = this.events.candidate.subscribe;
  readonly onError = this.events.error.subscribe;

  getPeers(): readonly SignalingPeer[] {
    return this.peers;
  }

  protected replacePeers(peers: readonly SignalingPeer[]): void {
    this.peers = peers;
    this.events.peers.emit(peers);
  }

  protected requireDevice(): string {
    if (this.deviceId === null) throw new Error("connect() must be called first");
    return this.deviceId;
  }
}

function emitter<Event>() {
  return createListeners<[Event]>({ throwListenerFailures: true });
}
