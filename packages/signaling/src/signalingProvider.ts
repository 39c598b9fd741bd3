import { createListeners } from "@zanvo/zoda/lib/store";
import type { PreparedSignalingAuth, SignalingSigner } from "./pairedSignalingAuth";
import type {
  PeerIdentity,
  SignalingCandidate,
  SignalingDescription,
  SignalingPeer,
} from "./signalingProtocol";

/** A ticket from the account server, and a function that proves possession for one request. */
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
  /** True when the connection to the service can no longer be used. */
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

/** A device's connection to its account's signaling room. */
export interface SignalingProvider {
  /** Resolves when the service admits the device; rejects when it refuses. */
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

/** State shared by all providers: this device's id, the listeners and the latest peer list. */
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
